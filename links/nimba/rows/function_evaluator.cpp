/*
 * Computes values, rounding errors, first and second derivatives of functions that are stored as
 * lists of nodes, arguments before the nodes that use them. A forward pass leaves each node's
 * value in values_; from these follow the derivatives by direct arguments in partials_, and a
 * backward pass over one summand at a time combines them by the chain rule. The passes share
 * member buffers, so each one needs the earlier ones to have run for the same function and point.
 * What has no value is NaN throughout.
 */
#include <algorithm>
#include <cmath>

#include "links/nimba/rows/careful_sum.h"
#include "links/nimba/rows/comparisons.h"
#include "links/nimba/rows/nonlinear.h"
#include "links/nimba/runs/run_watch.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

// Relative step of the difference quotients. Second differences divide by its square, so a
// relative rounding of 1e-16 in the user's function grows to about 1e-8 there; a much smaller step
// would drown them in noise.
constexpr double USER_STEP = 1e-4;
constexpr double ROUNDING = 0x1p-53;  // of one operation, relative to its result

// Entries in a lower triangle with this many rows, and so also where the next row starts:
// triangle(2) is 3, after (0,0), (1,0) and (1,1).
size_t triangle(int count) {
  return static_cast<size_t>(count) * (count + 1) / 2;
}

}  // namespace

// The size of the largest number that a node's value is added up from.
double FunctionEvaluator::largestPart(const RowFunction& function, int node, const double* columns) const {
  // Reads values_, so evaluate must have run for the same columns. For 1e9 x - 1e9 y at x = y = 1
  // the value is 0, but the size is 1e9, which is what the rounding depends on.
  const ExpressionNode& sum = function.nodes[node];
  double size = std::max(std::abs(values_[node]), std::abs(sum.constant));
  for (int k = sum.firstTerm; k < sum.firstTerm + sum.terms; ++k) {
    const LinearTerm& term = function.terms[k];
    size = std::max(size, std::abs(term.coefficient * columns[function.columns[term.column]]));
  }
  if (sum.kind == ExpressionNode::Sum)
    for (int k = sum.firstArgument; k < sum.firstArgument + sum.arguments; ++k)
      size =
          std::max(size, std::abs(function.arguments[k].coefficient * values_[function.arguments[k].node]));
  return size;
}

// Values of all nodes; NaN marks what can't be computed and passes on to all that needs it. The branch that a
// choice leaves out is not needed.
void FunctionEvaluator::evaluate(const RowFunction& function, const double* columns) {
  values_.resize(function.nodes.size());
  countWork(5e-8 * static_cast<double>(function.nodes.size()));
  // One pass is enough because arguments stand before their users in the list.
  for (size_t i = 0; i < function.nodes.size(); ++i) {
    const ExpressionNode& node = function.nodes[i];
    const Argument* arguments = function.arguments.data() + node.firstArgument;
    const auto argument = [&](int k) { return values_[arguments[k].node]; };
    double value = node.constant;
    switch (node.kind) {
      case ExpressionNode::Number:
        break;
      case ExpressionNode::Column:
        value = columns[function.columns[node.column]];
        break;
      case ExpressionNode::Sum:
        for (int k = 0; k < node.terms; ++k) {
          const LinearTerm& term = function.terms[node.firstTerm + k];
          value += term.coefficient * columns[function.columns[term.column]];
        }
        for (int k = 0; k < node.arguments; ++k) value += arguments[k].coefficient * argument(k);
        break;
      case ExpressionNode::Product:
        value = argument(0) * argument(1);
        break;
      case ExpressionNode::Choice:
        // NaN differs from 0, so without the test an unknown condition would pick the first branch
        // instead of passing on.
        value = std::isnan(argument(0)) ? argument(0) : argument(argument(0) != 0 ? 1 : 2);
        break;
      case ExpressionNode::Function:
      case ExpressionNode::User: {
        input_.resize(node.arguments);
        bool known = true;
        // The &= doesn't stop early, so input_ is filled completely. Infinite arguments count as
        // unknown, too.
        for (int k = 0; k < node.arguments; ++k) known &= std::isfinite(input_[k] = argument(k));
        value = std::nan("");
        if (!known) break;
        if (node.kind == ExpressionNode::User) {
          value = user_(input_);
          break;
        }
        if (const int code = node.function->scalarCode; !comparesExactly_ && comparesNumbers(code)) {
          // With a single argument, last is 0: the comparison is with 0, and both sizes are those
          // of the same node. The sizes tell how much of a difference may be mere rounding of the
          // two sides.
          const int last = node.arguments - 1;
          value = compare(code, input_[0], last == 0 ? 0 : input_[last],
                          std::max(largestPart(function, arguments[0].node, columns),
                                   largestPart(function, arguments[last].node, columns)));
          break;
        }
        const NumericResult result = node.function->value(input_.data(), node.arguments);
        if (!result.ok()) break;
        value = result.value;
        // Remainders jump where the quotient passes a whole number: a first argument just below 6
        // leaves nearly 3 by 3, not 0. Hence the size of its parts is handed on as well.
        if (const int code = node.function->scalarCode; !comparesExactly_ && isRemainder(code))
          value = settledRemainder(code, value, input_[1], largestPart(function, arguments[0].node, columns));
        break;
      }
    }
    values_[i] = value;
  }
}

// Central differences around input_, which must hold the node's arguments. Second derivatives go
// into a lower triangle and are left out if second is null. They are costly: with three arguments
// the slopes take 6 calls of the user's function, the second ones 15 more.
void FunctionEvaluator::differentiateUser(int count, double* first, double* second) {
  std::vector<double> point(input_.begin(), input_.begin() + count), step(count);
  const auto at = [&](int i, double di, int j, double dj) {
    point[i] += di;
    point[j] += dj;
    const double value = user_(point);
    // Copying from input_ instead of subtracting the step brings back the exact point, so no
    // rounding piles up over the calls.
    point[j] = input_[j];
    point[i] = input_[i];
    return value;
  };
  for (int i = 0; i < count; ++i) {
    step[i] = USER_STEP * scaleOf(input_[i]);
    const double up = at(i, step[i], i, 0), down = at(i, -step[i], i, 0);
    first[i] = (up - down) / (2 * step[i]);
    if (!second) continue;
    // For the square of x the steps cancel to 2h² / h² = 2. The mixed quotient below does the same
    // with four corners: x * y leaves 4hk / (4hk) = 1.
    second[triangle(i) + i] = (up - 2 * at(i, 0, i, 0) + down) / (step[i] * step[i]);
    for (int j = 0; j < i; ++j)
      second[triangle(i) + j] = (at(i, step[i], j, step[j]) - at(i, step[i], j, -step[j]) -
                                 at(i, -step[i], j, step[j]) + at(i, -step[i], j, -step[j])) /
                                (4 * step[i] * step[j]);
  }
}

// First derivatives of each node by its arguments, and second ones where they aren't constant.
void FunctionEvaluator::differentiateNodes(const RowFunction& function, bool second) {
  // Runs parallel to function.arguments. The zeros stay for nodes without a value and for the
  // condition and the unused branch of a choice, so nothing flows back into those.
  partials_.assign(function.arguments.size(), 0.0);
  upright_ = false;
  if (second) {
    secondStart_.resize(function.nodes.size());
    seconds_.clear();
  }
  for (size_t i = 0; i < function.nodes.size(); ++i) {
    const ExpressionNode& node = function.nodes[i];
    const Argument* arguments = function.arguments.data() + node.firstArgument;
    double* partials = partials_.data() + node.firstArgument;
    const auto argument = [&](int k) { return values_[arguments[k].node]; };
    // This can happen in a function that has a value, namely in the branch that a choice leaves
    // out.
    if (std::isnan(values_[i])) continue;
    switch (node.kind) {
      case ExpressionNode::Sum:
        for (int k = 0; k < node.arguments; ++k) partials[k] = arguments[k].coefficient;
        break;
      case ExpressionNode::Product:
        // If both factors are the same node, the backward pass adds up both entries: x * x at 3
        // gives 3 + 3 = 6.
        partials[0] = argument(1);
        partials[1] = argument(0);
        break;
      case ExpressionNode::Choice:
        partials[argument(0) != 0 ? 1 : 2] = 1;
        break;
      case ExpressionNode::Function:
      case ExpressionNode::User: {
        // Evaluation left the arguments of some other node in input_, so they are gathered anew;
        // differentiateUser reads them from there, too.
        input_.resize(node.arguments);
        for (int k = 0; k < node.arguments; ++k) input_[k] = argument(k);
        double* seconds = nullptr;
        if (second) {
          // Growing may move the buffer, so the start is kept as an index and the pointer is taken
          // only after the resize.
          secondStart_[i] = seconds_.size();
          seconds_.resize(seconds_.size() + triangle(node.arguments));
          seconds = seconds_.data() + secondStart_[i];
        }
        if (node.kind == ExpressionNode::User)
          differentiateUser(node.arguments, partials, seconds);
        else if (!differentiate(*node.function, input_.data(), node.arguments, partials, seconds,
                                node.varying))
          upright_ = true;
        break;
      }
      default:
        break;
    }
  }
}

// Reverse-mode differentiation: the derivative of the summand by each of its nodes.
void FunctionEvaluator::spreadAdjoints(const RowFunction& function, const Summand& summand) {
  // Clears and visits only the summand's own nodes, so its arguments must lie in that range, with
  // the result as the last node. Adjoints of other summands are left as they were.
  std::fill(adjoints_.begin() + summand.firstNode, adjoints_.begin() + summand.endNode, 0.0);
  adjoints_[summand.endNode - 1] = 1;
  for (int i = summand.endNode - 1; i >= summand.firstNode; --i) {
    const ExpressionNode& node = function.nodes[i];
    // Apart from saving work, this keeps 0 times an infinite derivative from becoming NaN.
    if (adjoints_[i] == 0) continue;
    for (int k = node.firstArgument; k < node.firstArgument + node.arguments; ++k)
      adjoints_[function.arguments[k].node] += adjoints_[i] * partials_[k];
  }
}

// Leaves the node values behind for the derivative passes. An infinite total is returned as NaN,
// so callers need only one test.
double FunctionEvaluator::value(const RowFunction& function, const double* columns) {
  evaluate(function, columns);
  CarefulSum total;
  for (const LinearTerm& term : function.linear)
    total += term.coefficient * columns[function.columns[term.column]];
  for (const Summand& summand : function.summands)
    total += summand.coefficient * values_[summand.endNode - 1];
  return std::isfinite(total.value()) ? total.value() : std::nan("");
}

// Error analysis: each node's own rounding reaches the result by the derivative. Where both factors of a
// product are all rounding, as in the square of a difference of huge numbers, the slopes are 0, but the error
// isn't.
double FunctionEvaluator::roundingError(const RowFunction& function, const double* columns) {
  evaluate(function, columns);
  differentiateNodes(function, false);
  adjoints_.resize(function.nodes.size());
  double size = 0;
  for (const LinearTerm& term : function.linear)
    size += std::abs(term.coefficient * columns[function.columns[term.column]]);
  for (const Summand& summand : function.summands) {
    spreadAdjoints(function, summand);
    for (int i = summand.firstNode; i < summand.endNode; ++i) {
      const ExpressionNode& node = function.nodes[i];
      // Columns and numbers are taken as they are, without an operation that could round.
      if (adjoints_[i] == 0 || node.kind == ExpressionNode::Column || node.kind == ExpressionNode::Number)
        continue;
      double own = largestPart(function, i, columns);
      // For the square of x - y at x = y = 1e10, each factor may be off by 1.1e-6. This adds
      // 1.1e-16 * 1e20 = 1.1e4, which the last line scales to 1.2e-12, the product of both errors.
      if (node.kind == ExpressionNode::Product) {
        const Argument* factors = function.arguments.data() + node.firstArgument;
        own += ROUNDING * largestPart(function, factors[0].node, columns) *
               largestPart(function, factors[1].node, columns);
      }
      size += std::abs(summand.coefficient * adjoints_[i]) * own;
    }
  }
  return ROUNDING * size;
}

// The slopes are numbered like function.columns, not like the problem's columns. False if there is
// no value, with all slopes 0 then, or if some slope isn't finite, with the value still set.
bool FunctionEvaluator::gradient(const RowFunction& function, const double* columns, double& value,
                                 std::vector<double>& slopes) {
  value = this->value(function, columns);
  slopes.assign(function.columns.size(), 0.0);
  if (std::isnan(value)) return false;
  differentiateNodes(function, false);
  adjoints_.resize(function.nodes.size());
  for (const LinearTerm& term : function.linear) slopes[term.column] += term.coefficient;
  for (const Summand& summand : function.summands) {
    spreadAdjoints(function, summand);
    for (int i = summand.firstNode; i < summand.endNode; ++i) {
      const ExpressionNode& node = function.nodes[i];
      const double weight = summand.coefficient * adjoints_[i];
      if (weight == 0) continue;
      // A column may occur in several nodes and terms, hence the adding up.
      if (node.kind == ExpressionNode::Column) slopes[node.column] += weight;
      for (int k = node.firstTerm; k < node.firstTerm + node.terms; ++k)
        slopes[function.terms[k].column] += weight * function.terms[k].coefficient;
    }
  }
  return std::all_of(slopes.begin(), slopes.end(), [](double slope) { return std::isfinite(slope); });
}

// Forward over reverse mode: puts the derivatives of all slopes by `column` into slopes_.
void FunctionEvaluator::differentiateAlong(const RowFunction& function, const Summand& summand, int column) {
  // Needs partials_, second derivatives and this summand's adjoints, and slopes_ at 0 for its
  // columns. The first loop carries the change by the column forward, the second carries the
  // change of the adjoints back. For x * y along x, the tangents of x and y are 1 and 0, so y
  // receives 1 * 1: the mixed derivative.
  for (int i = summand.firstNode; i < summand.endNode; ++i) {
    const ExpressionNode& node = function.nodes[i];
    double tangent = node.kind == ExpressionNode::Column && node.column == column ? 1 : 0;
    for (int k = node.firstTerm; k < node.firstTerm + node.terms; ++k)
      if (function.terms[k].column == column) tangent += function.terms[k].coefficient;
    for (int k = node.firstArgument; k < node.firstArgument + node.arguments; ++k)
      tangent += partials_[k] * tangents_[function.arguments[k].node];
    tangents_[i] = tangent;
    adjointTangents_[i] = 0;
  }
  for (int i = summand.endNode - 1; i >= summand.firstNode; --i) {
    const ExpressionNode& node = function.nodes[i];
    const double along = adjointTangents_[i], adjoint = adjoints_[i];
    // A node whose adjoint doesn't change still counts when its adjoint isn't 0, since its own
    // partials may change.
    if (along == 0 && adjoint == 0) continue;
    if (node.kind == ExpressionNode::Column) slopes_[node.column] += along;
    for (int k = node.firstTerm; k < node.firstTerm + node.terms; ++k)
      slopes_[function.terms[k].column] += along * function.terms[k].coefficient;
    const Argument* arguments = function.arguments.data() + node.firstArgument;
    for (int k = 0; k < node.arguments; ++k)
      adjointTangents_[arguments[k].node] += along * partials_[node.firstArgument + k];
    if (node.kind == ExpressionNode::Product) {
      // The partials of a product are its factors, so each changes with the other's tangent. For x
      // * x both lines meet in one node and give 2.
      adjointTangents_[arguments[0].node] += adjoint * tangents_[arguments[1].node];
      adjointTangents_[arguments[1].node] += adjoint * tangents_[arguments[0].node];
    } else if ((node.kind == ExpressionNode::Function || node.kind == ExpressionNode::User) &&
               !std::isnan(values_[i])) {
      // Nodes without a value were given no place in seconds_, and their start may be left from an
      // earlier function; the test above keeps them out.
      const double* seconds = seconds_.data() + secondStart_[i];
      for (int a = 0; a < node.arguments; ++a)
        for (int b = 0; b <= a; ++b, ++seconds) {
          if (*seconds == 0) continue;
          adjointTangents_[arguments[a].node] += adjoint * *seconds * tangents_[arguments[b].node];
          // The triangle holds each mixed derivative once, but it acts on both arguments.
          if (a != b)
            adjointTangents_[arguments[b].node] += adjoint * *seconds * tangents_[arguments[a].node];
        }
    }
  }
}

// Adds to curvature without clearing it, so several weighted functions can be summed up in one
// matrix. Linear terms have no part in it. Without a value nothing is added; if some entry isn't
// finite, the result is false, but the entries have been added already.
bool FunctionEvaluator::hessian(const RowFunction& function, const double* columns, double weight,
                                std::vector<double>& curvature) {
  if (std::isnan(value(function, columns))) return false;
  differentiateNodes(function, true);
  adjoints_.resize(function.nodes.size());
  tangents_.resize(function.nodes.size());
  adjointTangents_.resize(function.nodes.size());
  slopes_.assign(function.columns.size(), 0.0);
  bool finite = true;
  for (const Summand& summand : function.summands) {
    if (summand.firstDirection == summand.endDirection) continue;
    // Once per summand is enough, as the directions only read the adjoints.
    spreadAdjoints(function, summand);
    for (int d = summand.firstDirection; d < summand.endDirection; ++d) {
      const Direction& direction = function.directions[d];
      differentiateAlong(function, summand, direction.column);
      for (const Direction::Entry& entry : direction.entries) {
        const double value = weight * summand.coefficient * slopes_[entry.other];
        finite &= std::isfinite(value);
        curvature[entry.place] += value;
      }
      // Resets only the columns that this summand touches, so that the next direction starts from
      // 0 without a pass over all columns of the function.
      for (int i = summand.firstNode; i < summand.endNode; ++i) {
        const ExpressionNode& node = function.nodes[i];
        if (node.kind == ExpressionNode::Column) slopes_[node.column] = 0;
        for (int k = node.firstTerm; k < node.firstTerm + node.terms; ++k)
          slopes_[function.terms[k].column] = 0;
      }
    }
  }
  return finite;
}

}  // namespace karst::nimba
