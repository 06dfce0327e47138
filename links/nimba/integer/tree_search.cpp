#include "links/nimba/integer/tree_search.h"

#include <malloc.h>

#include <CbcEventHandler.hpp>
#include <CbcModel.hpp>
#include <CbcSolver.hpp>
#include <CbcTree.hpp>
#include <OsiClpSolverInterface.hpp>
#include <algorithm>
#include <cmath>
#include <utility>

#include "fast_paths/fast_paths.h"
#include "links/nimba/forms/search_form.h"
#include "links/nimba/integer/integer.h"
#include "links/nimba/integer/search_settings.h"
#include "links/nimba/linear/clp_model.h"
#include "links/nimba/linear/linear.h"
#include "links/nimba/orders/cut_generator.h"
#include "links/nimba/parameters.h"
#include "links/nimba/rows/integer_rows.h"
#include "links/nimba/runs/search_process.h"
#include "links/plain_numbers.h"

namespace karst::nimba {
namespace {

// State that the callbacks of one search share.
struct Search {
  NBmodel& model;
  const SearchForm& form;
  RunWatch& watch;
  const SolutionTaker& take;
  const ModelData& data = form.data();
  double bound = take ? -data.sense * NB_INFINITY : model.progress.bound;
  long iterations = 0;
  bool stopped = false;
  bool ended = false;              // branch and bound is over; what still runs is postsolve
  const CbcModel* tree = nullptr;  // the main search; its heuristics start smaller ones
  std::vector<double> found{};  // an incumbent that the host hasn't seen; NaN where presolve removed columns
  std::vector<double> shown{};  // the last one that it has seen
  double nextCompletion = 0;    // seconds

  void show(const std::vector<double>& values) { take ? take(values) : showSolution(model, watch, values); }

  // The solver minimises.
  double asStated(double value) const { return data.sense * value + data.constant; }

  bool shallStop() { return stopped = watch.shallStop(); }
};

// Fills in the columns that presolve removed. False when that can't be done with all others as they are.
bool complete(Search& search, std::vector<double>& values) {
  const auto isMissing = [](double value) { return std::isnan(value); };
  if (std::none_of(values.begin(), values.end(), isMissing)) return true;
  const auto complete = [&](double upwards) {
    ModelData fixed = search.data;
    for (int j = 0; j < fixed.columns; ++j)
      if (fixed.columnType[j] != 'C' && !isMissing(values[j]))
        fixed.lower[j] = fixed.upper[j] = std::floor(values[j] + upwards);
    return solveForFreeColumns(search.model, fixed, values);
  };
  if (!complete(0.5)) return false;
  // Columns that presolve removed are mostly binaries that have to be 1, so fractional values are rounded up
  // first, then down.
  constexpr double rounding = 1e-6;
  for (const double upwards : {1 - rounding, rounding})
    if (isIntegral(search.data, values) || complete(upwards)) return true;
  return false;
}

void showFound(Search& search) {
  const double start = search.watch.workUsed();
  if (complete(search, search.found)) {
    search.form.restore(search.found);
    search.shown = std::move(search.found);
    search.show(search.shown);
  }
  search.found.clear();
  // Filling in the columns takes an LP: it may use a twentieth of the time.
  const double now = search.watch.workUsed();
  search.nextCompletion = now + 20 * (now - start);
}

// Watches the LPs of the nodes. The factorisation with which each begins also stands for the work around it:
// cuts, tests, copies.
class NodeWatcher : public IterationCounter {
 public:
  explicit NodeWatcher(Search& search)
      : search_(&search), limit_(realParameter(search.model, Parameter::MipIterationLimit)) {}

  int event(Event what) override {
    constexpr double ofEach = 1e-4, ofCoefficient = 1e-7;  // seconds
    IterationCounter::event(what);
    if (what == endOfFactorization && model_)
      countWork(ofEach + ofCoefficient * static_cast<double>(model_->getNumElements()));
    if (what != endOfIteration) return GO_ON;
    const long iterations = ++search_->iterations;
    search_->model.progress.iterations = static_cast<int>(std::min<long>(iterations, INT_MAX));
    if (limit_ >= 0 && iterations > limit_) search_->watch.stop(NB_ERR_ITERATION_LIMIT);
    return !search_->ended && search_->shallStop() ? STOP : GO_ON;
  }
  ClpEventHandler* clone() const override { return new NodeWatcher(*this); }

 private:
  Search* search_;
  double limit_;
};

class TreeWatcher : public CbcEventHandler {
 public:
  explicit TreeWatcher(Search& search) : search_(&search) {}

  CbcAction event(CbcEvent what) override {
    // Once reduced-cost fixing has fixed many columns, the solver restarts on a copy of the tree without
    // them. Its other subtrees have node limits.
    const CbcModel* const tree = search_->tree;
    const bool isTree = model_ == tree;
    const bool isCopy = tree && model_->parentModel() == tree && model_->getMaximumNodes() == INT_MAX;
    if (!isTree && !isCopy) return search_->stopped ? stop : noAction;
    search_->ended |= isTree && what == endSearch;
    const NBmodel& model = search_->model;
    Progress& now = search_->model.progress;
    if (what == node || what == treeStatus) {
      now.steps = tree->getNodeCount() + (isCopy ? model_->getNodeCount() : 0);
      now.active = model_->tree() ? model_->tree()->size() : 0;
    }
    // A node whose LP was stopped is missing from the tree, and from its bound.
    if (isTree && what == treeStatus && !search_->stopped) {
      search_->bound = search_->asStated(model_->getBestPossibleObjValue());
      if (!search_->take) now.bound = search_->bound;
      if (search_->watch.workUsed() > realParameter(model, Parameter::MipRelativeAfter))
        model_->setAllowableFractionGap(realParameter(model, Parameter::MipRelativeGap));
    }
    if ((what == solution || what == heuristicSolution) && model_->bestSolution() &&
        search_->data.sets.empty() && (isTree || model_->getObjValue() < tree->getObjValue())) {
      if (!search_->take) {
        now.best = now.objective = search_->asStated(model_->getObjValue());
        now.infeasibility = 0;
        now.status = NB_STATUS_FEASIBLE;
      }
      takeFound();
    }
    if (!search_->found.empty() && search_->watch.workUsed() >= search_->nextCompletion) showFound(*search_);
    if (!search_->shallStop()) return noAction;
    search_->ended = true;
    return stop;
  }
  CbcEventHandler* clone() const override { return new TreeWatcher(*this); }

 private:
  void takeFound() {
    const CbcModel& tree = *search_->tree;
    const int columns = search_->data.columns;
    if (!tree.originalColumns() && tree.getNumCols() != columns) return;
    const double* values = model_->bestSolution();
    std::vector<double>& found = search_->found;
    found.assign(columns, NAN);
    for (int j = 0; j < model_->getNumCols(); ++j) {
      int column = model_ == &tree ? j : model_->originalColumns()[j];
      if (column < 0 || column >= tree.getNumCols()) continue;  // added by the solver
      if (tree.originalColumns()) column = tree.originalColumns()[column];
      if (column < 0 || column >= columns) continue;
      found[column] = values[j];
      // The solver's heuristics may return fractional values for integer columns that their own presolve has
      // replaced.
      if (search_->data.columnType[column] != 'C' && std::abs(values[j] - std::round(values[j])) > 1e-4)
        return found.clear();
    }
  }

  Search* search_;
};

void addCutGenerator(const ModelData& data, CbcModel& tree) {
  std::vector<std::shared_ptr<const Cuts>> structures = findCuts(data);
  std::erase_if(structures, [](const auto& cuts) { return !cuts->helpInTree(); });
  if (structures.empty()) return;
  std::vector<int> columns(tree.getNumCols());
  const int* original = tree.originalColumns();
  for (size_t j = 0; j < columns.size(); ++j) {
    columns[j] = original ? original[j] : static_cast<int>(j);
    if (columns[j] >= data.columns) columns[j] = -1;
  }
  CutGenerator cuts(data, std::move(structures), std::move(columns));
  tree.addCutGenerator(&cuts, 1, "Structures");
}

// The solver calls it between its stages.
int passStage(CbcModel* tree, int stage) {
  enum { SEARCH_BEGINS = 3, SOLUTION_COMPLETE = 5 };
  Search& search = *static_cast<Search*>(tree->getApplicationData());
  if (stage == SEARCH_BEGINS) {
    search.tree = tree;
    setBranchingRules(search.model, search.data, *tree);
    if (enabled(FastPath::CutGenerator)) addCutGenerator(search.data, *tree);
  }
  return stage == SOLUTION_COMPLETE ? 1 : 0;  // leaves the solver's command loop
}

TreeResult runTree(NBmodel& model, const ModelData& problem, double cutoff, SearchWay way, RunWatch& watch,
                   const SolutionTaker& take) {
  constexpr double beginning = 5e-3;  // seconds
  countWork(beginning);
  // Each try of zero-half cuts asks for 80 MB of zeros. The system has them ready, a large heap has to clear
  // them.
  constexpr std::size_t mostHeap = 64 << 20;
  if (inSearchProcess()) malloc_trim(mostHeap);
  const SearchForm form(problem);
  const ModelData& data = form.data();
  Search search{model, form, watch, take};
  search.iterations = model.progress.iterations;
  CoinLog log(model, intParameter(model, Parameter::MipLogLevel));
  NodeWatcher nodeWatcher(search);
  TreeWatcher treeWatcher(search);

  OsiClpSolverInterface solver;
  solver.passInMessageHandler(&log);
  ClpSimplex& simplex = *solver.getModelPtr();
  simplex.passInMessageHandler(&log);
  fillSimplex(model, data, simplex);
  simplex.passInEventHandler(&nodeWatcher);
  for (int j = 0; j < data.columns; ++j)
    if (data.columnType[j] != 'C') solver.setInteger(j);

  CbcModel tree(solver);
  tree.passInMessageHandler(&log);
  tree.passInEventHandler(&treeWatcher);
  tree.setApplicationData(&search);
  CbcSolverUsefulData state;
  state.noPrinting_ = true;
  state.useSignalHandler_ = false;
  const PlainNumbers plain;  // it reads its settings from text
  CbcMain0(tree, state);
  if (cutoff < NB_INFINITY) tree.setCutoff(cutoff);

  const std::vector<std::string> settings = searchSettings(model, way, watch);
  std::vector<const char*> arguments;
  for (const std::string& setting : settings) arguments.push_back(setting.c_str());
  CbcMain1(static_cast<int>(arguments.size()), arguments.data(), tree, passStage, state);

  TreeResult result;
  // If the time limit ends its preprocessing, the solver calls the problem infeasible.
  result.finished = watch.reason() == NB_OK && watch.secondsLeft() > 0.01 && tree.status() == 0;
  constexpr int stoppedAtGap = 2;
  result.closeEnough = result.finished && tree.secondaryStatus() == stoppedAtGap;
  if (const double* best = tree.bestSolution()) result.best.assign(best, best + data.columns);
  // After a stop the solver may return the fractional LP solution of its current node as the best one; that
  // is dropped.
  if (!result.finished && !isIntegral(data, result.best)) result.best.clear();
  if (!result.best.empty()) {
    form.restore(result.best);
    if (data.sets.empty() && watch.reason() == NB_OK && (!search.found.empty() || search.shown.empty()))
      search.show(result.best);
  } else {  // a stopped search doesn't postsolve its incumbent
    if (!search.found.empty()) showFound(search);
    result.best = std::move(search.shown);
  }
  // The tree of a stopped search lacks the node that was being solved, so its own bound may be wrong.
  result.bound = result.finished ? search.asStated(tree.getBestPossibleObjValue()) : search.bound;
  result.nodes = tree.getNodeCount();
  result.simplexIterations = static_cast<int>(std::min<long>(search.iterations, INT_MAX));
  return result;
}

}  // namespace

TreeResult searchTree(NBmodel& model, const ModelData& data, double cutoff, SearchWay way, RunWatch& watch) {
  return runTree(model, data, cutoff, way, watch, nullptr);
}

TreeResult searchSubproblem(NBmodel& model, const ModelData& data, double cutoff, SearchWay way,
                            RunWatch& watch, const SolutionTaker& take) {
  return runTree(model, data, cutoff, way, watch, take);
}

}  // namespace karst::nimba
