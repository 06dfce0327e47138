#include "links/nimba/linear/method_choice.h"

#include <ClpCholeskyBase.hpp>
#include <ClpInterior.hpp>
#include <utility>
#include <vector>

#include "links/nimba/runs/search_process.h"

namespace karst::nimba {
namespace {

constexpr double BARRIER_STEPS = 30;

// The solver's Cholesky factorisation, of which only the symbolic part is done.
class Factors : public ClpCholeskyBase {
 public:
  // Multiplications for one factorisation; negative when memory is short.
  double work(ClpInterior& problem) {
    enum { ORDER = 0, FOR_LITTLE_FILL = 1 };
    setIntegerParameter(ORDER, FOR_LITTLE_FILL);
    if (order(&problem) != 0 || symbolic() != 0) return -1;
    double sum = 0;
    for (int i = 0; i < numberRows_; ++i) {
      const double length = static_cast<double>(choleskyStart_[i + 1] - choleskyStart_[i]);
      sum += length * length;
    }
    return sum;
  }
};

// Whether most rows have a column in common: then a fill-reducing ordering takes longer than it saves.
bool isNearlyFull(const ModelData& data) {
  double pairs = 0;
  for (int j = 0; j < data.columns; ++j) {
    const double length = data.matrix.start[j + 1] - data.matrix.start[j];
    pairs += length * length;
  }
  return pairs > 0.1 * data.rows * data.rows;
}

// Multiplications for one factorisation of the normal equations, whose matrix has an entry for each two rows
// with a common column.
double factorWork(const ModelData& data) {
  const double rows = data.rows, full = rows * rows * rows / 3;
  if (isNearlyFull(data)) return full;
  ClpInterior problem;
  problem.setLogLevel(0);
  problem.loadProblem(data.columns, data.rows, data.matrix.start.data(), data.matrix.row.data(),
                      data.matrix.value.data(), nullptr, nullptr, nullptr, nullptr, nullptr);
  const double work = Factors().work(problem);
  return work < 0 ? full : work;
}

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

MethodChoice::MethodChoice(NBmodel& model, const ModelData& data, RunWatch& watch)
    : model_(model), data_(data), watch_(watch), start_(workDone()) {}

double MethodChoice::barrierStep() const {
  return barrierSeconds_ / BARRIER_STEPS;
}

// The barrier method's time can be estimated beforehand. The simplex method's can't: its iterations are
// counted as it runs.
bool MethodChoice::shallChange() {
  constexpr double notWorthwhile = 1, secondsPerEntry = 2e-7, workPerSecond = 5e9;
  const double used = workDone() - start_;
  if (used < notWorthwhile) return false;
  if (leastSeconds_ < 0)
    leastSeconds_ = orderingSeconds(data_) + BARRIER_STEPS * secondsPerEntry * data_.matrix.value.size();
  if (used < leastSeconds_) return false;
  if (barrierSeconds_ < 0) {
    Solution found;  // its objective is the work; from a child process, since the ordering can't be stopped
    const auto measure = [&] {
      found.objective = factorWork(data_);
      return int{NB_OK};
    };
    const bool isKnown =
        runSearchProcess(model_, watch_, SharedState::None, found, measure) == NB_OK;
    barrierSeconds_ = isKnown ? leastSeconds_ + BARRIER_STEPS * found.objective / workPerSecond : NB_INFINITY;
  }
  hasChanged_ = used > barrierSeconds_;
  return hasChanged_;
}

}  // namespace karst::nimba
