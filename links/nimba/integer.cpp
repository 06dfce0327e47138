/*
 * Solves models with integer columns by Cbc's tree search on top of Clp. The entry point hands
 * searchTree to runSearchProcess; searchTree writes the model out, solves its continuous
 * relaxation, and starts the tree from that basis if the relaxation isn't infeasible. Two event
 * handlers share one Search: through it they pass progress to the model and learn from the watch
 * when to stop. The best point is then rounded and expressed in the model's own columns and sense.
 * Duals come separately from priceInteger, which needs a finished primal solution.
 */
#include "links/nimba/integer.h"

#include <CbcEventHandler.hpp>
#include <CbcModel.hpp>
#include <CbcSOS.hpp>
#include <CbcSimpleInteger.hpp>
#include <CbcSolver.hpp>
#include <CbcTree.hpp>
#include <ClpEventHandler.hpp>
#include <ClpSimplex.hpp>
#include <OsiClpSolverInterface.hpp>
#include <algorithm>
#include <cmath>

#include "links/nimba/clp_model.h"
#include "links/nimba/discrete_form.h"
#include "links/nimba/linear.h"
#include "links/nimba/parameters.h"
#include "links/nimba/search_process.h"

namespace karst::nimba {
namespace {

// What the hooks of one search share.
struct Search {
  NBmodel& model;
  RunWatch& watch;
  double relativeGap;
  double relativeAfter;  // seconds
  // Negative means no limit. The count it is compared with starts at the relaxation's iterations,
  // not at 0.
  double iterationLimit;
  long iterations = 0;
  bool ended = false;  // the tree was left; what still runs brings the solution home

  // The solver minimises.
  double asStated(double value) const { return model.data.sense * value + model.data.constant; }
};

// Watches the linear programs below the search; they take nearly all of the time.
class NodeWatcher : public ClpEventHandler {
 public:
  // Holds a pointer, so that the clones which Cbc and Clp make all count in the same Search. That
  // Search must outlive them.
  explicit NodeWatcher(Search& search) : search_(&search) {}

  // -1 lets Clp go on, 5 makes it leave the linear program as stopped by an event.
  int event(Event what) override {
    if (what != endOfIteration) return -1;
    // The count is a long and the progress field an int, so the value shown stays at INT_MAX once
    // it gets there.
    search_->model.progress.iterations = static_cast<int>(std::min<long>(++search_->iterations, INT_MAX));
    // With a limit of 100 the 101st iteration stops the run; with 0 the first one does.
    if (search_->iterationLimit >= 0 && search_->iterations > search_->iterationLimit)
      search_->watch.stop(NB_ERR_ITERATION_LIMIT);
    // Once the tree was left, linear programs are no longer cut short: those that still run are
    // needed to bring the solution home.
    return !search_->ended && search_->watch.shallStop() ? 5 : -1;
  }
  ClpEventHandler* clone() const override { return new NodeWatcher(*this); }

 private:
  Search* search_;
};

// Reports the state of the tree to the model and ends the search when the watch or the user's
// callback asks for it. It is cloned too, so its state lives in the shared Search.
class TreeWatcher : public CbcEventHandler {
 public:
  explicit TreeWatcher(Search& search) : search_(&search) {}

  CbcAction event(CbcEvent what) override {
    Progress& now = search_->model.progress;
    if (what == treeStatus) {
      now.steps = model_->getNodeCount();
      now.active = model_->tree() ? model_->tree()->size() : 0;
      // Cbc's values are those of the minimised problem without the constant; progress shows them
      // in the sense of the model.
      now.bound = search_->asStated(model_->getBestPossibleObjValue());
      if (search_->watch.secondsUsed() > search_->relativeAfter)
        model_->setAllowableFractionGap(search_->relativeGap);
    }
    if (what == solution || what == heuristicSolution) {
      // Must be set before stopsAt, which passes this value to the callback.
      now.best = search_->asStated(model_->getObjValue());
      now.status = NB_STATUS_FEASIBLE;
      if (model_->bestSolution() && stopsAt(model_->bestSolution())) return stop;
    }
    if (!search_->watch.shallStop()) return noAction;
    search_->ended = true;
    return stop;
  }
  CbcEventHandler* clone() const override { return new TreeWatcher(*this); }

 private:
  bool stopsAt(const double* values) {
    NBmodel& model = search_->model;
    if (!model.mipCallback) return false;
    // The callback gets a copy, so that nothing it writes reaches the solver, and only the model's
    // own columns: the written-out problem may have more behind them. A negative answer stops the
    // search.
    std::vector<double> copy(values, values + model.data.columns);
    if (model.mipCallback(&model, model.mipCallbackData, model.progress.best, copy.data()) >= 0) return false;
    search_->watch.stop(NB_ERR_INTERRUPTED);
    return true;
  }

  Search* search_;
};

// Leaves the solver's command loop when the solution is complete.
int passStage(CbcModel*, int stage) {
  return stage == 5 ? 1 : 0;
}

void addSets(const ModelData& data, CbcModel& search) {
  // Owns the sets only until the end of this function, since addObjects clones what it is given.
  std::vector<std::unique_ptr<CbcObject>> objects;
  for (const SpecialSet& set : data.sets) {
    std::vector<double> weights(set.columns.size());
    // A set's order is that of its columns: three columns get the weights 1, 2 and 3.
    for (size_t i = 0; i < weights.size(); ++i) weights[i] = static_cast<double>(i) + 1;
    objects.push_back(std::make_unique<CbcSOS>(&search, static_cast<int>(set.columns.size()),
                                               set.columns.data(), weights.data(),
                                               static_cast<int>(objects.size()), set.type));
  }
  std::vector<CbcObject*> places;
  for (const auto& object : objects) places.push_back(object.get());
  if (!places.empty()) search.addObjects(static_cast<int>(places.size()), places.data());
}

// The solver wants small numbers first, callers give large ones to what shall be decided first.
void setPriorities(const ModelData& data, const std::vector<int>& priorities, CbcModel& search) {
  // Also true for an empty list. Without a real preference Cbc keeps its own order.
  if (std::all_of(priorities.begin(), priorities.end(), [](int value) { return value == 0; })) return;
  // Creates the integer objects that the loop below looks for; before this there may be none to
  // give a priority to.
  search.findIntegers(true);
  const int highest = *std::max_element(priorities.begin(), priorities.end());
  // Columns added when the model was written out have no priority of their own and count like
  // priority 0. Given 10, 0 and 5, highest is 10 and the order becomes 1, 11 and 6, with 11 for
  // each added column.
  std::vector<int> order(data.columns, highest + 1);
  for (size_t j = 0; j < priorities.size(); ++j) order[j] = 1 + highest - priorities[j];
  for (int i = 0; i < search.numberObjects(); ++i)
    if (const auto* integer = dynamic_cast<const CbcSimpleInteger*>(search.object(i)))
      search.modifiableObject(i)->setPriority(order[integer->columnNumber()]);
}

// Builds the command line for CbcMain1. Commands are carried out in turn, so the settings must
// stand before -solve, and -quit comes last.
std::vector<std::string> searchOptions(const NBmodel& model, const Search& search) {
  const auto number = [](double value) {
    char text[40];
    // 17 significant digits bring a double back unchanged when Cbc reads the text.
    std::snprintf(text, sizeof text, "%.17g", value);
    return std::string(text);
  };
  std::vector<std::string> options{"nimba"};
  const auto add = [&](const char* name, const std::string& value) {
    options.insert(options.end(), {name, value});
  };
  add("-log", "0");
  add("-allowableGap", number(std::max(realParameter(model, Parameter::MipAbsoluteGap), 1e-10)));
  add("-integerTolerance", number(std::clamp(realParameter(model, Parameter::IntegerTolerance), 1e-9, 0.1)));
  // With a positive relativeAfter the gap is left out here, and TreeWatcher sets it once that many
  // seconds have passed.
  if (search.relativeAfter <= 0) add("-ratioGap", number(search.relativeGap));
  if (search.watch.secondsLeft() < NB_INFINITY)
    add("-seconds", number(std::max(search.watch.secondsLeft(), 0.01)));
  if (intParameter(model, Parameter::Heuristics) == 0) add("-heuristicsOnOff", "off");
  // 8190 covers bits 1 to 12, so bit 0 alone doesn't count: the value 1 turns cuts off, 2 leaves
  // them on, and so does -1, which has all bits set.
  if ((intParameter(model, Parameter::TopCuts) & 8190) == 0) add("-cutsOnOff", "off");
  if (intParameter(model, Parameter::Probing) == 0) add("-probingCuts", "off");
  if (intParameter(model, Parameter::NodeSelection) == 1) add("-nodeStrategy", "depth");
  // The search's presolve calls some feasible models infeasible and misses the best solution of others.
  add("-preprocess", "off");
  options.insert(options.end(), {"-solve", "-quit"});
  return options;
}

void roundIntegers(const ModelData& data, std::vector<double>& values) {
  for (int j = 0; j < data.columns; ++j)
    if (data.columnType[j] != 'C') values[j] = std::round(values[j]);
}

// Rounds the integer columns. A switch that was almost off may have let much through: then the continuous
// columns are solved for once more.
void takeRounded(NBmodel& model, RunWatch& watch, Solution& solution) {
  // Kept for both ways out: the second solve takes its decisions from it, and if that fails the
  // unrounded point is restored. Take x <= 1000000 y with y = 0.0000001 and x = 0.1: rounding y to
  // 0 leaves x 0.1 above its limit, far more than 1e-6, so x is solved for again.
  const std::vector<double> found = solution.primal;
  roundIntegers(model.data, solution.primal);
  completeLinearSolution(model.data, solution);
  if (solution.infeasibility > 1e-6) {
    Solution again;
    std::vector<unsigned char> basis;
    if (solveLinear(model, fixDecisions(model.data, found), NB_METHOD_FREE, watch, again, basis) == NB_OK &&
        again.status == NB_STATUS_OPTIMAL)
      solution.primal = std::move(again.primal);
    else
      solution.primal = found;
    // The primal values have changed again, so what depends on them must be computed anew.
    completeLinearSolution(model.data, solution);
  }
  solution.reducedCost.clear();  // NBgetDualMIPsolution prices when it is asked
}

// A solution made of the start values of the integer columns; false when they are incomplete or lead to none.
bool solveFromStart(NBmodel& model, const ModelData& data, RunWatch& watch, Solution& known) {
  const std::vector<double>& start = model.data.start;
  // The start values cover just the model's own columns, so a form with added columns or with sets
  // can't be fixed by them.
  if (start.empty() || data.columns != model.data.columns || !data.sets.empty()) return false;
  for (int j = 0; j < data.columns; ++j) {
    if (data.columnType[j] == 'C') continue;
    const double value = std::round(start[j]);
    // Written as a negation so that a NaN among the start values fails as well.
    if (!(value >= data.lower[j] && value <= data.upper[j])) return false;
  }
  std::vector<unsigned char> basis;
  return solveLinear(model, fixDecisions(data, start), NB_METHOD_FREE, watch, known, basis) == NB_OK &&
         known.status == NB_STATUS_OPTIMAL;
}

// What a solution must be better than, in the solver's terms; infinite when any will do.
double cutoffOf(const NBmodel& model, const Solution& known, bool isKnown) {
  const ModelData& data = model.data;
  double cutoff = COIN_DBL_MAX;
  if (intParameter(model, Parameter::UseMipHurdle))
    cutoff = data.sense * (realParameter(model, Parameter::MipHurdle) - data.constant);
  if (isKnown) {
    const double value = data.sense * (known.objective - data.constant);
    // Slightly below the known value, so that the tree looks only for something better: -100 gives
    // a cutoff 1e-7 lower. If the tree finds nothing, searchTree falls back on the known solution.
    cutoff = std::min(cutoff, value - 1e-9 * std::max(1.0, std::abs(value)));
  }
  return cutoff;
}

int searchTree(NBmodel& model, RunWatch& watch, Solution& solution) {
  ModelData data;
  if (!writeOutDiscrete(model, data)) return NB_ERR_MEMORY;

  // The continuous problem first: it settles what is infeasible or unbounded, and its basis starts the
  // search.
  Solution relaxed;
  std::vector<unsigned char> basis;
  const int stopped = solveLinear(model, data, NB_METHOD_FREE, watch, relaxed, basis);
  solution.simplexIterations = relaxed.simplexIterations;
  if (stopped != NB_OK) return stopped;
  if (relaxed.status == NB_STATUS_INFEASIBLE) {
    solution.status = NB_STATUS_INFEASIBLE;
    return NB_OK;
  }
  const bool unbounded = relaxed.status == NB_STATUS_UNBOUNDED;
  // With zero costs any integer point will do, and finding one proves the model itself unbounded.
  if (unbounded) std::fill(data.cost.begin(), data.cost.end(), 0.0);  // is there an integer point at all?

  Search search{model,
                watch,
                realParameter(model, Parameter::MipRelativeGap),
                realParameter(model, Parameter::MipRelativeAfter),
                realParameter(model, Parameter::MipIterationLimit),
                relaxed.simplexIterations};
  // The log and the watchers are declared before the solver and the tree, so they are destroyed
  // after them; the solvers keep a plain pointer to the log.
  CoinLog log(model, intParameter(model, Parameter::MipLogLevel));
  NodeWatcher nodeWatcher(search);
  TreeWatcher treeWatcher(search);

  OsiClpSolverInterface solver;
  solver.passInMessageHandler(&log);
  ClpSimplex& simplex = *solver.getModelPtr();
  simplex.passInMessageHandler(&log);
  fillSimplex(model, data, simplex);
  useBasis(basis, simplex);
  simplex.passInEventHandler(&nodeWatcher);
  for (int j = 0; j < data.columns; ++j)
    if (data.columnType[j] != 'C') solver.setInteger(j);

  CbcModel tree(solver);
  tree.passInMessageHandler(&log);
  tree.passInEventHandler(&treeWatcher);
  CbcSolverUsefulData settings;
  settings.noPrinting_ = true;
  settings.useSignalHandler_ = false;
  // Puts Cbc's defaults in place, so whatever belongs to this model is set after it.
  CbcMain0(tree, settings);
  addSets(data, tree);
  if (!model.data.priorities.empty()) setPriorities(data, model.data.priorities, tree);
  Solution known;
  // Useless for an unbounded model: its costs are zero by now, so no point is better than another.
  const bool isKnown = !unbounded && solveFromStart(model, data, watch, known);
  if (const double cutoff = cutoffOf(model, known, isKnown); !unbounded && cutoff < COIN_DBL_MAX)
    tree.setCutoff(cutoff);

  // Built after the start solution was tried, so the seconds that took are already off the limit.
  // The strings must live until CbcMain1 returns, because arguments only points into them.
  const std::vector<std::string> options = searchOptions(model, search);
  std::vector<const char*> arguments;
  for (const std::string& option : options) arguments.push_back(option.c_str());
  CbcMain1(static_cast<int>(arguments.size()), arguments.data(), tree, passStage, settings);

  solution.simplexIterations = static_cast<int>(std::min<long>(search.iterations, INT_MAX));
  solution.nodes = tree.getNodeCount();
  const bool finished = watch.reason() == NB_OK && tree.status() == 0;
  const double* best = tree.bestSolution();
  // The tree may come back empty because the cutoff ruled out all that isn't better than the known
  // solution.
  if (!best && isKnown) best = known.primal.data();
  if (best) {
    solution.primal.assign(best, best + model.data.columns);
    // Measured before takeRounded, after which the integer columns would show no distance.
    for (int j = 0; j < model.data.columns; ++j)
      if (model.data.columnType[j] != 'C')
        solution.integerInfeasibility =
            std::max(solution.integerInfeasibility, std::abs(best[j] - std::round(best[j])));
    takeRounded(model, watch, solution);
    solution.status = unbounded ? NB_STATUS_UNBOUNDED : finished ? NB_STATUS_OPTIMAL : NB_STATUS_FEASIBLE;
    solution.bound = search.asStated(tree.getBestPossibleObjValue());
    // The bound has passed the objective: when minimising, a bound of 10.2 with an objective of
    // 10. In a finished search the two are then made equal, as they are when the bound is infinite
    // or the tree found no solution of its own.
    const bool beyond = data.sense * (solution.bound - solution.objective) > 0;
    if (finished && (beyond || isInfinite(solution.bound) || !tree.bestSolution()))
      solution.bound = solution.objective;
  } else if (finished) {
    // Where a hurdle was set, this means only that no solution beats it.
    solution.status = NB_STATUS_INFEASIBLE;
  }
  if (watch.reason() != NB_OK) return watch.reason();
  // Cbc has a time limit of its own from -seconds and may stop by it before the watch has noticed.
  if (!finished && watch.secondsLeft() <= 0.01) return NB_ERR_TIME_LIMIT;
  return NB_OK;
}

}  // namespace

// The status stays unknown if the search is stopped before it has a solution or a proof.
int solveInteger(NBmodel& model, RunWatch& watch, Solution& solution) {
  solution = {};
  solution.solved = solution.integer = true;
  solution.status = NB_STATUS_UNKNOWN;
  return runSearchProcess(model, watch, SharedState::SearchOptions, solution,
                          [&] { return searchTree(model, watch, solution); });
}

// Fixes the decisions at the values in solution.primal and takes the duals of the linear program
// that is left. The solution changes only on success; a fixed problem without an optimum gives
// NB_ERR_NO_SOLUTION.
int priceInteger(NBmodel& model, RunWatch& watch, Solution& solution) {
  Solution priced;
  std::vector<unsigned char> basis;
  const ModelData fixed = fixDecisions(model.data, solution.primal);
  if (const int code = solveLinear(model, fixed, NB_METHOD_FREE, watch, priced, basis)) return code;
  if (priced.status != NB_STATUS_OPTIMAL) return NB_ERR_NO_SOLUTION;
  solution.dual = std::move(priced.dual);
  solution.reducedCost = std::move(priced.reducedCost);
  return NB_OK;
}

}  // namespace karst::nimba
