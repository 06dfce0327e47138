#include "links/nimba/answer_gate.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>

#include "links/nimba/forms/discrete_form.h"
#include "links/nimba/integer/tried_decisions.h"
#include "links/nimba/linear/linear.h"
#include "links/nimba/nonlinear/optimum_finish.h"
#include "links/nimba/nonlinear/point_figures.h"
#include "links/nimba/parameters.h"

namespace karst::nimba {
namespace {

// Holds points against the model as it was handed in.
class Gate {
 public:
  explicit Gate(NBmodel& model)
      : model_(model), data_(model.data), isLinear_(!model.nonlinear && data_.quadratic.empty()) {}

  // Whether the point keeps all rows, limits and sets. Its objective becomes what the formula gives.
  bool holds(Solution& point) {
    if (!describe(point)) return false;
    for (int j = 0; j < data_.columns; ++j)
      if (data_.columnType[j] != 'C' && std::abs(point.primal[j] - std::round(point.primal[j])) > 1e-4)
        return false;
    return point.relativeInfeasibility <= allowedMiss(model_) && keepsSets(data_, point.primal);
  }

  // The same for the point as readers see it: behind a leap, it may be worth something else. The point
  // becomes what they see where it fails, as long as that keeps all rows.
  bool holdsAsRead(Solution& point) {
    const auto isSame = [&](double a, double b, double room) {
      return std::abs(a - b) <= room * std::max(1.0, std::abs(a));
    };
    Solution exact, read;
    exact.primal = point.primal;
    read.primal = asRead(data_, point.primal);
    const bool asFound = holds(exact) && isSame(exact.objective, point.objective, 1e-6);
    if (isLinear_ && asFound) return true;
    const bool asRead = holds(read);
    if (asFound && (!asRead || isSame(exact.objective, read.objective, 1e-4))) return true;
    if (!asRead) return false;
    const bool isMoved = isSame(read.objective, point.objective, 1e-6);
    point.primal = std::move(read.primal);
    point.slack = std::move(read.slack);
    point.objective = read.objective;
    point.infeasibility = read.infeasibility;
    return isMoved;
  }

  bool isLinear() const { return isLinear_; }

 private:
  bool describe(Solution& point) {
    if (!isLinear_) {
      ProblemEvaluation evaluation(model_, data_);
      return describeValues(data_, evaluation, point);
    }
    std::vector<double> rows(data_.rows);
    point.objective = data_.constant;
    for (int j = 0; j < data_.columns; ++j) {
      point.objective += data_.cost[j] * point.primal[j];
      for (int k = data_.matrix.start[j]; k < data_.matrix.start[j + 1]; ++k)
        rows[data_.matrix.row[k]] += data_.matrix.value[k] * point.primal[j];
    }
    measureMisses(data_, rows, point);
    return true;
  }

  NBmodel& model_;
  const ModelData& data_;
  const bool isLinear_;
};

bool isPlan(const Solution& solution) {
  const int status = solution.status;
  return !solution.primal.empty() && (status == NB_STATUS_OPTIMAL || status == NB_STATUS_BASIC_OPTIMAL ||
                                      status == NB_STATUS_NEAR_OPTIMAL || status == NB_STATUS_LOCAL_OPTIMAL ||
                                      status == NB_STATUS_FEASIBLE);
}

}  // namespace

double allowedMiss(const NBmodel& model) {
  return 10 * std::max({1e-7, realParameter(model, Parameter::LinearFeasibility),
                        realParameter(model, Parameter::NonlinearFeasibility)});
}

void noteRefusal() {
#ifdef KARST_PLAIN_WAYS
  std::fprintf(stderr,
               "The way to this solution needs mending: it breaks a row or misses its own objective.\n");
  std::abort();
#endif
}

int searchThroughGate(NBmodel& model, const std::function<int(bool)>& search) {
  const RunWatch clock(model, 0);
  const int result = search(false);
  Solution& solution = model.solution;
  goWhereRowsTouch(model, solution);
  Gate gate(model);
  if (!isPlan(solution) || gate.holdsAsRead(solution)) return result;
  if (result == NB_OK) noteRefusal();

  // What can be kept of it: a plan whose objective nobody has searched for.
  Solution kept = std::move(solution);
  if (!gate.holds(kept) && gate.isLinear())
    completePlan(model, fixDecisions(model.data, kept.primal), kept.primal);
  const bool isKept = gate.holds(kept);
  kept.status = NB_STATUS_FEASIBLE;
  kept.bound = -model.data.sense * NB_INFINITY;
  kept.dual.clear();
  kept.reducedCost.clear();

  solution = {};
  solution.status = NB_STATUS_UNKNOWN;
  int code = result;
  if (result == NB_OK) {
    constexpr double off = 1;
    const ParameterValues parameters = model.parameters;
    model.parameters[static_cast<int>(Parameter::Linearization)] = off;
    model.parameters[static_cast<int>(Parameter::GlobalLook)] = 0;
    for (const Parameter limit : {Parameter::TimeLimit, Parameter::MipTimeLimit, Parameter::GlobalTimeLimit})
      if (const int seconds = intParameter(model, limit); seconds > 0)
        model.parameters[static_cast<int>(limit)] = std::max(1.0, seconds - clock.secondsUsed());
    code = search(true);
    model.parameters = parameters;
  }
  const bool isPassed = isPlan(solution) && gate.holdsAsRead(solution);
  if (isPassed && (!isKept || model.data.sense * (solution.objective - kept.objective) <= 0)) return code;
  if (isKept) {
    solution = std::move(kept);
    return result;
  }
  if (isPlan(solution)) solution = {}, solution.status = NB_STATUS_UNKNOWN;
  return code;
}

}  // namespace karst::nimba
