/*
 * Splits the convex quadratic and nonlinear parts of a problem into separate terms, and leaves
 * linear data in which a new column stands for each term. FormBuilder first looks for binaries
 * that turn columns off, since terms are tied to them as they are added; then come the squares,
 * the functions and at last the columns for the terms. Sums that are squared get columns of their
 * own before those, which lets complete() append their values right behind the given ones. There
 * is no form for problems with sets, for equations with such parts, or where the convexity tests
 * fail.
 */
#include "links/nimba/quadratic/convex_form.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <span>

#include "fast_paths/fast_paths.h"
#include "links/nimba/forms/extension.h"
#include "links/nimba/quadratic/square_sums.h"
#include "links/nimba/relations/curvature.h"
#include "links/nimba/rows/bounds_from_rows.h"
#include "links/nimba/rows/evaluation.h"
#include "links/nimba/rows/matrix.h"

namespace karst::nimba {
namespace {

using Term = ConvexForm::Term;

constexpr double MOST_PROBING = 2e9;  // terms visited in probing
constexpr double OFF = 1e-7;          // what a column may still be when it is turned off

// The binary column that turns a column off, and its value then.
struct Switch {
  // -1 if none was found. Comparing both members shows whether the columns of a term go off
  // together.
  int decision = -1;
  double offValue = 0;
  bool operator==(const Switch&) const = default;
};

// Probing: for each of the columns, a binary that forces it to 0. Under a cardinality limit other binaries
// may do so, too; the column's own one shares a row with it, and is preferred.
std::vector<Switch> findSwitches(const ModelData& data, const std::vector<bool>& linearRows,
                                 const std::vector<int>& columns) {
  std::vector<Switch> switches(data.columns);
  // Counts general integers, too, so it is an upper estimate. With a million entries and columns,
  // 1000 of them are probed, while 3000 exceed the limit and give no switches.
  const double binaries = static_cast<double>(
      std::count_if(data.columnType.begin(), data.columnType.end(), [](char type) { return type != 'C'; }));
  if (!enabled(FastPath::PerspectiveCuts) ||
      binaries * (data.matrix.value.size() + data.columns) > MOST_PROBING)
    return switches;
  const auto rowsOf = [&](int column) {
    const auto rows = data.matrix.row.begin();
    return std::span(rows + data.matrix.start[column], rows + data.matrix.start[column + 1]);
  };
  std::vector<int> lastDecision(data.rows, -1);
  std::vector<bool> isOwn(data.columns);
  for (int z = 0; z < data.columns; ++z) {
    if (data.columnType[z] == 'C' || data.lower[z] != 0 || data.upper[z] != 1) continue;
    // Marks need no clearing, as the test below compares them with the present z.
    for (const int row : rowsOf(z)) lastDecision[row] = z;
    for (const double value : {0.0, 1.0}) {
      // Each trial gets fresh bounds, so nothing derived from one value reaches the next.
      ModelData tried = data;
      tried.lower[z] = tried.upper[z] = value;
      if (!tightenBounds(tried, linearRows)) continue;
      for (const int j : columns) {
        // The larger of -lower and upper is the farthest that a column can be from 0. With X <=
        // 10*Z and X from 0 to 10, Z = 0 leaves 0, so Z turns X off at 0. Columns that are 0
        // anyway need no switch.
        if (isOwn[j] || j == z || std::max(-tried.lower[j], tried.upper[j]) > OFF ||
            std::max(-data.lower[j], data.upper[j]) <= OFF)
          continue;
        const auto rows = rowsOf(j);
        isOwn[j] = std::any_of(rows.begin(), rows.end(), [&](int row) { return lastDecision[row] == z; });
        // The first binary found stays until one that shares a row with the column replaces it;
        // that one is final.
        if (isOwn[j] || switches[j].decision < 0) switches[j] = {z, value};
      }
    }
  }
  return switches;
}

// The product takes the only column twice as its argument.
RowFunction squareTimes(double weight) {
  RowFunction square;
  square.columns = {0};
  square.nodes = {{ExpressionNode::Column}, {ExpressionNode::Product}};
  square.nodes[1].arguments = 2;
  square.arguments = {{0, 1}, {0, 1}};
  square.summands = {{weight, 0, 2, 0, 0}};
  return square;
}

// Sorted and without duplicates, which the search by halving in squaresOf needs.
std::vector<int> columnsOf(const std::vector<std::vector<LinearTerm>>& sums) {
  std::vector<int> columns;
  for (const std::vector<LinearTerm>& sum : sums)
    for (const LinearTerm& term : sum) columns.push_back(term.column);
  sortUnique(columns);
  return columns;
}

// Half the sum of their squares, of the columns above.
RowFunction squaresOf(const std::vector<std::vector<LinearTerm>>& sums) {
  const std::vector<int> columns = columnsOf(sums);
  RowFunction squares;
  squares.columns.resize(columns.size());
  std::iota(squares.columns.begin(), squares.columns.end(), 0);
  for (const std::vector<LinearTerm>& sum : sums) {
    // Each sum takes two nodes: the sum itself and the product that takes it twice.
    const int node = static_cast<int>(squares.nodes.size());
    squares.nodes.push_back({.kind = ExpressionNode::Sum,
                             .firstTerm = static_cast<int>(squares.terms.size()),
                             .terms = static_cast<int>(sum.size())});
    squares.nodes.push_back({.kind = ExpressionNode::Product,
                             .firstArgument = static_cast<int>(squares.arguments.size()),
                             .arguments = 2});
    squares.arguments.insert(squares.arguments.end(), {{node, 1}, {node, 1}});
    squares.summands.push_back({0.5, node, node + 2, 0, 0});
    for (const LinearTerm& term : sum) {
      // The function counts its columns by their place in the sorted list, not by their number in
      // the problem.
      const auto place = std::lower_bound(columns.begin(), columns.end(), term.column);
      squares.terms.push_back({static_cast<int>(place - columns.begin()), term.coefficient});
    }
  }
  return squares;
}

// A summand as a term of its own.
Term termOf(const RowFunction& whole, const Summand& summand, double factor) {
  // The term keeps the problem's column numbers, while its function counts them from 0. The factor
  // turns the summand so that it is convex.
  Term term{whole.row, {}, partOf(whole, {&summand, 1})};
  term.columns = term.function.columns;
  std::iota(term.function.columns.begin(), term.function.columns.end(), 0);
  term.function.summands[0].coefficient *= factor;
  return term;
}

class FormBuilder {
 public:
  FormBuilder(NBmodel& model, const ModelData& data, double scale)
      : model_(model), given_(data), scale_(scale), form_{data, {}, {}}, extension_(form_.data) {}

  // Works once, since it moves the form out at the end.
  std::optional<ConvexForm> build() {
    switches_ = findSwitches(given_, linearRows(model_, given_), nonlinearColumns(model_));
    if (!addSquares() || !addFunctions()) return {};

    ModelData& data = form_.data;
    // Has to come after addFunctions, which adds linear costs still unscaled, and before the
    // terms' columns, whose cost of 1 is final because the terms already contain sense and scale.
    for (double& cost : data.cost) cost *= data.sense * scale_;
    for (const Term& term : form_.terms) {
      const int area = extension_.addColumn('C', term.least, NB_INFINITY, term.row < 0 ? 1 : 0);
      // The term was multiplied by the row's sign, so its column enters with that sign: -X*X in a
      // 'G' row becomes the term X*X and a column with -1.
      if (term.row >= 0) extension_.addTerm(term.row, {area, signOf(term.row)});
    }
    extension_.finish();
    // The form is minimised and has no constant, so its objective differs from the model's by
    // sense, scale and that constant.
    data.sense = 1;
    data.constant = 0;
    data.quadratic.clear();
    return std::move(form_);
  }

 private:
  // The sign with which the row's functions have to be convex; 0 for equations.
  double signOf(int row) const {
    if (row < 0) return given_.sense * scale_;
    return given_.rowType[row] == 'L' ? 1 : given_.rowType[row] == 'G' ? -1 : 0;
  }

  void add(Term term) {
    const Switch& off = switches_[term.columns[0]];
    // One switch for the whole term, so all its columns must have the same binary and the same
    // value of it.
    if (off.decision >= 0 && std::all_of(term.columns.begin(), term.columns.end(),
                                         [&](int column) { return switches_[column] == off; })) {
      FunctionEvaluator evaluator({});
      term.offCost = evaluator.value(term.function, std::vector<double>(term.columns.size()).data());
      // What the term costs with all its columns at 0, such as 1 for an exponential. Where it
      // isn't finite there, the term gets no switch.
      if (std::isfinite(term.offCost)) {
        term.decision = off.decision;
        term.offValue = off.offValue;
      }
    }
    form_.terms.push_back(std::move(term));
  }

  bool addSquares() {
    const std::vector<QuadraticTerm>& terms = given_.quadratic;
    std::vector<bool> switched;
    for (const Switch& one : switches_) switched.push_back(one.decision >= 0);
    for (size_t first = 0, end = 0; first < terms.size(); first = end) {
      // Terms of a row have to lie next to each other, as each run is split into squares by
      // itself.
      const int row = terms[first].row;
      while (end < terms.size() && terms[end].row == row) ++end;
      const auto squares = signOf(row) == 0
                               ? std::nullopt
                               : squareSums({terms.data() + first, end - first}, signOf(row), switched);
      if (!squares) return false;
      for (const LinearTerm& square : squares->columns)
        add({row, {square.column}, squareTimes(square.coefficient), 0});
      for (const std::vector<LinearTerm>& sum : squares->sums) addSquareOf(sum, row);
      // What remains becomes one joint term without a switch, as it doesn't pass through add().
      if (!squares->rest.empty())
        form_.terms.push_back({row, columnsOf(squares->rest), squaresOf(squares->rest), 0});
    }
    return true;
  }

  // Half the square of a sum, for which a column stands. A sum of integers, in a unit that makes their
  // factors whole, is an integer, too.
  void addSquareOf(std::vector<LinearTerm> terms, int row) {
    const double unit = commonUnit(terms);
    if (unit > 0)
      for (LinearTerm& term : terms) term.coefficient = std::round(term.coefficient / unit);
    // Stored with the whole factors, before the new column joins the terms, since complete()
    // computes that column from them.
    form_.sums.push_back(terms);
    double low = 0, high = 0;
    // Far beyond infinity, so that neither a small weight nor finite parts bring the sum back into
    // the finite range; the limits are cut to infinity below.
    const auto end = [](double weight, double bound) {
      return isInfinite(bound) ? std::copysign(NB_INFINITY * 1e10, weight * bound) : weight * bound;
    };
    for (const auto& [column, weight] : terms) {
      low += end(weight, weight > 0 ? given_.lower[column] : given_.upper[column]);
      high += end(weight, weight > 0 ? given_.upper[column] : given_.lower[column]);
    }
    const int sum =
        extension_.addColumn(unit > 0 ? 'I' : 'C', std::max(low, -NB_INFINITY), std::min(high, NB_INFINITY));
    terms.push_back({sum, -1});
    extension_.addRow('E', 0, std::move(terms));
    // Half the square of 0.5*X + 1.5*Y, with a unit of 0.5, is 0.125 times the square of X + 3*Y.
    form_.terms.push_back({row, {sum}, squareTimes(unit > 0 ? unit * unit / 2 : 0.5), 0});
  }

  // What all coefficients are multiples of; 0 where some column isn't an integer, or none is known.
  double commonUnit(const std::vector<LinearTerm>& terms) const {
    constexpr int mostParts = 10;
    constexpr double mostMultiple = 1e6;  // beyond, rounding makes anything a multiple
    constexpr double rounding = 1e-9;
    double least = NB_INFINITY;
    for (const LinearTerm& term : terms) {
      if (given_.columnType[term.column] == 'C') return 0;
      least = std::min(least, std::abs(term.coefficient));
    }
    // Tries the smallest coefficient, then its half, its third and so on: for 1 and 1.5 the half
    // gives the multiples 2 and 3, so the unit is 0.5.
    for (int parts = 1; parts <= mostParts; ++parts)
      if (std::ranges::all_of(terms, [&](const LinearTerm& term) {
            const double multiple = term.coefficient / least * parts;
            return std::abs(multiple) <= mostMultiple &&
                   std::abs(multiple - std::round(multiple)) <= rounding * std::abs(multiple);
          }))
        return least / parts;
    return 0;
  }

  bool addFunctions() {
    if (!model_.nonlinear) return true;
    if (!functionsAreConvex(model_, given_)) return false;
    for (const RowFunction& function : model_.nonlinear->functions) {
      const double sign = signOf(function.row);
      if (sign == 0) return false;
      for (const LinearTerm& term : function.linear) {
        // A function's terms give the place in its own list of columns, which leads to the
        // problem's column.
        const int column = function.columns[term.column];
        if (function.row < 0)
          form_.data.cost[column] += term.coefficient;
        else
          extension_.addTerm(function.row, {column, term.coefficient});
      }
      for (const Summand& summand : function.summands) add(termOf(function, summand, sign));
    }
    return true;
  }

  NBmodel& model_;
  const ModelData& given_;
  const double scale_;
  ConvexForm form_;
  Extension extension_;
  std::vector<Switch> switches_;  // by column
};

}  // namespace

// `values` must hold exactly the given columns. For the sum X + 3*Y at 2 and 1 it appends 5.
std::vector<double> ConvexForm::complete(std::vector<double> values) const {
  for (const std::vector<LinearTerm>& sum : sums) {
    double value = 0;
    for (const LinearTerm& term : sum) value += term.coefficient * values[term.column];
    values.push_back(value);
  }
  return values;
}

std::optional<ConvexForm> convexForm(NBmodel& model, const ModelData& data, double scale) {
  if (!data.sets.empty()) return {};
  return FormBuilder(model, data, scale).build();
}

}  // namespace karst::nimba
