#include "links/nimba/orders/subtour_cuts.h"

#include <ClpSimplex.hpp>
#include <algorithm>
#include <cmath>
#include <map>
#include <set>

#include "fast_paths/fast_paths.h"
#include "links/nimba/forms/extension.h"
#include "links/nimba/linear/linear.h"
#include "links/nimba/orders/order_relation.h"
#include "links/nimba/rows/integer_rows.h"
#include "links/nimba/rows/matrix.h"

namespace karst::nimba {
namespace {

constexpr double ROUNDING = 1e-6;

class SubtourCuts {
 public:
  explicit SubtourCuts(const ModelData& data);

  bool empty() const { return arcs_.empty(); }
  // The terms of a cut come to at most `most`.
  struct Cut {
    std::vector<LinearTerm> terms;
    double most;
  };
  // One at most for each place.
  std::vector<Cut> violatedBy(const std::vector<double>& values) const;

 private:
  // Where the column is 1, the place `to` comes at least `step` after the place `from`.
  struct Arc {
    int from, to, column;
    double step;
  };
  using Neighbours = std::vector<std::vector<std::pair<int, double>>>;
  class Reader;

  void numberPlaces(const ModelData& data);
  int routesFor(double demand) const;
  // The arcs among places around the first one, and how many of them can be chosen.
  std::pair<std::vector<int>, int> mostViolatedSubtour(int first, const Neighbours& neighbours) const;

  std::vector<Arc> arcs_;
  bool isRoute_ = false;        // at most one arc leaves each place
  std::vector<double> demand_;  // a place's demand on the capacity of its route
  double capacity_ = 0;
};

class SubtourCuts::Reader {
 public:
  explicit Reader(const ModelData& data) : data_(data), rows_(termsByRow(data)) {
    for (const OrderRelation& relation : orderRelations(data, rows_)) {
      double least = relation.step;
      for (const LinearTerm& term : relation.binaries) least += std::min(0.0, term.coefficient);
      for (const LinearTerm& term : relation.binaries)
        if (const double step = least + std::abs(term.coefficient); term.coefficient > 0 && step > ROUNDING)
          arcs.push_back({relation.before, relation.after, term.column, step});
    }
  }

  // Whether all arcs at each place stand in a row that allows one of them; drops the others if asked.
  bool keepSingle(int Arc::*end, bool drop) {
    std::map<int, std::map<int, int>> counts;  // place, row: number of arcs
    const SparseMatrix& matrix = data_.matrix;
    for (const Arc& arc : arcs)
      for (int k = matrix.start[arc.column]; k < matrix.start[arc.column + 1]; ++k)
        if (matrix.value[k] != 0) ++counts[arc.*end][matrix.row[k]];
    std::map<int, std::set<int>> single;
    for (const auto& [place, rows] : counts) {
      int best = 0;
      for (const auto& [row, count] : rows) {
        if (count <= best || !allowsOne(row)) continue;
        best = count;
        single[place].clear();
        for (const LinearTerm& term : rows_[row]) single[place].insert(term.column);
      }
    }
    const auto isUnlimited = [&](const Arc& arc) { return !single[arc.*end].contains(arc.column); };
    if (drop) std::erase_if(arcs, isUnlimited);
    return std::none_of(arcs.begin(), arcs.end(), isUnlimited);
  }

  std::vector<Arc> arcs;

 private:
  // A row of binary columns of which one at most can be 1.
  bool allowsOne(int row) const {
    return data_.rowType[row] != 'G' && data_.rhs[row] > 0 &&
           std::all_of(rows_[row].begin(), rows_[row].end(), [&](const LinearTerm& term) {
             return isBinary(data_, term.column) && term.coefficient > data_.rhs[row] / 2;
           });
  }

  const ModelData& data_;
  const std::vector<std::vector<LinearTerm>> rows_;
};

SubtourCuts::SubtourCuts(const ModelData& data) {
  if (!enabled(FastPath::SubtourCuts)) return;
  Reader reader(data);
  if (reader.arcs.empty()) return;
  reader.keepSingle(&Arc::to, true);
  isRoute_ = reader.keepSingle(&Arc::from, false);
  arcs_ = std::move(reader.arcs);
  numberPlaces(data);
}

void SubtourCuts::numberPlaces(const ModelData& data) {
  std::map<int, int> numbers;
  for (Arc& arc : arcs_)
    for (int* place : {&arc.from, &arc.to}) {
      const auto [entry, isNew] = numbers.emplace(*place, static_cast<int>(numbers.size()));
      if (isNew) {
        demand_.push_back(std::max(0.0, data.lower[*place]));
        capacity_ = data.lower[*place] < 0 ? NB_INFINITY : std::max(capacity_, data.upper[*place]);
      }
      *place = entry->second;
    }
  for (const Arc& arc : arcs_) demand_[arc.to] = std::min(demand_[arc.to], arc.step);
}

std::vector<SubtourCuts::Cut> SubtourCuts::violatedBy(const std::vector<double>& values) const {
  Neighbours neighbours(demand_.size());
  for (const Arc& arc : arcs_)
    if (const double value = values[arc.column]; value > ROUNDING) {
      neighbours[arc.from].emplace_back(arc.to, value);
      neighbours[arc.to].emplace_back(arc.from, value);
    }
  std::map<std::vector<int>, int> subtours;
  for (int first = 0; first < static_cast<int>(neighbours.size()); ++first)
    subtours.insert(mostViolatedSubtour(first, neighbours));
  std::vector<Cut> violated;
  for (const auto& [columns, most] : subtours) {
    if (columns.empty()) continue;
    Cut& cut = violated.emplace_back(Cut{{}, static_cast<double>(most)});
    for (const int column : columns) cut.terms.push_back({column, 1});
  }
  return violated;
}

// How many routes at least it takes to serve this demand.
int SubtourCuts::routesFor(double demand) const {
  if (!isRoute_ || isInfinite(capacity_) || capacity_ <= 0) return 1;
  return std::max(1, static_cast<int>(std::ceil(demand / capacity_ - ROUNDING)));
}

// Grows a set of places by the one most strongly connected to it, and returns the most violated set on the
// way.
std::pair<std::vector<int>, int> SubtourCuts::mostViolatedSubtour(int first,
                                                                  const Neighbours& neighbours) const {
  constexpr double leastExcess = 0.02;
  std::vector<int> order(neighbours.size(), -1);  // when the place was taken in
  std::vector<double> connection(neighbours.size());
  double chosen = 0, demand = 0, most = leastExcess;
  int taken = 0, best = 0, chosenAtMost = 0;
  for (int last = first; last >= 0;) {
    order[last] = taken++;
    chosen += connection[last];
    demand += demand_[last];
    const int possible = taken - routesFor(demand);
    if (chosen - possible > most) {
      most = chosen - possible;
      best = taken;
      chosenAtMost = possible;
    }
    for (const auto& [place, value] : neighbours[last]) connection[place] += value;
    last = -1;
    for (int place = 0; place < static_cast<int>(neighbours.size()); ++place)
      if (order[place] < 0 && connection[place] > (last < 0 ? ROUNDING : connection[last])) last = place;
  }
  std::vector<int> columns;
  if (best == 0) return {columns, chosenAtMost};
  const auto isIn = [&](int place) { return order[place] >= 0 && order[place] < best; };
  for (const Arc& arc : arcs_)
    if (isIn(arc.from) && isIn(arc.to)) columns.push_back(arc.column);
  sortUnique(columns);
  return {columns, chosenAtMost};
}

// Drops the rows from `first` on that don't bind.
void dropSlack(ModelData& data, int first, const std::vector<unsigned char>& basis) {
  std::vector<bool> isKept(data.rows);
  for (int i = 0; i < data.rows; ++i) isKept[i] = i < first || basis[data.columns + i] != ClpSimplex::basic;
  keepRows(data, isKept);
}

}  // namespace

void addSubtourCuts(NBmodel& model, ModelData& data, Solution& relaxed, std::vector<unsigned char> basis,
                    RunWatch& watch) {
  const int given = data.rows;
  const SubtourCuts cuts(data);
  if (cuts.empty()) return;
  constexpr int mostRounds = 100;
  for (int round = 0; round < mostRounds; ++round) {
    ModelData tighter = data;
    Extension extension(tighter);
    for (SubtourCuts::Cut& cut : cuts.violatedBy(relaxed.primal))
      extension.addRow('L', cut.most, std::move(cut.terms));
    if (tighter.rows == data.rows) break;
    extension.finish();
    Solution next;
    std::vector<unsigned char> start = basis;
    start.resize(tighter.columns + tighter.rows, ClpSimplex::basic);
    if (solveLinear(model, tighter, NB_METHOD_FREE, watch, next, start) != NB_OK ||
        next.status != NB_STATUS_OPTIMAL)
      break;
    next.simplexIterations += relaxed.simplexIterations;
    relaxed = std::move(next);
    basis = std::move(start);
    data = std::move(tighter);
  }
  if (data.rows > given) dropSlack(data, given, basis);
}

}  // namespace karst::nimba
