/*
 * Solves a stochastic model by writing out one ordinary model with a copy of rows and columns for
 * the scenarios, and solving that. NBsolveSP checks its input, drops the previous result and lets
 * solveStochastic() lay out the scenarios; solveEquivalent() then writes, solves and copies back.
 * The result hangs on the model before the solve begins, so status and layout can be read even if
 * it ends early.
 */
#include "links/nimba/guarded_call.h"
#include "links/nimba/parameters.h"
#include "links/nimba/stochastic_solution.h"

namespace karst::nimba {
namespace {

// Hands the host's callback what happens in a model that stands in for the host's.
class StandIn {
 public:
  // The other model keeps a pointer to this object, which therefore can't be copied.
  StandIn(NBmodel& host, NBmodel& other) : host_(host), other_(other) {
    other.callback = [](NBmodel* model, int location, void* self) {
      return static_cast<StandIn*>(self)->tell(*model, location);
    };
    other.callbackData = this;
  }
  // The equivalent lives on in the solution after this object is gone, so its callback must not
  // point here any longer.
  ~StandIn() { other_.callback = nullptr; }
  StandIn(const StandIn&) = delete;

 private:
  int tell(const NBmodel& model, int location) {
    // The host's callback gets the host's model, with the progress of the one being solved; its
    // answer goes back and can stop that solve.
    host_.progress = model.progress;
    return callbackStops(host_, location);
  }
  NBmodel& host_;
  NBmodel& other_;
};

int solveOrdinary(NBmodel& model, int* status) {
  return isDiscrete(model.data) ? NBsolveMIP(&model, status) : NBoptimize(&model, NB_METHOD_FREE, status);
}

// Leaves `to` empty if there are too few values, and drops what follows the copies.
void takeCopies(const std::vector<double>& from, const Copies& copies, std::vector<double>& to) {
  if (from.size() >= static_cast<size_t>(copies.total()))
    to.assign(from.begin(), from.begin() + copies.total());
}

int solveEquivalent(NBmodel& model, StochasticSolution& solution) {
  int code = NB_OK;
  if (callbackStops(model, NB_AT_EQUIVALENT_START)) return NB_ERR_INTERRUPTED;
  solution.equivalent = writeEquivalent(model, solution.layout, code);
  callbackStops(model, NB_AT_EQUIVALENT_END);
  if (code != NB_OK) return code;
  NBmodel& equivalent = *solution.equivalent;
  const StandIn relay(model, equivalent);
  // The code is returned only after the copying, so an interrupted solve still hands over what it
  // found.
  code = solveOrdinary(equivalent, &solution.status);
  const Solution& found = equivalent.solution;
  solution.objective = found.objective;
  solution.infeasibility = found.infeasibility;
  takeCopies(found.primal, solution.layout.columns, solution.primal);
  takeCopies(found.reducedCost, solution.layout.columns, solution.reducedCost);
  takeCopies(found.dual, solution.layout.rows, solution.dual);
  return code;
}

int solveStochastic(NBmodel& model) {
  auto solution = std::make_shared<StochasticSolution>();
  solution->layout = layOutScenarios(model);
  model.scenarios = solution;
  return solveEquivalent(model, *solution);
}

}  // namespace
}  // namespace karst::nimba

using namespace karst::nimba;

extern "C" {

int NBsolveSP(NBmodel* model, int* status) {
  if (!model) return NB_ERR_ARGUMENT;
  if (model->solution.status == NB_STATUS_UNLOADED) return NB_ERR_EMPTY_MODEL;
  if (model->data.stochastic.stages < 1) return NB_ERR_NO_DATA;
  model->scenarios.reset();
  const int code = guardedCall([&] { return solveStochastic(*model); });
  // Without scenarios, the call ended before the layout was ready.
  if (status) *status = model->scenarios ? model->scenarios->status : int{NB_STATUS_UNKNOWN};
  return code;
}

}  // extern "C"
