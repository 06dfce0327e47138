/*
 * Commands that show results of the model or pictures of its matrix, and the one that sets a bound
 * for integer solutions. Each report first tests that a model, and where needed a generated one,
 * is there, and ends with a message if not. Options behind the command word are read from the rest
 * of the line. Pictures and scenarios are left to runSolver, and the bound is written straight
 * into the two places of option HURDLE.
 */
#include <algorithm>
#include <cmath>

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

// The value of option DUALCO without which showRanges refuses.
constexpr int RANGES_COMPUTED = 2;

bool haveGeneratedModel(const KSTTYPE& ks) {
  return ks.generated.rows > 0 || ks.generated.columns > 0;
}

}  // namespace

void showSolution(KSTTYPE& ks, bool all) {
  if (!haveModel(ks, true)) return;
  if (!haveGeneratedModel(ks)) return showMessage(ks, msg::NotSolved);
  // The quoted title is taken first, since takeRestOfLine would take it along with the names.
  const std::string title = takeQuotedText(ks);
  const std::string names = takeRestOfLine(ks);
  // A title of the user's own replaces the summary.
  if (title.empty()) writeResultSummary(ks);
  // With an unknown status there are no values to list, so the command ends after the summary, if
  // any.
  if (ks.model.solutionStatus == NB_STATUS_UNKNOWN) return;
  writeSolution(ks, all, title, names, title.empty());
}

void showRanges(KSTTYPE& ks) {
  if (!haveModel(ks, true)) return;
  if (!haveGeneratedModel(ks)) return showMessage(ks, msg::UndefinedSolution);
  if (ks.generated.integers > 0) return showMessage(ks, msg::RangesOfIntegerModel);
  if (ks.generated.quadraticNonzeros > 0) return showMessage(ks, msg::RangesOfQuadraticModel);
  if (integerOption(ks, opt::DUALCO) != RANGES_COMPUTED) return showMessage(ks, msg::RangesDisabled);
  // Just a notice: unlike the tests above it doesn't end the command, and the ranges are still
  // written.
  if (!isSolutionPresent(ks)) showMessage(ks, msg::SolutionOutOfDate);
  writeRanges(ks);
}

void showPicture(KSTTYPE& ks) {
  const std::string order = takeRestOfLine(ks);
  // The first letter decides, so an abbreviation will do; anything but L or B, even an empty
  // order, gives the plain picture.
  if (order.starts_with('L')) {
    runSolver(ks, SolverOperation::TriangularPicture);
  } else if (order.starts_with('B')) {
    // The number of blocks if none is given. "B 6" asks for 6, and a huge number is lowered so
    // that the cast fits.
    double blocks = 4;
    if (const std::size_t number = order.find(' '); number != std::string::npos) {
      const ParsedNumber wanted = parseLeadingNumber(std::string_view(order).substr(number + 1));
      if (wanted.isItem()) blocks = std::min<double>(wanted.value, LARGEST_CAPACITY);
    }
    runSolver(ks, SolverOperation::BlockPicture, {}, true, {}, static_cast<int>(blocks));
  } else {
    runSolver(ks, SolverOperation::Picture);
  }
}

void showScenarioModel(KSTTYPE& ks) {
  constexpr double tolerance = 1e-5f;
  double wanted = 0;
  if (!haveModel(ks, true) || !askSignedNumber(ks, "Scenario index? ", wanted)) return;
  // A whole index equals its cut and limited form: 3 passes, while 2.5 differs by 0.5 and is
  // refused. An index beyond the limit differs as well.
  const double scenario = std::trunc(std::clamp<double>(wanted, -LARGEST_CAPACITY, LARGEST_CAPACITY));
  if (std::abs(scenario - wanted) > tolerance) return showMessage(ks, msg::CommandDisregarded);
  runSolver(ks, SolverOperation::Scenario, {}, true, {}, static_cast<int>(scenario));
}

void setIntegerBound(KSTTYPE& ks) {
  const int window = ks.io.standardOutputUnit;
  CommandLine& line = ks.line;
  double bound;
  if (askSignedNumber(ks, "BIP Value?", bound)) {
    realOption(ks, opt::HURDLE) = bound;
    // The flag makes the bound count; with 0 the option reads as NONE whatever the real holds.
    integerOption(ks, opt::HURDLE) = 1;
    writeLineTo(ks, window, " Bound on integer solution:" + generalField(bound, 20, 8));
    return writeBlankLines(ks, window, 1);
  }
  // The rest of the line must be NONE and nothing more. The length is tested first because an
  // empty line has no rest to compare.
  if (line.length < 1 || std::string_view(line.text + line.cursor - 1, line.text + line.length) != "NONE")
    return showMessage(ks, msg::CommandDisregarded);
  integerOption(ks, opt::HURDLE) = 0;
  writeLineTo(ks, window, " Bound on integer solution: NONE");
  writeBlankLines(ks, window, 1);
}

}  // namespace karst
