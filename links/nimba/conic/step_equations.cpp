#include "links/nimba/conic/step_equations.h"

#include <algorithm>
#include <map>
#include <set>

namespace karst::nimba {
namespace {

constexpr double REGULARIZATION = 1e-9;  // keeps the factors from a pivot of 0

}  // namespace

StepEquations::StepEquations(const ConeProgram& program, const std::vector<PlacedCone>& cones)
    : program_(program), cones_(cones), placeOfColumn_(program.columns), placeOfRow_(program.rows) {
  findMatrices();
  for (std::vector<int>* const places : {&placeOfColumn_, &placeOfRow_})
    for (int& place : *places)
      if (place >= 0) place = unknowns_++;

  std::vector<int> rows, columns;
  std::vector<double> values;
  const auto add = [&](int row, int column, double value = 0) {
    rows.push_back(std::max(row, column));
    columns.push_back(std::min(row, column));
    values.push_back(value);
  };
  for (const int place : placeOfColumn_)
    if (place >= 0) add(place, place, REGULARIZATION);
  for (const int place : placeOfRow_)
    if (place >= 0) add(place, place, -REGULARIZATION);
  for (const QuadraticTerm& term : program_.quadratic)
    add(placeOfColumn_[term.column2], placeOfColumn_[term.column1], term.coefficient);
  for (int j = 0; j < program_.columns; ++j)
    for (int k = program_.matrix.start[j]; placeOfColumn_[j] >= 0 && k < program_.matrix.start[j + 1]; ++k)
      add(placeOfRow_[program_.matrix.row[k]], placeOfColumn_[j], program_.matrix.value[k]);

  firstSquare_ = values.size();
  for (const PlacedCone* placed : others_) {
    const int size = placed->cone->size(), helper = placed->cone->hasHelper() ? unknowns_++ : -1;
    const auto placeOf = [&](int i) { return i < size ? placeOfRow_[placed->first + i] : helper; };
    for (const auto& [i, j] : placed->cone->squarePlaces()) add(placeOf(i), placeOf(j));
  }
  for (Matrix& matrix : matrices_) {
    findConditions(matrix);
    for (size_t r = 0; r < matrix.places.size(); ++r)
      for (size_t s = 0; s <= r; ++s) add(matrix.places[r], matrix.places[s]);
  }
  factors_ = std::make_unique<SymmetricFactors>(unknowns_, rows, columns);
  factors_->values = std::move(values);
}

// Chooses the matrices that can be eliminated, and whose conditions are fewer than their elements.
void StepEquations::findMatrices() {
  const SparseMatrix& all = program_.matrix;
  std::vector<bool> isTaken(program_.columns);
  for (const QuadraticTerm& term : program_.quadratic) isTaken[term.column1] = isTaken[term.column2] = true;
  for (const PlacedCone& placed : cones_) {
    const int size = placed.cone->size();
    Matrix matrix{&placed, std::vector<int>(size, -1), std::vector<double>(size), {}, {}};
    bool canGo = placed.cone->isMatrix();
    std::set<int> conditions;
    std::vector<int> own;
    for (int j = 0; canGo && j < program_.columns; ++j) {
      int inside = -1;
      for (int k = all.start[j]; k < all.start[j + 1]; ++k) {
        const int i = all.row[k] - placed.first;
        if (i < 0 || i >= size) continue;
        canGo &= inside < 0 && matrix.column[i] < 0 && !isTaken[j];
        inside = i;
        matrix.column[i] = j;
        matrix.coefficient[i] = all.value[k];
      }
      if (inside < 0) continue;
      own.push_back(j);
      for (int k = all.start[j]; k < all.start[j + 1]; ++k) conditions.insert(all.row[k]);
    }
    if (!canGo || conditions.size() - own.size() + (size - own.size()) > static_cast<size_t>(size)) {
      others_.push_back(&placed);
      continue;
    }
    std::fill_n(placeOfRow_.begin() + placed.first, size, -1);
    for (const int j : own) {
      isTaken[j] = true;
      placeOfColumn_[j] = -1;
    }
    matrices_.push_back(std::move(matrix));
  }
}

// Each row outside that has elements of the matrix is a condition on it, and so is each constant element.
void StepEquations::findConditions(Matrix& matrix) {
  const SparseMatrix& all = program_.matrix;
  std::map<int, MatrixCondition> byPlace;
  for (int i = 0; i < matrix.placed->cone->size(); ++i) {
    const int j = matrix.column[i];
    if (j < 0) {
      byPlace[unknowns_++] = {{i, 1.0}};
      continue;
    }
    for (int k = all.start[j]; k < all.start[j + 1]; ++k)
      if (all.row[k] != matrix.placed->first + i)
        byPlace[placeOfRow_[all.row[k]]].emplace_back(i, all.value[k] / matrix.coefficient[i]);
  }
  for (auto& [place, condition] : byPlace) {
    matrix.places.push_back(place);
    matrix.conditions.push_back(std::move(condition));
  }
}

bool StepEquations::factorize() {
  std::vector<double>& values = factors_->values;
  size_t next = firstSquare_;
  for (const PlacedCone* placed : others_) {
    placed->cone->getSquare(&values[next]);
    next += placed->cone->squarePlaces().size();
  }
  for (const Matrix& matrix : matrices_) {
    matrix.placed->cone->getSquare(matrix.conditions, &values[next]);
    next += matrix.places.size() * (matrix.places.size() + 1) / 2;
  }
  for (size_t i = firstSquare_; i < next; ++i) values[i] *= -1;
  return factors_->factorize();
}

bool StepEquations::solve(const std::vector<double>& top, const std::vector<double>& bottom,
                          std::vector<double>& values, std::vector<double>& prices) {
  std::vector<double> unknowns(unknowns_);
  for (int j = 0; j < program_.columns; ++j)
    if (placeOfColumn_[j] >= 0) unknowns[placeOfColumn_[j]] = top[j];
  for (int i = 0; i < program_.rows; ++i)
    if (placeOfRow_[i] >= 0) unknowns[placeOfRow_[i]] = bottom[i];

  // What `top` asks of a matrix's prices, as long as the conditions have none.
  prices.assign(program_.rows, 0);
  values.assign(program_.columns, 0);
  for (const Matrix& matrix : matrices_) {
    const int first = matrix.placed->first;
    for (int i = 0; i < matrix.placed->cone->size(); ++i)
      if (matrix.column[i] >= 0) prices[first + i] = top[matrix.column[i]] / matrix.coefficient[i];
    const std::vector<double> slacks = slacksOf(matrix, prices);
    for (size_t r = 0; r < matrix.places.size(); ++r)
      for (const auto& [i, weight] : matrix.conditions[r])
        unknowns[matrix.places[r]] -= weight * (bottom[first + i] + slacks[i]);
  }
  if (!factors_->solve(unknowns)) return false;

  for (int j = 0; j < program_.columns; ++j)
    if (placeOfColumn_[j] >= 0) values[j] = unknowns[placeOfColumn_[j]];
  for (int i = 0; i < program_.rows; ++i)
    if (placeOfRow_[i] >= 0) prices[i] = unknowns[placeOfRow_[i]];
  for (const Matrix& matrix : matrices_) {
    const int first = matrix.placed->first;
    for (size_t r = 0; r < matrix.places.size(); ++r)
      for (const auto& [i, weight] : matrix.conditions[r])
        prices[first + i] -= weight * unknowns[matrix.places[r]];
    const std::vector<double> slacks = slacksOf(matrix, prices);
    for (int i = 0; i < matrix.placed->cone->size(); ++i)
      if (matrix.column[i] >= 0)
        values[matrix.column[i]] = (bottom[first + i] + slacks[i]) / matrix.coefficient[i];
  }
  return true;
}

std::vector<double> StepEquations::slacksOf(const Matrix& matrix, const std::vector<double>& prices) const {
  const auto first = prices.begin() + matrix.placed->first;
  std::vector<double> moved(first, first + matrix.placed->cone->size());
  matrix.placed->cone->turnPrice(moved.data());
  return moved;
}

}  // namespace karst::nimba
