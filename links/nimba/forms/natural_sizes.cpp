/*
 * Estimates how large the quantities of a model are by a weighted least-squares fit of logarithms,
 * in which products of sizes become sums. The constructor turns bounds, coefficients and the nodes
 * of nonlinear functions into equations with up to three unknowns, which share one vector of
 * sizes. solve() then fits them in three rounds of conjugate gradients, and equations that fit
 * badly count less in the next round. Weak equations pull each size towards 1, so that the fit has
 * an answer even where the model tells nothing.
 */
#include "links/nimba/forms/natural_sizes.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "links/nimba/rows/comparisons.h"
#include "links/nimba/rows/nonlinear.h"
#include "numerics/scalar_codes.h"

namespace karst::nimba {
namespace {

// What is known about sizes, and how much it counts.
constexpr double PRODUCT = 10;    // sizes multiply
constexpr double TERM = 1;        // is as large as its sum; of n terms each counts 1 / sqrt(n + 1)
constexpr double ARGUMENT = 0.5;  // what stands in an exponential or a sine is near 1
constexpr double BOUND = 0.25;    // a column is as large as its bounds
constexpr double NOTHING = 0.01;  // all else is near 1

// The sum of up to three logarithms, each times its power, is `value`.
struct SizeEquation {
  // Places in the vector of sizes. Unused ones are 0 with power 0, so they read the first size but
  // add nothing.
  std::array<int, 3> sizes;
  std::array<double, 3> powers;
  double value, weight;

  double sum(const std::vector<double>& of) const {
    return powers[0] * of[sizes[0]] + powers[1] * of[sizes[1]] + powers[2] * of[sizes[2]];
  }
};

// The sizes of columns, rows, objective and the values inside of functions, in this order, from equations
// between them that hold more or less.
class SizeFitting {
 public:
  explicit SizeFitting(const NBmodel& model) : data_(model.data) {
    // The logarithms begin at 0, a size of 1. addFunction() appends places for inner values, so
    // the counts of terms below must be made after it.
    sizes_.resize(data_.columns + data_.rows + 1);
    addColumns();
    addQuadraticTerms();
    for (const RowFunction& function : rowFunctions(model)) addFunction(function);
    std::vector<int> terms(sizes_.size());
    // The weight itself marks the terms of a sum, so another kind of equation must not have the
    // same value. With three terms in a sum, each weighs 1 / sqrt(4) = 0.5.
    for (const SizeEquation& equation : equations_) terms[equation.sizes[0]] += equation.weight == TERM;
    for (SizeEquation& equation : equations_)
      if (equation.weight == TERM) equation.weight /= std::sqrt(terms[equation.sizes[0]] + 1.0);
    // These equations also keep the diagonal in solveLeastSquares() above 0, by which it divides.
    for (size_t i = 0; i < sizes_.size(); ++i) add({{static_cast<int>(i)}, {1}, 0, NOTHING});
  }

  NaturalSizes solve() {
    constexpr int rounds = 3;
    std::vector<double> weights;
    for (const SizeEquation& equation : equations_) weights.push_back(equation.weight);
    for (int round = 0; round < rounds; ++round) {
      solveLeastSquares(weights);
      // Equations that can't hold count less: the terms of a sum may differ.
      for (size_t k = 0; k < equations_.size(); ++k) {
        // An equation that is off by a factor of 10 gets half its first weight, by a factor of
        // 1000 a tenth: 1 / (1 + 3 * 3).
        const double powersOfTen = (equations_[k].value - equations_[k].sum(sizes_)) / std::log2(10);
        weights[k] = equations_[k].weight / (1 + powersOfTen * powersOfTen);
      }
    }
    const auto rows = sizes_.begin() + data_.columns, objective = rows + data_.rows;
    return {{sizes_.begin(), rows}, {rows, objective}, *objective};
  }

 private:
  // A negative row stands for the objective, whose size comes behind those of the rows.
  int sizeOfRow(int row) const { return data_.columns + (row < 0 ? data_.rows : row); }

  void add(const SizeEquation& equation) { equations_.push_back(equation); }
  void addNumber(int size, double number, double weight = TERM) {
    if (number != 0) add({{size}, {1}, std::log2(std::abs(number)), weight});
  }
  // The sum is as large as the term times its coefficient: with coefficient 8 and a term of size
  // 1/4, the logarithms give 3 - 2 = 1, a sum of size 2.
  void addTerm(int sum, double coefficient, int term) {
    if (coefficient != 0) add({{sum, term}, {1, -1}, std::log2(std::abs(coefficient)), TERM});
  }

  void addColumns() {
    for (int j = 0; j < data_.columns; ++j) {
      for (const double bound : {data_.lower[j], data_.upper[j]})
        if (!isInfinite(bound)) addNumber(j, bound, BOUND);
      addTerm(sizeOfRow(-1), data_.cost[j], j);
      for (int k = data_.matrix.start[j]; k < data_.matrix.start[j + 1]; ++k)
        addTerm(sizeOfRow(data_.matrix.row[k]), data_.matrix.value[k], j);
    }
    for (int i = 0; i < data_.rows; ++i) addNumber(sizeOfRow(i), data_.rhs[i]);
  }

  // Products that are no larger than the squares beside them say nothing new, and there may be millions.
  void addQuadraticTerms() {
    // Coefficients of squares in the row at hand. They are set back to 0 term by term, as clearing
    // the whole vector would take a step per column for each row.
    std::vector<double> squares(data_.columns);
    for (auto first = data_.quadratic.begin(); first != data_.quadratic.end();) {
      const int row = first->row;
      const auto end = std::find_if(first, data_.quadratic.end(),
                                    [&](const QuadraticTerm& term) { return term.row != row; });
      const auto setSquares = [&](double factor) {
        for (auto term = first; term != end; ++term)
          if (term->column1 == term->column2) squares[term->column1] = factor * std::abs(term->coefficient);
      };
      setSquares(1);
      for (auto term = first; term != end; ++term) {
        const auto [_, one, other, coefficient] = *term;
        // In 4x^2 + 5xy + 9y^2, 25 <= 4 * 9, so one of the squares is at least as large as the
        // product. Without a square of y, 25 > 0 and the product counts.
        if (one != other && coefficient * coefficient <= squares[one] * squares[other]) continue;
        add({{sizeOfRow(row), one, other}, {1, -1, -1}, std::log2(std::abs(coefficient)), TERM});
      }
      setSquares(0);
      first = end;
    }
  }

  // A node that isn't a column gets a new size. Arguments must come before the nodes that use
  // them, as addNode() looks up their places in nodes_.
  void addFunction(const RowFunction& function) {
    nodes_.clear();
    for (const ExpressionNode& node : function.nodes) {
      if (node.kind == ExpressionNode::Column) {
        nodes_.push_back(function.columns[node.column]);
      } else {
        nodes_.push_back(static_cast<int>(sizes_.size()));
        sizes_.push_back(0);
        addNode(function, node);
      }
    }
    const int row = sizeOfRow(function.row);
    for (const LinearTerm& term : function.linear)
      addTerm(row, term.coefficient, function.columns[term.column]);
    for (const Summand& summand : function.summands)
      addTerm(row, summand.coefficient, nodes_[summand.endNode - 1]);
  }

  // The newest one.
  void addNode(const RowFunction& function, const ExpressionNode& node) {
    const int result = nodes_.back();
    const Argument* const arguments = function.arguments.data() + node.firstArgument;
    const auto argument = [&](int i) { return nodes_[arguments[i].node]; };
    switch (node.kind) {
      case ExpressionNode::Number:
        return addNumber(result, node.constant, PRODUCT);
      case ExpressionNode::Sum:
        addNumber(result, node.constant);
        for (int k = node.firstTerm; k < node.firstTerm + node.terms; ++k)
          addTerm(result, function.terms[k].coefficient, function.columns[function.terms[k].column]);
        for (int i = 0; i < node.arguments; ++i) addTerm(result, arguments[i].coefficient, argument(i));
        return;
      case ExpressionNode::Product:
        return add({{result, argument(0), argument(1)}, {1, -1, -1}, 0, PRODUCT});
      case ExpressionNode::Choice:
        // Both outcomes are as large as the result; the condition, argument 0, says nothing about
        // it.
        addTerm(result, 1, argument(1));
        return addTerm(result, 1, argument(2));
      case ExpressionNode::Column:
      case ExpressionNode::User:
        return;
      case ExpressionNode::Function:
        break;
    }
    const int code = node.function->scalarCode;
    if (code == ScalarCode::DIVIDE) return add({{result, argument(0), argument(1)}, {1, -1, 1}, 0, PRODUCT});
    if (comparesNumbers(code) && node.arguments == 2) return addTerm(argument(0), 1, argument(1));
    // Bits of varying tell which arguments aren't numbers. If just one varies, the function can be
    // sampled along it; otherwise those that vary are taken to be near 1.
    for (int i = 0; i < node.arguments; ++i) {
      if (code == ScalarCode::MAX || code == ScalarCode::MIN)
        addTerm(result, 1, argument(i));
      else if (node.varying == 1u << i)
        addUnivariate(function, node, i);
      else if (node.varying >> std::min(i, 31) & 1)
        add({{argument(i)}, {1}, 0, ARGUMENT});
    }
  }

  // A function of the argument at `place`, the others are numbers.
  void addUnivariate(const RowFunction& function, const ExpressionNode& node, int place) {
    const Argument* const arguments = function.arguments.data() + node.firstArgument;
    std::vector<double> numbers;
    for (int i = 0; i < node.arguments; ++i) numbers.push_back(function.nodes[arguments[i].node].constant);
    const auto valueAt = [&](double x) {
      numbers[place] = x;
      return node.function->value(numbers.data(), node.arguments).value;
    };
    // Equal ratios show a power: 3x^2 gives 3, 12 and 48, so the power is log2(4) = 2 and the
    // factor 3. Equal differences show a logarithm: ln gives 0, 0.69 and 1.39, and no equation is
    // added. For exp neither holds, so its argument is pulled towards 1.
    const double one = valueAt(1), two = valueAt(2), four = valueAt(4);
    const auto same = [](double a, double b) { return std::abs(a - b) <= 1e-9 * std::abs(a); };
    const int argument = nodes_[arguments[place].node];
    if (one * two > 0 && same(two / one, four / two))  // a power
      add({{nodes_.back(), argument}, {1, -std::log2(two / one)}, std::log2(std::abs(one)), PRODUCT});
    else if (!same(two - one, four - two))  // logarithms take numbers of any size
      add({{argument}, {1}, 0, ARGUMENT});
  }

  // Preconditioned conjugate gradients.
  void solveLeastSquares(const std::vector<double>& weights) {
    // Starts from the present sizes, so a later round begins where the last one ended.
    constexpr int mostSteps = 200;
    constexpr double precise = 0.01;
    const size_t count = sizes_.size();
    std::vector<double> diagonal(count), slope(count), direction(count), change(equations_.size());
    const auto addSlopes = [&](size_t k, double weighted) {
      for (int i = 0; i < 3; ++i) slope[equations_[k].sizes[i]] += equations_[k].powers[i] * weighted;
    };
    for (size_t k = 0; k < equations_.size(); ++k) {
      const SizeEquation& equation = equations_[k];
      for (int i = 0; i < 3; ++i)
        diagonal[equation.sizes[i]] += weights[k] * equation.powers[i] * equation.powers[i];
      addSlopes(k, weights[k] * (equation.value - equation.sum(sizes_)));
    }
    double size = 0;
    for (int step = 0; step < mostSteps; ++step) {
      double next = 0;
      for (size_t i = 0; i < count; ++i) next += slope[i] * slope[i] / diagonal[i];
      // An error of 0.01 in each size, held by the weakest weight alone, would give just this sum.
      // The test also ends the loop before slopes of 0 lead to 0 / 0 below.
      if (next <= precise * precise * NOTHING * static_cast<double>(count)) return;
      for (size_t i = 0; i < count; ++i)
        direction[i] = slope[i] / diagonal[i] + (step == 0 ? 0 : next / size * direction[i]);
      size = next;
      double curvature = 0;
      for (size_t k = 0; k < equations_.size(); ++k) {
        // The matrix of the normal equations isn't built: its product with the direction comes
        // from how much each equation changes.
        change[k] = equations_[k].sum(direction);
        curvature += weights[k] * change[k] * change[k];
      }
      const double length = size / curvature;
      for (size_t i = 0; i < count; ++i) sizes_[i] += length * direction[i];
      for (size_t k = 0; k < equations_.size(); ++k) addSlopes(k, -length * weights[k] * change[k]);
    }
  }

  const ModelData& data_;
  std::vector<double> sizes_;
  std::vector<SizeEquation> equations_;
  std::vector<int> nodes_;  // of the function at hand: the places of their sizes
};

}  // namespace

NaturalSizes naturalSizes(const NBmodel& model) {
  return SizeFitting(model).solve();
}

}  // namespace karst::nimba
