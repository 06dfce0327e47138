#include "links/nimba/integer/nonlinear_integer.h"

#include <BonBonminSetup.hpp>
#include <BonCbc.hpp>
#include <BonTMINLP.hpp>
#include <CbcEventHandler.hpp>
#include <CbcTree.hpp>
#include <algorithm>
#include <cmath>
#include <optional>

#include "links/nimba/displayed_values.h"
#include "links/nimba/forms/discrete_form.h"
#include "links/nimba/incumbent.h"
#include "links/nimba/integer/integer_enumeration.h"
#include "links/nimba/linear/clp_model.h"
#include "links/nimba/nonlinear/interior_point.h"
#include "links/nimba/nonlinear/local_solver.h"
#include "links/nimba/nonlinear/multistart.h"
#include "links/nimba/nonlinear/recession.h"
#include "links/nimba/parameters.h"
#include "links/nimba/quadratic/outer_approximation.h"
#include "links/nimba/quadratic/quadratic_search.h"
#include "links/nimba/relations/bound_propagation.h"
#include "links/nimba/rows/evaluation.h"
#include "links/nimba/rows/integer_rows.h"
#include "links/nimba/runs/search_process.h"

namespace karst::nimba {
namespace {

constexpr double BRIEFLY = 0.3;   // seconds
constexpr double FARTHEST = 1e7;  // bound for unbounded columns
constexpr int LEAST_STARTS = 3;   // for the relaxation, unless it is convex

double solverBound(double bound) {
  return std::clamp(bound, -1e20, 1e20);
}

class IntegerProblem : public Bonmin::TMINLP {
 public:
  IntegerProblem(const ModelData& data, ProblemEvaluation& evaluation, RunWatch& watch,
                 std::vector<double> start)
      : data_(data), evaluation_(evaluation), watch_(watch), start_(std::move(start)) {}

  bool get_nlp_info(int& n, int& m, int& jacobian, int& hessian,
                    Ipopt::TNLP::IndexStyleEnum& style) override {
    n = data_.columns;
    m = data_.rows;
    jacobian = static_cast<int>(evaluation_.jacobianPlaces().size());
    hessian = evaluation_.hasHessian() ? static_cast<int>(evaluation_.hessianPlaces().size()) : 0;
    style = Ipopt::TNLP::C_STYLE;
    return true;
  }
  bool get_variables_types(int n, VariableType* types) override {
    for (int j = 0; j < n; ++j)
      types[j] = data_.columnType[j] == 'C' ? CONTINUOUS : data_.columnType[j] == 'B' ? BINARY : INTEGER;
    return true;
  }
  bool get_variables_linearity(int n, Ipopt::TNLP::LinearityType* types) override {
    std::fill_n(types, n, Ipopt::TNLP::LINEAR);
    for (const Position& place : evaluation_.hessianPlaces())
      types[place.row] = types[place.column] = Ipopt::TNLP::NON_LINEAR;
    return true;
  }
  bool get_constraints_linearity(int m, Ipopt::TNLP::LinearityType* types) override {
    for (int i = 0; i < m; ++i)
      types[i] = evaluation_.linearRows()[i] ? Ipopt::TNLP::LINEAR : Ipopt::TNLP::NON_LINEAR;
    return true;
  }
  bool get_bounds_info(int, double* lower, double* upper, int m, double* rowLower,
                       double* rowUpper) override {
    std::transform(data_.lower.begin(), data_.lower.end(), lower, solverBound);
    std::transform(data_.upper.begin(), data_.upper.end(), upper, solverBound);
    for (int i = 0; i < m; ++i) {
      rowLower[i] = data_.rowType[i] == 'L' ? -1e20 : data_.rhs[i];
      rowUpper[i] = data_.rowType[i] == 'G' ? 1e20 : data_.rhs[i];
    }
    return true;
  }
  bool get_starting_point(int, bool, double* x, bool initBounds, double* lower, double* upper, int m,
                          bool initRows, double* multipliers) override {
    std::copy(start_.begin(), start_.end(), x);
    if (initBounds) {
      std::fill_n(lower, data_.columns, 0.0);
      std::fill_n(upper, data_.columns, 0.0);
    }
    if (initRows) std::fill_n(multipliers, m, 0.0);
    return true;
  }

  // The solver has no callback inside a node: a stopped run makes all further evaluations fail, which ends it
  // quickly.
  bool eval_f(int, const double* x, bool, double& value) override {
    return !watch_.shallStop() && evaluation_.objective(x, value);
  }
  bool eval_grad_f(int, const double* x, bool, double* slopes) override {
    return evaluation_.objectiveGradient(x, slopes);
  }
  bool eval_g(int, const double* x, bool, int, double* values) override {
    return !watch_.shallStop() && evaluation_.rows(x, values);
  }
  bool eval_jac_g(int, const double* x, bool, int, int, int* rows, int* columns, double* values) override {
    if (values) return evaluation_.jacobian(x, values);
    givePlaces(evaluation_.jacobianPlaces(), rows, columns);
    return true;
  }
  bool eval_h(int, const double* x, bool, double weight, int, const double* multipliers, bool, int, int* rows,
              int* columns, double* values) override {
    if (values) {
      countInteriorStep(evaluation_);
      return evaluation_.hessian(x, weight, multipliers, values);
    }
    givePlaces(evaluation_.hessianPlaces(), rows, columns);
    return true;
  }

  void finalize_solution(SolverReturn, int, const double*, double) override {}
  const BranchingInfo* branchingInfo() const override { return nullptr; }
  const SosInfo* sosConstraints() const override { return nullptr; }

 private:
  static void givePlaces(const std::vector<Position>& places, int* rows, int* columns) {
    for (size_t i = 0; i < places.size(); ++i) {
      rows[i] = places[i].row;
      columns[i] = places[i].column;
    }
  }

  const ModelData& data_;
  ProblemEvaluation& evaluation_;
  RunWatch& watch_;
  std::vector<double> start_;
};

// Offers each solution at once, in case the solver throws an exception or doesn't return at all.
class TreeWatcher : public CbcEventHandler {
 public:
  TreeWatcher(Progress& progress, RunWatch& watch, Incumbent& best)
      : progress_(&progress), watch_(&watch), best_(&best) {}

  CbcAction event(CbcEvent what) override {
    if (what == treeStatus) {
      progress_->steps = model_->getNodeCount();
      progress_->active = model_->tree() ? model_->tree()->size() : 0;
      progress_->iterations = model_->getIterationCount();
    }
    if ((what == solution || what == heuristicSolution) && model_->bestSolution())
      best_->offer({model_->bestSolution(), model_->bestSolution() + model_->getNumCols()});
    return watch_->shallStop() ? stop : noAction;
  }
  CbcEventHandler* clone() const override { return new TreeWatcher(*this); }

 private:
  Progress* progress_;
  RunWatch* watch_;
  Incumbent* best_;
};

void setOptions(const NBmodel& model, const ProblemEvaluation& evaluation, bool convex, bool endless,
                RunWatch& watch, Bonmin::BonminSetup& setup) {
  const auto& options = setup.options();
  options->SetStringValue("sb", "yes");
  options->SetIntegerValue("print_level", 0);
  for (const char* level : {"bonmin.bb_log_level", "bonmin.lp_log_level", "bonmin.nlp_log_level",
                            "bonmin.milp_log_level", "bonmin.oa_log_level", "bonmin.fp_log_level"})
    options->SetIntegerValue(level, 0);
  options->SetStringValue("bonmin.algorithm", "B-BB");
  // The solver's own branching rule crashes when a trial branch fixes the column.
  options->SetStringValue("bonmin.variable_selection", "osi-simple");
  options->SetStringValue("bonmin.nlp_failure_behavior", "fathom");
  options->SetIntegerValue("bonmin.num_retry_unsolved_random_point", 3);
  options->SetNumericValue("bonmin.integer_tolerance",
                           std::clamp(realParameter(model, Parameter::IntegerTolerance), 1e-9, 0.1));
  options->SetNumericValue("bonmin.allowable_gap",
                           std::max(realParameter(model, Parameter::MipAbsoluteGap), 0.0));
  options->SetNumericValue(
      "tol", std::clamp(realParameter(model, Parameter::NonlinearOptimality) / 10, 1e-12, 1e-2));
  if (watch.secondsLeft() < NB_INFINITY)
    options->SetNumericValue("bonmin.time_limit", std::max(watch.secondsLeft(), 0.1));
  if (!evaluation.hasHessian()) options->SetStringValue("hessian_approximation", "limited-memory");
  // The heuristics abort the program at a point outside the bounds.
  options->SetStringValue("honor_original_bounds", "yes");
  // Newer solvers relax bounds by no more than this: with less, iterates would stop short of a huge bound.
  options->SetNumericValue("constr_viol_tol", 0.1);
  // Nodes of a nonconvex model may have better optima than the one found, so they aren't pruned too early.
  // But with unbounded integers, such a search wouldn't terminate.
  if (convex || endless)
    options->SetNumericValue("bonmin.allowable_fraction_gap",
                             std::max(realParameter(model, Parameter::MipRelativeGap), 0.0));
  else
    options->SetNumericValue("bonmin.cutoff_decr", -1e-5);
}

// Gives the integer columns the bounds that follow from the rows. False when some stay unbounded.
bool boundIntegers(const NBmodel& model, ModelData& data) {
  ModelData region = data;
  if (!tightenByFunctions(model, region)) return true;
  bool limited = true;
  for (int j = 0; j < data.columns; ++j) {
    if (data.columnType[j] == 'C') continue;
    data.lower[j] = region.lower[j];
    data.upper[j] = region.upper[j];
    limited &= !isInfinite(data.lower[j]) && !isInfinite(data.upper[j]);
  }
  return limited;
}

// Rounding heuristic: rounds the relaxation's integers and solves for the other columns; empty if that is
// infeasible.
std::vector<double> roundedSolution(NBmodel& model, const ModelData& data, const Solution& relaxed,
                                    RunWatch& watch) {
  Solution rounded;
  if (relaxed.primal.empty() ||
      solveLocally(model, fixIntegers(data, relaxed.primal), 1, watch, rounded, Effort::Quick) != NB_OK ||
      (rounded.status != NB_STATUS_OPTIMAL && rounded.status != NB_STATUS_LOCAL_OPTIMAL))
    return {};
  return rounded.primal;
}

TreeEnd searchTree(NBmodel& model, const ModelData& data, RunWatch& watch, bool endless,
                   const std::vector<double>& start, Incumbent& best) {
  TreeEnd end{.bound = data.sense * NB_INFINITY};
  ProblemEvaluation evaluation(model, data);
  Bonmin::Bab tree;
  try {
    CoinLog log(model, 0);
    Bonmin::BonminSetup setup(&log);
    setup.initializeOptionsAndJournalist();
    setup.readOptionsString("");  // else it looks for an options file in the working folder
    setOptions(model, evaluation, isConvex(model), endless, watch, setup);
    setup.initialize(Ipopt::SmartPtr<Bonmin::TMINLP>(new IntegerProblem(data, evaluation, watch, start)));
    TreeWatcher watcher(model.progress, watch, best);
    tree.model().passInEventHandler(&watcher);
    tree(setup);
    if (tree.bestSolution()) best.offer({tree.bestSolution(), tree.bestSolution() + data.columns});
    end.finished =
        tree.mipStatus() == (best.isEmpty() ? Bonmin::Bab::ProvenInfeasible : Bonmin::Bab::FeasibleOptimal);
    if (constexpr int stoppedAtGap = 2; end.finished && tree.model().secondaryStatus() == stoppedAtGap)
      end.bound = data.sense * tree.bestBound() + data.constant;
    end.unbounded = tree.mipStatus() == Bonmin::Bab::UnboundedOrInfeasible;
  } catch (Bonmin::TNLPSolver::UnsolvedError* error) {  // what was found before still counts
    delete error;
    end.errorRow = evaluation.errorRow();
  }
  end.nodes = tree.numNodes();
  end.iterations = tree.iterationCount();
  return end;
}

// Multistart: where nodes stop at local optima, the result depends on the starting point. Looks for better
// solutions than `best` from as many other points as the parameters say.
void searchFromFurtherStarts(NBmodel& model, const ModelData& data, RunWatch& watch, bool endless,
                             Incumbent& best, Solution& solution) {
  const int count = intParameter(model, Parameter::Starts) - 1;
  ModelData region = data;
  region.columnType.assign(data.columns, 'C');
  const auto isEnough = [&] { return !best.isEmpty() && isGoodEnough(model, best.objective()); };
  if (count < 1 || isEnough() || !tightenByFunctions(model, region)) return;
  const Multistart starts(region);
  runSideBySide(
      model, watch, SharedState::NonlinearAlgebra, count,
      std::max(intParameter(model, Parameter::Threads), 1), Order::Numbers,
      [&](int number, Solution& found) {
        ModelData fromThere = data;
        fromThere.start = starts.at(number);
        Solution relaxed;
        if (const int code = solveLocally(model, fromThere, 1, watch, relaxed, Effort::Quick)) return code;
        Incumbent further = best;
        const TreeEnd end =
            searchTree(model, data, watch, endless,
                       relaxed.primal.empty() ? startingPoint(fromThere) : relaxed.primal, further);
        if (!further.isEmpty()) further.copyTo(found);
        found.nodes = end.nodes;
        found.nonlinearIterations = relaxed.nonlinearIterations + end.iterations;
        return watch.reason();
      },
      [&](int, int, Solution& found) {
        solution.nodes += found.nodes;
        solution.nonlinearIterations += found.nonlinearIterations;
        if (!found.primal.empty()) best.take(std::move(found));
        return !isEnough();
      });
}

// The search where there are too many integer assignments to enumerate.
class DecisionSearch {
 public:
  DecisionSearch(NBmodel& model, const ModelData& data, RunWatch& watch, Solution& solution)
      : model_(model),
        data_(data),
        watch_(watch),
        solution_(solution),
        best_(model, Incumbent::Use::Search),
        endless_(!boundIntegers(model, data_)) {
    restrictToDomains(model, data_);
  }

  int run() {
    if (const std::optional<int> ended = relax()) return *ended;
    const TreeEnd end = searchFromOptimum();
    solution_.errorRow = end.errorRow;
    solution_.nodes = end.nodes;
    solution_.nonlinearIterations += end.iterations;
    if (end.unbounded)
      solution_.status = NB_STATUS_UNBOUNDED;
    else if (!convex_)
      searchFromFurtherStarts(model_, data_, watch_, endless_, best_, solution_);
    return describe(end);
  }

 private:
  // Solves the relaxation first: it tells where nothing can be found, and the search starts from its optimum.
  // Gives the code with which the run ends, if it does.
  std::optional<int> relax() {
    const int starts = std::max(intParameter(model_, Parameter::Starts), LEAST_STARTS);
    int code = solveLocally(model_, data_, starts, watch_, relaxed_);
    if (code == NB_OK && relaxed_.status == NB_STATUS_UNBOUNDED && !isIntegerProblemUnbounded()) {
      data_ = withArtificialBounds(data_, FARTHEST);
      code = solveLocally(model_, data_, starts, watch_, relaxed_);
    }
    solution_.nonlinearIterations = relaxed_.nonlinearIterations;
    solution_.errorRow = relaxed_.errorRow;
    const int status = relaxed_.status;
    convex_ = isConvex(model_) && status != NB_STATUS_LOCAL_OPTIMAL;
    // The relaxation's optimum is a bound if it is a global one.
    bound_ = convex_ && status == NB_STATUS_OPTIMAL ? relaxed_.objective : -data_.sense * NB_INFINITY;
    if (code == NB_OK && status != NB_STATUS_INFEASIBLE && status != NB_STATUS_LOCAL_INFEASIBLE &&
        status != NB_STATUS_NUMERIC_ERROR && status != NB_STATUS_UNBOUNDED)
      return std::nullopt;
    if (best_.isEmpty() || (code == NB_OK && status == NB_STATUS_UNBOUNDED)) {
      if (code == NB_OK) solution_.status = status;
    } else {
      best_.copyTo(solution_);
      solution_.status = NB_STATUS_FEASIBLE;
      solution_.bound = -data_.sense * NB_INFINITY;
    }
    return code;
  }

  // Whether the integer problem itself is unbounded, which an unbounded relaxation doesn't prove: looks for
  // ever better integer solutions within growing bounds.
  bool isIntegerProblemUnbounded() {
    for (const double reach : {1e-4 * FARTHEST, 1e-2 * FARTHEST, FARTHEST}) {
      const bool isFirst = best_.isEmpty();
      const double before = best_.objective();
      const ModelData near = withArtificialBounds(data_, reach);
      Solution relaxed;
      solveLocally(model_, near, 1, watch_, relaxed, Effort::Quick);
      if (const std::vector<double> rounded = roundedSolution(model_, near, relaxed, watch_);
          !rounded.empty())
        best_.offer(rounded);
      if (!isFirst && data_.sense * (best_.objective() - before) < 0) return true;
    }
    return false;
  }

  TreeEnd searchFromOptimum() {
    if (const std::vector<double> rounded = roundedSolution(model_, data_, relaxed_, watch_);
        !rounded.empty())
      best_.offer(rounded);
    if (const auto quick = convex_ ? searchConvex() : std::nullopt) return *quick;
    TreeEnd end = searchTree(model_, data_, watch_, endless_,
                             relaxed_.primal.empty() ? startingPoint(data_) : relaxed_.primal, best_);
    if (!convex_ || !end.finished) end.bound = bound_;
    return end;
  }

  // Tries branch and bound on the quadratic program for 0.3 s, then outer approximation; the latter not where
  // columns are in many products, since its cuts are weak there.
  std::optional<TreeEnd> searchConvex() {
    RunWatch brief(model_, watch_, BRIEFLY);
    const auto small = searchQuadratic(model_, data_, relaxed_, brief, best_);
    if (watch_.shallStop() || (small && small->finished)) return small;
    const bool isTangled = small && data_.quadratic.size() > 2 * static_cast<size_t>(data_.columns);
    if (!isTangled)
      if (const auto found = solveByOuterApproximation(model_, data_, relaxed_, watch_, best_)) return found;
    return small ? searchQuadratic(model_, data_, relaxed_, watch_, best_) : std::nullopt;
  }

  int describe(const TreeEnd& end) {
    const int stopped = watch_.reason();
    if (!best_.isEmpty()) {
      best_.copyTo(solution_);
      if (!stopped) solveWithFixedIntegers(model_, watch_, solution_);
      solution_.status = stopped || !end.finished ? NB_STATUS_FEASIBLE
                         : convex_                ? NB_STATUS_OPTIMAL
                                                  : NB_STATUS_LOCAL_OPTIMAL;
      solution_.bound = data_.sense * std::min(data_.sense * solution_.objective, data_.sense * end.bound);
    } else if (end.finished && !stopped) {
      solution_.status = convex_ ? NB_STATUS_INFEASIBLE : NB_STATUS_LOCAL_INFEASIBLE;
    }
    return stopped;
  }

  NBmodel& model_;
  ModelData data_;
  RunWatch& watch_;
  Solution& solution_;
  Incumbent best_;
  const bool endless_;  // some integer columns are unbounded
  Solution relaxed_;
  bool convex_ = false;  // the relaxation's optimum is a global one
  double bound_ = 0;
};

int search(NBmodel& model, RunWatch& watch, Solution& solution) {
  ModelData data = model.data;
  if (!canEnumerateIntegers(model))
    if (const int code = writeOutDecisions(model, data)) return code;
  if (!mayHavePoint(model, data)) {
    solution.status = NB_STATUS_INFEASIBLE;
    return NB_OK;
  }
  if (!enumerateIntegers(model, data, watch, solution))
    return DecisionSearch(model, data, watch, solution).run();
  if (solution.primal.empty()) return watch.reason();
  solution.primal.resize(model.data.columns);
  roundIntegers(model.data, solution.primal);
  if (!describePoint(model, model.data, solution)) return NB_ERR_NUMERIC;
  if (watch.reason() == NB_OK) solveWithFixedIntegers(model, watch, solution);
  solution.bound = solution.status == NB_STATUS_OPTIMAL ? solution.objective : -data.sense * NB_INFINITY;
  return watch.reason();
}

}  // namespace

int solveNonlinearInteger(NBmodel& model, RunWatch& watch, Solution& solution) {
  solution = {{.solved = true, .integer = true}};
  const int code = runSearchProcess(model, watch, SharedState::NonlinearAlgebra, solution,
                                    [&] { return search(model, watch, solution); });
  const bool isProven = solution.status == NB_STATUS_OPTIMAL;
  if (!isProven && !solution.primal.empty() && improvesAtHugeValues(model, model.data, solution))
    solution.status = NB_STATUS_UNBOUNDED;
  // A search that crashed has left its incumbent.
  return code == NB_ERR_SOLVER && !solution.primal.empty() ? int{NB_OK} : code;
}

int solveWithFixedIntegers(NBmodel& model, RunWatch& watch, Solution& solution) {
  ModelData fixed = fixIntegers(model.data, solution.primal);
  fixed.start = solution.primal;
  Solution settled;
  if (const int code = solveLocally(model, fixed, 1, watch, settled)) return code;
  if (settled.status != NB_STATUS_OPTIMAL && settled.status != NB_STATUS_LOCAL_OPTIMAL)
    return NB_ERR_NO_SOLUTION;
  // The local solver may end at a worse local optimum, or cross the discontinuity of a condition.
  constexpr double mostLoss = 1e-5;
  if (!(model.data.sense * (settled.objective - solution.objective) <=
        mostLoss * std::max(1.0, std::abs(solution.objective))))
    return NB_ERR_NO_SOLUTION;
  solution.primal = std::move(settled.primal);
  solution.slack = std::move(settled.slack);
  solution.dual = std::move(settled.dual);
  solution.reducedCost = std::move(settled.reducedCost);
  solution.objective = settled.objective;
  solution.infeasibility = settled.infeasibility;
  return NB_OK;
}

}  // namespace karst::nimba
