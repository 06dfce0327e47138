/*
 * Evaluates the objective, rows, first and second derivatives of a problem made of linear,
 * quadratic and nonlinear terms. The constructor has place() lay out the sparse matrices and note
 * where each term's derivatives go; the evaluating methods then just add into those places.
 * Quadratic terms must be sorted by row with the objective's first, and an objective function must
 * be the first function. slopes_ and curvature_ are scratch space shared between calls, so one
 * object can't serve two threads at once. tangentProblem() builds a linear problem from the same
 * derivatives.
 */
#include "links/nimba/rows/evaluation.h"

#include <algorithm>
#include <cmath>

#include "fast_paths/fast_paths.h"
#include "links/nimba/rows/careful_sum.h"
#include "links/nimba/rows/matrix.h"
#include "links/nimba/rows/row_reader.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

// Doesn't check for a match: `wanted` must be in the sorted list.
int find(const std::vector<Position>& places, Position wanted) {
  return static_cast<int>(std::lower_bound(places.begin(), places.end(), wanted) - places.begin());
}

// A diagonal coefficient is stored doubled.
double valueOf(const QuadraticTerm& term, const double* x) {
  // 3x² is stored with coefficient 6; at x = 2 that makes 6 * 2 * 2 / 2 = 12.
  const double value = term.coefficient * x[term.column1] * x[term.column2];
  return term.column1 == term.column2 ? value / 2 : value;
}

}  // namespace

// The result refers to the model, which must outlive it. A missing callback, or one that returns
// anything but 0, gives NaN, which the evaluations then treat as a failure.
FunctionEvaluator::UserFunction userFunction(NBmodel& model) {
  return [&model](std::span<const double> arguments) {
    // The callback takes a pointer it could write through, so it gets a copy of the arguments.
    std::vector<double> copy(arguments.begin(), arguments.end());
    double result = std::nan("");
    if (!model.usercalc ||
        model.usercalc(&model, static_cast<int>(copy.size()), copy.data(), model.usercalcData, &result) != 0)
      return std::nan("");
    return result;
  };
}

ProblemEvaluation::ProblemEvaluation(NBmodel& model, const ModelData& data)
    : data_(data), evaluator_(userFunction(model)), linearRows_(nimba::linearRows(model, data)) {
  for (const RowFunction& function : rowFunctions(model)) {
    // Just a pointer is kept, so the functions must stay where they are for as long as this object
    // is used.
    functions_.push_back({&function, {}, {}});
    hasHessian_ &= function.secondDerivatives;
  }
  // One function without second derivatives is enough to give up the Hessian as a whole. This must
  // be settled before place(), which lays out the functions' curvatures by it.
  hasHessian_ &= enabled(FastPath::SecondDerivatives);
  place();
}

// Works in two rounds: first all positions are gathered, sorted and made unique, then each term
// looks up its index. A position added after the sorting would shift the indices already handed
// out.
void ProblemEvaluation::place() {
  const SparseMatrix& matrix = data_.matrix;
  for (int j = 0; j < data_.columns; ++j)
    for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k) jacobianPlaces_.push_back({matrix.row[k], j});
  for (const QuadraticTerm& term : data_.quadratic) {
    // Row column2 and column column1 give the lower triangle as long as column1 <= column2.
    hessianPlaces_.push_back({term.column2, term.column1});
    if (term.row < 0) continue;
    jacobianPlaces_.push_back({term.row, term.column1});
    jacobianPlaces_.push_back({term.row, term.column2});
  }
  for (const FunctionPlaces& places : functions_) {
    const RowFunction& function = *places.function;
    if (function.row >= 0)
      for (const int column : function.columns) jacobianPlaces_.push_back({function.row, column});
    if (hasHessian_)
      for (const ColumnPair& pair : function.pairs)
        hessianPlaces_.push_back({function.columns[pair.first], function.columns[pair.second]});
  }
  sortUnique(jacobianPlaces_);
  sortUnique(hessianPlaces_);

  // The linear part is the same at every point, so it is summed once here and jacobian() starts
  // from a copy.
  jacobianBase_.assign(jacobianPlaces_.size(), 0.0);
  for (int j = 0; j < data_.columns; ++j)
    for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k)
      jacobianBase_[find(jacobianPlaces_, {matrix.row[k], j})] += matrix.value[k];
  for (const QuadraticTerm& term : data_.quadratic) {
    curvaturePlaces_.push_back(find(hessianPlaces_, {term.column2, term.column1}));
    // Terms of the objective have no place in the Jacobian. They get their column instead, which
    // keeps these lists in step with data_.quadratic.
    slopePlaces1_.push_back(term.row < 0 ? term.column1 : find(jacobianPlaces_, {term.row, term.column1}));
    slopePlaces2_.push_back(term.row < 0 ? term.column2 : find(jacobianPlaces_, {term.row, term.column2}));
  }
  for (FunctionPlaces& places : functions_) {
    const RowFunction& function = *places.function;
    // For the objective the place is the column itself, since its gradient is dense.
    for (const int column : function.columns)
      places.slopes.push_back(function.row < 0 ? column : find(jacobianPlaces_, {function.row, column}));
    if (hasHessian_)
      for (const ColumnPair& pair : function.pairs)
        places.curvatures.push_back(
            find(hessianPlaces_, {function.columns[pair.first], function.columns[pair.second]}));
  }
}

// Leaves out the constant data_.constant. The sum is multiplied by the sense last, so that a
// maximised objective comes out negated for solvers that minimise.
bool ProblemEvaluation::objective(const double* x, double& value) {
  CarefulSum total;
  for (int j = 0; j < data_.columns; ++j) total += data_.cost[j] * x[j];
  for (const QuadraticTerm& term : data_.quadratic) {
    if (term.row >= 0) break;
    total += valueOf(term, x);
  }
  if (!functions_.empty() && functions_[0].function->row < 0)
    total += evaluator_.value(*functions_[0].function, x);
  value = data_.sense * total.value();
  if (std::isfinite(value)) return true;
  // -1 stands for the objective, as it does in the rows of the terms.
  errorRow_ = -1;
  return false;
}

double ProblemEvaluation::objectiveError(const double* x) {
  // Half the distance from 1 to the next double, the most by which one operation can be off
  // relative to its result. A linear term takes one multiplication, a quadratic one two.
  constexpr double rounding = 0x1p-53;
  double error = 0;
  for (int j = 0; j < data_.columns; ++j) error += rounding * std::abs(data_.cost[j] * x[j]);
  for (const QuadraticTerm& term : data_.quadratic) {
    if (term.row >= 0) break;
    error += 2 * rounding * std::abs(valueOf(term, x));
  }
  if (!functions_.empty() && functions_[0].function->row < 0)
    error += evaluator_.roundingError(*functions_[0].function, x);
  return error;
}

// Both `value` and `error` are read as well as written, and stay as they were when this gives
// false. For (x - y)² at x = 1e8 + 1 and y = 1e8, the products reach 2e16 and their estimated
// error is near 9, while the value is 1; the written form subtracts first and keeps it.
bool ProblemEvaluation::objectiveAsWritten(const double* x, double& value, double& error) {
  const CodeSpan& code = data_.code.objective;
  if (error <= NEGLIGIBLE * scaleOf(value) || data_.quadratic.empty() || code.length == 0) return false;
  RowReader reader(data_.code.numbers, data_.columns);
  if (errorOf(reader.readFunction(data_.code.at(code)))) return false;
  // The constant is taken off because objective() leaves it out too, and the two are compared
  // below.
  double written = reader.constant - data_.constant + evaluator_.value(reader.function, x);
  for (const LinearTerm& term : reader.linear) written += term.coefficient * x[term.column];
  written *= data_.sense;
  // Otherwise the problem has been changed since it was written.
  if (!(std::abs(written - value) <= 100 * error)) return false;
  value = written;
  error = evaluator_.roundingError(reader.function, x);
  return true;
}

bool ProblemEvaluation::objectiveGradient(const double* x, double* slopes) {
  std::copy(data_.cost.begin(), data_.cost.end(), slopes);
  for (const QuadraticTerm& term : data_.quadratic) {
    if (term.row >= 0) break;
    // A diagonal term needs this line alone: 3x², stored as 6, has the slope 6x.
    slopes[term.column1] += term.coefficient * x[term.column2];
    if (term.column1 != term.column2) slopes[term.column2] += term.coefficient * x[term.column1];
  }
  if (!functions_.empty() && functions_[0].function->row < 0) {
    double value;
    if (!evaluator_.gradient(*functions_[0].function, x, value, slopes_)) {
      errorRow_ = -1;
      return false;
    }
    for (size_t i = 0; i < slopes_.size(); ++i) slopes[functions_[0].slopes[i]] += slopes_[i];
  }
  // Everything above is in the model's own sense, so the sign is turned once at the end.
  if (data_.sense < 0)
    for (int j = 0; j < data_.columns; ++j) slopes[j] = -slopes[j];
  return true;
}

// Gives the left sides; the right sides aren't subtracted.
bool ProblemEvaluation::rows(const double* x, double* values) {
  std::fill(values, values + data_.rows, 0.0);
  const SparseMatrix& matrix = data_.matrix;
  for (int j = 0; j < data_.columns; ++j)
    for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k)
      values[matrix.row[k]] += matrix.value[k] * x[j];
  for (const QuadraticTerm& term : data_.quadratic)
    if (term.row >= 0) values[term.row] += valueOf(term, x);
  for (const FunctionPlaces& places : functions_) {
    const int row = places.function->row;
    if (row < 0) continue;
    values[row] += evaluator_.value(*places.function, x);
    if (std::isfinite(values[row])) continue;
    errorRow_ = row;
    return false;
  }
  return true;
}

// `values` must have room for one number per entry of jacobianPlaces(), and follows its order.
bool ProblemEvaluation::jacobian(const double* x, double* values) {
  std::copy(jacobianBase_.begin(), jacobianBase_.end(), values);
  for (size_t i = 0; i < data_.quadratic.size(); ++i) {
    const QuadraticTerm& term = data_.quadratic[i];
    if (term.row < 0) continue;
    values[slopePlaces1_[i]] += term.coefficient * x[term.column2];
    if (term.column1 != term.column2) values[slopePlaces2_[i]] += term.coefficient * x[term.column1];
  }
  for (const FunctionPlaces& places : functions_) {
    if (places.function->row < 0) continue;
    double value;
    if (!evaluator_.gradient(*places.function, x, value, slopes_)) {
      errorRow_ = places.function->row;
      return false;
    }
    for (size_t i = 0; i < slopes_.size(); ++i) values[places.slopes[i]] += slopes_[i];
  }
  return true;
}

// A function whose gradient can't be computed counts as having no infinite slope. wasUpright() is
// asked right after the gradient it refers to.
bool ProblemEvaluation::hasInfiniteSlope(const double* x) {
  double value;
  return std::ranges::any_of(functions_, [&](const FunctionPlaces& places) {
    return evaluator_.gradient(*places.function, x, value, slopes_) && evaluator_.wasUpright();
  });
}

// With nonlinear functions this may be called only if hasHessian() is true: otherwise their
// `curvatures` are empty while their pairs aren't, and the last loop would read past the end.
bool ProblemEvaluation::hessian(const double* x, double weight, const double* multipliers, double* values) {
  std::fill(values, values + hessianPlaces_.size(), 0.0);
  // A coefficient is itself the second derivative, on the diagonal because it is stored doubled:
  // 3x² has 6.
  const auto weightOf = [&](int row) { return row < 0 ? data_.sense * weight : multipliers[row]; };
  for (size_t i = 0; i < data_.quadratic.size(); ++i)
    values[curvaturePlaces_[i]] += weightOf(data_.quadratic[i].row) * data_.quadratic[i].coefficient;
  for (const FunctionPlaces& places : functions_) {
    const double factor = weightOf(places.function->row);
    // A function without weight isn't evaluated, so it can't make the whole Hessian fail.
    if (factor == 0) continue;
    curvature_.assign(places.function->pairs.size(), 0.0);
    if (!evaluator_.hessian(*places.function, x, factor, curvature_)) {
      errorRow_ = places.function->row;
      return false;
    }
    for (size_t i = 0; i < curvature_.size(); ++i) values[places.curvatures[i]] += curvature_[i];
  }
  return true;
}

// `evaluation` must belong to `data`, and the point's slacks must be right sides less row values
// at that point.
std::optional<ModelData> tangentProblem(const ModelData& data, ProblemEvaluation& evaluation,
                                        const Solution& point) {
  const std::vector<Position>& places = evaluation.jacobianPlaces();
  const double* x = point.primal.data();
  std::vector<double> slopes(places.size()), costs(data.columns);
  if (!evaluation.jacobian(x, slopes.data()) || !evaluation.objectiveGradient(x, costs.data())) return {};
  ModelData tangent = data;
  tangent.quadratic.clear();
  // objectiveGradient() has multiplied by the sense; doing it again gives back the model's own
  // sign.
  for (int j = 0; j < tangent.columns; ++j) tangent.cost[j] = tangent.sense * costs[j];
  for (int i = 0; i < tangent.rows; ++i) tangent.rhs[i] = point.slack[i];
  // f(x) + J(y - x) against rhs is Jy against slack + Jx. For x² <= 10 at x = 3 the slack is 1 and
  // the slope 6, so the row becomes 6y <= 1 + 18 = 19.
  for (size_t k = 0; k < places.size(); ++k) tangent.rhs[places[k].row] += slopes[k] * x[places[k].column];
  tangent.matrix = columnWise(tangent.columns, [&](auto take) {
    for (size_t k = 0; k < places.size(); ++k) take(places[k].row, places[k].column, slopes[k]);
  });
  return tangent;
}

}  // namespace karst::nimba
