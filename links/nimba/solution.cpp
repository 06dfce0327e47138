/*
 * Answers the host's questions about a model through plain C functions that give NB_OK or an error
 * code. Most of them only read what the last solve left in `model->solution`, and the vector
 * getters share one checked copy routine. The functions for integer models first test the
 * solution's `integer` flag and then hand over to the general ones. Duals are the exception: they
 * may be computed here on request, in the model's natural units where such a form exists. Item
 * queries, also those from callbacks, end in NBgetInfo, which reads the model's data, its solution
 * and the progress of the current run.
 */
#include <algorithm>

#include "links/nimba/data_output.h"
#include "links/nimba/forms/natural_units.h"
#include "links/nimba/integer/integer.h"
#include "links/nimba/parameters.h"
#include "links/nimba/relations/duals.h"
#include "links/nimba/rows/nonlinear.h"

namespace karst::nimba {
namespace {

// The two member pointers choose which size and which vector are meant, so one routine serves
// primal values, slacks, duals and reduced costs. The caller's array must have room for the whole
// vector, as its length isn't passed.
int copyOut(const NBmodel* model, int ModelData::*count, const std::vector<double> Solution::*values,
            double* output) {
  if (!model || !output) return NB_ERR_ARGUMENT;
  const std::vector<double>& held = model->solution.*values;
  // An empty vector is an error only if the model has such rows or columns. With 0 rows, asking
  // for slacks gives NB_OK and writes nothing; with 3 rows and no slacks held, it gives
  // NB_ERR_NO_SOLUTION.
  if (!model->solution.solved || (held.empty() && model->data.*count > 0)) return NB_ERR_NO_SOLUTION;
  std::copy(held.begin(), held.end(), output);
  return NB_OK;
}

// `compute` gives false where it finds none.
bool computeInNaturalUnits(NBmodel& model, Solution& solution,
                           const std::function<bool(NBmodel&, Solution&)>& compute) {
  // Without a converted form, `compute` works directly on the caller's solution. Otherwise it
  // works on the form's own model and solution.
  std::optional<NaturalUnits> form = naturalUnits(model);
  if (!form) return compute(model, solution);
  form->presolve(solution);
  const bool isComputed = compute(form->model, form->model.solution);
  // The result is taken back only on success, so a failed computation in the form leaves the
  // caller's solution as it was.
  if (isComputed) solution = form->restored();
  return isComputed;
}

// Counts the columns of each row function; a negative row marks the objective. A column that
// occurs in two functions counts twice: with 3 columns in the objective and 2 in row 0, the count
// is 5 with the objective and 2 without.
int nonlinearNonzeros(const NBmodel& model, bool withObjective) {
  int count = 0;
  for (const RowFunction& function : rowFunctions(model))
    if (withObjective || function.row >= 0) count += static_cast<int>(function.columns.size());
  return count;
}

}  // namespace
}  // namespace karst::nimba

using namespace karst::nimba;

extern "C" {

// Needs no finished solve: the status also tells whether a model is loaded at all.
int NBgetSolutionStatus(NBmodel* model, int* status) {
  if (!model || !status) return NB_ERR_ARGUMENT;
  *status = model->solution.status;
  return NB_OK;
}

int NBgetMIPSolutionStatus(NBmodel* model, int* status) {
  return NBgetSolutionStatus(model, status);
}

int NBgetObjective(NBmodel* model, double* objective) {
  if (!model || !objective) return NB_ERR_ARGUMENT;
  if (!model->solution.solved) return NB_ERR_NO_SOLUTION;
  *objective = model->solution.objective;
  return NB_OK;
}

int NBgetPrimalSolution(NBmodel* model, double* values) {
  return copyOut(model, &ModelData::columns, &Solution::primal, values);
}
int NBgetSlacks(NBmodel* model, double* slacks) {
  return copyOut(model, &ModelData::rows, &Solution::slack, slacks);
}
int NBgetDualSolution(NBmodel* model, double* duals) {
  return copyOut(model, &ModelData::rows, &Solution::dual, duals);
}
int NBgetReducedCosts(NBmodel* model, double* costs) {
  return copyOut(model, &ModelData::columns, &Solution::reducedCost, costs);
}

// Each output may be null and is then skipped. Nothing is written unless the model has been
// solved.
int NBgetSolutionInfo(NBmodel* model, int* method, int* status, double* objective, double* bound,
                      double* rowInfeasibility, double* integerInfeasibility, int* simplexIterations,
                      int* barrierIterations, int* nonlinearIterations, int* nodes, int* errorRow,
                      int* bestStart) {
  if (!model) return NB_ERR_ARGUMENT;
  const Solution& solution = model->solution;
  if (!solution.solved) return NB_ERR_NO_SOLUTION;
  if (method) *method = solution.method;
  if (status) *status = solution.status;
  if (objective) *objective = solution.objective;
  if (bound) *bound = solution.bound;
  if (rowInfeasibility) *rowInfeasibility = solution.infeasibility;
  if (integerInfeasibility) *integerInfeasibility = solution.integerInfeasibility;
  if (simplexIterations) *simplexIterations = solution.simplexIterations;
  if (barrierIterations) *barrierIterations = solution.barrierIterations;
  if (nonlinearIterations) *nonlinearIterations = solution.nonlinearIterations;
  if (nodes) *nodes = solution.nodes;
  if (errorRow) *errorRow = solution.errorRow;
  if (bestStart) *bestStart = solution.bestStart;
  return NB_OK;
}

int NBgetCurrentMIPSolutionInfo(NBmodel* model, int* status, double* objective, double* bound,
                                double* rowInfeasibility, double* integerInfeasibility,
                                int* simplexIterations, int* barrierIterations, int* nonlinearIterations,
                                int* nodes, int* activeNodes, int* bestStart, void*, void*, void*, void*,
                                void*, void*, void*, void*, void*, void*, void*, void*, void*, void*) {
  // A null model passes this test on purpose of the order: NBgetSolutionInfo below answers it with
  // NB_ERR_ARGUMENT.
  if (model && !model->solution.integer) return NB_ERR_NO_SOLUTION;
  // The number of open nodes is kept only in the progress, which is set to 0 active nodes when a
  // solve reports its end.
  if (model && activeNodes) *activeNodes = model->progress.active;
  return NBgetSolutionInfo(model, nullptr, status, objective, bound, rowInfeasibility, integerInfeasibility,
                           simplexIterations, barrierIterations, nonlinearIterations, nodes, nullptr,
                           bestStart);
}

// For callbacks: the values of the node that has brought the last solution.
int NBgetNodePrimalSolution(NBmodel* model, int, int, double* values) {
  return copyOut(model, &ModelData::columns, &Solution::primal, values);
}

// Either output may be null, so a caller can ask for the objective alone.
int NBgetMIPSolution(NBmodel* model, double* objective, double* values) {
  if (!model) return NB_ERR_ARGUMENT;
  if (!model->solution.integer || model->solution.primal.empty()) return NB_ERR_NO_SOLUTION;
  if (objective) *objective = model->solution.objective;
  return values ? NBgetPrimalSolution(model, values) : int{NB_OK};
}

int NBgetMIPSlacks(NBmodel* model, double* slacks) {
  return model && !model->solution.integer ? int{NB_ERR_NO_SOLUTION} : NBgetSlacks(model, slacks);
}

// Takes a point from the caller instead of the model's solution. `values` must hold one number per
// column, and the two output arrays are written only after the duals have been found.
int NBgetDualsAt(NBmodel* model, const double* values, double* duals, double* reducedCosts) {
  if (!model || !values || !duals || !reducedCosts) return NB_ERR_ARGUMENT;
  Solution point;
  point.primal.assign(values, values + model->data.columns);
  if (!computeInNaturalUnits(*model, point, computeDuals)) return NB_ERR_NO_SOLUTION;
  std::copy(point.dual.begin(), point.dual.end(), duals);
  std::copy(point.reducedCost.begin(), point.reducedCost.end(), reducedCosts);
  return NB_OK;
}

// Computes the duals at the first request and keeps them in the model's solution, so later calls
// just copy them.
int NBgetDualMIPsolution(NBmodel* model, double* values, double* duals, double* reducedCosts, int*, int*) {
  if (!model) return NB_ERR_ARGUMENT;
  Solution& solution = model->solution;
  if (!solution.integer || solution.primal.empty()) return NB_ERR_NO_SOLUTION;
  // Empty reduced costs mean that the duals are still to be computed; a solve clears them where
  // they no longer belong to its point. A model without columns never has any, hence the second
  // condition.
  if (solution.reducedCost.empty() && model->data.columns > 0) {
    RunWatch watch(*model, 0);
    // Computing duals may run a solver that reports progress. The state of the finished solve is
    // put back afterwards, whether or not that worked, so that NBgetInfo still shows it.
    const Progress solved = model->progress;
    // Stands for the nonlinear case, which only says whether it succeeded. The linear case
    // replaces it with its own code, and since that counts as computed only with NB_OK, a failure
    // can't return NB_OK.
    int code = NB_ERR_NO_SOLUTION;
    const bool isComputed = computeInNaturalUnits(*model, solution, [&](NBmodel& form, Solution& point) {
      // The test is on the model that `compute` receives, which may be the converted form rather
      // than the host's model.
      if (isNonlinear(form)) return computeDuals(form, point);
      code = computeFixedDuals(form, watch, point);
      return code == NB_OK;
    });
    model->progress = solved;
    if (!isComputed) return code;
  }
  if (values) std::copy(solution.primal.begin(), solution.primal.end(), values);
  if (duals) std::copy(solution.dual.begin(), solution.dual.end(), duals);
  if (reducedCosts) std::copy(solution.reducedCost.begin(), solution.reducedCost.end(), reducedCosts);
  return NB_OK;
}

// `output` has no type, so the caller must know which type belongs to each item. Items about the
// model's data and progress can be read at any time, while results mostly go through `setIf` and
// need a solved model.
int NBgetInfo(NBmodel* model, int item, void* output) {
  if (!model || !output) return NB_ERR_ARGUMENT;
  const ModelData& data = model->data;
  const Solution& solution = model->solution;
  const Progress& progress = model->progress;
  const InfoOutput to{output};
  // Gives NB_ERR_INFO_ITEM and leaves the output alone if there is no solve to speak of or the
  // value isn't known.
  const auto setIf = [&](bool isKnown, auto value) {
    return solution.solved && isKnown ? to.set(value) : int{NB_ERR_INFO_ITEM};
  };
  // An infeasible model can count as solved and yet have no point, so values that belong to a
  // point are tested separately.
  const bool hasPoint = !solution.primal.empty();
  switch (item) {
    case NB_INFO_ROWS:
      return to.set(data.rows);
    case NB_INFO_COLUMNS:
      return to.set(data.columns);
    case NB_INFO_NONZEROS:
      // The last entry of `start` is the number of entries in the linear matrix. With 10 of those
      // and row functions over 4 columns in all, this item gives 14, while NB_INFO_LOAD_NONZEROS
      // gives 10.
      return to.set(data.matrix.start.back() + nonlinearNonzeros(*model, false));
    case NB_INFO_GENERAL_INTEGERS:
      return to.set(countColumns(data, 'I'));
    case NB_INFO_BINARIES:
      return to.set(countColumns(data, 'B'));
    case NB_INFO_QUADRATIC_TERMS:
      return to.set(static_cast<int>(data.quadratic.size()));
    case NB_INFO_CONES:
      return to.set(static_cast<int>(data.cones.size()));
    case NB_INFO_CHANCE_SETS:
      return to.set(static_cast<int>(data.stochastic.chanceSets.size()));
    case NB_INFO_CODE_WORDS:
      return to.set(static_cast<int>(data.code.words.size()));
    case NB_INFO_NUMBERS:
      return to.set(static_cast<int>(data.code.numbers.size()));
    case NB_INFO_LOADED:
      return to.set(solution.status != NB_STATUS_UNLOADED ? 1 : 0);
    case NB_INFO_MODEL_CLASS:
      return to.set(modelClass(*model));
    case NB_INFO_LOAD_NONZEROS:
      return to.set(data.matrix.start.back());
    case NB_INFO_LOAD_NONLINEAR:
      // Unlike NB_INFO_NONZEROS, this includes the objective's functions and the quadratic terms,
      // but not the linear matrix.
      return to.set(static_cast<int>(data.quadratic.size()) + nonlinearNonzeros(*model, true));
    case NB_INFO_LOAD_NONLINEAR_COLUMNS:
      return to.set(static_cast<int>(nonlinearColumns(*model).size()));

    case NB_INFO_STATUS:
    case NB_INFO_MIP_STATUS:
    case NB_INFO_GLOBAL_STATUS:
      return to.set(solution.status);
    case NB_INFO_ADDED_ROWS:
      return to.set(solution.addedRows);
    case NB_INFO_ADDED_COLUMNS:
      return to.set(solution.addedColumns);
    case NB_INFO_ADDED_INTEGERS:
      return to.set(solution.addedIntegers);
    case NB_INFO_OBJECTIVE:
      return setIf(true, solution.objective);
    case NB_INFO_MIP_OBJECTIVE:
    case NB_INFO_GLOBAL_OBJECTIVE:
      return setIf(hasPoint, solution.objective);
    case NB_INFO_MIP_BOUND:
    case NB_INFO_GLOBAL_BOUND:
      // A feasible solution kept without proof has an infinite bound. That is reported here as
      // unknown, whereas NBgetSolutionInfo passes the infinite number on.
      return setIf(!isInfinite(solution.bound), solution.bound);
    case NB_INFO_INFEASIBILITY:
    case NB_INFO_MIP_ROW_INFEASIBILITY:
      return setIf(hasPoint, solution.infeasibility);
    case NB_INFO_MIP_INT_INFEASIBILITY:
      return setIf(hasPoint, solution.integerInfeasibility);
    case NB_INFO_BARRIER_ITERATIONS:
      return setIf(true, solution.barrierIterations);
    case NB_INFO_SIMPLEX_ITERATIONS:
      return setIf(true, solution.simplexIterations);
    case NB_INFO_FINISHING_METHOD:
      return setIf(true, solution.method);
    case NB_INFO_BEST_START:
      // A negative number means that no start is known as the best.
      return setIf(solution.bestStart >= 0, solution.bestStart);

    case NB_INFO_NOW_OBJECTIVE:
      // From here on the values come from the running solve, so callbacks can read them before
      // there is any solution. They are reset when a solve begins and hold its final figures after
      // it reports its end.
      return to.set(progress.objective);
    case NB_INFO_NOW_INFEASIBILITY:
      return to.set(progress.infeasibility);
    case NB_INFO_NOW_BEST:
      return to.set(progress.best);
    case NB_INFO_NOW_ITERATIONS:
      return to.set(progress.iterations);
    case NB_INFO_NOW_BOUND:
      return to.set(progress.bound);
    case NB_INFO_NOW_STATUS:
      return to.set(progress.status);
    case NB_INFO_NOW_STEPS:
    case NB_INFO_DEBUG_STEPS:
      return to.set(progress.steps);
    case NB_INFO_NOW_ACTIVE:
    case NB_INFO_DEBUG_ACTIVE:
      return to.set(progress.active);
    case NB_INFO_LOAD_PROGRESS:
      return to.set(progress.loaded);
    default:
      return NB_ERR_INFO_ITEM;
  }
}

// The place from which the callback was called makes no difference to the answer, so that argument
// is ignored.
int NBgetCallbackInfo(NBmodel* model, int, int item, void* output) {
  return NBgetInfo(model, item, output);
}

int NBgetQuickbackInfo(NBmodel* model, int, int item, void* output) {
  return NBgetInfo(model, item, output);
}

int NBgetMIPCallbackInfo(NBmodel* model, int item, void* output) {
  return NBgetInfo(model, item, output);
}

}  // extern "C"
