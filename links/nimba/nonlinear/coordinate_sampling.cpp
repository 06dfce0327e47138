/*
 * Tries random jumps in one or two columns of a nonlinear objective and returns the few points
 * that improve on the given solution. Comparing Hessians at two points first splits the
 * objective's columns: those in which it is quadratic are solved for, the rest are sampled. Each
 * jump starts from the given solution again and is followed by a Newton step in the quadratic
 * columns. Only then is the point evaluated, and it counts if it is feasible enough and its gain
 * is large enough.
 */
#include "links/nimba/nonlinear/coordinate_sampling.h"

#include <algorithm>
#include <cmath>

#include "links/nimba/lapack.h"
#include "links/nimba/point_evaluation.h"
#include "links/nimba/stochastic/latin_hypercube.h"

namespace karst::nimba {
namespace {

constexpr int SAMPLES = 500;
constexpr size_t MOST_POINTS = 3, MOST_COLUMNS = 20;

// Small and large numbers of both signs, as far as the bounds allow.
double spread(double part, double lower, double upper) {
  constexpr double least = -4, most = 3;  // powers of 10
  if (!isInfinite(lower) && !isInfinite(upper)) return std::lerp(lower, upper, part);
  // With no bounds, a part of 0.25 falls in the negative half and is stretched to 0.5, so the
  // exponent is -0.5 and the value about -0.316. With a lower bound of 5 only, the origin is 5 and
  // the values run from 5.0001 to 1005.
  const bool isSigned = lower < 0 && upper > 0;
  const double sign = isSigned ? (part < 0.5 ? -1 : 1) : upper > 0 ? 1 : -1;
  if (isSigned) part = part < 0.5 ? 2 * part : 2 * part - 1;
  const double origin = isSigned ? 0 : upper > 0 ? std::max(lower, 0.0) : std::min(upper, 0.0);
  // The clamp matters where zero lies inside a range with one finite end: with a lower bound of
  // -2, a jump to -1000 ends at -2.
  return std::clamp(origin + sign * std::pow(10, std::lerp(least, most, part)), lower, upper);
}

// The columns in which an objective is quadratic, whatever values the others have.
class QuadraticColumns {
 public:
  QuadraticColumns(const ModelData& data, ProblemEvaluation& evaluation, const std::vector<int>& columns,
                   const std::vector<double>& point)
      : data_(data), evaluation_(evaluation), multipliers_(data.rows), slopes_(data.columns) {
    // Without a Hessian no column counts as quadratic, so all are sampled and optimize() returns
    // at once.
    if (!evaluation.hasHessian()) return;
    // Where @EXP neither overflows nor vanishes, and no two terms are equal.
    std::vector<double> here = point;
    for (size_t i = 0; i < columns.size(); ++i)
      here[columns[i]] =
          std::clamp(0.01 * static_cast<double>(i + 1), data.lower[columns[i]], data.upper[columns[i]]);
    // Greedy, so the order of the columns counts: for A*C^2, A is accepted first and C then fails
    // because the mixed entry 2*C changes; with C first, A would fail instead.
    for (const int column : columns) {
      columns_.push_back(column);
      std::vector<double> there = here;
      for (const int other : columns_)
        there[other] = std::clamp(here[other] + 1, data.lower[other], data.upper[other]);
      const std::vector<double> first = curvature(here), second = curvature(there);
      const auto isSame = [](double a, double b) { return std::abs(a - b) <= 1e-9 * std::abs(a); };
      // A candidate stays only if the whole block of accepted columns has the same second
      // derivatives at both points. An empty second result differs in size and rejects it too.
      if (first.empty() || !std::ranges::equal(first, second, isSame)) columns_.pop_back();
    }
  }

  bool contains(int column) const { return std::ranges::find(columns_, column) != columns_.end(); }

  // Moves them to their optimum for the others' values.
  void optimize(std::vector<double>& point) {
    // Solves Hessian * step = -gradient. For (A-3)^2 at A = 1 the gradient is -4 and the Hessian
    // 2, so the step is 2 and A becomes 3. Where a value can't be computed or the solver fails,
    // the point stays as it is.
    const int count = static_cast<int>(columns_.size()), one = 1;
    std::vector<double> matrix = curvature(point), step;
    if (matrix.empty() || !evaluation_.objectiveGradient(point.data(), slopes_.data())) return;
    for (const int column : columns_) step.push_back(-slopes_[column]);
    constexpr double negligible = 1e-13;
    // The zeros leave dgelsy free to pivot on any column. It gives the shortest least-squares
    // step, so a singular Hessian, as from columns without curvature, is no obstacle.
    std::vector<int> order(count);
    int rank = 0;
    if (withWork([&](double* work, const int* size, int* info) {
          dgelsy_(&count, &count, &one, matrix.data(), &count, step.data(), &count, order.data(), &negligible,
                  &rank, work, size, info);
        }))
      return;
    for (int i = 0; i < count; ++i) {
      double& value = point[columns_[i]];
      value = std::clamp(value + step[i], data_.lower[columns_[i]], data_.upper[columns_[i]]);
    }
  }

 private:
  // Their part of the Hessian; empty where it has no value.
  std::vector<double> curvature(const std::vector<double>& point) {
    const std::vector<Position>& places = evaluation_.hessianPlaces();
    std::vector<double> values(places.size()), matrix(columns_.size() * columns_.size());
    if (columns_.empty() || !evaluation_.hessian(point.data(), 1, multipliers_.data(), values.data()))
      return {};
    const auto indexOf = [&](int column) { return std::ranges::find(columns_, column) - columns_.begin(); };
    const auto count = static_cast<ptrdiff_t>(columns_.size());
    for (size_t k = 0; k < places.size(); ++k) {
      const ptrdiff_t i = indexOf(places[k].row), j = indexOf(places[k].column);
      // Places outside the block are skipped; the others are mirrored, so the matrix reads the
      // same by rows, as filled here, and by columns, as LAPACK expects.
      if (i < count && j < count) matrix[i * count + j] = matrix[j * count + i] = values[k];
    }
    return matrix;
  }

  const ModelData& data_;
  ProblemEvaluation& evaluation_;
  // The multipliers stay at zero, so that the constraint rows add nothing to the Hessian.
  std::vector<double> multipliers_, slopes_;
  std::vector<int> columns_;
};

}  // namespace

std::vector<std::vector<double>> sampleCoordinates(const NBmodel& model, const ModelData& data,
                                                   ProblemEvaluation& evaluation, const Solution& solution) {
  constexpr double leastGain = 1e-6;
  const RowFunction* objective = model.nonlinear ? functionOf(*model.nonlinear, -1) : nullptr;
  if (!objective || objective->columns.size() > MOST_COLUMNS) return {};
  QuadraticColumns projected(data, evaluation, objective->columns, solution.primal);
  std::vector<int> columns;
  for (const int column : objective->columns)
    if (!projected.contains(column)) columns.push_back(column);
  if (columns.empty()) return {};
  int seed = 1;
  const std::vector<double> sample = latinHypercube(SAMPLES, 4, seed);
  std::vector<Solution> found;
  // Four numbers make one jump: a column and its value, twice. If both picks hit the same column,
  // the second value replaces the first and only one column moves.
  for (size_t i = 0; i < sample.size(); i += 4) {
    Solution next;
    next.primal = solution.primal;
    for (const size_t k : {i, i + 2}) {
      // The sample has to lie below 1 to keep the index in range: with 3 columns, 0.7 gives 2.1
      // and thus the last one.
      const int column = columns[static_cast<size_t>(sample[k] * static_cast<double>(columns.size()))];
      next.primal[column] = spread(sample[k + 1], data.lower[column], data.upper[column]);
    }
    projected.optimize(next.primal);
    // The infeasibility may be no worse than that of the start, or than 1e-9 if that is larger.
    // The gain is relative: from an objective of 200 it has to exceed 0.0002.
    if (describeValues(data, evaluation, next) &&
        next.infeasibility <= std::max(solution.infeasibility, 1e-9) &&
        sureObjective(data, solution) - sureObjective(data, next) > leastGain * std::abs(solution.objective))
      found.push_back(std::move(next));
  }
  std::ranges::sort(found, {}, [&](const Solution& one) { return sureObjective(data, one); });
  std::vector<std::vector<double>> points;
  for (size_t i = 0; i < std::min(found.size(), MOST_POINTS); ++i)
    points.push_back(std::move(found[i].primal));
  return points;
}

}  // namespace karst::nimba
