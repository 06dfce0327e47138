/*
 * Rewrites a model as a cone program, in which the right-hand sides minus the matrix times x lie
 * in cones, and carries the duals of a solution back to the model. Quadratic rows, cones and
 * matrices go straight into the list of rows, while equations and limits are collected apart and
 * appended by finish(), after the far limits have been taken out. Each row can note an owner,
 * which is a row or column of the model, and its share in it; readDuals() adds up the duals by
 * these notes.
 */
#include "links/nimba/conic/conic_form.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "links/nimba/lapack.h"
#include "links/nimba/rows/matrix.h"
#include "links/nimba/search_library.h"

namespace karst::nimba {
namespace {

const double ROOT_2 = std::sqrt(2.0);
constexpr double ROUNDING = 1e-12;  // what may be left of numbers that cancel out

using QuadraticTerms = std::span<const QuadraticTerm>;

// Calls `take` with the terms of each quadratic row, the objective's first, as long as it says true.
template <class Take>
bool forEachRow(const ModelData& data, Take take) {
  // The terms of one row must be adjacent: a row whose terms are split would be taken for two.
  const std::vector<QuadraticTerm>& all = data.quadratic;
  for (size_t first = 0, end = 0; first < all.size(); first = end) {
    while (end < all.size() && all[end].row == all[first].row) ++end;
    if (!take(QuadraticTerms(all.data() + first, end - first))) return false;
  }
  return true;
}

// Multiplied by this, a 'G' row becomes a limit from above, and a maximised objective one to
// minimise.
double signOf(const ModelData& data, int row) {
  return row < 0 ? data.sense : data.rowType[row] == 'G' ? -1 : 1;
}

// The one negative term, after multiplying by `sign`, of a row that describes a second-order cone: the sum of
// the squares must not exceed it. Null if there isn't exactly one. Its columns are nonnegative and in no
// other term.
const QuadraticTerm* outerTerm(const ModelData& data, QuadraticTerms terms, double sign) {
  // In x^2 + y^2 - 2 p q <= 0, x and y are squared, so the product p q is the candidate. Mixed
  // terms that touch a squared column belong to the inner part and are passed over.
  std::set<int> squared;
  for (const QuadraticTerm& term : terms)
    if (term.column1 == term.column2 && sign * term.coefficient > 0) squared.insert(term.column1);
  const QuadraticTerm* outer = nullptr;
  for (const QuadraticTerm& term : terms) {
    if (squared.count(term.column1) || squared.count(term.column2)) continue;
    if (outer || sign * term.coefficient > 0) return nullptr;
    outer = &term;
  }
  // Without the bounds at 0, p q would also be large where both are negative, which a cone
  // excludes.
  if (!outer || data.lower[outer->column1] < 0 || data.lower[outer->column2] < 0) return nullptr;
  const auto isOutside = [&](int column) { return column == outer->column1 || column == outer->column2; };
  // A mixed term such as x p was passed over above, but it ties p to the inner squares, and then
  // the row can't be split into two sides.
  for (const QuadraticTerm& term : terms)
    if (&term != outer && (isOutside(term.column1) || isOutside(term.column2))) return nullptr;
  return outer;
}

// A factor of Q: rows whose squares add up to x'Qx / 2. False when Q has a negative eigenvalue.
bool takeSquareRoot(QuadraticTerms terms, double sign, std::vector<std::vector<LinearTerm>>& root) {
  std::vector<int> columns;
  for (const QuadraticTerm& term : terms) columns.insert(columns.end(), {term.column1, term.column2});
  sortUnique(columns);
  const int size = static_cast<int>(columns.size());
  const auto place = [&](int column) {
    return std::lower_bound(columns.begin(), columns.end(), column) - columns.begin();
  };
  // Without mixed terms, each square is a row by itself and no eigenvalues are needed. A
  // coefficient of 4 stands for 2 x^2, as the terms are halved, and gives the factor sqrt(4 / 2) =
  // 1.41.
  if (std::all_of(terms.begin(), terms.end(), [](auto& term) { return term.column1 == term.column2; })) {
    for (const QuadraticTerm& term : terms) {
      if (sign * term.coefficient < 0) return false;
      root.push_back({{term.column1, std::sqrt(sign * term.coefficient / 2)}});
    }
    return true;
  }
  std::vector<double> matrix(static_cast<size_t>(size) * size), eigenvalues(size);
  // One triangle is filled. A mixed term q x y is found twice in the symmetric product, hence half
  // of q in its place.
  for (const QuadraticTerm& term : terms)
    matrix[place(term.column2) + place(term.column1) * size] = sign * term.coefficient / 2;
  const bool found = findEigenvectors(matrix, eigenvalues);
  // Relative to the largest eigenvalue: if that is 1000, one of -1e-9 passes as rounding, and the
  // loop below leaves it out like a 0.
  const double rounding = 1e-11 * std::max(std::abs(eigenvalues.front()), std::abs(eigenvalues.back()));
  if (!found || eigenvalues.front() < -rounding) return false;
  for (int i = 0; i < size; ++i) {
    if (eigenvalues[i] <= rounding) continue;
    // An eigenvector times the root of its eigenvalue. Eigenvectors are orthogonal, which
    // readConeRow() relies on when it completes the squares one by one.
    std::vector<LinearTerm>& row = root.emplace_back();
    for (int j = 0; j < size; ++j)
      if (const double value = matrix[j + static_cast<size_t>(i) * size]; std::abs(value) > 1e-14)
        row.push_back({columns[j], value * std::sqrt(eigenvalues[i])});
  }
  return true;
}

// A quadratic row that describes a second-order cone: the squares of linear expressions and a constant add up
// to at most `outer`.
struct ConeRow {
  // Points into the model's own list of terms, so the model must outlive this.
  const QuadraticTerm* outer;
  std::vector<std::vector<LinearTerm>> sums;
  std::vector<double> added;  // to each sum
  double constant;
};

// The row must have an outer term, as both callers check first: its position in `terms` is
// computed from the pointer. An empty result means that the linear part or the constant doesn't
// fit a cone.
std::optional<ConeRow> readConeRow(const ModelData& data, QuadraticTerms terms,
                                   const std::vector<LinearTerm>& linear) {
  const double sign = signOf(data, terms[0].row), limit = sign * data.rhs[terms[0].row];
  // The limit moves to the side of the squares, so it enters the constant with a minus.
  ConeRow row{outerTerm(data, terms, sign), {}, {}, -limit};
  std::vector<QuadraticTerm> squares(terms.begin(), terms.end());
  squares.erase(squares.begin() + (row.outer - terms.data()));
  if (!squares.empty() && !takeSquareRoot(squares, sign, row.sums)) return {};

  // Completes the squares: (s + a)^2 has the linear terms 2 a s. The sums are orthogonal, so each a is found
  // alone.
  std::map<int, double> left;
  double most = 0;
  for (const LinearTerm& term : linear) {
    left[term.column] = sign * term.coefficient;
    most = std::max(most, std::abs(term.coefficient));
  }
  double size = std::abs(limit);
  // For x^2 + 6 x + 25 <= p q, the limit is -25 and the sum is x. Then inner is 6 and square 1, so
  // 3 is added to the sum, nothing is left of 6 x, and the constant falls from 25 to 16: (x + 3)^2
  // + 16 <= p q.
  for (const std::vector<LinearTerm>& sum : row.sums) {
    double inner = 0, square = 0;
    for (const LinearTerm& term : sum) {
      const auto found = left.find(term.column);
      if (found != left.end()) inner += found->second * term.coefficient;
      square += term.coefficient * term.coefficient;
    }
    const double added = inner / (2 * square);
    if (added != 0)
      for (const LinearTerm& term : sum) left[term.column] -= 2 * added * term.coefficient;
    row.added.push_back(added);
    row.constant -= added * added;
    size += added * added;
  }
  // A linear term that no square absorbs, for instance one in p or q, would remain outside the
  // cone.
  for (const auto& [column, coefficient] : left)
    if (std::abs(coefficient) > ROUNDING * most) return {};
  // The size is that of the numbers that were subtracted from each other, so what is left of an
  // exact 0 counts as 0 and not as a tiny negative constant.
  if (std::abs(row.constant) <= ROUNDING * size) row.constant = 0;
  if (row.constant < 0) return {};
  return row;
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

std::optional<ConicForm> ConicForm::write(const ModelData& data, double farthest) {
  ConicForm form(data);
  if (!form.writeRows()) return std::nullopt;
  // Has to come between the two other steps: writeRows() collects the limits, and finish() moves
  // them into the program.
  form.leaveOutFar(farthest);
  form.finish();
  return form;
}

bool ConicForm::writeRows() {
  // Comes first, since quadratic rows, matrices and linear rows all look up their linear terms
  // here.
  linear_ = termsByRow(data_);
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
    // An equation 0 = 0 would add an empty row to the program. One with another right-hand side is
    // kept, as it makes the model infeasible.
    if (isWritten[i] || (linear_[i].empty() && data_.rowType[i] == 'E' && data_.rhs[i] == 0)) continue;
    const double sign = signOf(data_, i);
    // The sign is also the share: x >= 3 is written as -x <= -3, and its dual has to be turned
    // back.
    Row row{linear_[i], sign * data_.rhs[i], i, sign};
    for (LinearTerm& term : row.terms) term.coefficient *= sign;
    (data_.rowType[i] == 'E' ? equations_ : limits_).push_back(std::move(row));
  }
}

// Bounds on the columns' absolute values that follow from the semidefinite matrices: the square of an element
// is at most the product of the two on the diagonal.
std::vector<double> ConicForm::findMagnitudeBounds() const {
  std::vector<double> magnitude(data_.columns, NB_INFINITY);
  if (data_.matrices.empty()) return magnitude;
  std::vector<double> upper = data_.upper;
  // An equation in a single column fixes it, which may be tighter than its bound: 2 x = 6 gives 3.
  for (int i = 0; i < data_.rows; ++i)
    if (data_.rowType[i] == 'E' && linear_[i].size() == 1)
      upper[linear_[i][0].column] = data_.rhs[i] / linear_[i][0].coefficient;
  for (const SemidefiniteMatrix& matrix : data_.matrices) {
    std::vector<double> diagonal(matrix.order);
    // Negative bounds count as 0, so that the root below exists. A place on the diagonal without
    // an element stays at 0, and so must its row of the matrix.
    for (const auto& [column, i, j] : matrix.elements)
      if (i == j) diagonal[i] = std::max(0.0, upper[column]);
    // With diagonal elements of at most 4 and 9, the element between them is at most sqrt(36) = 6
    // in absolute value. The diagonal's own bounds give no magnitude here, so the matrix doesn't
    // make them superfluous.
    for (const auto& [column, i, j] : matrix.elements)
      if (i != j && !isInfinite(diagonal[i]) && !isInfinite(diagonal[j]))
        magnitude[column] = std::min(magnitude[column], std::sqrt(diagonal[i] * diagonal[j]));
  }
  return magnitude;
}

void ConicForm::writeBounds() {
  const std::vector<bool> isUsed = usedColumns(data_);
  const std::vector<double> magnitude = findMagnitudeBounds();
  for (int j = 0; j < data_.columns; ++j) {
    const double lower = data_.lower[j], upper = data_.upper[j];
    if (!isUsed[j]) {
      // Nothing else determines such a column, so it is fixed at the point of its range nearest to
      // 0, such as 2 for a range from 2 to 5. No owner is given, so no dual is read from this row.
      equations_.push_back({{{j, 1}}, std::clamp(0.0, lower, upper)});
      continue;
    }
    // As two limits, these bounds would leave no room between them, and an interior-point method
    // needs an interior. Owners from data_.rows on stand for columns.
    if (lower == upper) {
      equations_.push_back({{{j, 1}}, upper, data_.rows + j, 1});
      continue;
    }
    // A bound that the matrix already implies is left out. If the magnitude is 6 and the bounds
    // are -10 and 5, just the upper one is written.
    if (!isInfinite(upper) && upper < magnitude[j]) limits_.push_back({{{j, 1}}, upper, data_.rows + j, 1});
    if (!isInfinite(lower) && -lower < magnitude[j])
      limits_.push_back({{{j, -1}}, -lower, data_.rows + j, -1});
  }
}

bool ConicForm::writeQuadraticRow(QuadraticTerms terms) {
  const int row = terms[0].row;
  const double sign = signOf(data_, row);
  if (row >= 0) {
    // The points where a quadratic expression equals a number don't form a convex set in general,
    // so such a row ends the attempt.
    if (data_.rowType[row] == 'E') return false;
    // The cone is tried first, because its negative term would make the row fail as a convex one.
    return writeConeRow(terms, sign) || writeConvexRow(terms, sign);
  }
  ModelData objective;
  objective.sense = data_.sense;
  objective.quadratic.assign(terms.begin(), terms.end());
  if (!searchLibrary().quadraticIsConvex(objective)) return false;
  program_.quadratic = std::move(objective.quadratic);
  // The program is minimised, so a concave objective to maximise is turned into a convex one here.
  for (QuadraticTerm& term : program_.quadratic) term.coefficient *= sign;
  return true;
}

bool ConicForm::writeConeRow(QuadraticTerms terms, double sign) {
  if (!outerTerm(data_, terms, sign)) return false;
  const int row = terms[0].row;
  std::optional<ConeRow> cone = readConeRow(data_, terms, linear_[row]);
  if (!cone) return false;
  const QuadraticTerm& outer = *cone->outer;
  std::vector<Row> rows;
  if (outer.column1 == outer.column2) {
    // The program's slack is the right-hand side minus the row, so the factors are negative to
    // make the slack a positive multiple of the column. It must be the cone's first row, the one
    // that bounds the others.
    rows.push_back({{{outer.column1, -std::sqrt(-sign * outer.coefficient / 2)}}});
  } else {
    // 4 p q = (p + q)^2 - (p - q)^2
    const double half = std::sqrt(-sign * outer.coefficient) / 2;
    // With a coefficient of -4, half is 1 and the slacks are p + q and p - q. The difference of
    // their squares is 4 p q, as wanted.
    rows.push_back({{{outer.column1, -half}, {outer.column2, -half}}});
    rows.push_back({{{outer.column1, -half}, {outer.column2, half}}});
  }
  // The slack is minus the sum and what is added to it; the sign doesn't matter, as the cone takes
  // its square.
  for (size_t i = 0; i < cone->sums.size(); ++i) rows.push_back({std::move(cone->sums[i]), -cone->added[i]});
  // A row without terms has a constant slack, here 4 for a constant of 16.
  if (cone->constant > 0) rows.push_back({{}, std::sqrt(cone->constant)});
  // Must precede addCone(), while the number of rows is still the place of the cone's first row.
  // These rows have no owner: the dual of a squared row can't be had by adding up shares, so
  // readDuals() derives it from this entry.
  squared_.push_back({row, static_cast<int>(rows_.size()), sign / 2});
  addCone(ConeKind::SecondOrder, std::move(rows));
  return true;
}

// A convex quadratic row as a second-order cone: the squares are at most what the linear part leaves, which
// is t = (t / u + u)^2 / 4 - (t / u - u)^2 / 4, with a unit u of about the size of its root.
bool ConicForm::writeConvexRow(QuadraticTerms terms, double sign) {
  const int row = terms[0].row;
  std::vector<std::vector<LinearTerm>> root;
  if (!takeSquareRoot(terms, sign, root)) return false;
  std::vector<Row> rows;
  // The largest of the constant and what each column's terms may reach below 0.
  double size = std::abs(data_.rhs[row]);
  for (const QuadraticTerm& term : terms) {
    // The binary search needs each row's linear terms in ascending order of columns.
    const auto linear = std::ranges::lower_bound(linear_[row], term.column1, {}, &LinearTerm::column);
    if (term.column1 == term.column2 && linear != linear_[row].end() && linear->column == term.column1)
      size = std::max(size, linear->coefficient * linear->coefficient / std::abs(2 * term.coefficient));
  }
  // For x^2 + 6 x, which falls to -9, the size is 36 / 4 = 9 and the unit 3. A unit far from the
  // root of t would make the two edges nearly equal, and their difference would be lost in
  // rounding.
  const double unit = size > 0 ? std::sqrt(size) : 1, share = sign / (2 * unit);
  // The edge with the positive half comes first, as the head of the cone. Both carry the row's
  // share, and their duals together give the row's dual.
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
  // The cone is 2 p q >= the sum of the other squares. The first two slacks are (p + q) / sqrt(2)
  // and (p - q) / sqrt(2), whose squares differ by 2 p q. In other cones, the first column itself
  // is the head.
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
  // One row for each place of a triangle. Where the matrix has no element, the row stays empty and
  // its slack is 0.
  std::vector<Row> rows(matrixPlace(matrix.order, 0));
  for (const auto& [column, i, j] : matrix.elements) {
    Row& row = rows[matrixPlace(i, j)];
    // An element off the diagonal stands for two entries of the matrix. The root of 2 makes
    // products of these packed vectors equal to those of the whole matrices.
    const double weight = i == j ? -1 : -ROOT_2;
    const auto definition = definitions.find(column);
    if (definition == definitions.end()) {
      row.terms.push_back({column, weight});
      continue;
    }
    // Substitutes the column by the other terms of the row that defines it.
    row.owner = definition->second;
    // If 2 x + y = 6 defines a diagonal element x, the share is 1 / 2, the right-hand side 3 and
    // the remaining term y / 2, so the slack is 3 - y / 2, which is x. The equation is still
    // written among the linear rows and gives x its value; the duals of both rows add up to its
    // own.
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

// The elements that are defined by equations of their own, with these rows, if substituting them leaves fewer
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
      // The equation may contain no other element of this matrix, or the substitution would bring
      // in another element. If several equations qualify, the first is kept.
      if (data_.rowType[row] == 'E' && elementsIn[row] == 1) definitions.emplace(element.column, row);
    });
    const auto found = definitions.find(element.column);
    if (found == definitions.end())
      sources.insert(element.column);
    else
      for (const LinearTerm& term : linear_[found->second])
        if (term.column != element.column) sources.insert(term.column);
  }
  // The sources are the columns that the matrix would depend on afterwards. Six elements defined
  // by two other columns are worth substituting; with six or more sources, nothing is gained.
  if (sources.size() >= definitions.size()) definitions.clear();
  return definitions;
}

void ConicForm::addCone(ConeKind kind, std::vector<Row> rows, int order) {
  if (rows.empty()) return;
  // A matrix is described by its order, other cones by their number of rows.
  program_.cones.push_back({kind, order > 0 ? order : static_cast<int>(rows.size())});
  std::move(rows.begin(), rows.end(), std::back_inserter(rows_));
}

void ConicForm::leaveOutFar(double farthest) {
  const auto isNear = [&](const Row& row) {
    // Far means that the limit exceeds `farthest` for each term on its own. With 1e6, x <= 1e9 is
    // far, but 1000 x <= 1e9 is not. A row without terms stays, since it may be a contradiction.
    return row.terms.empty() || std::ranges::any_of(row.terms, [&](const LinearTerm& term) {
             return row.rhs <= farthest * std::abs(term.coefficient);
           });
  };
  const auto far = std::stable_partition(limits_.begin(), limits_.end(), isNear);
  farLimits_.assign(far, limits_.end());
  limits_.erase(far, limits_.end());
}

bool ConicForm::keepsFarLimits(const ConePoint& point) const {
  // More limits can't make an infeasible program feasible, so that outcome holds without them.
  if (farLimits_.empty() || point.outcome == ConeOutcome::Infeasible) return true;
  // An unbounded or failed outcome says nothing about the program with all its limits, so it
  // counts as not keeping them.
  return point.outcome == ConeOutcome::Optimal && std::ranges::all_of(farLimits_, [&](const Row& row) {
           double sum = 0;
           for (const LinearTerm& term : row.terms) sum += term.coefficient * point.values[term.column];
           return sum <= row.rhs;
         });
}

void ConicForm::finish() {
  // Appended after all other cones, so the positions that squared_ holds remain valid.
  addCone(ConeKind::Zero, std::move(equations_));
  addCone(ConeKind::Nonnegative, std::move(limits_));
  linear_.clear();

  program_.columns = data_.columns;
  program_.rows = static_cast<int>(rows_.size());
  program_.cost = data_.cost;
  for (double& cost : program_.cost) cost *= data_.sense;
  program_.sense = data_.sense;
  program_.constant = data_.constant;
  for (const Row& row : rows_) program_.rhs.push_back(row.rhs);
  // The rows stay in rows_ besides, because missingBy() and readDuals() need them after the solve.
  program_.matrix = columnWise(data_.columns, [&](auto take) {
    for (int i = 0; i < program_.rows; ++i)
      for (const LinearTerm& term : rows_[i].terms) take(i, term.column, term.coefficient);
  });
}

// Computes each slack anew from the values and returns the largest difference from the slack
// given: with a limit of 5, a row 2 x and x = 1, a slack of 3.001 is off by 0.001.
double ConicForm::missingBy(const ConePoint& point) const {
  double most = 0;
  for (int i = 0; i < program_.rows; ++i) {
    double slack = rows_[i].rhs;
    for (const LinearTerm& term : rows_[i].terms) slack -= term.coefficient * point.values[term.column];
    most = std::max(most, std::abs(slack - point.slacks[i]));
  }
  return most;
}

void ConicForm::readDuals(const ConePoint& point, Solution& solution) const {
  solution.dual.assign(data_.rows, 0);
  solution.reducedCost.assign(data_.columns, 0);
  // With 10 rows, owner 12 is column 2. The dual is subtracted because raising a limit lowers the
  // minimal cost, and the sense turns it back for a maximised model. It is accumulated, as several
  // rows can have the same owner.
  const auto add = [&](int owner, double dual) {
    (owner < data_.rows ? solution.dual[owner] : solution.reducedCost[owner - data_.rows]) -=
        data_.sense * dual;
  };
  for (int i = 0; i < program_.rows; ++i)
    if (rows_[i].owner >= 0) add(rows_[i].owner, rows_[i].share * point.duals[i]);
  // The cone bounds a root and the model its square s^2, whose slope is 2 s, so the cone's dual is
  // divided by twice the slack; the half is already in the share. Near a slack of 0 the quotient
  // has no meaning, and the dual stays 0.
  for (const auto& [row, first, share] : squared_)
    if (point.slacks[first] > 1e-9) add(row, share * point.duals[first] / point.slacks[first]);
}

bool describesCones(const ModelData& data) {
  std::vector<std::vector<LinearTerm>> linear;
  // The visit stops at the first row that reads as a cone, so a visit that was cut short means
  // true.
  return !forEachRow(data, [&](QuadraticTerms terms) {
    const int row = terms[0].row;
    if (row < 0 || data.rowType[row] == 'E' || !outerTerm(data, terms, signOf(data, row))) return true;
    // The linear terms are collected just once, and not before a row has an outer term.
    if (linear.empty()) linear = termsByRow(data);
    return !readConeRow(data, terms, linear[row]);
  });
}

}  // namespace karst::nimba
