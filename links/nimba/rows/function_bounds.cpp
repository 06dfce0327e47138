/*
 * Narrows column bounds by interval arithmetic over rows with quadratic or nonlinear terms, and
 * derives limits of the objective from the same intervals. For each such row, RowNarrower computes
 * upwards what its terms can be, shares out what the row allows among them, and passes the results
 * down through the expression nodes to the columns. narrowByFunctions() alternates this with
 * narrowBounds() for the linear rows until little changes. keepDefined() uses the downward pass
 * alone, to keep columns where functions have a value. Intervals treat repeated columns as
 * independent, so limits may be wider than the true ones.
 */
#include "links/nimba/rows/function_bounds.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "links/nimba/rows/bounds_from_rows.h"
#include "links/nimba/rows/nonlinear.h"
#include "links/nimba/rows/row_code.h"
#include "links/nimba/rows/table_bends.h"
#include "numerics/interval.h"

namespace karst::nimba {
namespace {

// Bounds can creep towards a limit in ever smaller steps. Stopping early does no harm, since the
// bounds reached so far hold anyway.
constexpr int MOST_PASSES = 10;
constexpr double FEASIBILITY = 1e-6;  // rows may be missed by this, beside their size
constexpr double ROUNDING = 1e-9;

// Whether nothing is left, by more than rounding.
bool isEmpty(const Interval& a) {
  // The smaller end sets the scale, so an infinite end doesn't make the tolerance infinite. [5,
  // 4.999999] passes as rounding, [5, 4.99] is empty.
  return a.low > a.high + FEASIBILITY * std::max(1.0, std::min(std::abs(a.low), std::abs(a.high)));
}

// Passes what a row allows down to its columns.
class RowNarrower {
 public:
  // Keeps references to both, so bounds that others move in `data` between passes are seen. The
  // matrix terms of curved rows are copied out here, because the matrix is stored by column and
  // narrowRow() needs them by row.
  RowNarrower(const NBmodel& model, ModelData& data) : model_(model), data_(data), linear_(data.rows) {
    const auto isCurved = [&](int row) { return functionAt(row) || curved_[row]; };
    curved_.resize(data.rows);
    // Must be filled before isCurved() is first called below, which reads it.
    for (const QuadraticTerm& term : data.quadratic)
      if (term.row >= 0) curved_[term.row] = true;
    for (int j = 0; j < data.columns; ++j)
      for (int k = data.matrix.start[j]; k < data.matrix.start[j + 1]; ++k)
        if (isCurved(data.matrix.row[k])) linear_[data.matrix.row[k]].push_back({j, data.matrix.value[k]});
    for (int i = 0; i < data.rows; ++i) straight_.push_back(!isCurved(i));
  }

  const std::vector<bool>& straightRows() const { return straight_; }

  // False when a row can't hold. `changed` tells whether bounds moved by more than a little.
  bool narrow() {
    // Reset for each pass, whereas possible_ stays false once a contradiction was found.
    changed = false;
    size_t next = 0;
    while (next < data_.quadratic.size() && data_.quadratic[next].row < 0) ++next;
    for (int row = 0; row < data_.rows && possible_; ++row) {
      // The terms are sorted by row, so those of one row are a contiguous stretch, and `next` has
      // to move on for straight rows too.
      const size_t first = next;
      while (next < data_.quadratic.size() && data_.quadratic[next].row == row) ++next;
      if (!straight_[row]) narrowRow(row, {data_.quadratic.data() + first, next - first});
    }
    return possible_;
  }

  // Only to where the functions have a value, whatever rows and objective want of it. False where that is
  // nowhere.
  bool keepDefined() {
    // Changes how limit() and share() round for the rest of this object's life, so an object used
    // here shouldn't narrow rows afterwards.
    onlyDefined_ = true;
    for (const RowFunction& function : model_.nonlinear->functions) {
      compute(function);
      passDown(function);
    }
    return possible_;
  }

  // The values that the objective can take, its constant aside.
  Interval objective() {
    // Terms are added as if they were independent. x² - x for x in [0, 1] gives [0, 1] + [-1, 0] =
    // [-1, 1], though its true range is [-0.25, 0].
    Interval sum{0, 0};
    for (int j = 0; j < data_.columns; ++j)
      if (data_.cost[j] != 0) sum = sum + data_.cost[j] * column(j);
    for (const QuadraticTerm& term : data_.quadratic)
      if (term.row < 0) sum = sum + productOf(term);
    if (const RowFunction* function = functionAt(-1)) {
      compute(*function);
      // A function's terms number the columns within its own list, hence the step through
      // function->columns.
      for (const LinearTerm& term : function->linear)
        sum = sum + term.coefficient * column(function->columns[term.column]);
      // A summand's value is that of its last node, the one before endNode.
      for (const Summand& summand : function->summands)
        sum = sum + summand.coefficient * values_[summand.endNode - 1];
    }
    return sum;
  }

  bool changed = false;

 private:
  const RowFunction* functionAt(int row) const {
    return model_.nonlinear ? functionOf(*model_.nonlinear, row) : nullptr;
  }

  Interval column(int j) const {
    // Bounds that count as infinite are replaced, so that the arithmetic doesn't take them for
    // ordinary numbers.
    return {isInfinite(data_.lower[j]) ? -UNLIMITED : data_.lower[j],
            isInfinite(data_.upper[j]) ? UNLIMITED : data_.upper[j]};
  }

  // `isComputed` tells whether rounding may have moved the limits.
  void limit(int j, Interval allowed, bool isComputed = true) {
    // A range that lies wholly beyond what counts as infinite can't be met either.
    possible_ &= !isEmpty(allowed) && allowed.low < NB_INFINITY && allowed.high > -NB_INFINITY;
    double &lower = data_.lower[j], &upper = data_.upper[j];
    const auto scaled = [](double share, double value) { return share * std::max(1.0, std::abs(value)); };
    // Limits from rows are widened, so that rounding can't cut off a point that is allowed: an
    // upper limit of 2000 becomes 2000.000002.
    if (!onlyDefined_) {
      allowed.low -= scaled(ROUNDING, allowed.low);
      allowed.high += scaled(ROUNDING, allowed.high);
    } else {  // it mustn't lead out of a function's domain, and says nothing elsewhere
      // Here the limits go inwards by about a digit instead, since a point just outside has no
      // value. Those that hardly improve on the present bounds are dropped.
      const double digit = isComputed ? 4e-16 : 0;
      allowed.low = allowed.low > lower + scaled(ROUNDING, lower)
                        ? allowed.low + digit * std::abs(allowed.low)
                        : -UNLIMITED;
      allowed.high = allowed.high < upper - scaled(ROUNDING, upper)
                         ? allowed.high - digit * std::abs(allowed.high)
                         : UNLIMITED;
    }
    // Other columns take whole values. A lower limit of 2.3 becomes 3, while 2.0000005 still
    // counts as 2.
    if (data_.columnType[j] != 'C') {
      allowed.low = std::ceil(allowed.low - FEASIBILITY);
      allowed.high = std::floor(allowed.high + FEASIBILITY);
    }
    if (std::isnan(allowed.low) || std::isnan(allowed.high)) return;
    const auto move = [&](double& bound, double to) {
      // Smaller moves are stored as well but don't call for another pass. At a bound near 100 the
      // threshold is 0.1.
      changed |= isInfinite(bound) || std::abs(bound - to) > 1e-3 * std::max(1.0, std::abs(to));
      bound = to;
    };
    if (allowed.low > lower && !isInfinite(allowed.low)) move(lower, allowed.low);
    if (allowed.high < upper && !isInfinite(allowed.high)) move(upper, allowed.high);
    if (lower <= upper) return;
    // Bounds that cross by no more than rounding meet in the middle: 3.000001 and 3 both become
    // 3.0000005. A wider gap is a contradiction.
    possible_ &= lower - upper <= FEASIBILITY * std::max(1.0, std::abs(lower));
    lower = upper = (lower + upper) / 2;
  }

  // Gives each of several values that add up to `sum` what the others leave it.
  template <class Pass>
  void share(const std::vector<Interval>& parts, Interval sum, Pass pass) {
    // Rounding in a sum grows with its largest part, not with its result, so the widening below
    // goes by that part.
    double size = 1;
    for (const Interval& part : parts)
      for (const double end : {part.low, part.high})
        if (std::isfinite(end)) size = std::max(size, std::abs(end));
    if (!onlyDefined_) sum = sum + Interval{-ROUNDING * size, ROUNDING * size};
    // Sums from the back and from the front give the total of the others for each part.
    // Subtracting a part from the full total wouldn't do, as infinite ends don't cancel out.
    std::vector<Interval> behind(parts.size() + 1, {0, 0});
    for (size_t i = parts.size(); i-- > 0;) behind[i] = behind[i + 1] + parts[i];
    Interval before{0, 0};
    for (size_t i = 0; i < parts.size(); ++i) {
      // With x in [0, 8], y in [4, 9] and x + y <= 10, x is left 10 - 4 = 6 and so gets [0, 6],
      // while y keeps [4, 9].
      pass(i, common(parts[i], sum - (before + behind[i + 1])));
      before = before + parts[i];
    }
  }

  void narrowRow(int row, std::span<const QuadraticTerm> products) {
    const RowFunction* function = functionAt(row);
    const double rhs = data_.rhs[row], room = FEASIBILITY * std::max(1.0, std::abs(rhs));
    // 'L' leaves the row open below and 'G' above; other types hold it to the right side from both
    // ends, give or take the room.
    const Interval sum{data_.rowType[row] == 'L' ? -UNLIMITED : rhs - room,
                       data_.rowType[row] == 'G' ? UNLIMITED : rhs + room};
    // A copy, because the linear terms inside the function are appended for this call.
    std::vector<LinearTerm> linear = linear_[row];
    std::span<const Summand> summands;
    if (function) {
      for (const LinearTerm& term : function->linear)
        linear.push_back({function->columns[term.column], term.coefficient});
      summands = function->summands;
      // Fills values_, from which the summands are read below.
      compute(*function);
    }
    // Linear terms, then summands, then products: the callback below tells them apart by index and
    // depends on this order.
    std::vector<Interval> parts;
    for (const LinearTerm& term : linear) parts.push_back(term.coefficient * column(term.column));
    for (const Summand& summand : summands)
      parts.push_back(summand.coefficient * values_[summand.endNode - 1]);
    for (const QuadraticTerm& term : products) parts.push_back(productOf(term));
    share(parts, sum, [&](size_t i, const Interval& allowed) {
      possible_ &= !isEmpty(allowed);
      if (!possible_) return;
      if (i < linear.size())
        limit(linear[i].column, allowed / Interval{linear[i].coefficient, linear[i].coefficient});
      else if (i -= linear.size(); i < summands.size())
        ask(summands[i].endNode - 1, allowed, summands[i].coefficient);
      else
        passProduct(products[i - summands.size()], allowed);
    });
    // The shares given to summands have so far just narrowed values_ at their end nodes; this
    // takes them down to the columns.
    if (function) passDown(*function);
  }

  Interval productOf(const QuadraticTerm& term) const {
    // A square is more than a product of two ranges: for x in [-2, 3] it gives [0, 9], where
    // multiplying would give [-6, 9]. The coefficient is halved because it is stored doubled.
    if (term.column1 == term.column2) return term.coefficient / 2 * power(column(term.column1), 2);
    return term.coefficient * (column(term.column1) * column(term.column2));
  }

  void passProduct(const QuadraticTerm& term, const Interval& allowed) {
    const Interval first = column(term.column1), second = column(term.column2);
    if (term.column1 == term.column2) {
      const double factor = term.coefficient / 2;
      // The present range goes along because a square alone leaves the sign of its base open.
      return limit(term.column1, baseOf(allowed / Interval{factor, factor}, 2, first));
    }
    const Interval product = allowed / Interval{term.coefficient, term.coefficient};
    // If both the product and the other factor can be 0, this factor can be anything: x * y in [0,
    // 6] with y in [0, 2] says nothing of x, as y may be 0.
    if (!product.holds(0) || !second.holds(0)) limit(term.column1, product / second);
    if (!product.holds(0) || !first.holds(0)) limit(term.column2, product / first);
  }

  // The values that the function's nodes can take.
  void compute(const RowFunction& function) {
    // Arguments lie before the nodes that use them, so valueOf() finds their values already in the
    // list.
    values_.clear();
    for (const ExpressionNode& node : function.nodes) values_.push_back(valueOf(function, node));
  }

  Interval valueOf(const RowFunction& function, const ExpressionNode& node) const {
    const Argument* arguments = function.arguments.data() + node.firstArgument;
    const auto argument = [&](int i) { return values_[arguments[i].node]; };
    switch (node.kind) {
      case ExpressionNode::Number:
        return {node.constant, node.constant};
      case ExpressionNode::Column:
        // Reads the present bounds, so what earlier rows narrowed counts at once.
        return column(function.columns[node.column]);
      case ExpressionNode::Sum: {
        Interval sum{node.constant, node.constant};
        for (const Interval& part : partsOf(function, node)) sum = sum + part;
        return sum;
      }
      case ExpressionNode::Product:
        return isSquare(function, node) ? power(argument(0), 2) : argument(0) * argument(1);
      case ExpressionNode::Choice:
        // Argument 0 is the condition. Either branch may be taken, so the range covers both.
        return hull(argument(1), argument(2));
      case ExpressionNode::User:
        return {};
      case ExpressionNode::Function:
        break;
    }
    switch (node.function->scalarCode) {
      case ScalarCode::ABS:
        return sizeOf(argument(0));
      case ScalarCode::SQR:
        return power(argument(0), 2);
      case ScalarCode::SQRT:
        return power(argument(0), 0.5);
      case ScalarCode::POWER:
        // An exponent that varies isn't followed.
        return argument(1).isNumber() ? power(argument(0), argument(1).low) : Interval{};
      case ScalarCode::DIVIDE:
        return argument(0) / argument(1);
      case ScalarCode::EXP:
        // Rising functions map end to end.
        return {std::exp(argument(0).low), std::exp(argument(0).high)};
      case ScalarCode::LN:
        // An argument that is nowhere positive gives the whole line instead of an empty range, so
        // it doesn't pass for a contradiction between rows.
        return {std::log(std::max(argument(0).low, 0.0)),
                argument(0).high > 0 ? std::log(argument(0).high) : UNLIMITED};
      case ScalarCode::SIN:
      case ScalarCode::COS:
        // Holds for any argument; narrower ranges of it aren't used.
        return {-1, 1};
      case ScalarCode::MAX:
      case ScalarCode::MIN: {
        // Each end is picked by itself: the maximum of [1, 5] and [3, 4] lies in [3, 5].
        Interval picked = argument(0);
        for (int i = 1; i < node.arguments; ++i)
          picked =
              node.function->scalarCode == ScalarCode::MAX
                  ? Interval{std::max(picked.low, argument(i).low), std::max(picked.high, argument(i).high)}
                  : Interval{std::min(picked.low, argument(i).low), std::min(picked.high, argument(i).high)};
        return picked;
      }
      default:
        break;
    }
    const std::optional<TableBends> known = bendsAlong(function, node);
    return known ? known->values : Interval{};
  }

  // What is known of a function with one argument that varies.
  std::optional<TableBends> bendsAlong(const RowFunction& function, const ExpressionNode& node) const {
    // `varying` has one bit per argument. Exactly one may be set, and its position is the
    // argument's number: 4, binary 100, means argument 2.
    if (node.arguments == 0 || !std::has_single_bit(node.varying)) return {};
    // Takes the low end of each range, which is the value itself where an argument is fixed.
    std::vector<double> arguments;
    for (int i = 0; i < node.arguments; ++i)
      arguments.push_back(values_[function.arguments[node.firstArgument + i].node].low);
    return bendsOf(*node.function, arguments, std::countr_zero(node.varying));
  }

  // What a sum adds up besides its constant: linear terms, then arguments.
  std::vector<Interval> partsOf(const RowFunction& function, const ExpressionNode& node) const {
    // passDown() splits the parts by index at node.terms, so terms must stay ahead of arguments.
    std::vector<Interval> parts;
    for (int i = 0; i < node.terms; ++i) {
      const LinearTerm& term = function.terms[node.firstTerm + i];
      parts.push_back(term.coefficient * column(function.columns[term.column]));
    }
    for (int i = 0; i < node.arguments; ++i) {
      const Argument& argument = function.arguments[node.firstArgument + i];
      parts.push_back(argument.coefficient * values_[argument.node]);
    }
    return parts;
  }

  // A node's value, times the factor, must lie in `allowed`.
  void ask(int node, const Interval& allowed, double factor = 1) {
    // A factor of 0 tells nothing about the node. With factor -2 and [2, 6] allowed, the node must
    // lie in [-3, -1]. The result may be empty, which passDown() checks when it gets there.
    if (factor != 0) values_[node] = common(values_[node], allowed / Interval{factor, factor});
  }

  // From the row's terms to the columns; arguments lie before the nodes that use them.
  void passDown(const RowFunction& function) {
    // Going backwards, a node is reached after all nodes that use it, so its range already holds
    // everything they ask of it.
    optional_.assign(function.nodes.size(), false);
    for (size_t i = function.nodes.size(); i-- > 0 && possible_;) {
      const ExpressionNode& node = function.nodes[i];
      // What a choice leaves aside needs no value.
      for (int k = 0; k < node.arguments; ++k)
        if (optional_[i] || (node.kind == ExpressionNode::Choice && k > 0))
          optional_[function.arguments[node.firstArgument + k].node] = true;
      // The mark is inherited by the arguments. A node that is also used outside the choice is
      // left out as well, which merely forgoes some narrowing.
      if (optional_[i]) continue;
      const Interval value = values_[i];
      possible_ &= !isEmpty(value);
      // Ends reversed by rounding aren't a contradiction, but they are no range to compute with
      // either.
      if (value.low > value.high) continue;
      if (node.kind == ExpressionNode::Column) {
        // The range goes over as it stands, without the extra digit that a quotient gets.
        limit(function.columns[node.column], value, false);
      } else if (node.kind == ExpressionNode::Sum) {
        // The constant is taken off first because partsOf() leaves it out.
        share(partsOf(function, node), value - Interval{node.constant, node.constant},
              [&](size_t part, const Interval& allowed) {
                const size_t terms = node.terms;
                if (part < terms) {
                  const LinearTerm& term = function.terms[node.firstTerm + part];
                  if (term.coefficient != 0)
                    limit(function.columns[term.column],
                          allowed / Interval{term.coefficient, term.coefficient});
                } else {
                  const Argument& argument = function.arguments[node.firstArgument + part - terms];
                  ask(argument.node, allowed, argument.coefficient);
                }
              });
      } else {
        passToArguments(function, node, value);
      }
    }
  }

  // Where a function has no value at all, that is the message, not a contradiction.
  void passToArguments(const RowFunction& function, const ExpressionNode& node, const Interval& value) {
    const Argument* arguments = function.arguments.data() + node.firstArgument;
    // Looks the value up at each call, so it shows what an earlier tell() has narrowed. Cases that
    // need the former range copy it first.
    const auto argument = [&](int i) { return values_[arguments[i].node]; };
    const auto tell = [&](int i, const Interval& allowed) { ask(arguments[i].node, allowed); };
    if (node.kind == ExpressionNode::Product) {
      const Interval first = argument(0), second = argument(1);
      if (isSquare(function, node)) {
        tell(0, baseOf(value, 2, first));
      } else {
        // The same rule as in passProduct(): where both can be 0, nothing follows for the other
        // factor.
        if (!value.holds(0) || !second.holds(0)) tell(0, value / second);
        if (!value.holds(0) || !first.holds(0)) tell(1, value / first);
      }
    }
    if (node.kind != ExpressionNode::Function) return;
    switch (node.function->scalarCode) {
      case ScalarCode::ABS:
        // The size alone leaves two signs, so the argument's present range goes along.
        return tell(0, ofSize(sizeOf(value), argument(0)));
      case ScalarCode::SQR:
        return tell(0, baseOf(value, 2, argument(0)));
      case ScalarCode::SQRT:
        // An argument that is negative throughout gets no limit here, so that it isn't reported as
        // a contradiction.
        if (argument(0).high >= 0) tell(0, baseOf(value, 0.5, argument(0)));
        return;
      case ScalarCode::POWER:
        // A negative base has a power just for whole exponents; otherwise some part of the base
        // must reach 0 or more.
        if (argument(1).isNumber() && (isWhole(argument(1).low) || argument(0).high >= 0))
          tell(0, baseOf(value, argument(1).low, argument(0)));
        return;
      case ScalarCode::DIVIDE: {
        const Interval above = argument(0);
        tell(0, value * argument(1));
        // Uses the dividend as it was before the line above. A dividend in [6, 12] and a quotient
        // in [2, 3] put the divisor in [2, 6]. A dividend that can be 0 would leave it open.
        if (!above.holds(0)) tell(1, above / value);
        return;
      }
      case ScalarCode::EXP:
        // The logarithm needs a positive upper end; a lower end at or below 0 becomes minus
        // infinity, which is no limit.
        if (value.high > 0) tell(0, {std::log(std::max(value.low, 0.0)), std::log(value.high)});
        return;
      case ScalarCode::LN:
        if (argument(0).high > 0) tell(0, {std::exp(value.low), std::exp(value.high)});
        return;
      case ScalarCode::MAX:
        // If the maximum is at most 7, so is each argument. Its lower end passes nothing down,
        // since any one argument may be the one that reaches it.
        for (int i = 0; i < node.arguments; ++i) tell(i, {-UNLIMITED, value.high});
        return;
      case ScalarCode::MIN:
        for (int i = 0; i < node.arguments; ++i) tell(i, {value.low, UNLIMITED});
        return;
      default:
        break;
    }
    // Tells the argument where the function is defined, not what the value asks of it, and stays
    // silent where the two ranges don't meet.
    if (const std::optional<TableBends> known = bendsAlong(function, node))
      if (const int varying = std::countr_zero(node.varying);
          !isEmpty(common(argument(varying), known->domain)))
        tell(varying, known->domain);
  }

  const NBmodel& model_;
  ModelData& data_;
  std::vector<std::vector<LinearTerm>> linear_;  // terms of curved rows
  std::vector<bool> curved_, straight_;          // by row: with quadratic terms; linear altogether
  std::vector<Interval> values_;                 // by node of the row at hand
  // By node: whether it lies in a branch that a choice may leave aside.
  std::vector<bool> optional_;
  // Goes from true to false and not back; the loops stop on it.
  bool possible_ = true;
  bool onlyDefined_ = false;  // not what rows ask for
};

// Infinite where the objective has a pole, or isn't understood.
double bestBetweenLimits(const NBmodel& model, const ModelData& data) {
  // RowNarrower wants data it may change, hence the copy, though objective() leaves the bounds
  // alone.
  ModelData region = data;
  const Interval values = RowNarrower(model, region).objective();
  // The best value is the lowest when minimising and the highest when maximising.
  return data.sense > 0 ? values.low : values.high;
}

}  // namespace

// False means that no point can satisfy the rows; `data` may then be narrowed in part.
bool narrowByFunctions(const NBmodel& model, ModelData& data) {
  RowNarrower rows(model, data);
  // The linear rows go first, so that curved rows start from finite bounds where those rows give
  // some.
  if (!narrowBounds(data, rows.straightRows())) return false;
  for (int pass = 0; pass < MOST_PASSES; ++pass) {
    if (!rows.narrow()) return false;
    // Without a notable move the linear rows would have nothing new to work from.
    if (!rows.changed) break;
    if (!narrowBounds(data, rows.straightRows())) return false;
  }
  return true;
}

void keepDefined(const NBmodel& model, ModelData& data) {
  if (!model.nonlinear) return;
  // Works on a copy, so that the bounds stay untouched when some function has no value anywhere
  // within them.
  ModelData region = data;
  if (!RowNarrower(model, region).keepDefined()) return;
  data.lower = std::move(region.lower);
  data.upper = std::move(region.upper);
}

double objectiveLimit(const NBmodel& model, const ModelData& data) {
  const double best = bestBetweenLimits(model, data);
  // The constant is added because objective() leaves it out. Without a finite limit the result is
  // the infinity on the better side, minus when minimising.
  return std::isfinite(best) ? best + data.constant : -data.sense * NB_INFINITY;
}

// Takes the data by value, since narrowing changes it. Rows that contradict each other give false,
// as there is no region left to be open.
bool hasOpenEnd(const NBmodel& model, ModelData data) {
  return narrowByFunctions(model, data) && (std::any_of(data.lower.begin(), data.lower.end(), isInfinite) ||
                                            std::any_of(data.upper.begin(), data.upper.end(), isInfinite) ||
                                            !std::isfinite(bestBetweenLimits(model, data)));
}

}  // namespace karst::nimba
