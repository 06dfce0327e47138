/*
 * Tries to prove a row's function convex or concave from the columns' bounds and rules for
 * compositions. ShapeReader walks the nodes once, in order, and gives each a Shape, two curvature
 * flags and a range, worked out from the shapes of its arguments; this needs every argument to
 * come before the node that uses it. isConvexFunction then scales the shape of each summand's last
 * node by the coefficient and asks for the same curvature in all of them. A flag that is false
 * means unproven, not disproved.
 */
#include "links/nimba/rows/function_shape.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "links/nimba/rows/row_code.h"

namespace karst::nimba {
namespace {

constexpr double ENDLESS = std::numeric_limits<double>::infinity();

// What is known of a value between the columns' bounds. A linear value is both convex and concave.
struct Shape {
  // The defaults claim nothing: no curvature, and any value possible.
  bool convex = false, concave = false;
  double low = -ENDLESS, high = ENDLESS;

  bool isStraight() const { return convex && concave; }
  // Equal bounds alone don't do, as both ends may be the same infinity.
  bool isConstant() const { return low == high && std::isfinite(low); }
};

// A negative factor mirrors the function, so convex and concave change places and so do the ends:
// [1, 3] times -2 is [-6, -2].
Shape scaled(Shape shape, double factor) {
  if (factor < 0) {
    std::swap(shape.convex, shape.concave);
    std::swap(shape.low, shape.high);
  }
  // 0 times infinity is 0 here: a term that isn't there.
  shape.low = factor == 0 ? 0 : shape.low * factor;
  shape.high = factor == 0 ? 0 : shape.high * factor;
  return shape;
}

// A sum has a curvature only if every term has it, and its range adds up end by end.
void add(Shape& sum, const Shape& term) {
  sum.convex &= term.convex;
  sum.concave &= term.concave;
  sum.low += term.low;
  sum.high += term.high;
}

// The outer function of a composition, over the values that the inner one takes.
struct Outer {
  bool convex, concave, rising, falling;
};

// A convex outer function keeps a convex inner one convex if it rises, and makes a concave one
// convex if it falls; over a straight one the direction doesn't matter. exp(x * x) is convex that
// way, while log(x * x) gets neither flag. The caller supplies the range of the result.
Shape compose(const Outer& outer, const Shape& inner, double low, double high) {
  const auto bends = [&](bool outerBends, bool same, bool other) {
    return outerBends && (inner.isStraight() || (outer.rising && same) || (outer.falling && other));
  };
  return {bends(outer.convex, inner.convex, inner.concave), bends(outer.concave, inner.concave, inner.convex),
          low, high};
}

Shape squareOf(const Shape& inner) {
  const double most = std::max(std::abs(inner.low), std::abs(inner.high));
  // A range across 0 has its smallest square there: [-2, 3] gives [0, 9], but [-3, -2] gives [4,
  // 9].
  const double least =
      inner.low <= 0 && inner.high >= 0 ? 0 : std::min(std::abs(inner.low), std::abs(inner.high));
  return compose({true, false, inner.low >= 0, inner.high <= 0}, inner, least * least, most * most);
}

// A value to a constant power.
Shape powerOf(const Shape& base, double exponent) {
  if (exponent == 0) return {true, true, 1, 1};
  if (exponent == 1) return base;
  const bool whole = exponent == std::round(exponent), even = whole && std::fmod(exponent, 2) == 0;
  // A fractional power exists only where the base isn't negative. Where a concave base is at least
  // 0 the points form a convex set, so the lower end may be cut at 0.
  if (base.low >= 0 || (!whole && base.concave)) {
    const double low = std::max(base.low, 0.0);
    const double atLow = std::pow(low, exponent), atHigh = std::pow(base.high, exponent);
    // Convex for exponents above 1 or below 0, concave between 0 and 1. A base in [4, 9] to the
    // power 0.5 is concave and rising with range [2, 3]; a negative exponent falls, which is why
    // the ends are sorted.
    return compose({exponent > 1 || exponent<0, exponent> 0 && exponent<1, exponent> 0, exponent < 0}, base,
                   std::min(atLow, atHigh), std::max(atLow, atHigh));
  }
  if (exponent == 2) return squareOf(base);
  // The base may be negative from here on. An even power is still convex, but it is known to fall
  // only if the base never gets above 0.
  if (even && exponent > 0) return compose({true, false, false, base.high <= 0}, base, 0, ENDLESS);
  // Even exponents are gone by now, so this is an odd one such as x^3, concave and rising up to 0.
  if (whole && exponent > 0 && base.high <= 0) return compose({false, true, true, false}, base, -ENDLESS, 0);
  // Nothing is claimed for the rest, such as x^3 on both sides of 0.
  return {};
}

class ShapeReader {
 public:
  // The reader keeps references, so function and data have to outlive it.
  ShapeReader(const RowFunction& function, const ModelData& data) : function_(function), data_(data) {
    for (const ExpressionNode& node : function.nodes) shapes_.push_back(shapeOf(node));
  }

  Shape ofSummand(const Summand& summand) const {
    return scaled(shapes_[summand.endNode - 1], summand.coefficient);
  }

 private:
  // `place` counts within function_.columns, not within the model. Bounds that count as infinite
  // become real infinities, so that arithmetic on ranges carries them along.
  Shape column(int place) const {
    const double low = data_.lower[function_.columns[place]], high = data_.upper[function_.columns[place]];
    return {true, true, isInfinite(low) ? -ENDLESS : low, isInfinite(high) ? ENDLESS : high};
  }

  // The factor of a column that a value is, NaN when it is none.
  double multipleOf(int column, const ExpressionNode& node) const {
    // NaN fails every comparison, so callers can test for > 0 directly.
    if (node.kind == ExpressionNode::Column) return node.column == column ? 1 : NAN;
    if (node.kind != ExpressionNode::Sum || node.constant != 0 || node.terms + node.arguments != 1)
      return NAN;
    if (node.terms == 1) {
      const LinearTerm& term = function_.terms[node.firstTerm];
      return term.column == column ? term.coefficient : NAN;
    }
    const Argument& only = function_.arguments[node.firstArgument];
    // Factors multiply on the way down: 2 * (3 * x) is 6 times x.
    return only.coefficient * multipleOf(column, function_.nodes[only.node]);
  }

  struct Line {
    int column = -1;
    double slope = 0, constant = 0;
  };

  // Without a column where the node is something else.
  Line lineOf(const ExpressionNode& node) const {
    if (node.kind == ExpressionNode::Column) return {node.column, 1, 0};
    if (node.kind != ExpressionNode::Sum || node.terms != 1 || node.arguments != 0) return {};
    const LinearTerm& term = function_.terms[node.firstTerm];
    return {term.column, term.coefficient, node.constant};
  }

  // (a * x + b) * log(c * x + d), as in x * log(x + 0.001): whether its second derivative stays positive.
  bool isLineTimesLog(int place, int factor) const {
    const ExpressionNode& log = function_.nodes[factor];
    if (log.kind != ExpressionNode::Function || log.function->scalarCode != ScalarCode::LN) return false;
    const Line line = lineOf(function_.nodes[place]);
    const Line inner = lineOf(function_.nodes[function_.arguments[log.firstArgument].node]);
    if (line.column < 0 || line.column != inner.column || line.slope <= 0 || inner.slope <= 0) return false;
    // The logarithm starts at -d / c, so smaller x needn't be looked at.
    const double low = std::max(column(line.column).low, -inner.constant / inner.slope);
    // The second derivative has the sign of a * (c * x + 2 * d) - b * c. This grows with x for
    // positive slopes, so the lowest x decides. For x * log(x + 0.001) with x >= 0 it is 0.002 at
    // x = 0, which passes.
    return line.slope * (inner.slope * low + 2 * inner.constant) >= inner.slope * line.constant;
  }

  // x * (a + b * log(c * x / y)) is convex for all positive x and y, as they occur in mixtures.
  bool isEntropy(int place, int factor) const {
    const ExpressionNode& x = function_.nodes[place];
    return x.kind == ExpressionNode::Column && shapes_[place].low >= 0 && isLogOfShare(x.column, factor);
  }

  bool isLogOfShare(int column, int place) const {
    const ExpressionNode& node = function_.nodes[place];
    const Argument* arguments = function_.arguments.data() + node.firstArgument;
    // Its sign doesn't matter, since x times a constant is linear.
    if (node.kind == ExpressionNode::Number) return true;
    // Linear terms are refused, because x times another column is not convex. Each part needs a
    // weight of at least 0 to keep its convexity.
    if (node.kind == ExpressionNode::Sum)
      return node.terms == 0 && std::all_of(arguments, arguments + node.arguments, [&](const Argument& part) {
               return part.coefficient >= 0 && isLogOfShare(column, part.node);
             });
    if (node.kind != ExpressionNode::Function || node.function->scalarCode != ScalarCode::LN) return false;
    const ExpressionNode& share = function_.nodes[arguments[0].node];
    if (multipleOf(column, share) > 0) return true;
    if (share.kind != ExpressionNode::Function || share.function->scalarCode != ScalarCode::DIVIDE)
      return false;
    // x * log(x / y) is jointly convex, and stays so when y is a linear expression such as x + z
    // that isn't negative.
    const Argument* parts = function_.arguments.data() + share.firstArgument;
    const Shape& whole = shapes_[parts[1].node];
    return multipleOf(column, function_.nodes[parts[0].node]) > 0 && whole.isStraight() && whole.low >= 0;
  }

  // Such a sum has a convex logarithm.
  bool isSumOfExponentials(int place) const {
    const ExpressionNode& node = function_.nodes[place];
    const Argument* arguments = function_.arguments.data() + node.firstArgument;
    // A constant of at least 0 counts as one more exponential, as in log(1 + exp(x)). Negative
    // weights would break the rule.
    if (node.kind == ExpressionNode::Sum)
      return node.constant >= 0 && node.terms == 0 &&
             std::all_of(arguments, arguments + node.arguments, [&](const Argument& part) {
               return part.coefficient >= 0 && isSumOfExponentials(part.node);
             });
    return node.kind == ExpressionNode::Function && node.function->scalarCode == ScalarCode::EXP &&
           shapes_[arguments[0].node].convex;
  }

  Shape shapeOf(const ExpressionNode& node) const {
    const Argument* arguments = function_.arguments.data() + node.firstArgument;
    const auto argument = [&](int i) { return shapes_[arguments[i].node]; };
    switch (node.kind) {
      case ExpressionNode::Number:
        return {true, true, node.constant, node.constant};
      case ExpressionNode::Column:
        return column(node.column);
      case ExpressionNode::Sum: {
        Shape sum{true, true, node.constant, node.constant};
        for (int i = 0; i < node.terms; ++i) {
          const LinearTerm& term = function_.terms[node.firstTerm + i];
          add(sum, scaled(column(term.column), term.coefficient));
        }
        for (int i = 0; i < node.arguments; ++i) add(sum, scaled(argument(i), arguments[i].coefficient));
        return sum;
      }
      case ExpressionNode::Product:
        if (isSquare(function_, node)) return squareOf(argument(0));
        // Either factor may be the one outside the logarithm, so both orders are tried. The range
        // stays open.
        for (const int column : {0, 1})
          if (isEntropy(arguments[column].node, arguments[1 - column].node) ||
              isLineTimesLog(arguments[column].node, arguments[1 - column].node))
            return {true, false, -ENDLESS, ENDLESS};
        return {};
      case ExpressionNode::Function: {
        if (node.arguments == 0) return {};
        const int code = node.function->scalarCode;
        // A missing second argument gets the shape that claims nothing.
        Shape shape = ofFunction(code, argument(0), node.arguments > 1 ? argument(1) : Shape{});
        // The rule for compositions can't find this case, since a logarithm is concave by itself.
        shape.convex |= code == ScalarCode::LN && isSumOfExponentials(arguments[0].node);
        return shape;
      }
      default:
        return {};
    }
  }

  static Shape ofFunction(int code, const Shape& first, const Shape& second) {
    switch (code) {
      case ScalarCode::SQR:
        return squareOf(first);
      case ScalarCode::EXP:
        return compose({true, false, true, false}, first, std::exp(first.low), std::exp(first.high));
      case ScalarCode::LN:
        // Where the argument may reach 0 the logarithm has no lower bound.
        return compose({false, true, true, false}, first, std::log(std::max(first.low, 0.0)),
                       first.high > 0 ? std::log(first.high) : ENDLESS);
      case ScalarCode::SQRT:
        return powerOf(first, 0.5);
      case ScalarCode::POWER:
        if (second.isConstant()) return powerOf(first, second.low);
        // A constant base to a varying power is an exponential: convex, rising for bases from 1 up
        // and falling for those up to 1.
        if (first.isConstant() && first.low > 0)
          return compose({true, false, first.low >= 1, first.low <= 1}, second, 0, ENDLESS);
        return {};
      case ScalarCode::DIVIDE:
        // c / y is c times y^-1, convex for positive c; scaling turns it concave for a negative
        // one.
        if (first.isConstant() && second.low >= 0) return scaled(powerOf(second, -1), first.low);
        return {};
      default:
        return {};
    }
  }

  const RowFunction& function_;
  const ModelData& data_;
  std::vector<Shape> shapes_;  // by node
};

}  // namespace

// The linear part isn't consulted, being both convex and concave. A function without summands
// passes for either sign.
bool isConvexFunction(const RowFunction& function, const ModelData& data, double sign) {
  const ShapeReader shapes(function, data);
  return std::all_of(function.summands.begin(), function.summands.end(), [&](const Summand& summand) {
    const Shape shape = shapes.ofSummand(summand);
    return sign > 0 ? shape.convex : shape.concave;
  });
}

}  // namespace karst::nimba
