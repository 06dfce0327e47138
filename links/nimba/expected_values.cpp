/*
 * Computes what scenarios cost when each is solved by itself, weighted by probability, and the
 * plan that suits the average scenario. If linear parts are given, they solve the scenarios;
 * otherwise a model is written and solved for each one. A plan fixes the first columns in either
 * case, so the same function tells how the scenarios fare under it. Callers have to look at the
 * result as well as the code, because a scenario without an optimum leaves the expected value
 * unset even when NB_OK is returned.
 */
#include "links/nimba/expected_values.h"

#include <algorithm>
#include <climits>
#include <cmath>

#include "links/nimba/stand_in.h"

namespace karst::nimba {
namespace {

bool isOptimum(int status) {
  return status == NB_STATUS_OPTIMAL || status == NB_STATUS_LOCAL_OPTIMAL;
}

int solveLinearParts(const NBmodel& model, LinearParts& parts, const std::vector<double>* plan,
                     RunWatch& watch, ScenariosAlone& result) {
  std::vector<double> values(parts.count());
  // Everything counts as failed until its answer arrives. Answers are stored by part number, so
  // their order doesn't matter.
  std::vector<LinearParts::Outcome> outcomes(parts.count(), LinearParts::Outcome::Failed);
  const int code =
      parts.solve(plan ? plan->data() : nullptr, false, 1, watch, [&](int, int part, auto& answer) {
        values[part] = answer.value;
        outcomes[part] = answer.outcome;
      });
  const auto infeasible = std::find(outcomes.begin(), outcomes.end(), LinearParts::Outcome::Infeasible);
  // The first infeasible part by number is reported, not the first that was found.
  if (infeasible != outcomes.end()) result.infeasible = static_cast<int>(infeasible - outcomes.begin());
  if (std::any_of(outcomes.begin(), outcomes.end(),
                  [](LinearParts::Outcome outcome) { return outcome != LinearParts::Outcome::Solved; }))
    return code;
  double sum = 0;
  for (int part = 0; part < parts.count(); ++part) sum += parts.probability(part) * values[part];
  result.expected = model.data.sense * sum;
  return code;
}

// A model of part of the scenarios, laid out like the whole.
std::unique_ptr<NBmodel> writePart(NBmodel& model, const ScenarioLayout& layout, ScenarioTree tree,
                                   int& code) {
  ScenarioLayout part{std::move(tree), {}, {}};
  // tree has been moved into part by now, so columns and rows must be laid out on part.tree.
  part.columns = layout.columns.on(part.tree);
  part.rows = layout.rows.on(part.tree);
  return writeEquivalent(model, part, code);
}

}  // namespace

int solveScenariosAlone(NBmodel& model, const ScenarioLayout& layout, LinearParts* parts,
                        const std::vector<double>* plan, RunWatch& watch, ScenariosAlone& result) {
  if (parts) return solveLinearParts(model, *parts, plan, watch, result);
  const int last = layout.tree.levels() - 1;
  double sum = 0;
  for (int scenario = 0; scenario < layout.tree.scenarios(); ++scenario) {
    int code = NB_OK;
    const auto alone = writePart(model, layout, layout.tree.under(last, scenario), code);
    if (code != NB_OK) return code;
    if (plan) {
      // Equal bounds fix the columns. The plan holds the columns of the first level, which come
      // first in the written model too.
      std::copy(plan->begin(), plan->end(), alone->data.lower.begin());
      std::copy(plan->begin(), plan->end(), alone->data.upper.begin());
    }
    if (watch.shallStop()) return watch.reason();
    if (const int stopped = solveStandIn(model, *alone)) return stopped;
    if (!isOptimum(alone->solution.status)) {
      // Other outcomes, such as an unbounded scenario, end the loop as well but name no scenario.
      if (alone->solution.status == NB_STATUS_INFEASIBLE) result.infeasible = scenario;
      return NB_OK;
    }
    // Probabilities 0.25 and 0.75 with objectives 100 and 200 give 175.
    sum += layout.tree.probability(scenario) * alone->solution.objective;
  }
  result.expected = sum;
  return NB_OK;
}

// Solves the average scenario and keeps the columns of level 0. An empty plan means that the model
// couldn't be written or has no optimum.
std::vector<double> planForMean(NBmodel& model, const ScenarioLayout& layout) {
  int code = NB_OK;
  const auto mean = writePart(model, layout, layout.tree.average(), code);
  if (code != NB_OK || solveStandIn(model, *mean) != NB_OK || !isOptimum(mean->solution.status)) return {};
  std::vector<double> plan = mean->solution.primal;
  plan.resize(layout.columns.membersAt(0));
  for (size_t j = 0; j < plan.size(); ++j)
    if (mean->data.columnType[j] != 'C') plan[j] = std::round(plan[j]);
  return plan;
}

}  // namespace karst::nimba
