/*
 * Divides a model into parts that share no row, product, function or set, solves each as a model
 * of its own and puts the points together. componentsOf numbers the groups of columns, split
 * builds a model for each, and join adds up the results. solveByComponents calls the given solver
 * in rounds with growing work, each component starting from its last point. It returns nothing
 * when the model isn't worth dividing or can't be, and the caller must then solve it whole.
 */
#include "links/nimba/integer/components.h"

#include <algorithm>
#include <map>
#include <numeric>

#include "links/nimba/incumbent.h"
#include "links/nimba/integer/integer.h"
#include "links/nimba/integer/k_best.h"
#include "links/nimba/parameters.h"
#include "links/nimba/point_evaluation.h"
#include "links/nimba/rows/groups.h"
#include "links/nimba/rows/matrix.h"
#include "links/nimba/rows/nonlinear.h"
#include "links/nimba/runs/node_limit.h"

namespace karst::nimba {
namespace {

// One part of the model. A column's position in columns is its number in the part's own model, so
// the order must stay as split made it.
struct Component {
  std::vector<int> columns, rows;  // of the whole model
  std::unique_ptr<NBmodel> model;
  // Proved optimal, at least locally; such a component is skipped in later rounds until the flag
  // is taken back.
  bool isSolved = false;
};

// An empty list does nothing: front() is read only inside the loop.
void joinAll(Groups& groups, const std::vector<int>& columns) {
  for (const int column : columns) groups.join(columns.front(), column);
}

// By column, the number of its component; `count` is how many there are. Only those with an integer column
// count, in continuous models those with several nonlinear ones; all other columns belong to the first.
std::vector<int> componentsOf(const NBmodel& model, int& count) {
  const ModelData& data = model.data;
  Groups groups(data.columns);
  // Joining each column of a row with the first one seen is enough to connect the whole row.
  std::vector<int> first(data.rows, -1);  // by row: a column in it
  const auto joinInRow = [&](int row, int column) {
    if (first[row] < 0) first[row] = column;
    groups.join(first[row], column);
  };
  for (int j = 0; j < data.columns; ++j)
    for (int k = data.matrix.start[j]; k < data.matrix.start[j + 1]; ++k) joinInRow(data.matrix.row[k], j);
  for (const QuadraticTerm& term : data.quadratic) {
    groups.join(term.column1, term.column2);
    if (term.row >= 0) joinInRow(term.row, term.column1);
  }
  // A function in a row ties all its columns together, but in the objective only those within one
  // summand: x * y + z * z leaves z apart from x and y.
  for (const RowFunction& function : rowFunctions(model)) {
    if (function.row >= 0)
      for (const int column : function.columns) joinInRow(function.row, column);
    else
      for (const Summand& summand : function.summands)
        joinAll(groups, partOf(function, {&summand, 1}).columns);
  }
  for (const SpecialSet& set : data.sets) joinAll(groups, set.columns);
  for (const AllDifferent& set : data.allDifferent) joinAll(groups, set.columns);

  std::vector<int> number(data.columns, -1), result(data.columns);  // by the column that represents a group
  std::vector<int> decisive = nonlinearColumns(model), members(data.columns);
  // Counts the nonlinear columns of each group. A group with a single one isn't reason enough to
  // divide a continuous model, so it is dropped in the next step.
  for (const int j : decisive) ++members[groups.find(j)];
  std::erase_if(decisive, [&](int j) { return members[groups.find(j)] == 1; });
  // With integer columns these alone decide, and the nonlinear list is replaced.
  if (isDiscrete(data)) {
    decisive.resize(data.columns);
    std::iota(decisive.begin(), decisive.end(), 0);
    std::erase_if(decisive, [&](int j) { return data.columnType[j] == 'C'; });
  }
  count = 0;
  // A fixed column opens no component, since nothing is left to decide there.
  for (const int j : decisive)
    if (int& known = number[groups.find(j)]; known < 0 && data.lower[j] < data.upper[j]) known = count++;
  // Groups without a number go to component 0. With the groups {0, 1}, {2} and {3, 4} and integer
  // columns 0 and 3, the columns get 0, 0, 0, 1, 1.
  for (int j = 0; j < data.columns; ++j) result[j] = std::max(number[groups.find(j)], 0);
  return result;
}

// Quadratic terms, sets and semicontinuous limits, each to the component of its columns.
void distributeTerms(const ModelData& data, const std::vector<int>& component, const std::vector<int>& place,
                     const std::vector<int>& rowPlace, std::vector<Component>& components) {
  // Looking at one column is enough, because componentsOf has put all columns of a term or set
  // into the same component.
  const auto partWith = [&](int column) -> ModelData& { return components[component[column]].model->data; };
  // Takes the set by value, so the whole model's own set keeps its numbers.
  const auto moved = [&](auto set) {
    for (int& column : set.columns) column = place[column];
    return set;
  };
  for (const QuadraticTerm& term : data.quadratic)
    partWith(term.column1)
        .quadratic.push_back({term.row < 0 ? -1 : rowPlace[term.row], place[term.column1],
                              place[term.column2], term.coefficient});
  for (const SemiContinuous& semi : data.semiContinuous)
    partWith(semi.column).semiContinuous.push_back({place[semi.column], semi.lower, semi.upper});
  for (const SpecialSet& set : data.sets)
    if (!set.columns.empty()) partWith(set.columns[0]).sets.push_back(moved(set));
  for (const AllDifferent& set : data.allDifferent)
    if (!set.columns.empty()) partWith(set.columns[0]).allDifferent.push_back(moved(set));
}

// Each summand goes to the component of its columns.
void distributeFunctions(const Nonlinear& nonlinear, const std::vector<int>& component,
                         const std::vector<int>& place, const std::vector<int>& rowPlace,
                         std::vector<Component>& components) {
  std::vector<std::shared_ptr<Nonlinear>> parts(components.size());
  for (const RowFunction& function : nonlinear.functions) {
    std::map<int, std::vector<Summand>> summands;
    for (const Summand& summand : function.summands) {
      const std::vector<int> columns = partOf(function, {&summand, 1}).columns;
      summands[columns.empty() ? 0 : component[columns[0]]].push_back(summand);
    }
    for (const auto& [which, own] : summands) {
      RowFunction part = partOf(function, own);
      // A linear term names its column by position in function.columns, which differs in the part.
      // With columns {2, 5, 9} in the function and {5, 9} in the part, position 2 means column 9
      // and becomes position 1. The binary search needs part.columns in ascending order.
      for (const LinearTerm& term : function.linear) {
        const auto column = std::ranges::lower_bound(part.columns, function.columns[term.column]);
        if (column != part.columns.end() && *column == function.columns[term.column])
          part.linear.push_back({static_cast<int>(column - part.columns.begin()), term.coefficient});
      }
      findSecondDerivatives(part);
      part.row = function.row < 0 ? -1 : rowPlace[function.row];
      // Only now, since the search above compares numbers of the whole model. Numbers within a
      // component rise with the original ones, so the list stays sorted.
      for (int& column : part.columns) column = place[column];
      if (!parts[which]) parts[which] = std::make_shared<Nonlinear>();
      parts[which]->functions.push_back(std::move(part));
    }
  }
  // A component without functions gets a null pointer, as a model without nonlinear parts has.
  for (size_t i = 0; i < parts.size(); ++i) components[i].model->nonlinear = std::move(parts[i]);
}

// Empty if a component can't be loaded.
std::vector<Component> split(NBmodel& model, const std::vector<int>& component, int count) {
  const ModelData& data = model.data;
  std::vector<Component> components(count);
  // Zero at first, so a row without any column falls to component 0.
  std::vector<int> place(data.columns), rowPlace(data.rows), ofRow(data.rows);
  for (int j = 0; j < data.columns; ++j) {
    std::vector<int>& columns = components[component[j]].columns;
    place[j] = static_cast<int>(columns.size());
    columns.push_back(j);
    for (int k = data.matrix.start[j]; k < data.matrix.start[j + 1]; ++k)
      ofRow[data.matrix.row[k]] = component[j];
  }
  // A row may hold nothing but products or a function, in which case the matrix didn't tell where
  // it belongs.
  for (const QuadraticTerm& term : data.quadratic)
    if (term.row >= 0) ofRow[term.row] = component[term.column1];
  for (const RowFunction& function : rowFunctions(model))
    if (function.row >= 0) ofRow[function.row] = component[function.columns[0]];
  for (int i = 0; i < data.rows; ++i) components[ofRow[i]].rows.push_back(i);
  for (Component& one : components) {
    one.model = std::make_unique<NBmodel>();
    one.model->env = model.env;
    one.model->parameters = model.parameters;
    one.model->workAllowed = model.workAllowed;
    one.model->callback = model.callback;
    one.model->callbackData = model.callbackData;
    one.model->usercalc = model.usercalc;
    one.model->usercalcData = model.usercalcData;
    // Also fills rowPlace for the rows of this component. Terms and functions can be distributed
    // only after this loop, when the places of all rows are known.
    one.model->data = partOf(data, one.rows, one.columns, rowPlace);
  }
  distributeTerms(data, component, place, rowPlace, components);
  for (Component& one : components)
    if (finishLoad(*one.model, false) != NB_OK) return {};
  if (model.nonlinear) distributeFunctions(*model.nonlinear, component, place, rowPlace, components);
  return components;
}

// Puts the components' solutions together; false while one of them has none.
bool join(NBmodel& model, const std::vector<Component>& components, Solution& solution) {
  const ModelData& data = model.data;
  solution = {
      {.solved = true, .integer = isDiscrete(data), .status = NB_STATUS_OPTIMAL, .bound = data.constant}};
  solution.primal.resize(data.columns);
  for (const Component& one : components) {
    const Solution& part = one.model->solution;
    if (part.primal.empty()) return false;
    for (size_t j = 0; j < one.columns.size(); ++j) solution.primal[one.columns[j]] = part.primal[j];
    // Each bound contains its component's constant, which must not count in the sum. With constant
    // 5 in the whole model, bounds of 7 and 3 and no constants in the parts give 15. Once the
    // parts carry the others' objectives, 8 and 12, their bounds are both 15 and the sum is again
    // 5 + 7 + 3.
    solution.bound += part.bound - one.model->data.constant;
    solution.nodes += part.nodes;
    solution.simplexIterations += part.simplexIterations;
    solution.nonlinearIterations += part.nonlinearIterations;
    // Only lowers an optimal status: one unsolved component makes the whole merely feasible,
    // whatever the others reached.
    if (part.status == NB_STATUS_LOCAL_OPTIMAL && solution.status == NB_STATUS_OPTIMAL)
      solution.status = NB_STATUS_LOCAL_OPTIMAL;
    if (!one.isSolved) solution.status = NB_STATUS_FEASIBLE;
  }
  // One infinite part leaves the whole without a bound, so finite shares are wiped out: minus
  // infinity when minimising, plus infinity when maximising.
  if (isInfinite(solution.bound)) solution.bound = -data.sense * NB_INFINITY;
  return describePoint(model, data, solution);
}

// These limits are meant for the whole model, but each component gets a copy of the parameters and
// would use up the full number by itself.
bool hasLimitOfSteps(const NBmodel& model) {
  return realParameter(model, Parameter::MipIterationLimit) >= 0 ||
         intParameter(model, Parameter::SimplexIterationLimit) >= 0 ||
         intParameter(model, Parameter::NonlinearIterationLimit) >= 0;
}

}  // namespace

std::optional<int> solveByComponents(NBmodel& model, RunWatch& watch,
                                     const std::function<int(NBmodel&, RunWatch&)>& solve) {
  const ModelData& data = model.data;
  // Small linear and convex problems are solved sooner than divided, and so are those solved by tangents.
  const bool isLinear = !isNonlinear(model);
  // Cones, matrices and excluded points could tie columns together in ways componentsOf doesn't
  // look at, and a cutoff speaks of the whole objective, not of one component's share.
  if (((model.nonlinear || isSmall(model)) && (isLinear || isConvex(model))) || !model.excluded.empty() ||
      !data.cones.empty() || !data.matrices.empty() || !isInfinite(userCutoff(model)) ||
      hasLimitOfSteps(model))
    return {};
  int count = 0;
  const std::vector<int> component = componentsOf(model, count);
  if (count < 2) return {};
  std::vector<Component> components = split(model, component, count);
  if (components.empty()) return {};

  // In rounds, so that each component has a solution soon: then there is one for the whole model.
  Solution best;
  bool hasWholeObjective = false;  // each component has the others' objectives as its constant
  // The rounds allow 0.5, 2, 8, 32 and so on, so an easy component isn't kept waiting long by a
  // hard one.
  for (double work = 0.5; !watch.isOver(); work *= 4) {
    bool isOver = true;
    for (Component& one : components) {
      if (one.isSolved) continue;
      // A copy, because solve overwrites the model's solution and may end with a worse point than
      // it had.
      Solution known = one.model->solution;
      if (!known.primal.empty()) one.model->data.start = known.primal;
      RunWatch turn(*one.model, watch, work);
      const int code = solve(*one.model, turn);
      Solution& found = one.model->solution;
      // One component without a solution settles it for the whole model.
      if (code == NB_OK && found.status == NB_STATUS_INFEASIBLE) {
        model.solution = std::move(found);
        model.solution.primal.clear();
        return code;
      }
      one.isSolved =
          code == NB_OK && (found.status == NB_STATUS_OPTIMAL || found.status == NB_STATUS_LOCAL_OPTIMAL);
      if (!one.isSolved) {
        // Running out of its share of work is the only ending that another round can mend. An
        // unbounded component, or an error while time is left, gives up the division.
        if (code == NB_OK || (code != NB_ERR_TIME_LIMIT && !watch.isOver())) return {};
        isOver = false;
        if (isBetter(data, known, found)) found = std::move(known);
      }
      if (watch.isOver()) break;
    }
    // Fails until each component has a point, so nothing is shown before that.
    if (join(model, components, best)) {
      model.solution = best;
      if (isOver && (hasWholeObjective || isProved(model, best))) return NB_OK;
      // Gaps relative to each component's own objective are too large for the whole where these cancel out.
      if (isOver)
        for (Component& one : components) {
          Solution& part = one.model->solution;
          // Suppose the objectives are 1000 and -999, together 1. A relative gap of 0.0001 allows
          // 0.1 in the first component, a tenth of the whole. With -999 as its constant the first
          // has objective 1, and the same gap allows only 0.0001.
          const double others = one.model->data.constant = best.objective - part.objective;
          part.objective += others;
          part.bound += others;
          // Solved once more with the new constant, starting from the point already found.
          one.isSolved = false;
        }
      hasWholeObjective = isOver;
      showSolution(model, watch, best.primal);
    }
  }
  // No point for the whole model was ever put together, so nothing half-filled is left behind.
  if (best.primal.empty()) model.solution = {};
  return watch.reason();
}

}  // namespace karst::nimba
