#include "links/nimba/rows/integer_rows.h"

#include <cmath>
#include <numeric>

#include "fast_paths/fast_paths.h"
#include "links/nimba/rows/matrix.h"
namespace karst::nimba {
namespace {

// Coefficients are integer when they are counted in one of these fractions. Each divides the next, so that
// what is integer in one is so in all that follow.
constexpr int FRACTIONS[] = {1, 2, 4, 8, 40, 200, 1000, 10000};
constexpr size_t NONE = std::size(FRACTIONS);
constexpr double LARGEST = 1e9;

bool isAlmostWhole(double value) {
  return std::abs(value - std::round(value)) <= 1e-12 * std::max(1.0, std::abs(value));
}

// A limit this close to a multiple may be meant to be one.
bool isNear(double limit, double multiple) {
  return std::abs(limit - multiple) <= std::max(1e-6, 1e-9 * std::abs(limit));
}

using WholeTerms = std::vector<std::pair<int, long long>>;  // columns and coefficients

// The integer solutions of linear equations (Hermite normal form): a point, and the steps that lead from it
// to all others.
class WholeSolutions {
 public:
  explicit WholeSolutions(int columns) : point_(columns), steps_(columns, std::vector<long long>(columns)) {
    for (int j = 0; j < columns; ++j) steps_[j][j] = 1;
  }

  // Adds an equation; false when no integer solution is left. When numbers grow too large, further equations
  // are ignored.
  bool keep(const WholeTerms& terms, long long rhs) {
    std::vector<long long> change;
    for (const std::vector<long long>& step : steps_) change.push_back(sum(terms, step));
    const long long missing = rhs - sum(terms, point_);
    // Euclid's algorithm, until only the first step changes the sum.
    for (size_t k = 1; k < steps_.size(); ++k)
      while (countable_ && change[k] != 0) {
        const long long times = change[0] / change[k];
        add(steps_[0], -times, steps_[k]);
        change[0] -= times * change[k];
        std::swap(steps_[0], steps_[k]);
        std::swap(change[0], change[k]);
      }
    if (!countable_) return true;
    if (steps_.empty() || change[0] == 0) return missing == 0;
    if (missing % change[0] != 0) return false;
    add(point_, missing / change[0], steps_[0]);
    steps_.erase(steps_.begin());
    return true;
  }

 private:
  long long sum(const WholeTerms& terms, const std::vector<long long>& values) {
    long long total = 0;
    for (const auto& [column, coefficient] : terms)
      if (canMultiply(coefficient, values[column])) total += coefficient * values[column];
    return total;
  }

  void add(std::vector<long long>& to, long long times, const std::vector<long long>& step) {
    for (size_t j = 0; j < to.size(); ++j)
      if (canMultiply(times, step[j])) to[j] += times * step[j];
  }

  bool canMultiply(long long a, long long b) {
    return countable_ &= std::abs(static_cast<double>(a) * static_cast<double>(b)) < 1e15;
  }

  std::vector<long long> point_;
  std::vector<std::vector<long long>> steps_;
  bool countable_ = true;
};

// Whether the integer equations have a common integer solution, which each alone may have. With unbounded
// columns, branch and bound might not terminate. `inWhole` makes a row's coefficients integer; 0
// where nothing does.
bool haveIntegerSolution(const ModelData& data, const std::vector<int>& inWhole) {
  constexpr int mostColumns = 200;
  bool isUnbounded = false;
  int columns = 0;
  std::vector<WholeTerms> equations(data.rows);
  std::vector<double> rhs = data.rhs;
  for (int j = 0; j < data.columns; ++j) {
    const bool isFixed = data.lower[j] == data.upper[j];
    bool occurs = false;
    for (int k = data.matrix.start[j]; k < data.matrix.start[j + 1]; ++k) {
      const int row = data.matrix.row[k];
      if (data.rowType[row] != 'E' || inWhole[row] == 0 || data.matrix.value[k] == 0) continue;
      if (isFixed)
        rhs[row] -= data.matrix.value[k] * data.lower[j];
      else
        equations[row].emplace_back(columns, std::llround(data.matrix.value[k] * inWhole[row]));
      occurs = !isFixed;
    }
    columns += occurs;
    isUnbounded |= occurs && (isInfinite(data.lower[j]) || isInfinite(data.upper[j]));
  }
  if (!isUnbounded || columns > mostColumns) return true;
  WholeSolutions solutions(columns);
  for (int i = 0; i < data.rows; ++i)
    if (!equations[i].empty() && std::abs(rhs[i]) < LARGEST &&
        !solutions.keep(equations[i], std::llround(rhs[i] * inWhole[i])))
      return false;
  return true;
}

}  // namespace

bool tightenIntegerRows(ModelData& data) {
  const SparseMatrix& matrix = data.matrix;
  std::vector<size_t> fraction(data.rows);
  std::vector<double> least(data.rows), most(data.rows);  // what continuous columns add
  const auto forEachTerm = [&](auto visit) {
    for (int j = 0; j < data.columns; ++j)
      for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k)
        if (matrix.value[k] != 0 && fraction[matrix.row[k]] != NONE) visit(matrix.row[k], j, matrix.value[k]);
  };
  forEachTerm([&](int row, int column, double coefficient) {
    size_t& i = fraction[row];
    const double lower = data.lower[column], upper = data.upper[column];
    if (data.columnType[column] == 'C') {
      if (data.rowType[row] != 'E' || isInfinite(lower) || isInfinite(upper)) i = NONE;
      least[row] += coefficient * (coefficient > 0 ? lower : upper);
      most[row] += coefficient * (coefficient > 0 ? upper : lower);
      return;
    }
    if (std::abs(coefficient) > LARGEST) i = NONE;
    while (i != NONE && !isAlmostWhole(coefficient * FRACTIONS[i])) ++i;
  });
  std::vector<long long> step(data.rows);
  forEachTerm([&](int row, int column, double coefficient) {
    if (data.columnType[column] != 'C')
      step[row] = std::gcd(step[row], std::llround(coefficient * FRACTIONS[fraction[row]]));
  });
  std::vector<int> inWhole(data.rows);
  for (int i = 0; i < data.rows; ++i) {
    if (step[i] == 0) continue;
    const double unit = static_cast<double>(step[i]) / FRACTIONS[fraction[i]], steps = data.rhs[i] / unit;
    if (std::abs(steps) > LARGEST) continue;
    if (least[i] != most[i]) {
      const double multiple = unit * std::floor((data.rhs[i] - least[i]) / unit + 1e-6);
      if (multiple < data.rhs[i] - most[i] && !isNear(data.rhs[i] - most[i], multiple)) return false;
      continue;
    }
    const double rhs = data.rhs[i] - least[i];
    if (isNear(rhs, unit * std::round(rhs / unit))) {
      if (least[i] == 0) inWhole[i] = FRACTIONS[fraction[i]];
      continue;
    }
    if (data.rowType[i] == 'E') return false;
    data.rhs[i] = unit * (data.rowType[i] == 'L' ? std::floor(steps) : std::ceil(steps));
  }
  return haveIntegerSolution(data, inWhole);
}

bool mayHavePoint(const NBmodel& model, ModelData data) {
  for (int j = 0; j < data.columns; ++j)
    if (data.lower[j] > data.upper[j]) return false;
  const std::vector<bool> isLinear = linearRows(model, data);
  for (size_t k = 0; k < data.matrix.row.size(); ++k)
    if (!isLinear[data.matrix.row[k]]) data.matrix.value[k] = 0;
  return tightenIntegerRows(data);
}

double objectiveStep(const ModelData& data) {
  if (!enabled(FastPath::ObjectiveStep)) return 0;
  const auto isWhole = [&](int column) { return data.columnType[column] != 'C'; };
  for (const double scale : {1.0, 10.0, 100.0, 1000.0}) {
    long long step = 0;
    bool whole = true;
    const auto add = [&](double coefficient, bool ofWhole) {
      if (!whole || coefficient == 0) return;
      const double scaled = coefficient * scale;
      whole = ofWhole && std::abs(scaled) <= LARGEST && isAlmostWhole(scaled) && std::round(scaled) != 0;
      if (whole) step = std::gcd(step, std::llround(scaled));
    };
    for (int j = 0; j < data.columns; ++j) add(data.cost[j], isWhole(j));
    for (const QuadraticTerm& term : data.quadratic)
      if (term.row < 0)
        add(term.column1 == term.column2 ? term.coefficient / 2 : term.coefficient,
            isWhole(term.column1) && isWhole(term.column2));
    if (whole) return static_cast<double>(step) / scale;
  }
  return 0;
}

bool isWhole(const ModelData& data, const std::vector<double>& values) {
  for (size_t j = 0; j < values.size(); ++j)
    if (data.columnType[j] != 'C' && std::abs(values[j] - std::round(values[j])) > 1e-4) return false;
  return true;
}

void roundIntegers(const ModelData& data, std::vector<double>& values) {
  for (int j = 0; j < data.columns; ++j)
    if (data.columnType[j] != 'C') values[j] = std::round(values[j]);
}

}  // namespace karst::nimba
