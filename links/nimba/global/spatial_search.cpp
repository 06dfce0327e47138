#include "links/nimba/global/spatial_search.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstdio>
#include <memory>
#include <span>
#include <thread>
#include <utility>

#include "fast_paths/fast_paths.h"
#include "links/nimba/global/branching.h"
#include "links/nimba/global/growth_bounds.h"
#include "links/nimba/global/local_search_heuristic.h"
#include "links/nimba/global/relaxation.h"
#include "links/nimba/parameters.h"
#include "links/nimba/point_evaluation.h"
#include "links/nimba/relations/bound_propagation.h"
#include "links/nimba/runs/parallel.h"
#include "links/plain_numbers.h"

namespace karst::nimba {
namespace {

constexpr int TOP_PASSES = 50, PASSES = 4;  // of tightening
constexpr int TOP_ROUNDS = 20, ROUNDS = 3;  // of cuts
constexpr int REPEATS = 3;               // of tightening and relaxation, while the box gets notably smaller
constexpr double NOTABLE = 0.8;          // part of its width that a range may keep then
constexpr double NODE_COST = 30;         // of a node, in iterations of the linear solver
constexpr double PROBING_SHARE = 0.5;    // of the work, for narrowing variables one by one
constexpr double NEWS = 0.01;            // seconds
constexpr size_t MOST_MEMORY = 1 << 30;  // bytes of open nodes, before the search changes to depth first

// An open node.
struct Node {
  Box box;
  double bound = -UNLIMITED;
  int depth = 0;
  std::vector<double> point;  // the relaxation's solution above
};

// Evaluates one node, in parallel with others. The results count when all are done, so that they don't depend
// on how long each takes.
struct Worker {
  Worker(const NBmodel& host, NBcallback askToStop, void* search, const Relations& form,
         const Incumbent& best)
      : model(host), watch(model, 0), best(best), relaxation(form, watch), tightener(form) {
    model.callback = askToStop;
    model.callbackData = search;
    model.mipCallback = nullptr;
    model.log = nullptr;
  }
  NBmodel model;
  RunWatch watch;
  Incumbent best;
  Relaxation relaxation;
  BoundPropagator tightener;
  bool mayProbe = true;
  long iterations = 0, probingIterations = 0;
  std::vector<Node> open;                   // the node's children
  std::vector<std::vector<double>> points;  // for the primal heuristic
  double closed = UNLIMITED;
};

class SpatialSearch {
 public:
  SpatialSearch(NBmodel& model, const ModelData& data, const Relations& form, Incumbent& best,
                RunWatch& watch, StallLimit patience)
      : model_(model),
        form_(form),
        best_(best),
        watch_(watch),
        patience_(patience),
        scout_(model, data, best),
        relative_(std::max(realParameter(model, Parameter::GlobalOptimality), 1e-9)),
        rule_(static_cast<BranchingRule>(std::clamp(intParameter(model, Parameter::GlobalBranching), 0, 5))),
        hasOpenEnd_(mayBeUnbounded(model, data)),
        alwaysDeep_(intParameter(model, Parameter::GlobalBox) == 0),
        depthFirst_(alwaysDeep_) {}

  SpatialResult run();

 private:
  // To be minimised, without the model's constant.
  double objectiveOf(const Incumbent& best) const {
    return best.isEmpty()
               ? UNLIMITED
               : sureObjective(model_.data, best.solution()) - model_.data.sense * model_.data.constant;
  }
  // Takes over what another thread has found.
  void share(const Incumbent& found, Incumbent& best) const {
    if (objectiveOf(found) < objectiveOf(best)) best.take(found.solution());
  }
  // Only what is better than this counts.
  double cutoff(const Incumbent& best) const {
    const double objective = objectiveOf(best);
    if (!std::isfinite(objective)) return objective;
    if (hasOpenEnd_ && objective < -BEYOND_ALL_VALUES) return -UNLIMITED;  // the problem is unbounded
    return objective -
           std::max(relative_ * std::abs(objective + model_.data.sense * model_.data.constant), absolute_);
  }

  bool isWorse(const Node& a, const Node& b) const {
    if (depthFirst_ && a.depth != b.depth) return a.depth < b.depth;
    return a.bound != b.bound ? a.bound > b.bound : a.depth < b.depth;
  }
  void push(Node node);
  void watchMemory(const Node& node);
  Node take();
  void work(Worker& worker, Node node);
  void join(Worker& worker);
  void look(Worker& worker, Node& node);
  bool probe(Worker& worker, Node& node);
  bool isOutside(const Box& box) const;
  void split(Worker& worker, Node& node);
  void endPart(Worker& worker, const Node& node);
  double lowestBound() const;
  void tellNews();
  bool goesOn();
  void writeProgress();
  static int askToStop(NBmodel*, int, void* search);

  NBmodel& model_;
  const Relations& form_;
  Incumbent& best_;
  RunWatch& watch_;
  StallLimit patience_;
  LocalSearchHeuristic scout_;
  const double relative_;
  double absolute_ = 1e-14;
  const BranchingRule rule_;
  const bool hasOpenEnd_, alwaysDeep_;
  bool depthFirst_;

  const std::thread::id thread_ = std::this_thread::get_id();
  std::atomic<bool> stopped_ = false;
  std::vector<Node> open_;  // a heap
  std::vector<std::unique_ptr<Worker>> workers_;
  Box top_;
  double shown_ = UNLIMITED;                     // objective of the last solution that the host has seen
  double nextNews_ = 0, nextLine_ = 0;           // in seconds
  long iterations_ = 0, probingIterations_ = 0;  // of the linear solver
  int nodes_ = 0;
  double closed_ = UNLIMITED;  // the lowest bound of nodes that were given up or found to be good enough
};

void SpatialSearch::push(Node node) {
  watchMemory(node);
  open_.push_back(std::move(node));
  std::push_heap(open_.begin(), open_.end(), [&](const Node& a, const Node& b) { return isWorse(a, b); });
}

// Best-first search leaves ever more nodes open; depth-first search only few.
void SpatialSearch::watchMemory(const Node& node) {
  const size_t used = open_.size() * node.box.size() * (sizeof(Interval) + sizeof(double));
  const bool deep = alwaysDeep_ || used > (depthFirst_ ? MOST_MEMORY / 2 : MOST_MEMORY);
  if (deep == depthFirst_) return;
  depthFirst_ = deep;
  std::make_heap(open_.begin(), open_.end(), [&](const Node& a, const Node& b) { return isWorse(a, b); });
}

Node SpatialSearch::take() {
  std::pop_heap(open_.begin(), open_.end(), [&](const Node& a, const Node& b) { return isWorse(a, b); });
  Node node = std::move(open_.back());
  open_.pop_back();
  ++nodes_;
  return node;
}

void SpatialSearch::work(Worker& worker, Node node) {
  if (node.bound >= cutoff(worker.best)) return;
  const long iterations = worker.relaxation.iterations();
  try {
    look(worker, node);
  } catch (...) {  // the linear solver throws objects of its own kind
    worker.closed = std::min(worker.closed, node.bound);
  }
  worker.iterations = worker.relaxation.iterations() - iterations;
}

void SpatialSearch::join(Worker& worker) {
  share(worker.best, best_);
  for (Node& node : worker.open) push(std::move(node));
  for (const std::vector<double>& point : worker.points) scout_.suggest(point);
  worker.open.clear();
  worker.points.clear();
  // A node that can't be split any more keeps its bound.
  closed_ = std::min(closed_, worker.closed);
  iterations_ += std::exchange(worker.iterations, 0);
  probingIterations_ += std::exchange(worker.probingIterations, 0);
}

// Optimality-based bound tightening of single variables.
bool SpatialSearch::probe(Worker& worker, Node& node) {
  std::vector<int> variables;
  std::vector<bool> isNonlinear(form_.variables());
  for (const Relation& relation : form_.relations) {
    if (relation.kind == Relation::Sum) continue;
    for (const int argument : {relation.first, relation.second})
      if (argument >= 0) isNonlinear[argument] = true;
  }
  for (int j = 0; j < form_.variables(); ++j)
    if (isNonlinear[j] && node.box[j].low < node.box[j].high) variables.push_back(j);
  const long before = worker.relaxation.iterations();
  const bool possible = worker.relaxation.probe(node.box, cutoff(worker.best), variables);
  worker.probingIterations += worker.relaxation.iterations() - before;
  return possible;
}

void SpatialSearch::look(Worker& worker, Node& node) {
  const bool top = node.depth == 0;
  bool probing = enabled(FastPath::Probing) && (top || worker.mayProbe);
  Relaxation::Result relaxed;
  if (!tightenByGrowth(form_, cutoff(worker.best), node.box)) return;
  for (int repeat = 0; repeat < (!enabled(FastPath::RepeatedTightening) ? 1 : top ? 10 : REPEATS); ++repeat) {
    if (!worker.tightener.tighten(node.box, cutoff(worker.best), top ? TOP_PASSES : PASSES)) return;
    node.bound = std::max(node.bound, worker.tightener.objectiveBound(node.box));
    if (node.bound >= cutoff(worker.best)) return;
    const Box before = node.box;
    relaxed = worker.relaxation.solve(node.box, cutoff(worker.best), top ? TOP_ROUNDS : ROUNDS);
    if (!relaxed.possible) return;
    node.bound = std::max(node.bound, relaxed.bound);
    if (!relaxed.point.empty()) {
      node.point = relaxed.point;
      if (largestViolation(form_, relaxed.point) < 1e-6) worker.best.offer(relaxed.point);
      worker.points.push_back(relaxed.point);
    }
    if (node.bound >= cutoff(worker.best)) return;
    if (probing && !probe(worker, node)) return;
    probing = probing && top;
    bool notable = false;
    for (int j = 0; j < form_.variables() && !notable; ++j)
      notable = node.box[j].high - node.box[j].low < NOTABLE * (before[j].high - before[j].low);
    if (!notable || worker.watch.shallStop()) break;
  }
  if (top) top_ = node.box;
  split(worker, node);
}

// Parameters may limit the values that are searched, of all columns or of unbounded ones. Nodes beyond the
// limit that can't be pruned at once stay open, so that the search doesn't claim a proof.
bool SpatialSearch::isOutside(const Box& box) const {
  const double limit = realParameter(model_, Parameter::GlobalBoundLimit);
  const int use = intParameter(model_, Parameter::GlobalBoundUse);
  for (int j = 0; j < form_.columns && use != 0 && limit > 0; ++j)
    if ((box[j].low >= limit && (use == 1 || !std::isfinite(form_.box[j].high))) ||
        (box[j].high <= -limit && (use == 1 || !std::isfinite(form_.box[j].low))))
      return true;
  return false;
}

// The box can't be split any more: looks for a solution in it.
void SpatialSearch::endPart(Worker& worker, const Node& node) {
  const auto firstColumns = std::span(node.box).first(form_.columns);
  const bool isPoint = std::ranges::all_of(firstColumns, &Interval::isNumber);
  for (const double part : {0.5, 0.0, 1.0}) {  // before a jump the ends can differ
    std::vector<double> point;
    for (const Interval& values : firstColumns) point.push_back(std::lerp(values.low, values.high, part));
    worker.best.offer(std::move(point));
    if (isPoint) return;  // no other point is left
  }
  worker.closed = std::min(worker.closed, node.bound);
}

void SpatialSearch::split(Worker& worker, Node& node) {
  if (isOutside(node.box)) {
    worker.closed = std::min(worker.closed, node.bound);
    return;
  }
  const Split chosen = chooseSplit(form_, node.box, top_, node.point, rule_);
  if (chosen.variable < 0) return endPart(worker, node);
  const int variable = chosen.variable;
  Node upper = node;
  upper.depth = ++node.depth;
  node.box[variable].high = chosen.at;
  upper.box[variable].low = chosen.at + (form_.isIntegral[variable] ? 1 : 0);
  worker.open.push_back(node);
  worker.open.push_back(std::move(upper));
}

double SpatialSearch::lowestBound() const {
  double bound = closed_;
  if (!depthFirst_ && !open_.empty()) bound = std::min(bound, open_.front().bound);
  if (depthFirst_)
    for (const Node& node : open_) bound = std::min(bound, node.bound);
  return bound;
}

void SpatialSearch::writeProgress() {
  constexpr double interval = 1;  // seconds
  if (intParameter(model_, Parameter::GlobalLogLevel) <= 0 || watch_.workUsed() < nextLine_) return;
  nextLine_ = watch_.workUsed() + interval;
  const Progress& now = model_.progress;
  char line[160];
  const PlainNumbers plain;
  std::snprintf(line, sizeof line, "%8.1f s %10d parts %10d open   best %-14.8g bound %-14.8g\n",
                watch_.workUsed(), now.steps, now.active, now.best, now.bound);
  writeLog(model_, line);
}

// Reports progress to the host.
void SpatialSearch::tellNews() {
  Progress& now = model_.progress;
  now.iterations = static_cast<int>(std::min<long>(iterations_, INT_MAX));
  now.steps = nodes_;
  now.active = static_cast<int>(open_.size());
  const double bound = std::min(lowestBound(), cutoff(best_));
  now.bound = std::isfinite(bound) ? model_.data.sense * bound + model_.data.constant
                                   : -model_.data.sense * NB_INFINITY;
  writeProgress();
  if (const double best = objectiveOf(best_); best < shown_) {
    shown_ = best;
    showIncumbent(model_, watch_, best_.solution());
  }
}

// Whether a worker has to stop. Only the main thread may ask the host.
int SpatialSearch::askToStop(NBmodel*, int, void* data) {
  SpatialSearch& search = *static_cast<SpatialSearch*>(data);
  if (std::this_thread::get_id() == search.thread_ && search.watch_.isOver()) search.stopped_ = true;
  return search.stopped_;
}

// False when the search has to stop.
bool SpatialSearch::goesOn() {
  if (watch_.workUsed() >= nextNews_) {
    nextNews_ = watch_.workUsed() + NEWS;
    tellNews();
    const double limit = realParameter(model_, Parameter::MipIterationLimit), objective = objectiveOf(best_);
    if (limit >= 0 && static_cast<double>(iterations_) > limit) watch_.stop(NB_ERR_ITERATION_LIMIT);
    if (patience_.isOver(watch_.workUsed(), objective, std::min(lowestBound(), objective)))
      watch_.stop(NB_ERR_TIME_LIMIT);
  }
  return !watch_.shallStop();
}

SpatialResult SpatialSearch::run() {
  const int threads = std::clamp(intParameter(model_, Parameter::Threads), 1, 64);
  for (int i = 0; i < threads; ++i)
    workers_.push_back(std::make_unique<Worker>(model_, askToStop, this, form_, best_));
  Node top;
  top.box = top_ = form_.box;
  // Computed first, so that there is a bound even if the search is stopped at once.
  BoundPropagator& tightener = workers_[0]->tightener;
  if (Box box = top.box; tightener.tighten(box, UNLIMITED, 1)) {
    top.bound = tightener.objectiveBound(box);
    for (int j = 0; j < form_.columns; ++j)
      if (!form_.isIntegral[j] && box[j].low < box[j].high)
        absolute_ = std::max(realParameter(model_, Parameter::GlobalDelta), 1e-12);
  }
  push(std::move(top));

  while (goesOn() && !open_.empty()) {
    const int count = std::min(threads, static_cast<int>(open_.size()));
    // Bound tightening saves nodes, but costs many linear programs, so it gets a share of the work.
    const bool mayProbe = static_cast<double>(probingIterations_) <=
                          PROBING_SHARE * (static_cast<double>(iterations_) + NODE_COST * nodes_);
    std::vector<Node> nodes;
    for (int i = 0; i < count; ++i) nodes.push_back(take());
    const double workLeft = std::min(watch_.workLeft(), patience_.left(watch_.workUsed()));
    inParallel(count, threads, [&](int i, int) {
      Worker& worker = *workers_[i];
      share(best_, worker.best);
      worker.mayProbe = mayProbe;
      worker.watch.restart(workLeft);
      work(worker, std::move(nodes[i]));
    });
    for (int i = 0; i < count; ++i) join(*workers_[i]);
    scout_.takeTurn(workers_[0]->model, watch_);
  }
  tellNews();
  SpatialResult result;
  result.finished = open_.empty() && closed_ >= cutoff(best_);
  result.bound = std::min(lowestBound(), cutoff(best_));
  result.nodes = nodes_;
  result.iterations = iterations_;
  return result;
}

}  // namespace

SpatialResult searchSpatially(NBmodel& model, const ModelData& data, const Relations& form, Incumbent& best,
                              RunWatch& watch, StallLimit patience) {
  return SpatialSearch(model, data, form, best, watch, patience).run();
}

}  // namespace karst::nimba
