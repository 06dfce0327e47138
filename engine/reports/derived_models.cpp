#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/reports/model_text_output.h"
#include "engine/reports/reports.h"
#include "engine/solver/equivalent_model.h"
#include "engine/solver/solver.h"
#include "links/nimba/nimba.h"

// Models that the solver library derives from the generated one, listed as model text.

namespace karst {
namespace {

void showSizes(KSTTYPE& ks) {
  const Restore sizes(ks.generated);
  const Restore matrix(ks.objects->matrix);
  if (measureModel(ks) == 0) showModelSizes(ks);
}

/// Lists a model in the solver library with line numbers, as LOOK lists the user's own text.
void listModel(KSTTYPE& ks, NBmodel* model, const std::string& title) {
  constexpr int lineNumber = 8;
  ModelLines lines(integerOption(ks, opt::LINLEN) - lineNumber);
  {
    const Restore source(ks.objects->solverModel, model);
    showSizes(ks);
    if (writeEquivalentModel(ks, lines, title) != EquivalentStatus::Done) return;
  }
  const std::size_t width = digitsOf(lines.count()).size();
  writeStoppable(ks, [&](ReportProgress& progress) {
    for (int i = 0; i < lines.count(); ++i) {
      const std::string number = digitsOf(i + 1);
      writeModelLine(ks, std::string(width - number.size(), ' ') + number + "]" + std::string(lines.line(i)),
                     progress);
    }
  });
}

/// A solver library model that lives as long as this.
class DerivedModel {
 public:
  explicit DerivedModel(NBmodel* model) : model_(model) {}
  ~DerivedModel() { NBdeleteModel(&model_); }
  DerivedModel(const DerivedModel&) = delete;
  DerivedModel& operator=(const DerivedModel&) = delete;
  NBmodel* get() const { return model_; }

 private:
  NBmodel* model_;
};

}  // namespace

void writeDual(KSTTYPE& ks) {
  if (ks.model.hidden != 0) return ERRMSH(ks, msg::HiddenModel);
  if (ks.objects->matrix == nullptr) return ERRMSH(ks, msg::CommandDisregarded);
  if (ks.stochastic.stageCount >= 0) return ERRMSH(ks, msg::DualOfNonlinearModel);
  if (const int status = loadNames(ks, false))
    return ERRMSH(ks, status == 1 ? msg::GeneratorOutOfMemory : msg::SolverLibraryFailed);
  int code = 0;
  const DerivedModel dual(NBcreateModel(ks.objects->environment, &code));
  if (solverFailed(ks, code, "NBcreateModel")) return ERRMSH(ks, msg::SolverLibraryFailed);
  code = NBgetDualModel(ks.objects->solverModel, dual.get());
  if (code == NB_ERR_NOT_LINEAR) return ERRMSH(ks, msg::DualOfNonlinearModel);
  if (solverFailed(ks, code, "NBgetDualModel")) return ERRMSH(ks, msg::SolverLibraryFailed);
  writeBlank(ks);
  listModel(ks, dual.get(), std::string(GETTITLE(ks)));
  writeBlank(ks);
}

}  // namespace karst
