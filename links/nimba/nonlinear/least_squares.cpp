/*
 * Turns an objective made of weighted squares into a matrix of residuals and minimises their sum
 * of squares with LAPACK. The objective's code is read into a node tree, readResiduals takes one
 * matrix row from each summand, and leastSquares scales the columns, solves, refines and writes
 * the result into `point`. Anything that doesn't fit this form gives an empty vector, which the
 * caller takes as a sign to try another method.
 */
#include "links/nimba/nonlinear/least_squares.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "links/nimba/lapack.h"
#include "links/nimba/rows/row_reader.h"

namespace karst::nimba {
namespace {

// The expressions matrix * x + constants whose squares add up to the function; the matrix stands column by
// column.
struct Residuals {
  int count = 0;
  std::vector<double> matrix, constants;
};

// The weight moves into the square as its root: minimising 4 * (x - 3)^2 gives the entry 2 and the
// constant -6. A negative weight has no such root and is refused.
bool readResiduals(const RowFunction& function, int sense, Residuals& residuals) {
  residuals.count = static_cast<int>(function.summands.size());
  residuals.matrix.resize(residuals.count * function.columns.size());
  for (int i = 0; i < residuals.count; ++i) {
    const Summand& summand = function.summands[i];
    const ExpressionNode& square = function.nodes[summand.endNode - 1];
    const double weight = sense * summand.coefficient;
    if (square.kind != ExpressionNode::Product || !isSquare(function, square) || weight < 0) return false;
    const ExpressionNode& base = function.nodes[function.arguments[square.firstArgument].node];
    const auto enter = [&](int column, double coefficient) {
      // Adds up, because a column may occur in several terms of one sum.
      residuals.matrix[static_cast<size_t>(column) * residuals.count + i] += std::sqrt(weight) * coefficient;
    };
    if (base.kind == ExpressionNode::Column)
      enter(base.column, 1);
    else if (base.kind != ExpressionNode::Sum || base.arguments > 0)
      return false;
    for (int k = base.firstTerm; k < base.firstTerm + base.terms; ++k)
      enter(function.terms[k].column, function.terms[k].coefficient);
    residuals.constants.push_back(std::sqrt(weight) * base.constant);
  }
  // Linear terms outside the squares would move the minimum, so they rule the method out.
  return function.linear.empty();
}

}  // namespace

std::vector<double> leastSquares(const ModelData& data, std::vector<double> point) {
  constexpr size_t mostColumns = 100;
  // Large models are recognised before their code is read.
  std::set<int> squared;
  for (const QuadraticTerm& term : data.quadratic)
    if (squared.insert(term.column2); squared.size() > mostColumns) return {};
  const CodeSpan& code = data.code.objective;
  if (code.length == 0 || data.quadratic.empty() || data.quadratic.back().row >= 0) return {};
  RowReader reader(data.code.numbers, data.columns);
  const RowFunction& function = reader.function;
  Residuals residuals;
  if (errorOf(reader.readFunction(data.code.at(code))) || !reader.linear.empty() ||
      function.columns.size() > mostColumns || !readResiduals(function, data.sense, residuals))
    return {};

  const int rows = residuals.count, columns = static_cast<int>(function.columns.size()), one = 1;
  const int length = std::max(rows, columns);
  // Columns are scaled to length 1, so that their units don't affect the rank decision. A column
  // of zeros stays as it is.
  std::vector<double> size(columns);
  for (int j = 0; j < columns; ++j) {
    double* column = residuals.matrix.data() + static_cast<size_t>(j) * rows;
    for (int i = 0; i < rows; ++i) size[j] = std::hypot(size[j], column[i]);
    for (int i = 0; i < rows; ++i) column[i] /= size[j] > 0 ? size[j] : 1;
  }
  std::vector<double> solution(columns);
  constexpr int refinements = 2;
  // The first pass solves from 0, the later ones solve for what is left over and add the
  // correction.
  for (int step = 0; step <= refinements; ++step) {
    // Fresh copies, as dgelsy overwrites both. The right side has room for the longer of residuals
    // and solution.
    std::vector<double> factors = residuals.matrix, right(length);
    for (int i = 0; i < rows; ++i) {
      right[i] = -residuals.constants[i];
      for (int j = 0; j < columns; ++j)
        right[i] -= residuals.matrix[static_cast<size_t>(j) * rows + i] * solution[j];
    }
    constexpr double negligible = 1e-14;
    // Zeros let dgelsy pivot every column freely.
    std::vector<int> order(columns);
    int rank = 0;
    if (withWork([&](double* work, const int* workSize, int* info) {
          dgelsy_(&rows, &columns, &one, factors.data(), &rows, right.data(), &length, order.data(),
                  &negligible, &rank, work, workSize, info);
        }))
      return {};
    for (int j = 0; j < columns; ++j) solution[j] += right[j];
  }
  // Undoes the scaling: in the example above, 6 / 2 = 3.
  for (int j = 0; j < columns; ++j) point[function.columns[j]] = solution[j] / (size[j] > 0 ? size[j] : 1);
  return point;
}

}  // namespace karst::nimba
