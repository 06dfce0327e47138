/*
 * Has the solver library derive a dual, a deterministic equivalent or the model of one scenario,
 * and lists it as numbered model text. Names are loaded into the library's model first, then the
 * new model is made and handed to listModel, which puts it in the place of the engine's own model
 * while sizes and text are made. DerivedModel deletes it at the end, and failures end in a
 * message.
 */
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
  // Measuring works on the generated model's data and matrix, so both are put back afterwards and
  // the engine goes on with the user's model.
  const Restore sizes(ks.generated);
  const Restore matrix(ks.objects->matrix);
  if (measureModel(ks) == 0) showModelSizes(ks);
}

/// Lists a model in the solver library with line numbers, as LOOK lists the user's own text.
void listModel(KSTTYPE& ks, NBmodel* model, const std::string& title) {
  constexpr int lineNumber = 8;
  // Lines are made 8 characters shorter than LINLEN, to leave room for the number and bracket in
  // front.
  ModelLines lines(integerOption(ks, opt::LINLEN) - lineNumber);
  {
    // Measuring and writing take the model from solverModel. The block ends before the listing
    // starts, so the user's model is back in place whatever happens during the output.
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

/// Lists what the solver library makes of a stochastic model. `make` gets the library's code; `failure` tells
/// that it couldn't.
template <class Make>
void listDerived(KSTTYPE& ks, std::string_view caption, Make make, int failure, const std::string& title) {
  // Ties the status text to the scope, so that each of the returns below unlocks it.
  struct Caption {
    Caption(KSTTYPE& ks, std::string_view text) { lockStatusText(ks, text); }
    ~Caption() { unlockStatusText(""); }
  } const shown(ks, caption);
  if (const int status = loadNames(ks, false))
    return showMessage(ks, status == 1 ? msg::GeneratorOutOfMemory : msg::SolverLibraryFailed);
  int code = 0;
  // The model has an owner before the code is looked at, so it is deleted on the error path too.
  const DerivedModel derived(make(code));
  if (solverFailed(ks, code, "") || derived.get() == nullptr) return showMessage(ks, failure);
  listModel(ks, derived.get(), title);
}

bool isStochastic(KSTTYPE& ks) {
  if (ks.stochastic.stageCount >= 0) return true;
  showMessage(ks, msg::NotStochastic);
  return false;
}

}  // namespace

void writeDual(KSTTYPE& ks) {
  if (ks.objects->matrix == nullptr) return showMessage(ks, msg::CommandDisregarded);
  if (ks.stochastic.stageCount >= 0) return showMessage(ks, msg::DualOfNonlinearModel);
  if (const int status = loadNames(ks, false))
    return showMessage(ks, status == 1 ? msg::GeneratorOutOfMemory : msg::SolverLibraryFailed);
  int code = 0;
  // The library fills an existing model with the dual, so an empty one is created first; the other
  // derivations return a new model themselves.
  const DerivedModel dual(NBcreateModel(ks.objects->environment, &code));
  if (solverFailed(ks, code, "NBcreateModel")) return showMessage(ks, msg::SolverLibraryFailed);
  code = NBgetDualModel(ks.objects->solverModel, dual.get());
  // Tested before solverFailed, so that a nonlinear model gets its own message instead of the
  // general one for the library.
  if (code == NB_ERR_NOT_LINEAR) return showMessage(ks, msg::DualOfNonlinearModel);
  if (solverFailed(ks, code, "NBgetDualModel")) return showMessage(ks, msg::SolverLibraryFailed);
  writeBlank(ks);
  listModel(ks, dual.get(), std::string(modelTitle(ks)));
  writeBlank(ks);
}

void writeDeterministicEquivalent(KSTTYPE& ks) {
  if (!isStochastic(ks)) return;
  listDerived(
      ks, "Generating deterministic equivalent...",
      [&](int& code) { return NBgetDeteqModel(ks.objects->solverModel, 1, &code); },
      msg::NoDeterministicEquivalent, std::string(modelTitle(ks)));
}

void writeScenarioModel(KSTTYPE& ks, int scenario) {
  if (!isStochastic(ks)) return;
  double count = 0;
  const int code = NBgetStocInfo(ks.objects->solverModel, NB_STOC_SCENARIOS, 0, &count);
  if (solverFailed(ks, code, "NBgetStocInfo")) return showMessage(ks, msg::SolverLibraryFailed);
  // Users count scenarios from 1 and the library from 0, so scenario 3 is asked for as 2 below.
  // The library reports the count as a double.
  if (scenario < 1 || scenario > count) {
    ks.message.number1 = scenario;
    return showMessage(ks, msg::ScenarioOutOfRange);
  }
  std::string title(modelTitle(ks));
  // Gives "PLANT - Scenario 3" for a model titled PLANT and "Scenario 3" for one without a title.
  if (!title.empty()) title += " - ";
  writeBlank(ks);
  listDerived(
      ks, "Generating scenario...",
      [&](int& error) { return NBgetScenarioModel(ks.objects->solverModel, scenario - 1, &error); },
      msg::NoScenarioModel, title + "Scenario " + std::to_string(scenario));
  writeBlank(ks);
}

}  // namespace karst
