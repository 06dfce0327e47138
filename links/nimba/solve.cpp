#include <algorithm>
#include <cassert>
#include <cmath>
#include <new>
#include <utility>

#include "fast_paths/fast_paths.h"
#include "links/nimba/branch_price/block_finder.h"
#include "links/nimba/branch_price/branch_price.h"
#include "links/nimba/conic/conic_solver.h"
#include "links/nimba/external_solver.h"
#include "links/nimba/forms/big_m_form.h"
#include "links/nimba/forms/denominators.h"
#include "links/nimba/forms/limited_form.h"
#include "links/nimba/forms/natural_units.h"
#include "links/nimba/forms/substitution.h"
#include "links/nimba/global/brief_global_search.h"
#include "links/nimba/global/global_solver.h"
#include "links/nimba/incumbent.h"
#include "links/nimba/integer/components.h"
#include "links/nimba/integer/conic_search.h"
#include "links/nimba/integer/integer.h"
#include "links/nimba/integer/integer_enumeration.h"
#include "links/nimba/integer/k_best.h"
#include "links/nimba/integer/nonlinear_integer.h"
#include "links/nimba/integer/tabu_search.h"
#include "links/nimba/integer/time_slices.h"
#include "links/nimba/linear/linear.h"
#include "links/nimba/nonlinear/local_solver.h"
#include "links/nimba/nonlinear/optimum_finish.h"
#include "links/nimba/parameters.h"
#include "links/nimba/point_evaluation.h"
#include "links/nimba/relations/bound_propagation.h"
#include "links/nimba/relations/duals.h"
#include "links/nimba/rows/comparisons.h"
#include "links/nimba/rows/integer_rows.h"
#include "links/nimba/runs/algebra_scope.h"
#include "links/nimba/runs/search_process.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

// Gives the last state to the progress callback, from which callers take iteration counts.
void reportEnd(NBmodel& model, RunWatch& watch) {
  const Solution& solution = model.solution;
  Progress& now = model.progress;
  now.objective = now.best = solution.objective;
  now.bound = solution.bound;
  now.infeasibility = solution.infeasibility;
  now.iterations = solution.simplexIterations + solution.barrierIterations + solution.nonlinearIterations;
  now.steps = solution.nodes;
  now.active = 0;
  now.status = solution.status;
  watch.finish();
}

// Duals of linear models come from their solver, or are computed when the caller asks for them.
bool wantsDuals(const NBmodel& model) {
  const int status = model.solution.status;
  return isNonlinear(model) && model.data.cones.empty() && model.data.matrices.empty() &&
         !model.solution.primal.empty() &&
         (status == NB_STATUS_OPTIMAL || status == NB_STATUS_LOCAL_OPTIMAL || status == NB_STATUS_FEASIBLE);
}

// An objective or a row that has no value anywhere between the columns' bounds is an error, which says more
// than that there is no solution.
void nameUndefinedRow(NBmodel& model) {
  Solution& solution = model.solution;
  ModelData domain = model.data;
  if ((solution.status != NB_STATUS_INFEASIBLE && solution.status != NB_STATUS_LOCAL_INFEASIBLE) ||
      restrictToDomains(model, domain))
    return;
  ProblemEvaluation evaluation(model, model.data);
  const std::vector<double> point = startingPoint(model.data);
  std::vector<double> rows(model.data.rows);
  double objective;
  if (evaluation.rows(point.data(), rows.data()) && evaluation.objective(point.data(), objective)) return;
  solution.status = NB_STATUS_NUMERIC_ERROR;
  solution.errorRow = evaluation.errorRow();
}

// By a limit or the user.
bool wasStopped(int result) {
  return result == NB_ERR_TIME_LIMIT || result == NB_ERR_ITERATION_LIMIT || result == NB_ERR_INTERRUPTED;
}

bool isProof(int status) {
  return status == NB_STATUS_OPTIMAL || status == NB_STATUS_INFEASIBLE || status == NB_STATUS_UNBOUNDED;
}

// Runs one solver and keeps whatever it throws inside the library.
template <class Solver>
int guarded(NBmodel* model, int* status, Solver solver) {
  if (!model) return NB_ERR_ARGUMENT;
  if (model->solution.status == NB_STATUS_UNLOADED) return NB_ERR_EMPTY_MODEL;
  if (!hasUsableCoefficients(model->data)) return NB_ERR_COEFFICIENT;
  int result;
  try {
    const AlgebraScope algebra;
    model->progress = {.bound = -model->data.sense * NB_INFINITY};
    result = solver();
    if (result == NB_OK) nameUndefinedRow(*model);
    agreeWithCalculations(*model, model->solution.primal);
  } catch (const std::bad_alloc&) {
    model->solution = {};
    result = NB_ERR_MEMORY;
  } catch (...) {  // the solvers throw objects of many kinds
    model->solution = {};
    result = NB_ERR_SOLVER;
  }
  // Callers read an unknown status as a search that found no feasible point.
  if (wasStopped(result) && model->solution.status == NB_STATUS_UNKNOWN)
    model->solution.status = NB_STATUS_LOADED;
  if (status) *status = model->solution.status;
  return result;
}

// Runs `search`, which fills in the model's solution, and checks that against the original model. If it
// violates a row, or its objective is worse than reported, the model is solved once more without
// reformulations (`isPlain`), in the time that is left. An infeasible solution is never returned.
int solveAndVerify(NBmodel& model, const std::function<int(bool)>& search) {
  const RunWatch clock(model, 0);
  int result = search(false);
  Solution& solution = model.solution;
  moveToTangentPoint(model, solution);
  if (!hasPoint(solution)) return result;
  Incumbent incumbent(model);
  // Offers the solution's point. True if its objective is the one that the solver reported.
  const auto holds = [&] {
    const double said = solution.objective;
    if (!hasPoint(solution) || !incumbent.offer(solution.primal) || !isProved(model, solution)) return false;
    if (isNear(said, incumbent.objective(), REACHED)) return true;
    // A solution that is better than a proved optimum shows that the proof was wrong.
    if (solution.status == NB_STATUS_OPTIMAL || model.data.sense * (incumbent.objective() - said) > 0)
      return false;
    incumbent.copyTo(solution);
    return true;
  };
  if (holds()) return result;
  if (incumbent.isEmpty() && !isNonlinear(model)) {
    solveForFreeColumns(model, fixIntegers(model.data, solution.primal), solution.primal);
    incumbent.offer(solution.primal);
  }
  if (result == NB_OK) {
    noteRefusal();
    constexpr double off = 1;
    const ParameterValues parameters = model.parameters;
    model.parameters[static_cast<int>(Parameter::Linearization)] = off;
    model.parameters[static_cast<int>(Parameter::GlobalLook)] = 0;
    for (const Parameter limit : {Parameter::TimeLimit, Parameter::MipTimeLimit, Parameter::GlobalTimeLimit})
      if (const int seconds = intParameter(model, limit); seconds > 0)
        model.parameters[static_cast<int>(limit)] = std::max(1.0, seconds - clock.secondsUsed());
    solution = {};
    result = search(true);
    model.parameters = parameters;
    if (holds()) return result;
  }
  if (!incumbent.isEmpty()) {
    // A feasible solution stays, without any claim that it is optimal.
    incumbent.copyTo(solution);
    solution.status = NB_STATUS_FEASIBLE;
    solution.bound = -model.data.sense * NB_INFINITY;
    solution.dual.clear();
    solution.reducedCost.clear();
  } else if (hasPoint(solution)) {
    solution = {};
  }
  return result;
}

// Every solve passes here.
int solveInNaturalUnits(NBmodel& given, const std::function<int(NBmodel& model, bool isPlain)>& search) {
  const auto solve = [&](NBmodel& model) {
    const int result = solveAndVerify(model, [&](bool isPlain) { return search(model, isPlain); });
    if (result == NB_OK && wantsDuals(model)) computeDuals(model, model.solution);
    return result;
  };
  std::optional<NaturalUnits> form = naturalUnits(given);
  return form ? form->solve(given, solve) : solve(given);
}

// Starts a new search, in which the solutions that NBgetNextBestMIPSol has excluded count again.
template <class Solver>
int searchAnew(NBmodel* model, int* status, Solver solver) {
  return guarded(model, status, [&] {
    model->excluded.clear();
    model->order = nullptr;
    return solver();
  });
}

// Solves a linear problem with integer columns into `solution`. Gives 0 or the code of what stopped it; the
// incumbent is kept then.
//
// Where `blockOfRow` gives the block of every row, column generation comes first, and the search in one piece
// goes on where that takes long or doesn't help. The same is tried for a moment for generalised assignment
// problems, with each capacity row as a block.
int solveMip(NBmodel& model, RunWatch& watch, Solution& solution, const std::vector<int>& blockOfRow = {}) {
  constexpr double briefly = 3, longer = 30;  // seconds
  const std::vector<int> capacityRows = assignmentBlocks(model);
  const std::vector<int>& blocks = capacityRows.empty() ? blockOfRow : capacityRows;
  if (blocks.empty() || !enabled(FastPath::BranchAndPrice)) return solveInteger(model, watch, solution);

  RunWatch brief(model, watch, blockOfRow.empty() ? briefly : longer);
  solution = {{.solved = true, .integer = true}};
  const int code = runSearchProcess(model, brief, SharedState::None, solution,
                                    [&] { return searchByPrices(model, blocks, brief, solution); });
  const bool isOver = code == NB_ERR_TIME_LIMIT && watch.isOver();
  if (isOver || (code != NB_ERR_TIME_LIMIT && code != NB_ERR_SOLVER)) {
    watch.stop(code);
    return code;
  }
  if (solution.primal.empty()) return solveInteger(model, watch, solution);
  // Warm start from the incumbent.
  std::vector<double> start = std::exchange(model.data.start, solution.primal);
  const int result = solveInteger(model, watch, solution);
  model.data.start = std::move(start);
  return result;
}

bool isLinearized(const NBmodel& model) {
  constexpr int off = 1;
  return intParameter(model, Parameter::Linearization) != off;
}

// Begins with a brief global search, since the local one can't prove a global optimum. If that doesn't
// finish, the local search starts at its incumbent.
int searchNonlinearIntegers(NBmodel& model, RunWatch& watch) {
  constexpr double briefly = 2;  // seconds
  Solution known;
  if (!canEnumerateIntegers(model) && searchGloballyBriefly(model, briefly, watch, known)) {
    model.solution = std::move(known);
    return NB_OK;
  }
  if (watch.shallStop()) {
    model.solution = std::move(known);
    return watch.reason();
  }
  const std::vector<double> start = model.data.start;
  if (!known.primal.empty()) model.data.start = known.primal;
  const int result = solveNonlinearInteger(model, watch, model.solution);
  model.data.start = start;
  return result;
}

int solveWithIntegers(NBmodel& model, RunWatch& watch) {
  return isNonlinear(model) ? searchNonlinearIntegers(model, watch) : solveMip(model, watch, model.solution);
}

int searchNonlinear(NBmodel& model, RunWatch& watch) {
  constexpr double briefly = 1, longer = 5;  // seconds
  Solution& solution = model.solution;
  const int result = solveLocally(model, model.data, intParameter(model, Parameter::Starts), watch, solution);
  const bool isLost = solution.status == NB_STATUS_LOCAL_INFEASIBLE;
  if (result != NB_OK ||
      (solution.status != NB_STATUS_LOCAL_OPTIMAL && solution.status != NB_STATUS_FEASIBLE && !isLost))
    return result;
  Solution known = solution;
  if (isLost) known.primal.clear();
  if (searchGloballyBriefly(model, isLost ? longer : briefly, watch, known) || !known.primal.empty())
    solution = std::move(known);
  return watch.reason();
}

// The search ends up to 0.5 s before the user's limit, to leave time for postsolve, polishing and the
// feasibility check.
double secondsToSearch(const NBmodel& model, Parameter timeLimit) {
  constexpr double postsolveReserve = 0.5;
  const double limit = intParameter(model, timeLimit);
  return limit - std::min(0.1 * limit, postsolveReserve);
}

enum class Goal { Continuous, Integer, Global };

// Solves each component of a model alone, or else the whole.
int solveParts(NBmodel& model, RunWatch& watch, const std::function<int(NBmodel&, RunWatch&)>& solve) {
  const std::optional<int> byComponents = solveByComponents(model, watch, solve);
  return byComponents ? *byComponents : solve(model, watch);
}

int solveGlobalParts(NBmodel& model, RunWatch& watch) {
  return solveParts(model, watch,
                    [](NBmodel& part, RunWatch& time) { return solveGlobally(part, time, part.solution); });
}

// One solve: tries the forms of the model in turn, until a solver has an answer that holds.
class Driver {
 public:
  // `isPlain` leaves out all forms but that without columns that equations define.
  Driver(NBmodel& given, Goal goal, bool isPlain, int method = NB_METHOD_FREE)
      : given_(given),
        goal_(goal),
        isPlain_(isPlain),
        method_(method),
        isDiscrete_(goal == Goal::Integer || (goal == Goal::Global && isDiscrete(given.data))),
        whole_(given, secondsToSearch(given, goal == Goal::Continuous ? Parameter::TimeLimit
                                             : goal == Goal::Integer  ? Parameter::MipTimeLimit
                                                                      : Parameter::GlobalTimeLimit)) {}

  int run() {
    if (goal_ != Goal::Global && wantsExternalSolver(given_)) return solveWithLibrary();
    return goal_ == Goal::Global && isDiscrete_ && isNonlinear(given_) && !isPlain_ ? searchFromLocalOptimum()
                                                                                    : solveGiven();
  }

 private:
  // A part of another driver's run.
  Driver(NBmodel& given, Driver& whole, Goal goal, double workAllowed)
      : given_(given),
        goal_(goal),
        isPlain_(false),
        method_(whole.method_),
        isDiscrete_(whole.isDiscrete_),
        whole_(given, whole.whole_, workAllowed) {}

  int solveGiven() {
    if (std::optional<DenominatorForm> form = denominatorForm(given_))
      if (const std::optional<int> result =
              solveThrough(*form, given_, [&](NBmodel& model) { return run(model); }))
        return *result;
    return run(given_);
  }

  // Among many integers the global search alone is late to find good solutions, so it begins with that of the
  // local one.
  int searchFromLocalOptimum() {
    constexpr double patience = 20;  // seconds
    const int result = Driver(given_, *this, Goal::Integer, patience).solveGiven();
    Solution known = given_.solution;
    const bool isProved = result == NB_OK && isProof(known.status);
    if (isProved || result == NB_ERR_ITERATION_LIMIT || whole_.shallStop()) return result;
    const std::vector<double> start = given_.data.start;
    if (!known.primal.empty()) given_.data.start = known.primal;
    const int globalResult = solveGiven();
    given_.data.start = start;
    takeBetter(given_, std::move(known));
    return globalResult;
  }

  static void takeBetter(NBmodel& model, Solution known) {
    // A proof holds within the gap at which searches end.
    const double gap = model.solution.status == NB_STATUS_OPTIMAL ? 1e-4 : 1e-6;
    if (isBetter(model.data, known, model.solution, gap)) model.solution = std::move(known);
  }

  int run(NBmodel& model) {
    if (const std::optional<int> result = solveNorms(model)) return *result;
    if (const std::optional<int> result = solveCones(model)) return *result;
    if (isDiscrete_ && isNonlinear(model) && isDiscrete(model.data) && canEnumerateIntegers(model))
      return solve(model);
    const auto solveInForms = [&](NBmodel& model) {
      if (isPlain_) return solve(model);
      kept_ = {};
      const int result = tryForms(model);
      takeBetter(model, std::move(kept_));
      return result;
    };
    if (std::optional<SubstitutedForm> form = substitutedForm(model))
      if (const std::optional<int> result = solveThrough(*form, model, solveInForms)) return *result;
    return solveInForms(model);
  }

  int solveWithLibrary() {
    const int result = solveExternally(given_, isDiscrete_, whole_, given_.solution);
    given_.basis.clear();
    reportEnd(given_, whole_);
    return result;
  }

  // Solves conic models, and convex quadratic ones as such. Gives nothing for quadratic models that aren't
  // convex, or on which the conic solver fails or isn't exact: another solver may solve them.
  std::optional<int> solveCones(NBmodel& model) {
    if (!isConic(model)) return std::nullopt;
    RunWatch watch(model, whole_);
    const int result =
        isDiscrete_ ? searchConic(model, watch, model.solution) : solveConic(model, watch, model.solution);
    if (model.data.cones.empty() && model.data.matrices.empty()) {
      const int status = model.solution.status;
      if (result == NB_ERR_CONE_ROWS || result == NB_ERR_SOLVER) return std::nullopt;
      if (result == NB_OK && (status == NB_STATUS_UNKNOWN || status == NB_STATUS_FEASIBLE))
        return std::nullopt;
    }
    reportEnd(model, watch);
    return result;
  }

  // Euclidean norms are written as second-order cones.
  std::optional<int> solveNorms(NBmodel& model) {
    if (!enabled(FastPath::SecondOrderCones) && model.data.matrices.empty()) return std::nullopt;
    std::optional<BigMForm> form = secondOrderConeForm(model);
    if (!form) return {};
    return solveThrough(*form, model, [&](NBmodel& conic) { return solveCones(conic); });
  }

  // The big-M form, else the epigraph form, else the model as it is.
  int tryForms(NBmodel& model) {
    const auto solve = [&](NBmodel& form) { return this->solve(form); };
    bool hasForm = false;
    for (const bool relax : {true, false}) {
      bool isRelaxed = false;
      // At a discontinuity the big-M form first allows the values of both sides; if the solution doesn't
      // satisfy the model itself, it is solved again with a gap at the open side.
      for (const double gap : {0.0, realParameter(model, Parameter::LinearizationDelta)}) {
        std::optional<BigMForm> form = bigMForm(model, gap, relax);
        if (!form) break;
        hasForm = true;
        isRelaxed |= !form->relaxed.empty();
        const std::optional<int> result = !form->hasBinaries && !form->hasProducts
                                              ? solveThrough(*form, model, solve)
                                          : goal_ == Goal::Continuous ? decideKinks(*form, model)
                                                                      : decide(*form, model);
        if (result) return *result;
        if (!form->hasJumps) break;
      }
      if (!isRelaxed) break;
    }
    if (!hasForm)
      if (const std::optional<int> result = solveWithinLimits(model)) return *result;
    for (const bool relax : {true, false})
      if (std::optional<BigMForm> form = epigraphForm(model, relax))
        if (const std::optional<int> result = solveThrough(*form, model, solve)) return *result;
    return solve(model);
  }

  // Where columns lack limits that a form needs, a first solution is found within trial limits: better ones
  // lie within those that follow from its objective. If these don't suffice, it stays in `kept_`.
  std::optional<int> solveWithinLimits(NBmodel& model) {
    constexpr double briefly = 5;  // seconds
    const auto solveFor = [&](double work) {
      return [this, work](NBmodel& limited) { return Driver(limited, *this, goal_, work).run(limited); };
    };
    std::optional<LimitedForm> form = limitedForm(model);
    if (!form) {
      for (const double size : {1.0, 1000.0}) {
        std::optional<LimitedForm> trial = trialForm(model, size);
        if (!trial) return {};
        if (solveThrough(*trial, model, solveFor(briefly)) || whole_.shallStop()) break;
      }
      if (model.solution.primal.empty()) return {};
      kept_ = std::move(model.solution);
      kept_.status = NB_STATUS_FEASIBLE;
      form = limitedForm(model, kept_.objective);
      if (!form) return {};
      form->model.data.start = kept_.primal;
    }
    return solveThrough(*form, model, solveFor(NB_INFINITY));
  }

  std::optional<int> decide(BigMForm& form, NBmodel& model) {
    if (form.hasProducts) return searchProducts(form, model);
    // The global search would treat the gaps at jumps as rounding errors.
    if (goal_ == Goal::Global && isNonlinear(form.model)) return {};
    const std::optional<int> result =
        solveThrough(form, model, [&](NBmodel& discrete) { return solve(discrete); });
    model.solution.integer = isDiscrete(model.data);
    return result;
  }

  // Solves the big-M form of a continuous model with kinks; beside functions that stay, only as long as that
  // doesn't take long. If nothing is proved, the better incumbent stays in `kept_`.
  std::optional<int> decideKinks(BigMForm& form, NBmodel& model) {
    constexpr double briefly = 5;  // seconds
    if (!enabled(FastPath::BigMForm)) return {};
    form.showIncumbentsOf(model);
    const bool isBrief = isNonlinear(form.model);
    RunWatch watch(form.model, whole_, isBrief ? briefly : NB_INFINITY);
    const int result = solveWithIntegers(form.model, watch);
    const int status = form.model.solution.status;
    const bool isProved = result == NB_OK && (status == NB_STATUS_OPTIMAL || status == NB_STATUS_INFEASIBLE);
    if (isProved) reportEnd(form.model, watch);
    if ((isProved || status == NB_STATUS_FEASIBLE) && form.postsolve(model)) {
      model.solution.integer = false;
      if (isProved) return NB_OK;
      if (isBetter(model.data, model.solution, kept_)) kept_ = model.solution;
    }
    const bool isOver = result == NB_ERR_INTERRUPTED || (!isBrief && wasStopped(result));
    return isOver ? std::optional<int>(result) : std::nullopt;
  }

  // Products with binary columns: the linear solver is better at some of these models, the global one at
  // others, so they run in turns.
  int searchProducts(BigMForm& form, NBmodel& model) {
    const double patience = goal_ == Goal::Global ? NB_INFINITY : 4;  // seconds
    form.showIncumbentsOf(model);
    RunWatch watch(model, whole_);
    bool isFirst = true;
    const auto searchLinear = [&](double work) {
      if (canExchange(model.data) && model.excluded.empty()) {
        RunWatch brief(model, watch, work / (isFirst ? 100 : 5));
        if (std::vector<double> found = searchByTabu(model.data, model.data.start, brief); !found.empty())
          model.data.start = std::move(found);
      }
      isFirst = false;
      RunWatch turn(form.model, watch, work);
      form.model.data.start = model.data.start;
      form.model.data.start.resize(model.data.start.empty() ? 0 : form.model.data.columns, std::nan(""));
      const int code = solveInteger(form.model, turn, form.model.solution);
      form.postsolve(model);
      return code;
    };
    const auto searchSpace = [&](double work) {
      RunWatch turn(model, watch, work);
      return solveGlobalParts(model, turn);
    };
    const int result = searchInTimeSlices(model, watch, patience, {searchLinear, searchSpace});
    reportEnd(model, watch);
    return result;
  }

  // Solves one form as it is.
  int solve(NBmodel& model) {
    assert(isWellFormed(model));
    RunWatch watch(model, whole_);
    const bool hasFunctions = isNonlinear(model);
    int result;
    if (goal_ == Goal::Integer) {
      result = solveParts(model, watch, solveWithIntegers);
    } else if (hasFunctions) {
      result = goal_ == Goal::Global ? solveGlobalParts(model, watch) : searchNonlinear(model, watch);
    } else if (goal_ == Goal::Global && isDiscrete(model.data)) {
      result = solveMip(model, watch, model.solution);
    } else {
      result = solveLinear(model, model.data, method_, watch, model.solution, model.basis);
      if (goal_ == Goal::Global) model.solution.bound = model.solution.objective;
    }
    reportEnd(model, watch);
    return result;
  }

  NBmodel& given_;
  const Goal goal_;
  const bool isPlain_;
  const int method_;
  const bool isDiscrete_;
  RunWatch whole_;
  Solution kept_;  // the best of forms that proved nothing
};

int searchIntegers(NBmodel& model) {
  return Driver(model, Goal::Integer, !isLinearized(model)).run();
}

// Nothing where the next solutions can't be found by branch and bound on linear relaxations alone.
std::shared_ptr<KBestSolutions> openOrder(NBmodel& model) {
  constexpr int mostLines = 5000;
  const ModelData& data = model.data;
  if (!enabled(FastPath::KBestSolutions) || wantsExternalSolver(model) || isConic(model) ||
      isNonlinear(model) || !data.sets.empty() || !data.semiContinuous.empty() ||
      !data.allDifferent.empty() || data.rows + data.columns > mostLines || naturalUnits(model))
    return nullptr;
  return std::make_shared<KBestSolutions>(model, model.data);
}

// Nothing where that takes long: a new search with cuts may be faster then.
std::optional<int> takeNextBest(NBmodel& model) {
  constexpr double briefly = 2;  // seconds
  RunWatch watch = RunWatch::forWork(model, briefly);
  Solution solution;
  solution.solved = solution.integer = true;
  std::vector<double> values;
  const bool isKnown = model.order->next(model.excluded, watch, values);
  solution.simplexIterations = model.order->iterations();
  const double mostIterations = realParameter(model, Parameter::MipIterationLimit);
  if (mostIterations >= 0 && solution.simplexIterations > mostIterations) watch.stop(NB_ERR_ITERATION_LIMIT);
  if (watch.reason() == NB_ERR_INTERRUPTED || watch.reason() == NB_ERR_ITERATION_LIMIT) {
    model.solution = {};
    return watch.reason();
  }
  if (!isKnown) return {};
  solution.status = NB_STATUS_INFEASIBLE;
  if (!values.empty()) {
    std::vector<unsigned char> basis;
    Solution exact;
    if (solveLinear(model, fixIntegers(model.data, values), NB_METHOD_FREE, watch, exact, basis) != NB_OK ||
        exact.status != NB_STATUS_OPTIMAL)
      return {};
    solution.status = NB_STATUS_OPTIMAL;
    solution.primal = std::move(exact.primal);
    completeLinearSolution(model.data, solution);
    solution.reducedCost.clear();
    solution.bound = solution.objective;
    showIncumbent(model, watch, solution);
  }
  model.solution = std::move(solution);
  reportEnd(model, watch);
  return int{NB_OK};
}

// If the blocks that the model or its row names give turn out to be one, the model is solved as a whole. If
// there aren't as many blocks as wanted, nothing is solved.
int searchBlocks(NBmodel& model, int wanted) {
  if (isNonlinear(model) || isConic(model) || !isDiscrete(model.data)) return searchIntegers(model);
  RunWatch watch(model, secondsToSearch(model, Parameter::MipTimeLimit));
  BlockStructure found = findBlocks(model, wanted);
  if (found.blocks == 0 && intParameter(model, Parameter::BlockSearch) < ROW_NAMES) {
    model.data.blocks = {};
    model.solution = {};
    return NB_OK;
  }
  if (found.blocks > 0) model.data.blocks = found;
  const int result = solveMip(model, watch, model.solution, found.rows);
  reportEnd(model, watch);
  return result;
}

}  // namespace
}  // namespace karst::nimba

using namespace karst::nimba;

extern "C" {

int NBoptimize(NBmodel* model, int method, int* status) {
  if (method < NB_METHOD_FREE || method > NB_METHOD_BARRIER) return NB_ERR_ARGUMENT;
  return guarded(model, status, [&] {
    return solveInNaturalUnits(*model, [&](NBmodel& form, bool) {
      return Driver(form, Goal::Continuous, !isLinearized(form), method).run();
    });
  });
}

// For quadratic models, with integer columns or without.
int NBoptimizeQP(NBmodel* model, int* status) {
  return model && isDiscrete(model->data) ? NBsolveMIP(model, status)
                                          : NBoptimize(model, NB_METHOD_FREE, status);
}

int NBsolveMIP(NBmodel* model, int* status) {
  return searchAnew(model, status, [&] {
    return solveInNaturalUnits(*model, [](NBmodel& form, bool) { return searchIntegers(form); });
  });
}

int NBsolveGOP(NBmodel* model, int* status) {
  if (!model) return NB_ERR_ARGUMENT;
  const NBmipCallback mipCallback = std::exchange(model->mipCallback, model->globalCallback);
  void* const mipCallbackData = std::exchange(model->mipCallbackData, model->globalCallbackData);
  const int result = searchAnew(model, status, [&] {
    return solveInNaturalUnits(
        *model, [](NBmodel& form, bool isPlain) { return Driver(form, Goal::Global, isPlain).run(); });
  });
  model->mipCallback = mipCallback;
  model->mipCallbackData = mipCallbackData;
  return result;
}

int NBsolveMipBnp(NBmodel* model, int blocks, const char*, int* status) {
  return searchAnew(model, status, [&] {
    return solveInNaturalUnits(*model, [&](NBmodel& form, bool) { return searchBlocks(form, blocks); });
  });
}

int NBgetNextBestMIPSol(NBmodel* model, int* status) {
  return guarded(model, status, [&] {
    const Solution& last = model->solution;
    if (!last.integer || last.primal.empty()) return int{NB_ERR_NO_SOLUTION};
    model->excluded.push_back(last.primal);
    if (model->excluded.size() == 1) model->order = openOrder(*model);
    if (model->order) {
      if (const std::optional<int> result = takeNextBest(*model)) return *result;
      model->order = nullptr;
    }
    return solveInNaturalUnits(*model, [](NBmodel& form, bool) { return searchIntegers(form); });
  });
}

}  // extern "C"
