#include "links/nimba/global/space_search.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <condition_variable>
#include <cstdio>
#include <span>
#include <system_error>
#include <thread>

#include "links/nimba/global/box_tightening.h"
#include "links/nimba/global/branching.h"
#include "links/nimba/global/growth_bounds.h"
#include "links/nimba/global/relaxation.h"
#include "links/nimba/global/solution_scout.h"
#include "links/nimba/nonlinear/local_solver.h"
#include "links/nimba/parameters.h"
#include "links/nimba/rows/function_bounds.h"
#include "links/nimba/runs/search_process.h"
#include "links/plain_numbers.h"
#include "short_ways/short_ways.h"

namespace karst::nimba {
namespace {

constexpr int TOP_PASSES = 50, PASSES = 4;  // of tightening
constexpr int TOP_ROUNDS = 20, ROUNDS = 3;  // of cuts
constexpr int REPEATS = 3;             // of tightening and relaxation, while the box gets notably smaller
constexpr double NOTABLE = 0.8;        // part of its width that a range may keep then
constexpr double NODE_COST = 30;       // of a part, in iterations of the linear solver
constexpr double PROBING_SHARE = 0.5;  // of the work, for narrowing variables one by one
constexpr std::chrono::milliseconds NEWS(10);
constexpr size_t MOST_MEMORY = 1 << 30;  // bytes of open parts, before the search goes into the depth

// A part of the space that is still to be looked at.
struct Node {
  Box box;
  double bound = -UNLIMITED;
  int depth = 0;
  std::vector<double> point;  // the relaxation's solution above
};

// What one thread needs for itself.
struct Worker {
  Worker(const NBmodel& host, const FactorableForm& form, const std::atomic<bool>& stopped)
      : model(host), relaxation(form, stopped), tightener(form) {
    model.callback = nullptr;  // the host hears of everything on its own thread
    model.mipCallback = nullptr;
    model.log = nullptr;
  }
  NBmodel model;
  Relaxation relaxation;
  BoxTightener tightener;
  std::atomic<double> bound = UNLIMITED;  // of the node at hand
};

class SpaceSearch {
 public:
  SpaceSearch(NBmodel& model, const ModelData& data, const FactorableForm& form, BestSolution& best,
              RunWatch& watch, Patience patience)
      : model_(model),
        form_(form),
        best_(best),
        watch_(watch),
        patience_(patience),
        scout_(model, data, best, watch),
        relative_(std::max(realParameter(model, Parameter::GlobalOptimality), 1e-9)),
        rule_(static_cast<BranchingRule>(std::clamp(intParameter(model, Parameter::GlobalBranching), 0, 5))),
        hasOpenEnd_(hasOpenEnd(model, data)),
        alwaysDeep_(intParameter(model, Parameter::GlobalBox) == 0),
        depthFirst_(alwaysDeep_) {}

  SpaceResult run();

 private:
  // Only what is better than this counts.
  double cutoff() const {
    const double objective = best_.objective();
    if (!std::isfinite(objective)) return objective;
    if (hasOpenEnd_ && objective < -BEYOND_ALL_VALUES) return -UNLIMITED;  // there is no best one
    return objective -
           std::max(relative_ * std::abs(objective + model_.data.sense * model_.data.constant), absolute_);
  }

  bool isWorse(const Node& a, const Node& b) const {
    if (depthFirst_ && a.depth != b.depth) return a.depth < b.depth;
    return a.bound != b.bound ? a.bound > b.bound : a.depth < b.depth;
  }
  void push(Node node);
  void watchMemory(const Node& node);
  bool take(Worker& worker, Node& node);
  void work(Worker& worker, Node& node);
  void look(Worker& worker, Node& node);
  bool probe(Worker& worker, Node& node);
  bool isOutside(const Box& box) const;
  void split(Worker& worker, Node& node);
  void endPart(Worker& worker, const Node& node);
  void setAside(double bound);
  double lowestBound() const;
  void tellNews();
  bool goesOn();
  void writeProgress();

  NBmodel& model_;
  const FactorableForm& form_;
  BestSolution& best_;
  RunWatch& watch_;
  Patience patience_;
  SolutionScout scout_;
  const double relative_;
  double absolute_ = 1e-14;
  const BranchingRule rule_;
  const bool hasOpenEnd_, alwaysDeep_;
  bool depthFirst_;

  std::atomic<bool> stopped_ = false;
  mutable std::mutex guard_;
  std::condition_variable changed_, finished_;
  std::vector<Node> open_;  // a heap
  std::vector<std::unique_ptr<Worker>> workers_;
  Box top_;
  std::atomic<long> iterations_ = 0;
  double nextLine_ = 0;                             // of the log, in seconds
  std::atomic<double> work_ = 0, probingWork_ = 0;  // in iterations of the linear solver
  int busy_ = 0, nodes_ = 0;
  double closed_ = UNLIMITED;  // the lowest bound of parts that were given up or found to be good enough
};

void SpaceSearch::push(Node node) {
  const std::lock_guard lock(guard_);
  watchMemory(node);
  open_.push_back(std::move(node));
  std::push_heap(open_.begin(), open_.end(), [&](const Node& a, const Node& b) { return isWorse(a, b); });
  changed_.notify_one();
}

// Worst bounds first leave ever more parts open; in the depth there are only few.
void SpaceSearch::watchMemory(const Node& node) {
  const size_t used = open_.size() * node.box.size() * (sizeof(Interval) + sizeof(double));
  const bool deep = alwaysDeep_ || used > (depthFirst_ ? MOST_MEMORY / 2 : MOST_MEMORY);
  if (deep == depthFirst_) return;
  depthFirst_ = deep;
  std::make_heap(open_.begin(), open_.end(), [&](const Node& a, const Node& b) { return isWorse(a, b); });
}

// False when all is done.
bool SpaceSearch::take(Worker& worker, Node& node) {
  std::unique_lock lock(guard_);
  worker.bound = UNLIMITED;
  changed_.wait(lock, [&] { return stopped_ || !open_.empty() || busy_ == 0; });
  if (stopped_ || open_.empty()) {
    changed_.notify_all();
    return false;
  }
  std::pop_heap(open_.begin(), open_.end(), [&](const Node& a, const Node& b) { return isWorse(a, b); });
  node = std::move(open_.back());
  open_.pop_back();
  worker.bound = node.bound;
  ++busy_;
  ++nodes_;
  return true;
}

void SpaceSearch::work(Worker& worker, Node& node) {
  if (node.bound < cutoff()) {
    const long iterations = worker.relaxation.iterations();
    try {
      look(worker, node);
    } catch (...) {  // the linear solver throws objects of its own kind
      setAside(node.bound);
    }
    iterations_ += worker.relaxation.iterations() - iterations;
    work_ += NODE_COST + worker.relaxation.iterations() - iterations;
  }
  const std::lock_guard lock(guard_);
  worker.bound = UNLIMITED;
  if (--busy_ > 0 || !open_.empty()) return;
  changed_.notify_all();
  finished_.notify_all();
}

// A part that can't be cut any more keeps its bound.
void SpaceSearch::setAside(double bound) {
  const std::lock_guard lock(guard_);
  closed_ = std::min(closed_, bound);
}

// Narrows the box variable by variable.
bool SpaceSearch::probe(Worker& worker, Node& node) {
  std::vector<int> variables;
  std::vector<bool> isCurved(form_.variables());
  for (const Relation& relation : form_.relations) {
    if (relation.kind == Relation::Sum) continue;
    for (const int argument : {relation.first, relation.second})
      if (argument >= 0) isCurved[argument] = true;
  }
  for (int j = 0; j < form_.variables(); ++j)
    if (isCurved[j] && node.box[j].low < node.box[j].high) variables.push_back(j);
  const long before = worker.relaxation.iterations();
  const bool possible = worker.relaxation.probe(node.box, cutoff(), variables);
  probingWork_ += worker.relaxation.iterations() - before;
  return possible;
}

void SpaceSearch::look(Worker& worker, Node& node) {
  const bool top = node.depth == 0;
  // Spares parts, but costs many linear programs: it gets its share of the work.
  bool probing = taken(ShortWay::Probing) && (top || probingWork_ <= PROBING_SHARE * work_);
  Relaxation::Result relaxed;
  if (!narrowByGrowth(form_, cutoff(), node.box)) return;
  for (int repeat = 0; repeat < (!taken(ShortWay::RepeatedTightening) ? 1 : top ? 10 : REPEATS); ++repeat) {
    if (!worker.tightener.tighten(node.box, cutoff(), top ? TOP_PASSES : PASSES)) return;
    node.bound = std::max(node.bound, worker.tightener.objectiveBound(node.box));
    worker.bound = node.bound;
    if (node.bound >= cutoff()) return;
    const Box before = node.box;
    relaxed = worker.relaxation.solve(node.box, cutoff(), top ? TOP_ROUNDS : ROUNDS);
    if (!relaxed.possible) return;
    node.bound = std::max(node.bound, relaxed.bound);
    if (!relaxed.point.empty()) {
      node.point = relaxed.point;
      if (largestViolation(form_, relaxed.point) < 1e-6) best_.offer(worker.model, relaxed.point);
      scout_.suggest(relaxed.point);
    }
    if (node.bound >= cutoff()) return;
    if (probing && !probe(worker, node)) return;
    probing = probing && top;
    bool notable = false;
    for (int j = 0; j < form_.variables() && !notable; ++j)
      notable = node.box[j].high - node.box[j].low < NOTABLE * (before[j].high - before[j].low);
    if (!notable || stopped_) break;
  }
  if (top) top_ = node.box;
  split(worker, node);
}

// Columns without bounds are only searched up to a limit. What lies beyond it and can't be closed at first
// sight stays open: the search doesn't claim to have seen all then.
bool SpaceSearch::isOutside(const Box& box) const {
  const double limit = realParameter(model_, Parameter::GlobalBoundLimit);
  const int use = intParameter(model_, Parameter::GlobalBoundUse);
  for (int j = 0; j < form_.columns && use != 0 && limit > 0; ++j)
    if ((box[j].low >= limit && (use == 1 || !std::isfinite(form_.box[j].high))) ||
        (box[j].high <= -limit && (use == 1 || !std::isfinite(form_.box[j].low))))
      return true;
  return false;
}

// Nothing is left to split: looks for a solution here.
void SpaceSearch::endPart(Worker& worker, const Node& node) {
  const auto firstColumns = std::span(node.box).first(form_.columns);
  const bool isPoint = std::ranges::all_of(firstColumns, &Interval::isNumber);
  for (const double part : {0.5, 0.0, 1.0}) {  // before a jump the ends can differ
    std::vector<double> point;
    for (const Interval& values : firstColumns) point.push_back(std::lerp(values.low, values.high, part));
    best_.offer(worker.model, std::move(point));
    if (isPoint) return;  // it is a solution or none
  }
  setAside(node.bound);
}

void SpaceSearch::split(Worker& worker, Node& node) {
  if (isOutside(node.box)) return setAside(node.bound);
  const Split chosen = chooseSplit(form_, node.box, top_, node.point, worker.relaxation.weights(), rule_);
  if (chosen.variable < 0) return endPart(worker, node);
  const int variable = chosen.variable;
  Node upper = node;
  upper.depth = ++node.depth;
  node.box[variable].high = chosen.at;
  upper.box[variable].low = chosen.at + (form_.whole[variable] ? 1 : 0);
  push(node);
  push(std::move(upper));
}

double SpaceSearch::lowestBound() const {
  double bound = closed_;
  if (!depthFirst_ && !open_.empty()) bound = std::min(bound, open_.front().bound);
  if (depthFirst_)
    for (const Node& node : open_) bound = std::min(bound, node.bound);
  for (const auto& worker : workers_) bound = std::min<double>(bound, worker->bound);
  return bound;
}

void SpaceSearch::writeProgress() {
  constexpr double interval = 1;  // seconds
  if (intParameter(model_, Parameter::GlobalLogLevel) <= 0 || watch_.secondsUsed() < nextLine_) return;
  nextLine_ = watch_.secondsUsed() + interval;
  const Progress& now = model_.progress;
  char line[160];
  const PlainNumbers plain;
  std::snprintf(line, sizeof line, "%8.1f s %10d parts %10d open   best %-14.8g bound %-14.8g\n",
                watch_.secondsUsed(), now.steps, now.active, now.best, now.bound);
  writeLog(model_, line);
}

// Tells the host how far the search is.
void SpaceSearch::tellNews() {
  Progress& now = model_.progress;
  now.iterations = static_cast<int>(std::min<long>(iterations_, INT_MAX));
  {
    const std::lock_guard lock(guard_);
    now.steps = nodes_;
    now.active = static_cast<int>(open_.size()) + busy_;
    const double bound = std::min(lowestBound(), cutoff());
    now.bound = std::isfinite(bound) ? model_.data.sense * bound + model_.data.constant
                                     : -model_.data.sense * NB_INFINITY;
  }
  writeProgress();
  Solution found;
  if (!best_.takeNews(found)) return;
  now.best = now.objective = found.objective;
  now.infeasibility = found.infeasibility;
  now.status = NB_STATUS_FEASIBLE;
  found.solved = true;
  found.integer = isDiscrete(model_.data);
  found.status = NB_STATUS_FEASIBLE;
  found.bound = now.bound;
  found.nodes = now.steps;
  found.primal.resize(model_.data.columns);
  found.slack.resize(model_.data.rows);
  found.dual.clear();
  found.reducedCost.clear();
  keepSolution(found);
  if (model_.mipCallback &&
      model_.mipCallback(&model_, model_.mipCallbackData, found.objective, found.primal.data()) < 0)
    watch_.stop(NB_ERR_INTERRUPTED);
}

// Asks the host whether to; false when the search shall stop.
bool SpaceSearch::goesOn() {
  tellNews();
  const double limit = realParameter(model_, Parameter::MipIterationLimit);
  if (limit >= 0 && static_cast<double>(iterations_) > limit) watch_.stop(NB_ERR_ITERATION_LIMIT);
  {
    const std::lock_guard lock(guard_);
    const double objective = best_.objective();
    if (patience_.isOver(watch_.secondsUsed(), objective, std::min(lowestBound(), objective)))
      watch_.stop(NB_ERR_TIME_LIMIT);
  }
  if (!watch_.shallStop()) return true;
  const std::lock_guard lock(guard_);
  stopped_ = true;
  changed_.notify_all();
  return false;
}

SpaceResult SpaceSearch::run() {
  const int threads = std::clamp(intParameter(model_, Parameter::Threads), 1, 64);
  for (int i = 0; i < threads; ++i) workers_.push_back(std::make_unique<Worker>(model_, form_, stopped_));
  Node top;
  top.box = top_ = form_.box;
  // Who stops the search at once gets a bound too.
  BoxTightener& tightener = workers_[0]->tightener;
  if (Box box = top.box; tightener.tighten(box, UNLIMITED, 1)) {
    top.bound = tightener.objectiveBound(box);
    for (int j = 0; j < form_.columns; ++j)
      if (!form_.whole[j] && box[j].low < box[j].high)
        absolute_ = std::max(realParameter(model_, Parameter::GlobalDelta), 1e-12);
  }
  push(std::move(top));

  std::vector<std::thread> others;
  try {
    for (const auto& worker : workers_)
      others.emplace_back([&] {
        for (Node node; take(*worker, node);) work(*worker, node);
      });
  } catch (const std::system_error&) {  // as many as the system gives
  }
  if (others.empty())
    for (Node node; goesOn() && take(*workers_[0], node);) work(*workers_[0], node);
  const auto isDone = [this] { return open_.empty() && busy_ == 0; };
  SpaceResult result;
  {
    std::unique_lock lock(guard_);
    while (!stopped_ && !finished_.wait_for(lock, NEWS, isDone)) {
      lock.unlock();
      goesOn();
      lock.lock();
    }
    result.bound = lowestBound();
    result.finished = isDone();
  }
  for (std::thread& other : others) other.join();
  tellNews();
  result.finished = result.finished && closed_ >= cutoff();
  result.bound = std::min(result.bound, cutoff());
  result.nodes = nodes_;
  result.iterations = iterations_;
  return result;
}

}  // namespace

SpaceResult searchSpace(NBmodel& model, const ModelData& data, const FactorableForm& form, BestSolution& best,
                        RunWatch& watch, Patience patience) {
  return SpaceSearch(model, data, form, best, watch, patience).run();
}

}  // namespace karst::nimba
