#include <ClpSimplex.hpp>
#include <CoinFactorization.hpp>
#include <CoinIndexedVector.hpp>
#include <algorithm>
#include <cmath>
#include <optional>
#include <span>
#include <utility>

#include "links/nimba/forms/natural_units.h"
#include "links/nimba/linear/clp_model.h"
#include "links/nimba/rows/evaluation.h"
#include "links/nimba/tolerances.h"

// Sensitivity analysis: how far costs and right-hand sides may move before the basis changes.

namespace karst::nimba {
namespace {

double divided(double number, double scale) {
  return isInfinite(number) ? number : number / scale;
}

struct Limits {
  double lower = -NB_INFINITY, upper = NB_INFINITY;
};

// What a number may lose and gain before the basis changes.
struct Range {
  double down = NB_INFINITY, up = NB_INFINITY;

  // A value that moves by `slope` for each unit of the number has to stay within limits.
  void keep(double value, double slope, Limits limits) {
    const double below = isInfinite(limits.lower) ? NB_INFINITY : distance(value - limits.lower, slope);
    const double above = isInfinite(limits.upper) ? NB_INFINITY : distance(limits.upper - value, slope);
    up = std::min(up, slope > 0 ? above : below);
    down = std::min(down, slope > 0 ? below : above);
  }

 private:
  static double distance(double room, double slope) {
    constexpr double rounding = 1e-11;
    return room <= rounding ? 0 : room / std::abs(slope);
  }
};

// Solves with the basis of a linear problem, in time that grows with the nonzeros of the solution. Variables
// are the columns and then, one a row, its activity less its limit; the basis has as many of them as there
// are rows, each at a place.
class BasisInverse {
 public:
  BasisInverse(const SparseMatrix& matrix, int rows, const std::vector<char>& isBasic);

  bool exists() const { return exists_; }
  int variableAt(int place) const { return variables_[place]; }

  // How the variables of the basis, by place, move with the limit of a row.
  const CoinIndexedVector& column(int row);
  // How the variable at a place moves with the limits, by row.
  const CoinIndexedVector& row(int place);

 private:
  bool exists_ = false;
  std::vector<int> variables_;
  CoinFactorization factors_;
  CoinIndexedVector solution_, workspace_;
};

BasisInverse::BasisInverse(const SparseMatrix& matrix, int rows, const std::vector<char>& isBasic) {
  const int columns = static_cast<int>(matrix.start.size()) - 1;
  std::vector<int> basics, row, place;
  std::vector<double> value;
  const auto add = [&](int entryRow, double entry) {
    row.push_back(entryRow);
    place.push_back(static_cast<int>(basics.size()));
    value.push_back(entry);
  };
  for (int i = 0; i < rows; ++i)  // the factorization wants them first
    if (isBasic[columns + i]) {
      add(i, factors_.slackValue());
      basics.push_back(columns + i);
    }
  for (int j = 0; j < columns; ++j)
    if (isBasic[j]) {
      for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k) add(matrix.row[k], matrix.value[k]);
      basics.push_back(j);
    }
  if (static_cast<int>(basics.size()) != rows) return;
  if (rows == 0) {
    exists_ = true;
    return;
  }
  std::vector<int> placeOf(rows);
  const int entries = static_cast<int>(value.size()), room = 2 * entries + rows;
  exists_ = factors_.factorize(rows, rows, entries, room, room, row.data(), place.data(), value.data(),
                               placeOf.data()) == 0;
  if (!exists_) return;
  factors_.goSparse();
  variables_.resize(rows);
  for (int k = 0; k < rows; ++k) variables_[placeOf[k]] = basics[k];
  const int size = rows + factors_.maximumPivots();
  solution_.reserve(size);
  workspace_.reserve(size);
}

const CoinIndexedVector& BasisInverse::column(int row) {
  solution_.clear();
  solution_.insert(row, 1);
  factors_.updateColumn(&workspace_, &solution_);
  return solution_;
}

const CoinIndexedVector& BasisInverse::row(int place) {
  solution_.clear();
  solution_.insert(place, 1);
  factors_.updateColumnTranspose(&workspace_, &solution_);
  return solution_;
}

// Powers of two for rows and columns that bring the coefficients near one, so that rounding errors can be
// told from small numbers.
struct Scales {
  std::vector<double> row, column;

  explicit Scales(const ModelData& data) : row(data.rows, 1), column(data.columns, 1) {
    constexpr int rounds = 3;
    for (int round = 0; round < rounds; ++round) {
      balance(data.matrix, column, [](int, int j) { return j; });
      balance(data.matrix, row, [](int i, int) { return i; });
    }
  }

 private:
  // The smallest and the largest coefficient of a line end equally far from one.
  template <class LineOf>
  void balance(const SparseMatrix& matrix, std::vector<double>& lines, LineOf lineOf) {
    std::vector<double> least(lines.size(), NB_INFINITY), most(lines.size());
    for (size_t j = 0; j < column.size(); ++j)
      for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k) {
        const double size = std::abs(matrix.value[k]) * row[matrix.row[k]] * column[j];
        const size_t line = lineOf(matrix.row[k], static_cast<int>(j));
        if (size == 0) continue;
        least[line] = std::min(least[line], size);
        most[line] = std::max(most[line], size);
      }
    for (size_t line = 0; line < lines.size(); ++line)
      if (most[line] > 0) lines[line] *= std::exp2(-std::round(std::log2(least[line] * most[line]) / 2));
  }
};

// A linear problem at its optimum, scaled, whose solver minimises. Its variables are the columns and then,
// one a row, its activity less its limit.
class OptimalBasis {
 public:
  OptimalBasis(NBmodel& model, const ModelData& data, const std::vector<unsigned char>& basis)
      : data_(data), scales_(data), matrix_(data.matrix), isBasic_(data.columns + data.rows) {
    CoinLog log(model, 0);
    ClpSimplex simplex;
    simplex.passInMessageHandler(&log);
    fillSimplex(model, data, simplex);
    useBasis(basis, simplex);
    simplex.primal();
    if (simplex.status() != 0) return;

    const std::vector<unsigned char> states = basisOf(simplex);
    for (size_t k = 0; k < states.size(); ++k) isBasic_[k] = states[k] == ClpSimplex::basic;
    for (int j = 0; j < data.columns; ++j) {
      for (int k = matrix_.start[j]; k < matrix_.start[j + 1]; ++k)
        matrix_.value[k] *= scales_.row[matrix_.row[k]] * scales_.column[j];
      value_.push_back(simplex.primalColumnSolution()[j] / scales_.column[j]);
      reducedCost_.push_back(simplex.dualColumnSolution()[j] * scales_.column[j]);
    }
    for (int i = 0; i < data.rows; ++i) {
      value_.push_back((simplex.primalRowSolution()[i] - data.rhs[i]) * scales_.row[i]);
      reducedCost_.push_back(simplex.dualRowSolution()[i] / scales_.row[i]);
    }
    slopes_.resize(reducedCost_.size());
    inverse_.emplace(matrix_, data.rows, isBasic_);
  }

  int costs(double* decrease, double* increase) {
    if (!inverse_) return NB_ERR_NO_SOLUTION;
    if (!inverse_->exists()) return NB_ERR_SOLVER;
    std::vector<Range> ranges(data_.columns);
    for (int j = 0; j < data_.columns; ++j)
      if (!isBasic_[j]) ranges[j].keep(reducedCost_[j], 1, reducedCostLimits(j));
    CoinPackedMatrix byRow(true, data_.rows, data_.columns, matrix_.start.back(), matrix_.value.data(),
                           matrix_.row.data(), matrix_.start.data(), nullptr);
    byRow.reverseOrdering();
    for (int place = 0; place < data_.rows; ++place)
      if (const int column = inverse_->variableAt(place); column < data_.columns)
        keepReducedCosts(place, byRow, ranges[column]);
    for (int j = 0; j < data_.columns; ++j) {
      if (data_.sense < 0) std::swap(ranges[j].down, ranges[j].up);
      decrease[j] = divided(ranges[j].down, scales_.column[j]);
      increase[j] = divided(ranges[j].up, scales_.column[j]);
    }
    return NB_OK;
  }

  int rows(double* decrease, double* increase) {
    if (!inverse_) return NB_ERR_NO_SOLUTION;
    if (!inverse_->exists()) return NB_ERR_SOLVER;
    for (int i = 0; i < data_.rows; ++i) {
      Range range;
      if (const int activity = data_.columns + i; isBasic_[activity]) {
        range.keep(value_[activity], -1, limits(activity));
      } else {
        const CoinIndexedVector& slopes = inverse_->column(i);
        const std::span<const int> places(slopes.getIndices(), slopes.getNumElements());
        const double least = rounding(places, slopes.denseVector());
        for (const int place : places)
          if (const double slope = slopes.denseVector()[place]; std::abs(slope) > least) {
            const int variable = inverse_->variableAt(place);
            range.keep(value_[variable], slope, limits(variable));
          }
      }
      decrease[i] = divided(range.down, scales_.row[i]);
      increase[i] = divided(range.up, scales_.row[i]);
    }
    return NB_OK;
  }

 private:
  // The cost of a basic variable changes the reduced costs of all nonbasic ones.
  void keepReducedCosts(int place, const CoinPackedMatrix& byRow, Range& range) {
    const auto move = [&](int variable, double by) {
      if (isBasic_[variable]) return;
      if (slopes_[variable] == 0) moved_.push_back(variable);
      slopes_[variable] += by;
    };
    const CoinIndexedVector& shares = inverse_->row(place);
    for (int k = 0; k < shares.getNumElements(); ++k) {
      const int row = shares.getIndices()[k];
      const double share = shares.denseVector()[row];
      move(data_.columns + row, share);
      for (CoinBigIndex at = byRow.getVectorFirst(row); at < byRow.getVectorLast(row); ++at)
        move(byRow.getIndices()[at], -share * byRow.getElements()[at]);
    }
    const double least = rounding(moved_, slopes_);
    for (const int variable : moved_)
      if (const double slope = std::exchange(slopes_[variable], 0); std::abs(slope) > least)
        range.keep(reducedCost_[variable], slope, reducedCostLimits(variable));
    moved_.clear();
  }

  // Smaller numbers among these are rounding errors.
  template <class Values>
  static double rounding(std::span<const int> places, const Values& values) {
    double most = 0;
    for (const int place : places) most = std::max(most, std::abs(values[place]));
    return 1e-12 * most;
  }

  Limits limits(int variable) const {
    if (variable < data_.columns) {
      const double scale = scales_.column[variable];
      return {divided(data_.lower[variable], scale), divided(data_.upper[variable], scale)};
    }
    const char type = data_.rowType[variable - data_.columns];
    return {type == 'L' ? -NB_INFINITY : 0, type == 'G' ? NB_INFINITY : 0};
  }

  // The reduced costs between which a nonbasic variable stays where it is.
  Limits reducedCostLimits(int variable) const {
    const auto [lower, upper] = limits(variable);
    if (lower == upper) return {};
    const double value = value_[variable];
    const bool atLower = !isInfinite(lower) && (isInfinite(upper) || value - lower <= upper - value);
    const bool atUpper = !isInfinite(upper) && !atLower;
    return {atUpper ? -NB_INFINITY : 0, atLower ? NB_INFINITY : 0};
  }

  const ModelData& data_;
  Scales scales_;
  SparseMatrix matrix_;
  std::vector<char> isBasic_;
  std::vector<double> value_, reducedCost_;
  std::vector<double> slopes_;  // all zero between two calls
  std::vector<int> moved_;
  std::optional<BasisInverse> inverse_;  // none without an optimum
};

// Ranges belong to a basis, which the optimum of a conic problem doesn't have.
bool hasOptimum(const NBmodel& model) {
  const int status = model.solution.status;
  return model.solution.solved && !model.solution.integer && !isConic(model) &&
         (status == NB_STATUS_OPTIMAL || status == NB_STATUS_LOCAL_OPTIMAL);
}

// In the linearised problem, nonlinear columns move only if they are at a bound; otherwise they are fixed.
void fixNonlinearColumns(const NBmodel& model, ModelData& tangent) {
  const std::vector<double>& values = model.solution.primal;
  for (const int j : nonlinearColumns(model))
    if (!isNear(values[j], tangent.lower[j], REACHED) && !isNear(values[j], tangent.upper[j], REACHED))
      tangent.lower[j] = tangent.upper[j] = values[j];
}

// With nonlinear columns fixed, a row may have nothing left that moves: such rows need them.
int rowRanges(NBmodel& model, const ModelData& tangent, double* decrease, double* increase) {
  const int rows = tangent.rows;
  ModelData held = tangent;
  fixNonlinearColumns(model, held);
  if (const int code = OptimalBasis(model, tangent, {}).rows(decrease, increase)) return code;
  std::vector<double> less(rows), more(rows);
  const bool isHeld = OptimalBasis(model, held, {}).rows(less.data(), more.data()) == NB_OK;
  for (int i = 0; i < rows; ++i) {
    const double slack = model.solution.slack[i];
    if (tangent.rowType[i] != 'E' && !isNear(slack, 0, REACHED)) {
      decrease[i] = tangent.rowType[i] == 'L' ? slack : NB_INFINITY;
      increase[i] = tangent.rowType[i] == 'L' ? NB_INFINITY : -slack;
    } else if (isHeld && less[i] + more[i] > 0) {
      decrease[i] = less[i];
      increase[i] = more[i];
    }
  }
  return NB_OK;
}

}  // namespace
}  // namespace karst::nimba

using namespace karst::nimba;

extern "C" {

int NBgetObjectiveRanges(NBmodel* model, double* decrease, double* increase) {
  if (!model || !decrease || !increase) return NB_ERR_ARGUMENT;
  if (!hasOptimum(*model) || isNonlinear(*model)) return NB_ERR_NO_SOLUTION;
  return OptimalBasis(*model, model->data, model->basis).costs(decrease, increase);
}

int NBgetConstraintRanges(NBmodel* model, double* decrease, double* increase) {
  if (!model || !decrease || !increase) return NB_ERR_ARGUMENT;
  if (!hasOptimum(*model) || isNonlinear(*model)) return NB_ERR_NO_SOLUTION;
  return OptimalBasis(*model, model->data, model->basis).rows(decrease, increase);
}

int NBgetNLPRanges(NBmodel* model, int* status, double* rowDecrease, double* rowIncrease,
                   double* costDecrease, double* costIncrease, double* boundDecrease, double* boundIncrease) {
  if (!model) return NB_ERR_ARGUMENT;
  if (boundDecrease || boundIncrease) return NB_ERR_NOT_BUILT;
  if (!hasOptimum(*model)) return NB_ERR_NO_SOLUTION;
  // Columns and rows count as binding by their natural sizes.
  std::optional<NaturalUnits> form = naturalUnits(*model);
  if (form) form->presolve(model->solution);
  NBmodel& scaled = form ? form->model : *model;
  ProblemEvaluation evaluation(scaled, scaled.data);
  const std::optional<ModelData> tangent = tangentProblem(scaled.data, evaluation, scaled.solution);
  if (!tangent) return NB_ERR_NUMERIC;
  int code = NB_OK;
  const auto restore = [&](double* decrease, double* increase, int count, auto unitOf) {
    for (int i = 0; form && code == NB_OK && i < count; ++i)
      for (double* const range : {&decrease[i], &increase[i]})
        if (!isInfinite(*range)) *range *= unitOf(i);
  };
  if (rowDecrease && rowIncrease) {
    code = rowRanges(scaled, *tangent, rowDecrease, rowIncrease);
    restore(rowDecrease, rowIncrease, scaled.data.rows, [&](int i) { return form->units.rows[i]; });
  }
  if (code == NB_OK && costDecrease && costIncrease) {
    code = OptimalBasis(scaled, *tangent, {}).costs(costDecrease, costIncrease);
    restore(costDecrease, costIncrease, scaled.data.columns,
            [&](int j) { return form->units.objective / form->units.columns[j]; });
  }
  if (status) *status = code;
  return code;
}

}  // extern "C"
