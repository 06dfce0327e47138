#include "links/nimba/conic/conic_form.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <set>

#include "links/nimba/calculations/lapack.h"
#include "links/nimba/conic/conic_solver.h"

namespace karst::nimba {
namespace {

const double ROOT_2 = std::sqrt(2.0);

using QuadraticTerms = std::span<const QuadraticTerm>;

// Calls `take` with the terms of each quadratic row, the objective's first, as long as it says true.
template <class Take>
bool forEachRow(const ModelData& data, Take take) {
  const std::vector<QuadraticTerm>& all = data.quadratic;
  for (size_t first = 0, end = 0; first < all.size(); first = end) {
    while (end < all.size() && all[end].row == all[first].row) ++end;
    if (!take(QuadraticTerms(all.data() + first, end - first))) return false;
  }
  return true;
}

double signOf(const ModelData& data, int row) {
  return row < 0 ? data.sense : data.rowType[row] == 'G' ? -1 : 1;
}

// The term that a sum of squares must not exceed, where the terms, times `sign`, have just one such; null
// otherwise. The columns of that term don't change their signs and stand in no other.
const QuadraticTerm* outerTerm(const ModelData& data, QuadraticTerms terms, double sign) {
  const QuadraticTerm* outer = nullptr;
  for (const QuadraticTerm& term : terms) {
    if (term.column1 == term.column2 && sign * term.coefficient > 0) continue;
    if (outer || sign * term.coefficient > 0) return nullptr;
    outer = &term;
  }
  if (!outer) return nullptr;
  for (const int column : {outer->column1, outer->column2}) {
    if (data.lower[column] < 0) return nullptr;
    for (const QuadraticTerm& term : terms)
      if (&term != outer && term.column1 == column) return nullptr;
  }
  return outer;
}

// A row without linear terms whose outer term bounds the squares, and maybe a constant among them.
bool isConeRow(const ModelData& data, const std::vector<bool>& hasLinear, QuadraticTerms terms) {
  const int row = terms[0].row;
  if (row < 0 || data.rowType[row] == 'E' || hasLinear[row]) return false;
  const double sign = signOf(data, row);
  return sign * data.rhs[row] <= 0 && outerTerm(data, terms, sign);
}

// Rows whose terms, squared and summed, make x'Qx / 2. False when Q has a negative eigenvalue.
bool takeSquareRoot(QuadraticTerms terms, double sign, std::vector<std::vector<LinearTerm>>& root) {
  std::vector<int> columns;
  for (const QuadraticTerm& term : terms) columns.insert(columns.end(), {term.column1, term.column2});
  std::sort(columns.begin(), columns.end());
  columns.erase(std::unique(columns.begin(), columns.end()), columns.end());
  const int size = static_cast<int>(columns.size());
  const auto place = [&](int column) {
    return std::lower_bound(columns.begin(), columns.end(), column) - columns.begin();
  };
  if (std::all_of(terms.begin(), terms.end(), [](auto& term) { return term.column1 == term.column2; })) {
    for (const QuadraticTerm& term : terms) {
      if (sign * term.coefficient < 0) return false;
      root.push_back({{term.column1, std::sqrt(sign * term.coefficient / 2)}});
    }
    return true;
  }
  std::vector<double> matrix(static_cast<size_t>(size) * size), eigenvalues(size);
  for (const QuadraticTerm& term : terms)
    matrix[place(term.column2) + place(term.column1) * size] = sign * term.coefficient / 2;
  const int failed = withWork([&](double* work, int* length, int* info) {
    dsyev_("V", "L", &size, matrix.data(), &size, eigenvalues.data(), work, length, info);
  });
  const double rounding = 1e-11 * std::max(std::abs(eigenvalues.front()), std::abs(eigenvalues.back()));
  if (failed != 0 || eigenvalues.front() < -rounding) return false;
  for (int i = 0; i < size; ++i) {
    if (eigenvalues[i] <= rounding) continue;
    std::vector<LinearTerm>& row = root.emplace_back();
    for (int j = 0; j < size; ++j)
      if (const double value = matrix[j + static_cast<size_t>(i) * size]; std::abs(value) > 1e-14)
        row.push_back({columns[j], value * std::sqrt(eigenvalues[i])});
  }
  return true;
}

std::vector<bool> rowsWithLinearTerms(const ModelData& data) {
  std::vector<bool> has(data.rows);
  for (const int row : data.matrix.row) has[row] = true;
  return has;
}

std::vector<bool> usedColumns(const ModelData& data) {
  std::vector<bool> used(data.columns);
  for (int j = 0; j < data.columns; ++j)
    used[j] = data.cost[j] != 0 || data.matrix.start[j] != data.matrix.start[j + 1];
  for (const QuadraticTerm& term : data.quadratic) used[term.column1] = used[term.column2] = true;
  for (const Cone& cone : data.cones)
    for (const int column : cone.columns) used[column] = true;
  for (const SemidefiniteMatrix& matrix : data.matrices)
    for (const SemidefiniteMatrix::Element& element : matrix.elements) used[element.column] = true;
  return used;
}

}  // namespace

std::optional<ConicForm> ConicForm::write(const ModelData& data) {
  ConicForm form(data);
  if (!form.writeRows()) return std::nullopt;
  form.finish();
  return form;
}

bool ConicForm::writeRows() {
  linear_.resize(data_.rows);
  for (int j = 0; j < data_.columns; ++j)
    for (int k = data_.matrix.start[j]; k < data_.matrix.start[j + 1]; ++k)
      linear_[data_.matrix.row[k]].push_back({j, data_.matrix.value[k]});
  if (!forEachRow(data_, [&](QuadraticTerms terms) { return writeQuadraticRow(terms); })) return false;
  for (const Cone& cone : data_.cones) writeCone(cone);
  for (const SemidefiniteMatrix& matrix : data_.matrices) writeMatrix(matrix);
  writeLinearRows();
  writeBounds();
  return true;
}

void ConicForm::writeLinearRows() {
  std::vector<bool> isWritten(data_.rows);
  for (const QuadraticTerm& term : data_.quadratic)
    if (term.row >= 0) isWritten[term.row] = true;
  for (const SemidefiniteMatrix& matrix : data_.matrices) isWritten[matrix.row] = true;
  for (int i = 0; i < data_.rows; ++i) {
    if (isWritten[i]) continue;
    const double sign = signOf(data_, i);
    Row row{linear_[i], sign * data_.rhs[i], i, sign};
    for (LinearTerm& term : row.terms) term.coefficient *= sign;
    (data_.rowType[i] == 'E' ? equations_ : limits_).push_back(std::move(row));
  }
}

void ConicForm::writeBounds() {
  const std::vector<bool> isUsed = usedColumns(data_);
  for (int j = 0; j < data_.columns; ++j) {
    const double lower = data_.lower[j], upper = data_.upper[j];
    if (!isUsed[j]) {
      equations_.push_back({{{j, 1}}, std::clamp(0.0, lower, upper)});
      continue;
    }
    if (lower == upper) {
      equations_.push_back({{{j, 1}}, upper, data_.rows + j, 1});
      continue;
    }
    if (!isInfinite(upper)) limits_.push_back({{{j, 1}}, upper, data_.rows + j, 1});
    if (!isInfinite(lower)) limits_.push_back({{{j, -1}}, -lower, data_.rows + j, -1});
  }
}

bool ConicForm::writeQuadraticRow(QuadraticTerms terms) {
  const int row = terms[0].row;
  const double sign = signOf(data_, row);
  if (row >= 0) {
    if (data_.rowType[row] == 'E') return false;
    return writeConeRow(terms, sign) || writeConvexRow(terms, sign);
  }
  std::vector<std::vector<LinearTerm>> root;
  if (!takeSquareRoot(terms, sign, root)) return false;
  program_.quadratic.assign(terms.begin(), terms.end());
  for (QuadraticTerm& term : program_.quadratic) term.coefficient *= sign;
  return true;
}

bool ConicForm::writeConeRow(QuadraticTerms terms, double sign) {
  const int row = terms[0].row;
  const double constant = -sign * data_.rhs[row];
  const QuadraticTerm* outer = outerTerm(data_, terms, sign);
  if (!outer || constant < 0 || !linear_[row].empty()) return false;
  std::vector<Row> rows;
  if (outer->column1 == outer->column2) {
    rows.push_back({{{outer->column1, -std::sqrt(-sign * outer->coefficient / 2)}}});
  } else {
    // 4 p q = (p + q)^2 - (p - q)^2
    const double half = std::sqrt(-sign * outer->coefficient) / 2;
    rows.push_back({{{outer->column1, -half}, {outer->column2, -half}}});
    rows.push_back({{{outer->column1, -half}, {outer->column2, half}}});
  }
  for (const QuadraticTerm& term : terms)
    if (&term != outer) rows.push_back({{{term.column1, -std::sqrt(sign * term.coefficient / 2)}}});
  if (constant > 0) rows.push_back({{}, std::sqrt(constant)});
  squared_.push_back({row, static_cast<int>(rows_.size()), sign / 2});
  addCone(ConeKind::SecondOrder, std::move(rows));
  return true;
}

// The squares stay below what the linear part leaves: t, written as (t / u + u)^2 / 4 - (t / u - u)^2 / 4
// with a unit u of about the size of its root.
bool ConicForm::writeConvexRow(QuadraticTerms terms, double sign) {
  const int row = terms[0].row;
  std::vector<std::vector<LinearTerm>> root;
  if (!takeSquareRoot(terms, sign, root)) return false;
  std::vector<Row> rows;
  const double unit = std::sqrt(std::max(std::abs(data_.rhs[row]), 1.0)), share = sign / (2 * unit);
  for (const double half : {unit / 2, -unit / 2}) {
    Row& edge = rows.emplace_back(Row{linear_[row], share * data_.rhs[row] + half, row, share});
    for (LinearTerm& term : edge.terms) term.coefficient *= share;
  }
  for (std::vector<LinearTerm>& terms : root) rows.push_back({std::move(terms)});
  addCone(ConeKind::SecondOrder, std::move(rows));
  return true;
}

void ConicForm::writeCone(const Cone& cone) {
  std::vector<Row> rows;
  size_t next = 0;
  if (cone.type == 'R') {
    const int p = cone.columns[0], q = cone.columns[1];
    rows.push_back({{{p, -1 / ROOT_2}, {q, -1 / ROOT_2}}});
    rows.push_back({{{p, -1 / ROOT_2}, {q, 1 / ROOT_2}}});
    next = 2;
  }
  for (; next < cone.columns.size(); ++next) rows.push_back({{{cone.columns[next], -1}}});
  addCone(ConeKind::SecondOrder, std::move(rows));
}

void ConicForm::writeMatrix(const SemidefiniteMatrix& matrix) {
  const std::map<int, int> definitions = definitionsOf(matrix);
  std::vector<Row> rows(matrixPlace(matrix.order, 0));
  for (const auto& [column, i, j] : matrix.elements) {
    Row& row = rows[matrixPlace(i, j)];
    const double weight = i == j ? -1 : -ROOT_2;
    const auto definition = definitions.find(column);
    if (definition == definitions.end()) {
      row.terms.push_back({column, weight});
      continue;
    }
    // The row times a factor is taken away, and with it the column.
    row.owner = definition->second;
    const std::vector<LinearTerm>& terms = linear_[row.owner];
    row.share = -weight / std::find_if(terms.begin(), terms.end(), [&](const LinearTerm& term) {
                            return term.column == column;
                          })->coefficient;
    row.rhs = row.share * data_.rhs[row.owner];
    for (const LinearTerm& term : terms)
      if (term.column != column) row.terms.push_back({term.column, row.share * term.coefficient});
  }
  addCone(ConeKind::Semidefinite, std::move(rows), matrix.order);
}

// Elements that rows of their own define, and those rows, where all elements together then depend on fewer
// columns.
std::map<int, int> ConicForm::definitionsOf(const SemidefiniteMatrix& matrix) const {
  std::map<int, int> elementsIn;  // each row
  const auto forEachEntry = [&](const SemidefiniteMatrix::Element& element, auto take) {
    for (int k = data_.matrix.start[element.column]; k < data_.matrix.start[element.column + 1]; ++k)
      take(data_.matrix.row[k]);
  };
  for (const SemidefiniteMatrix::Element& element : matrix.elements)
    forEachEntry(element, [&](int row) { ++elementsIn[row]; });
  std::map<int, int> definitions;
  std::set<int> sources;
  for (const SemidefiniteMatrix::Element& element : matrix.elements) {
    forEachEntry(element, [&](int row) {
      if (data_.rowType[row] == 'E' && elementsIn[row] == 1) definitions.emplace(element.column, row);
    });
    const auto found = definitions.find(element.column);
    if (found == definitions.end())
      sources.insert(element.column);
    else
      for (const LinearTerm& term : linear_[found->second])
        if (term.column != element.column) sources.insert(term.column);
  }
  if (sources.size() >= definitions.size()) definitions.clear();
  return definitions;
}

void ConicForm::addCone(ConeKind kind, std::vector<Row> rows, int order) {
  if (rows.empty()) return;
  program_.cones.push_back({kind, order > 0 ? order : static_cast<int>(rows.size())});
  std::move(rows.begin(), rows.end(), std::back_inserter(rows_));
}

void ConicForm::finish() {
  addCone(ConeKind::Zero, std::move(equations_));
  addCone(ConeKind::Nonnegative, std::move(limits_));
  linear_.clear();

  program_.columns = data_.columns;
  program_.rows = static_cast<int>(rows_.size());
  program_.cost = data_.cost;
  for (double& cost : program_.cost) cost *= data_.sense;
  program_.sense = data_.sense;
  program_.constant = data_.constant;
  SparseMatrix& matrix = program_.matrix;
  matrix.start.assign(data_.columns + 1, 0);
  for (const Row& row : rows_) {
    program_.rhs.push_back(row.rhs);
    for (const LinearTerm& term : row.terms) ++matrix.start[term.column + 1];
  }
  std::partial_sum(matrix.start.begin(), matrix.start.end(), matrix.start.begin());
  matrix.row.resize(matrix.start.back());
  matrix.value.resize(matrix.start.back());
  std::vector<int> next(matrix.start.begin(), matrix.start.end() - 1);
  for (int i = 0; i < program_.rows; ++i)
    for (const LinearTerm& term : rows_[i].terms) {
      matrix.row[next[term.column]] = i;
      matrix.value[next[term.column]++] = term.coefficient;
    }
}

double ConicForm::missingBy(const ConePoint& point) const {
  double most = 0;
  for (int i = 0; i < program_.rows; ++i) {
    double slack = rows_[i].rhs;
    for (const LinearTerm& term : rows_[i].terms) slack -= term.coefficient * point.values[term.column];
    most = std::max(most, std::abs(slack - point.slacks[i]));
  }
  return most;
}

void ConicForm::takePrices(const ConePoint& point, Solution& solution) const {
  solution.dual.assign(data_.rows, 0);
  solution.reducedCost.assign(data_.columns, 0);
  const auto add = [&](int owner, double price) {
    (owner < data_.rows ? solution.dual[owner] : solution.reducedCost[owner - data_.rows]) -=
        data_.sense * price;
  };
  for (int i = 0; i < program_.rows; ++i)
    if (rows_[i].owner >= 0) add(rows_[i].owner, rows_[i].share * point.prices[i]);
  for (const auto& [row, first, share] : squared_)
    if (point.slacks[first] > 1e-9) add(row, share * point.prices[first] / point.slacks[first]);
}

bool isConic(const NBmodel& model) {
  return !model.data.matrices.empty() || hasCones(model);
}

bool hasCones(const NBmodel& model) {
  const ModelData& data = model.data;
  if (!data.cones.empty()) return true;
  if (model.nonlinear || data.quadratic.empty()) return false;
  const std::vector<bool> hasLinear = rowsWithLinearTerms(data);
  return !forEachRow(data, [&](QuadraticTerms terms) { return !isConeRow(data, hasLinear, terms); });
}

}  // namespace karst::nimba
