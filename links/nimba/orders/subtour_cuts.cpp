#include "links/nimba/orders/subtour_cuts.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>

#include "links/nimba/orders/order_relation.h"
#include "links/nimba/rows/terms_by_row.h"
#include "links/nimba/rows/whole_rows.h"
#include "short_ways/short_ways.h"

namespace karst::nimba {
namespace {

constexpr double ROUNDING = 1e-6;

}  // namespace

class SubtourCuts::Reader {
 public:
  explicit Reader(const ModelData& data) : data_(data), rows_(termsByRow(data)) {
    for (const OrderRelation& relation : orderRelations(data, rows_)) {
      double least = relation.step;
      for (const LinearTerm& term : relation.binaries) least += std::min(0.0, term.coefficient);
      for (const LinearTerm& term : relation.binaries)
        if (const double step = least + std::abs(term.coefficient); term.coefficient > 0 && step > ROUNDING)
          ways.push_back({relation.before, relation.after, term.column, step});
    }
  }

  // Whether all arcs at each place stand in a row that allows one of them; drops the others if asked.
  bool keepSingle(int Way::*end, bool drop) {
    std::map<int, std::map<int, int>> choices;  // place, row: number of arcs
    const SparseMatrix& matrix = data_.matrix;
    for (const Way& way : ways)
      for (int k = matrix.start[way.column]; k < matrix.start[way.column + 1]; ++k)
        if (matrix.value[k] != 0) ++choices[way.*end][matrix.row[k]];
    std::map<int, std::set<int>> single;
    for (const auto& [place, rows] : choices) {
      int best = 0;
      for (const auto& [row, count] : rows) {
        if (count <= best || !isChoice(row)) continue;
        best = count;
        single[place].clear();
        for (const LinearTerm& term : rows_[row]) single[place].insert(term.column);
      }
    }
    const auto isLoose = [&](const Way& way) { return !single[way.*end].contains(way.column); };
    if (drop) std::erase_if(ways, isLoose);
    return std::none_of(ways.begin(), ways.end(), isLoose);
  }

  std::vector<Way> ways;

 private:
  // A row of binary columns of which one at most can be 1.
  bool isChoice(int row) const {
    return data_.rowType[row] != 'G' && data_.rhs[row] > 0 &&
           std::all_of(rows_[row].begin(), rows_[row].end(), [&](const LinearTerm& term) {
             return isBinary(data_, term.column) && term.coefficient > data_.rhs[row] / 2;
           });
  }

  const ModelData& data_;
  const std::vector<std::vector<LinearTerm>> rows_;
};

SubtourCuts::SubtourCuts(const ModelData& data) {
  if (!taken(ShortWay::SubtourCuts)) return;
  Reader reader(data);
  if (reader.ways.empty()) return;
  reader.keepSingle(&Way::to, true);
  isRoute_ = reader.keepSingle(&Way::from, false);
  ways_ = std::move(reader.ways);
  numberPlaces(data);
}

void SubtourCuts::numberPlaces(const ModelData& data) {
  std::map<int, int> numbers;
  for (Way& way : ways_)
    for (int* place : {&way.from, &way.to}) {
      const auto [entry, isNew] = numbers.emplace(*place, static_cast<int>(numbers.size()));
      if (isNew) {
        size_.push_back(std::max(0.0, data.lower[*place]));
        room_ = data.lower[*place] < 0 ? NB_INFINITY : std::max(room_, data.upper[*place]);
      }
      *place = entry->second;
    }
  for (const Way& way : ways_) size_[way.to] = std::min(size_[way.to], way.step);
}

std::vector<Cuts::Cut> SubtourCuts::brokenBy(const std::vector<double>& values) const {
  Neighbours near(size_.size());
  for (const Way& way : ways_)
    if (const double value = values[way.column]; value > ROUNDING) {
      near[way.from].emplace_back(way.to, value);
      near[way.to].emplace_back(way.from, value);
    }
  std::map<std::vector<int>, int> circles;
  for (int first = 0; first < static_cast<int>(near.size()); ++first)
    circles.insert(worstCircle(first, near));
  std::vector<Cut> broken;
  for (const auto& [columns, most] : circles) {
    if (columns.empty()) continue;
    Cut& cut = broken.emplace_back(Cut{{}, static_cast<double>(most)});
    for (const int column : columns) cut.terms.push_back({column, 1});
  }
  return broken;
}

// How many routes at least it takes to serve this demand.
int SubtourCuts::routesFor(double size) const {
  if (!isRoute_ || isInfinite(room_) || room_ <= 0) return 1;
  return std::max(1, static_cast<int>(std::ceil(size / room_ - ROUNDING)));
}

// Grows a set of places by the one most strongly connected to it, and returns the most violated set on the
// way.
std::pair<std::vector<int>, int> SubtourCuts::worstCircle(int first, const Neighbours& near) const {
  constexpr double leastExcess = 0.02;
  std::vector<int> order(near.size(), -1);  // when the place was taken in
  std::vector<double> nearness(near.size());
  double chosen = 0, size = 0, most = leastExcess;
  int taken = 0, best = 0, choices = 0;
  for (int last = first; last >= 0;) {
    order[last] = taken++;
    chosen += nearness[last];
    size += size_[last];
    const int possible = taken - routesFor(size);
    if (chosen - possible > most) {
      most = chosen - possible;
      best = taken;
      choices = possible;
    }
    for (const auto& [place, value] : near[last]) nearness[place] += value;
    last = -1;
    for (int place = 0; place < static_cast<int>(near.size()); ++place)
      if (order[place] < 0 && nearness[place] > (last < 0 ? ROUNDING : nearness[last])) last = place;
  }
  std::vector<int> columns;
  if (best == 0) return {columns, choices};
  const auto isIn = [&](int place) { return order[place] >= 0 && order[place] < best; };
  for (const Way& way : ways_)
    if (isIn(way.from) && isIn(way.to)) columns.push_back(way.column);
  std::sort(columns.begin(), columns.end());
  columns.erase(std::unique(columns.begin(), columns.end()), columns.end());
  return {columns, choices};
}

}  // namespace karst::nimba
