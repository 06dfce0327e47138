/*
 * Finds groups of jobs of which any two must run one after the other, and derives cuts on their
 * start times. The constructor reads the order relations from the rows, builds the machines and,
 * if there are any, the longest paths to the ends. `violatedBy` only reads this state: it cuts
 * forward from the earliest starts, then backward from each end.
 */
#include "links/nimba/orders/machine_cuts.h"

#include <algorithm>
#include <map>
#include <set>

#include "fast_paths/fast_paths.h"
#include "links/nimba/orders/order_relation.h"
#include "links/nimba/rows/bounds_from_rows.h"
#include "links/nimba/rows/matrix.h"

namespace karst::nimba {
namespace {

constexpr double ROUNDING = 1e-6;

}  // namespace

MachineCuts::MachineCuts(const ModelData& data) {
  const std::vector<OrderRelation> relations = orderRelations(data, termsByRow(data));
  findMachines(data, relations);
  if (!machines_.empty()) findEnds(data, relations);
}

void MachineCuts::findMachines(const ModelData& data, const std::vector<OrderRelation>& relations) {
  struct Order {
    First first;
    double step;
  };
  std::map<std::pair<int, int>, Order> orders;
  for (const OrderRelation& relation : relations) {
    if (relation.binaries.size() != 1) continue;
    const auto [column, change] = relation.binaries[0];
    // The larger distance must be positive and the smaller must not force the order. With after >=
    // before - 95 + 100*b, the step -95 and change 100 give 5 at b = 1 and -95 at b = 0, so
    // `before` comes first where b is 1.
    const double step = relation.step + std::max(0.0, change);
    if (step > ROUNDING && relation.step + std::min(0.0, change) <= 0)
      orders[{relation.before, relation.after}] = {{column, change < 0}, step};
  }
  std::map<int, std::set<int>> rivals;  // jobs that can't run at the same time
  // Rivals need the same binary column in both orders, with opposite senses, so that either value
  // of it enforces one of them.
  for (const auto& [pair, order] : orders)
    if (const auto other = orders.find({pair.second, pair.first});
        other != orders.end() && other->second.first.column == order.first.column &&
        other->second.first.isNot != order.first.isNot)
      rivals[pair.first].insert(pair.second);
  if (rivals.empty()) return;

  ModelData tightened = data;
  if (!tightenBounds(tightened, std::vector<bool>(data.rows, true))) return;
  std::set<int> taken;
  // Greedy: a job joins if it is a rival of all members so far. Groups of fewer than three are
  // dropped and their jobs stay free for a later one; a taken job joins no other machine.
  for (const auto& [job, others] : rivals) {
    if (taken.contains(job)) continue;
    Machine machine{{job}, {}, {}, {}};
    for (const int other : others)
      if (!taken.contains(other) && std::all_of(machine.jobs.begin(), machine.jobs.end(),
                                                [&](int member) { return rivals[other].contains(member); }))
        machine.jobs.push_back(other);
    if (machine.jobs.size() < 3) continue;
    taken.insert(machine.jobs.begin(), machine.jobs.end());
    for (const int before : machine.jobs) {
      std::vector<First>& row = machine.first.emplace_back();
      // Which job follows isn't known, so the shortest step counts: 5 and 7 give 5. The infinity
      // on the diagonal doesn't affect the minimum.
      double length = NB_INFINITY;
      for (const int after : machine.jobs) {
        const Order order = before == after ? Order{{-1, false}, NB_INFINITY} : orders[{before, after}];
        row.push_back(order.first);
        length = std::min(length, order.step);
      }
      machine.length.push_back(length);
      machine.earliest.push_back(tightened.lower[before]);
    }
    machines_.push_back(std::move(machine));
  }
}

// The longest path from each job to a column that nothing comes after.
void MachineCuts::findEnds(const ModelData& data, const std::vector<OrderRelation>& relations) {
  std::set<int> ends;
  for (const OrderRelation& relation : relations)
    if (relation.binaries.empty()) ends.insert(relation.after);
  for (const OrderRelation& relation : relations) ends.erase(relation.before);
  constexpr size_t mostEnds = 100;
  constexpr int mostRounds = 100;
  for (const int column : ends) {
    if (ends_.size() == mostEnds) return;
    End& end = ends_.emplace_back(End{column, std::vector<double>(data.columns, -1)});
    end.after[column] = 0;
    bool changed = true;
    // Works backwards: with steps of 4 from A to B and 3 from B to the end, B gets 3 and A 7. The
    // limit on rounds stops cycles; a path that it leaves too short is still a valid lower bound.
    for (int round = 0; changed && round < mostRounds; ++round) {
      changed = false;
      for (const OrderRelation& relation : relations) {
        if (!relation.binaries.empty() || relation.step < 0 || end.after[relation.after] < 0) continue;
        const double path = end.after[relation.after] + relation.step;
        if (path <= end.after[relation.before]) continue;
        end.after[relation.before] = path;
        changed = true;
      }
    }
  }
}

std::vector<MachineCuts::Pair> MachineCuts::pairs() const {
  std::vector<Pair> pairs;
  for (const Machine& machine : machines_)
    for (size_t i = 0; i < machine.jobs.size(); ++i)
      for (size_t j = 0; j < i; ++j) {
        const auto [column, isNot] = machine.first[i][j];
        pairs.push_back({column, machine.jobs[i], machine.jobs[j], isNot});
      }
  return pairs;
}

std::vector<Cuts::Cut> MachineCuts::violatedBy(const std::vector<double>& values) const {
  std::vector<Cut> violated;
  if (!enabled(FastPath::MachineCuts)) return violated;
  for (const Machine& machine : machines_) {
    addViolated(machine, nullptr, values, violated);
    for (const End& end : ends_) addViolated(machine, &end, values, violated);
  }
  return violated;
}

// Half cuts (Applegate and Cook): of the jobs that can't start before some time, each starts after that time
// and the lengths of those that come before it. With an end, the same backwards from there.
void MachineCuts::addViolated(const Machine& machine, const End* end, const std::vector<double>& values,
                              std::vector<Cut>& violated) const {
  const size_t count = machine.jobs.size();
  std::vector<double> margin(machine.earliest);
  for (size_t i = 0; end && i < count; ++i) {
    const double after = end->after[machine.jobs[i]];
    // Minus infinity keeps a job without a path to this end out of its cuts.
    margin[i] = after < 0 ? -NB_INFINITY : after - machine.length[i];
  }
  for (size_t job = 0; job < count; ++job) {
    Cut worst{{}, 0};
    double most = 1e-3;
    // A lower threshold counts more jobs but starts from less, so each distinct margin is tried.
    // With earliest starts 2, 4, 6 and lengths 5, 3, 4, the third job, if last, can't start before
    // 2 + 5 + 3 = 10 by the first threshold, but 4 + 3 = 7 by the second.
    for (const double least : std::set<double>(margin.begin(), margin.end())) {
      if (isInfinite(least) || margin[job] < least) continue;
      Cut cut{{{machine.jobs[job], end ? 1.0 : -1.0}}, -least};
      if (end) {
        cut.terms.push_back({end->column, -1});
        cut.most -= machine.length[job];
      }
      for (size_t other = 0; other < count; ++other) {
        if (other == job || margin[other] < least) continue;
        const auto [column, isNot] = end ? machine.first[job][other] : machine.first[other][job];
        const double length = machine.length[other];
        cut.terms.push_back({column, isNot ? -length : length});
        // length * (1 - column) leaves a constant, which moves to the right-hand side.
        if (isNot) cut.most -= length;
      }
      double value = 0;
      for (const LinearTerm& term : cut.terms) value += term.coefficient * values[term.column];
      // Measured against the job's own length, so that long and short jobs compare; only the worst
      // threshold gives a cut.
      const double violation = (value - cut.most) / std::max(1.0, machine.length[job]);
      if (violation <= most) continue;
      most = violation;
      worst = std::move(cut);
    }
    if (!worst.terms.empty()) violated.push_back(std::move(worst));
  }
}

}  // namespace karst::nimba
