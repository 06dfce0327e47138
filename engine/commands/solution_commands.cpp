#include "engine/commands/command_handlers.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/reports/reports.h"
#include "engine/solver/solver.h"
#include "links/nimba/nimba.h"

namespace karst {

namespace {

constexpr int RANGES_COMPUTED = 2;

bool haveGeneratedModel(const KSTTYPE& ks) {
  return ks.generated.rows > 0 || ks.generated.columns > 0;
}

}  // namespace

void showSolution(KSTTYPE& ks, bool all) {
  if (!HAVEMODEL(ks, true)) return;
  if (!haveGeneratedModel(ks)) return ERRMSH(ks, 104);
  const std::string title = GETQUOTEDARG(ks);
  const std::string names = GETPARENARG(ks);
  if (title.empty()) RESULTSUMMARY(ks);
  if (ks.model.solutionStatus == NB_STATUS_UNKNOWN) return;
  OUTSOL(ks, all, title, names, title.empty());
}

void DORANGE(KSTTYPE& ks) {
  if (!HAVEMODEL(ks, true)) return;
  if (!haveGeneratedModel(ks)) return ERRMSH(ks, 88);
  if (ks.generated.integers > 0) return ERRMSH(ks, 121);
  if (ks.generated.quadraticNonzeros > 0) return ERRMSH(ks, 232);
  if (integerOption(ks, opt::DUALCO) != RANGES_COMPUTED) return ERRMSH(ks, 122);
  ERRMSH(ks, COMMAND_NOT_SUPPORTED);
}

void DOBIP(KSTTYPE& ks) {
  const int window = ks.io.standardOutputUnit;
  CommandLine& line = ks.line;
  double bound;
  if (askSignedNumber(ks, "BIP Value?", bound)) {
    realOption(ks, opt::HURDLE) = bound;
    integerOption(ks, opt::HURDLE) = 1;
    WRLINE(ks, window, " Bound on integer solution:" + generalField(bound, 20, 8));
    return WRBLANKS(ks, window, 1);
  }
  if (line.length < 1 || std::string_view(line.text + line.cursor - 1, line.text + line.length) != "NONE")
    return ERRMSH(ks, COMMAND_DISREGARDED);
  integerOption(ks, opt::HURDLE) = 0;
  WRLINE(ks, window, " Bound on integer solution: NONE");
  WRBLANKS(ks, window, 1);
}

}  // namespace karst
