#include "links/nimba/linear/method_choice.h"

#include <algorithm>
#include <functional>
#include <queue>
#include <unordered_map>
#include <utility>
#include <vector>

namespace karst::nimba {
namespace {

constexpr double BARRIER_STEPS = 30;

// Whether most rows have a column in common: then a fill-reducing ordering takes longer than it saves.
bool isNearlyFull(const ModelData& data) {
  double pairs = 0;
  for (int j = 0; j < data.columns; ++j) {
    const double length = data.matrix.start[j + 1] - data.matrix.start[j];
    pairs += length * length;
  }
  return pairs > 0.1 * data.rows * data.rows;
}

// The Cholesky factorisation of the normal equations, whose matrix has an entry for each two rows with a
// common column. The row that is joined to fewest others is eliminated first, as in the barrier method.
// Instead of the entries it keeps cliques of rows: at first the columns, then for each eliminated row those
// that it joins.
class Elimination {
 public:
  explicit Elimination(const ModelData& data)
      : cliques_(data.columns), cliquesOf_(data.rows), degree_(data.rows), seenFor_(data.rows, -1) {
    const SparseMatrix& matrix = data.matrix;
    for (int j = 0; j < data.columns; ++j) {
      cliques_[j].assign(matrix.row.begin() + matrix.start[j], matrix.row.begin() + matrix.start[j + 1]);
      for (const int row : cliques_[j]) cliquesOf_[row].push_back(j);
    }
    for (int i = 0; i < data.rows; ++i) enqueue(i, joinedTo(i).size());
  }

  // Multiplications for one factorisation; infinitely many where there are more than `most`.
  double work(double most) {
    constexpr size_t eliminated = 0;
    double sum = 0;
    while (!queue_.empty()) {
      if (sum > most) return NB_INFINITY;
      const auto [degree, row] = queue_.top();
      queue_.pop();
      if (degree != degree_[row]) continue;
      const auto length = static_cast<double>(eliminate(row));
      sum += length * length;
      degree_[row] = eliminated;
    }
    return sum;
  }

 private:
  // The row and those that are joined to it.
  std::vector<int> joinedTo(int row) {
    ++searches_;
    std::vector<int> rows;
    for (const int clique : cliquesOf_[row])
      for (const int other : cliques_[clique])
        if (std::exchange(seenFor_[other], searches_) != searches_) rows.push_back(other);
    return rows;
  }

  void enqueue(int row, size_t degree) {
    degree_[row] = std::max<size_t>(degree, 1);
    queue_.emplace(degree_[row], row);
  }

  // Gives how many rows it had to do with.
  size_t eliminate(int row) {
    if (cliquesOf_[row].size() == 1) {  // joins no others
      std::vector<int>& clique = cliques_[cliquesOf_[row].front()];
      std::erase(clique, row);
      return clique.size() + 1;
    }
    std::vector<int> rows = joinedTo(row);
    std::erase(rows, row);
    for (const int clique : cliquesOf_[row]) cliques_[clique].clear();
    const int joined = static_cast<int>(cliques_.size());
    cliques_.push_back(rows);
    std::unordered_map<int, size_t> others;  // rows of other cliques that aren't in the new one
    for (const int other : rows) {
      std::erase_if(cliquesOf_[other], [&](int clique) { return cliques_[clique].empty(); });
      for (const int clique : cliquesOf_[other])
        --others.try_emplace(clique, cliques_[clique].size()).first->second;
    }
    for (const int other : rows) {
      size_t degree = rows.size();
      for (const int clique : cliquesOf_[other]) degree += others[clique];
      cliquesOf_[other].push_back(joined);
      enqueue(other, degree);
    }
    for (const auto& [clique, left] : others)
      if (left == 0) cliques_[clique].clear();
    return rows.size() + 1;
  }

  std::vector<std::vector<int>> cliques_, cliquesOf_;
  std::vector<size_t> degree_;
  std::vector<int> seenFor_;
  int searches_ = 0;
  std::priority_queue<std::pair<size_t, int>, std::vector<std::pair<size_t, int>>, std::greater<>> queue_;
};

// The barrier method's fill-reducing ordering looks from each row at the neighbours of its neighbours. So a
// few rows that meet thousands of others can take it longer than all that follows.
double orderingSeconds(const ModelData& data) {
  constexpr double secondsPerVisit = 1.5e-9;
  if (isNearlyFull(data)) return 0;
  const std::vector<int>&start = data.matrix.start, &row = data.matrix.row;
  std::vector<std::vector<int>> columns(data.rows);
  for (int j = 0; j < data.columns; ++j)
    for (int k = start[j]; k < start[j + 1]; ++k) columns[row[k]].push_back(j);
  std::vector<int> seenFrom(data.rows, -1);
  double visits = 0;
  for (int i = 0; i < data.rows; ++i) {
    double neighbours = 0;
    for (const int j : columns[i])
      for (int k = start[j]; k < start[j + 1]; ++k)
        if (std::exchange(seenFrom[row[k]], i) != i) ++neighbours;
    visits += neighbours * neighbours;
  }
  return visits * secondsPerVisit;
}

}  // namespace

MethodChoice::MethodChoice(const ModelData& data) : data_(data), start_(workDone()) {}

double MethodChoice::barrierStep() const {
  return barrierSeconds_ / BARRIER_STEPS;
}

// The barrier method's time can be estimated beforehand. The simplex method's can't: its iterations are
// counted as it runs.
bool MethodChoice::shallChange() {
  constexpr double notWorthwhile = 1, secondsPerEntry = 2e-7, workPerSecond = 5e9;
  const double used = workDone() - start_;
  if (used < std::max(notWorthwhile, askAgain_)) return false;
  if (leastSeconds_ < 0)
    leastSeconds_ = orderingSeconds(data_) + BARRIER_STEPS * secondsPerEntry * data_.matrix.value.size();
  if (used < leastSeconds_) return false;
  if (barrierSeconds_ < 0) {
    // How long the barrier method takes matters only if that isn't much longer.
    constexpr double muchLonger = 4;
    const double most = muchLonger * used * workPerSecond / BARRIER_STEPS, rows = data_.rows;
    const double work = isNearlyFull(data_) ? rows * rows * rows / 3 : Elimination(data_).work(most);
    if (isInfinite(work)) {
      askAgain_ = muchLonger * used;
      return false;
    }
    barrierSeconds_ = leastSeconds_ + BARRIER_STEPS * work / workPerSecond;
  }
  hasChanged_ = used > barrierSeconds_;
  return hasChanged_;
}

}  // namespace karst::nimba
