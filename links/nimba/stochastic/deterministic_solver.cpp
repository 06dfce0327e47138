/*
 * Runs one derived model with the limits and the callback of its host. The remaining time and the
 * iteration limit are written into the model's parameters, then a host parameter and the kind of
 * the model choose the solver. All solves of one object share stopped_, so a stop also reaches
 * those that run on other threads or start later.
 */
#include "links/nimba/stochastic/deterministic_solver.h"

#include <algorithm>
#include <cmath>

#include "links/nimba/parameters.h"

namespace karst::nimba {
namespace {

// A value of the parameter StochasticSolver; the others are methods of NBoptimize.
constexpr int SEARCH_GLOBALLY = 7;

}  // namespace

int DeterministicSolver::solve(NBmodel& model) {
  const auto limit = [&](Parameter id, double value) { model.parameters[static_cast<int>(id)] = value; };
  const double seconds = watch_.secondsLeft();
  // Rounded up to whole seconds and at least 1, so 0.2 seconds left give 1; without a time limit
  // it is -1.
  for (const Parameter id : {Parameter::TimeLimit, Parameter::MipTimeLimit, Parameter::GlobalTimeLimit})
    limit(id, seconds < NB_INFINITY ? std::max(1.0, std::ceil(seconds)) : -1);
  // A negative host limit leaves the model's own limits as they are.
  if (const int iterations = intParameter(host_, Parameter::StochasticIterationLimit); iterations >= 0) {
    limit(Parameter::SimplexIterationLimit, iterations);
    limit(Parameter::MipIterationLimit, iterations);
  }
  model.callback = [](NBmodel* solved, int location, void* data) {
    DeterministicSolver& self = *static_cast<DeterministicSolver*>(data);
    if (std::this_thread::get_id() == self.hostThread_) {
      self.host_.progress = solved->progress;
      if (callbackStops(self.host_, location)) self.stopped_ = true;
    }
    return self.stopped_ ? 1 : 0;
  };
  model.callbackData = this;
  const int method = intParameter(host_, Parameter::StochasticSolver);
  const int code = method == SEARCH_GLOBALLY ? NBsolveGOP(&model, nullptr)
                   : isDiscrete(model.data)  ? NBsolveMIP(&model, nullptr)
                                             : NBoptimize(&model, method, nullptr);
  // The callback works on this object, which the model may outlive.
  model.callback = nullptr;
  return code;
}

}  // namespace karst::nimba
