#include "links/nimba/linear/method_choice.h"

#include <time.h>

#include <ClpCholeskyBase.hpp>
#include <ClpInterior.hpp>

namespace karst::nimba {
namespace {

// The solver's own factors, without their numbers.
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

// Multiplications for one factorisation of the matrix that has an entry for each two rows with a common
// column.
double factorWork(const ModelData& data) {
  const double rows = data.rows;
  double pairs = 0;
  for (int j = 0; j < data.columns; ++j) {
    const double length = data.matrix.start[j + 1] - data.matrix.start[j];
    pairs += length * length;
  }
  constexpr double nearlyFull = 0.1;  // finding an order would take longer than it saves
  const double full = rows * rows * rows / 3;
  if (pairs > nearlyFull * rows * rows) return full;

  ClpInterior problem;
  problem.setLogLevel(0);
  problem.loadProblem(data.columns, data.rows, data.matrix.start.data(), data.matrix.row.data(),
                      data.matrix.value.data(), nullptr, nullptr, nullptr, nullptr, nullptr);
  const double work = Factors().work(problem);
  return work < 0 ? full : work;
}

// About how many processor seconds the barrier method takes, by the size of the factors that it computes in
// each step. The simplex method has no such measure: its steps are counted afterwards.
double barrierSeconds(const ModelData& data) {
  constexpr double steps = 30, workPerSecond = 5e9, secondsPerEntry = 2e-7;
  return steps * (factorWork(data) / workPerSecond + data.matrix.value.size() * secondsPerEntry);
}

// Of this thread: what else the machine does shall not change the method.
double processorSeconds() {
  timespec now;
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
  return now.tv_sec + 1e-9 * now.tv_nsec;
}

}  // namespace

MethodChoice::MethodChoice(const ModelData& data) : data_(data), start_(processorSeconds()) {}

bool MethodChoice::shallChange() {
  constexpr double notWorthwhile = 1;
  const double used = processorSeconds() - start_;
  if (used < notWorthwhile) return false;
  if (barrierSeconds_ < 0) barrierSeconds_ = barrierSeconds(data_);
  hasChanged_ = used > barrierSeconds_;
  return hasChanged_;
}

}  // namespace karst::nimba
