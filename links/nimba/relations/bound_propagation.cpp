/*
 * Narrows the ranges of a problem's variables by interval arithmetic on its relations, rows and
 * objective. A round of `tighten` works out results from arguments, passes rows and an optional
 * cutoff, then goes back from results to arguments. Nearly all narrowing ends in `meet`, which
 * intersects one range and records in `possible_` and `changed_` whether anything is left and
 * whether another round pays. The chosen `Care` decides which rows take part and which way limits
 * are rounded. The functions at the end wrap this in a `Region` and move the bounds between it and
 * the model's data.
 */
#include "links/nimba/relations/bound_propagation.h"

#include <cassert>

#include "fast_paths/fast_paths.h"
#include "links/nimba/rows/bounds_from_rows.h"
#include "links/nimba/rows/matrix.h"
#include "links/nimba/runs/run_watch.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

constexpr double ROUNDING = 1e-14;  // of a sum, relative to its terms
constexpr int MOST_PASSES = 10;
constexpr double NOTABLE = 0.02;  // part of its width that a range must lose to start another pass

Interval widened(const Interval& a) {
  // Relative, so that 0 stays exact: any other limit times an unbounded range is unbounded.
  constexpr double functionRounding = 1e-13;
  return {a.low - functionRounding * std::abs(a.low), a.high + functionRounding * std::abs(a.high)};
}

// An infinite limit counts as 0, so that a margin derived from it stays finite: in `inside`, -inf
// + digit * inf would be NaN.
double magnitude(double value) {
  return std::isfinite(value) ? std::abs(value) : 0;
}

// Shrinks the interval by a last digit on both sides.
Interval inside(const Interval& a) {
  // Nearly twice the relative spacing of doubles, 2.2e-16, so that the shift moves a number by at
  // least one representable step.
  constexpr double digit = 4e-16;
  return {a.low + digit * magnitude(a.low), a.high - digit * magnitude(a.high)};
}

// The value that the equation's other columns determine.
double settledValue(const BoundedRow& row, const std::vector<double>& values) {
  // The row's low end serves as its right-hand side, so the row must be an equation. For 2x + 3y =
  // 12 with x settled and y = 2, the rest is 6, the factor 2 and the result 3.
  double rest = row.low, factor = 1;
  for (const LinearTerm& term : row.terms)
    if (term.column == row.settled)
      factor = term.coefficient;
    else
      rest -= term.coefficient * values[term.column];
  return rest / factor;
}

}  // namespace

Interval resultRange(const Relations& form, const Relation& relation, const Box& box) {
  // A negative index stands for an argument that the relation doesn't have.
  const auto of = [&](int variable) { return variable < 0 ? Interval{} : box[variable]; };
  const Interval first = of(relation.first), second = of(relation.second), third = of(relation.third);
  switch (relation.kind) {
    case Relation::Sum: {
      Interval sum{relation.constant, relation.constant};
      for (const LinearTerm& term : relation.terms) sum = sum + term.coefficient * box[term.column];
      return sum;
    }
    case Relation::Univariate: {
      const UnivariateFunction& function = form.functions[relation.function];
      // The argument's range may reach beyond the domain; only the part inside it yields results.
      return function.range(common(first, function.domain()));
    }
    case Relation::Product:
      return first * second;
    case Relation::Quotient:
      return first / second;
    case Relation::LogMean:
      // The mean grows with both arguments, so the two lower ends give the lower limit and the two
      // upper ends the upper one. That needs positive arguments.
      if (first.low <= 0 || second.low <= 0) return {};
      return {logarithmicMean(first.low, second.low),
              std::isfinite(first.high + second.high) ? logarithmicMean(first.high, second.high) : UNLIMITED};
    case Relation::Largest:
      return {std::max(first.low, second.low), std::max(first.high, second.high)};
    case Relation::Smallest:
      return {std::min(first.low, second.low), std::min(first.high, second.high)};
    case Relation::Choice:
      // A range without 0 is true for certain. One that holds 0 and is a single number is 0, thus
      // false; otherwise either branch may supply the result.
      if (!first.holds(0)) return second;
      return first.isNumber() ? third : hull(second, third);
    case Relation::Sign:
      // An argument of exactly 0 leaves both results open: [0, 5] gives [0, 1], and only a lower
      // end above 0 gives 1 for certain.
      return {first.low > 0 ? 1.0 : 0.0, first.high < 0 ? 0.0 : 1.0};
    case Relation::Zero:
      return {first.low == 0 && first.high == 0 ? 1.0 : 0.0, first.holds(0) ? 1.0 : 0.0};
    case Relation::Integral:
      return {wholeBelow(first.low), std::floor(first.high + NEGLIGIBLE)};  // a third of 21 is 7
  }
  return {};
}

// Sums are grouped by the squares known at that moment: one among the relations sees only squares
// of relations listed before it, while rows and the objective see them all. Relations and rows
// without a sum get an empty one, so that the indices agree. The propagator keeps a reference to
// `form`, which must outlive it.
BoundPropagator::BoundPropagator(const Relations& form, Care care)
    : form_(form), care_(care), rowRoom_(care == Care::Proof ? 1e-9 : 1e-6), squareOf_(form.variables(), -1) {
  for (const Relation& relation : form.relations) {
    if (enabled(FastPath::CompletedSquares) && relation.kind == Relation::Univariate &&
        form.functions[relation.function] == UnivariateFunction::power(2))
      squareOf_[relation.first] = relation.result;
    relationSums_.push_back(relation.kind == Relation::Sum ? sumOf(relation.constant, relation.terms)
                                                           : Sum{});
  }
  for (const BoundedRow& row : form.rows) rowSums_.push_back(isPassed(row) ? sumOf(0, row.terms) : Sum{});
  objective_ = sumOf(form.constant, form.objective);
}

// Joins a variable's term with that of its square: with y = x^2, 3x + 2y becomes one part with the
// coefficients 3 and 2. The binary search needs terms sorted by column. A square must also have a
// higher column than its variable, or it would already stand as a part of its own and count twice.
BoundPropagator::Sum BoundPropagator::sumOf(double constant, const std::vector<LinearTerm>& terms) const {
  assert(std::ranges::is_sorted(terms, {}, &LinearTerm::column));
  Sum sum{constant, {}};
  std::vector<bool> isTaken(terms.size());
  for (size_t i = 0; i < terms.size(); ++i) {
    if (isTaken[i]) continue;
    Part part{terms[i].column, terms[i].coefficient};
    const int squared = squareOf_[part.variable];
    const auto square =
        std::lower_bound(terms.begin(), terms.end(), squared,
                         [](const LinearTerm& term, int column) { return term.column < column; });
    if (squared >= 0 && square != terms.end() && square->column == squared) {
      part.square = squared;
      part.squareCoefficient = square->coefficient;
      isTaken[square - terms.begin()] = true;
    }
    sum.parts.push_back(part);
  }
  return sum;
}

// Intersects a variable's range with `allowed`. Limits that are NaN tell nothing and are ignored,
// and once the box is impossible nothing is changed any more.
void BoundPropagator::meet(int variable, Interval allowed) {
  if (!possible_ || std::isnan(allowed.low) || std::isnan(allowed.high)) return;
  Interval& values = (*box_)[variable];
  const bool whole = form_.isIntegral[variable];
  if (care_ != Care::Domain) allowed = widened(allowed);
  // A whole variable moves to the integers inside its limits, and REACHED keeps an integer that a
  // limit misses by no more than that. This comes after the widening, which would make the limits
  // fractional again.
  if (whole) allowed = {std::ceil(allowed.low - REACHED), std::floor(allowed.high + REACHED)};
  const double low = std::max(values.low, allowed.low), high = std::min(values.high, allowed.high);
  // A column of the problem must have a finite value, so a range wholly at the solver's infinity
  // is empty. Auxiliary variables, from `columns` on, may be that large.
  if (variable < form_.columns && (low >= NB_INFINITY || high <= -NB_INFINITY)) possible_ = false;
  if (low > high) {
    // Limits that cross by a small relative amount are no contradiction. For proofs the room is
    // 1e-9 of the smaller size, at least 1e-9: a gap of 2e-9 at 5 passes, as 5e-9 is allowed
    // there.
    possible_ &= low - high <= rowRoom_ * std::max(1.0, std::min(std::abs(low), std::abs(high)));
    if (possible_ && !whole) values = {high, low};  // they only differ by rounding
    return;
  }
  // Where the other side has no limit, one that only creeps may never come to rest.
  const bool isNew =
      (std::isinf(values.low) && !std::isinf(low)) || (std::isinf(values.high) && !std::isinf(high));
  // A range [0, 100] has to lose more than 2 to ask for another round. If a side is infinite, this
  // comparison is false and only `isNew` counts. The narrower range is stored in either case.
  if (isNew || (low - values.low) + (values.high - high) > NOTABLE * (values.high - values.low))
    changed_ = true;
  values = {low, high};
}

// A function without a value in the whole box means that there is no solution in it; but where solvers look
// for one, it is an error, which they report.
void BoundPropagator::restrictToDomain(int variable, const Interval& domain) {
  // Writes the box directly: without the widening of `meet`, its rounding to integers or its
  // request for another round.
  const Interval defined = common((*box_)[variable], domain);
  if (defined.low <= defined.high)
    (*box_)[variable] = defined;
  else if (care_ != Care::Tolerance)
    possible_ = false;
}

// Intersects two valid ranges, that of the separate terms and that of the completed square. For
// x^2 - 2x with x in [-1, 3] and the square in [0, 9], the terms give [-6, 11]. The shift is -1
// and `least` is 1, so the square of [-2, 2] less 1 gives [-1, 3].
Interval BoundPropagator::valueOf(const Part& part) const {
  const Interval x = (*box_)[part.variable], line = part.coefficient * x;
  if (part.square < 0) return line;
  const Interval apart = line + part.squareCoefficient * (*box_)[part.square];
  // a x^2 + b x = a (x + b/2a)^2 - b^2/4a
  const double shift = part.coefficient / part.squareCoefficient / 2, least = part.coefficient * shift / 2;
  const Interval size = sizeOf({x.low + shift, x.high + shift});
  const Interval together = part.squareCoefficient * Interval{size.low * size.low, size.high * size.high};
  const double room = ROUNDING * std::abs(least);
  return common(apart, {together.low - least - room, together.high - least + room});
}

// The margin follows the size of the terms instead of that of the result, because cancellation
// loses digits: 1e8 - 1e8 is 0, but gets a margin of 1e-14 * 2e8 = 2e-6.
Interval BoundPropagator::valueOf(const Sum& sum) const {
  Interval values{sum.constant, sum.constant}, sizes{std::abs(sum.constant), std::abs(sum.constant)};
  for (const Part& part : sum.parts) {
    const Interval value = valueOf(part);
    values = values + value;
    sizes = sizes + Interval{magnitude(value.low), magnitude(value.high)};
  }
  return {values.low - ROUNDING * sizes.low, values.high + ROUNDING * sizes.high};
}

// Bounds each term by the range of the sum and those of the other terms.
void BoundPropagator::pass(const Sum& sum, const Interval& values) {
  // `behind_[i]` is the range of the parts from i on, and `before` that of the constant and the
  // parts ahead of i. Together they give the range of the others in linear time, without
  // subtracting a part from the total, which fails for infinite ranges. For x + y <= 10 with both
  // in [2, 20], the others are at least 2, so x is at most 8.
  const size_t count = sum.parts.size();
  values_.resize(count);
  behind_.resize(count + 1);
  behind_[count] = {0, 0};
  Interval sizes{std::abs(sum.constant), std::abs(sum.constant)};
  for (size_t i = count; i-- > 0;) {
    values_[i] = valueOf(sum.parts[i]);
    behind_[i] = behind_[i + 1] + values_[i];
    sizes = sizes + Interval{magnitude(values_[i].low), magnitude(values_[i].high)};
  }
  // Tolerance needs room for what solvers accept, Proof only for rounding. Domain takes none,
  // since its limits must not reach outside a domain.
  const double rounding = care_ == Care::Tolerance ? NEGLIGIBLE
                          : care_ == Care::Domain  ? 0
                                                   : ROUNDING,
               roomBelow = rounding * (sizes.high + magnitude(values.low)),
               roomAbove = rounding * (sizes.low + magnitude(values.high));
  Interval before{sum.constant, sum.constant};
  for (size_t i = 0; i < count && possible_; ++i) {
    const Interval others = before + behind_[i + 1];
    const Interval allowed{values.low - others.high - roomBelow, values.high - others.low + roomAbove};
    // Uses the range from the start of the pass, even if this part is narrowed below. That is
    // valid, only less tight; the next round sees the new one.
    before = before + values_[i];
    // An empty intersection is handed on as well, so that `meet` can tell a contradiction from
    // rounding.
    if (allowed.low > values_[i].low || allowed.high < values_[i].high)
      pass(sum.parts[i], common(allowed, values_[i]));
  }
}

void BoundPropagator::pass(const Part& part, const Interval& values) {
  const auto divided = [](const Interval& a, double factor) {
    // A negative factor swaps the ends: [2, 6] divided by -2 is [-3, -1].
    return factor > 0 ? Interval{a.low / factor, a.high / factor} : Interval{a.high / factor, a.low / factor};
  };
  if (part.square < 0) {
    const Interval allowed = divided(values, part.coefficient);
    // The division rounds, and `meet` doesn't widen in this mode. Moving the limits inwards keeps
    // the ends of the box from falling just outside the domain.
    return meet(part.variable, care_ == Care::Domain ? inside(allowed) : allowed);
  }
  // Copies, so that both steps below start from the same ranges although the first may narrow x.
  const Interval x = (*box_)[part.variable], square = (*box_)[part.square];
  meet(part.variable, divided(values - part.squareCoefficient * square, part.coefficient));
  meet(part.square, divided(values - part.coefficient * x, part.squareCoefficient));
  const double shift = part.coefficient / part.squareCoefficient / 2, least = part.coefficient * shift / 2;
  // The range of (x + b/2a)^2, from adding b^2/4a and dividing by a. For x^2 - 2x <= 3 its upper
  // end is (3 + 1) / 1 = 4, so x - 1 lies in [-2, 2] and x in [-1, 3], apart from the margins.
  const Interval squares =
      divided({values.low + least - ROUNDING * (std::abs(least) + magnitude(values.low)),
               values.high + least + ROUNDING * (std::abs(least) + magnitude(values.high))},
              part.squareCoefficient);
  // A square can't be below 0, so no x fits. Leaving here also keeps the root of a negative number
  // out of the next step.
  if (squares.high < 0) return meet(part.variable, NOTHING);
  const Interval sizes{std::sqrt(std::max(squares.low, 0.0)), std::sqrt(squares.high)};
  const Interval moved = ofSize(sizes, {x.low + shift, x.high + shift});
  const double slack = ROUNDING * std::abs(shift);
  meet(part.variable, {moved.low - shift - slack, moved.high - shift + slack});
}

// Computes the column that the equation determines exactly, since near a pole the last digit counts.
void BoundPropagator::settle(const BoundedRow& row) {
  // Needs a row whose terms are all columns of the problem, as `point_` has no room for auxiliary
  // variables. While another column still has a range, there is nothing to compute.
  point_.resize(form_.columns);
  for (const LinearTerm& term : row.terms) {
    const Interval known = (*box_)[term.column];
    if (term.column != row.settled && !known.isNumber()) return;
    point_[term.column] = known.low;
  }
  const double value = settledValue(row, point_);
  meet(row.settled, {value, value});
}

// Evaluates the box as it stands, without propagating; tighten it first for a better bound. The
// result is -infinity if the terms have no lower limit.
double BoundPropagator::objectiveBound(Box& box) {
  box_ = &box;
  return valueOf(objective_).low;
}

// Whether the function has a value for all arguments in the box.
bool BoundPropagator::isDefined(const Relation& relation) const {
  const Interval domain = form_.functions[relation.function].domain(), argument = (*box_)[relation.first];
  return argument.low >= domain.low && argument.high <= domain.high;
}

void BoundPropagator::forward(size_t index) {
  const Relation& relation = form_.relations[index];
  Box& box = *box_;
  if (relation.kind == Relation::Sum) return meet(relation.result, valueOf(relationSums_[index]));
  if (relation.kind == Relation::Univariate) {
    const UnivariateFunction& function = form_.functions[relation.function];
    // An optional relation may belong to a branch that isn't taken, so an argument outside the
    // domain says nothing about the box. Otherwise the argument is cut to the domain. The second
    // check is needed since Tolerance keeps a range that misses the domain entirely.
    if (!isDefined(relation)) {
      if (relation.optional) return;
      restrictToDomain(relation.first, function.domain());
      if (!possible_ || !isDefined(relation)) return;
    }
    // A closed domain can contain an end where the value is infinite, as a logarithm's is at 0.
    // With the argument fixed there, a proof may drop the box.
    if (const Interval at = box[relation.first];
        at.isNumber() && !relation.optional && care_ == Care::Proof && !std::isfinite(function.value(at.low)))
      return void(possible_ = false);
  } else if (relation.kind == Relation::LogMean && !relation.optional) {
    restrictToDomain(relation.first, {0, UNLIMITED});
    restrictToDomain(relation.second, {0, UNLIMITED});
  }
  meet(relation.result, resultRange(form_, relation, box));
}

void BoundPropagator::backward(size_t index) {
  const Relation& relation = form_.relations[index];
  Box& box = *box_;
  // A copy from before the steps below, which may narrow variables that this relation uses more
  // than once.
  const Interval result = box[relation.result];
  if (relation.kind == Relation::Sum) return pass(relationSums_[index], result);
  // Reformulations leave out a jump if the bounds tell its side. If these followed from the jump alone, they
  // would be lost with it.
  if (care_ == Care::Tolerance && (relation.kind == Relation::Choice || relation.kind == Relation::Sign ||
                                   relation.kind == Relation::Zero || relation.kind == Relation::Integral))
    return;
  // If the product and the other factor can both be 0, this factor can be anything, and nothing
  // follows. Otherwise the division is valid: a product in [0, 8] and a factor in [2, 4] leave [0,
  // 4].
  const auto factor = [&](int one, int other, const Interval& product) {
    if (!product.holds(0) || !box[other].holds(0)) meet(one, product / box[other]);
  };
  switch (relation.kind) {
    case Relation::Univariate:
      if (!isDefined(relation)) return;
      return meet(relation.first, form_.functions[relation.function].inverse(result, box[relation.first]));
    case Relation::Product:
      factor(relation.first, relation.second, result);
      return factor(relation.second, relation.first, result);
    case Relation::Quotient:
      // A denominator that may be 0 can leave an optional quotient without a value, so its result
      // must not restrict the arguments.
      if (relation.optional && box[relation.second].holds(0)) return;
      meet(relation.first, result * box[relation.second]);
      return factor(relation.second, relation.result, box[relation.first]);
    case Relation::Largest:
    case Relation::Smallest: {
      const bool largest = relation.kind == Relation::Largest;
      for (const auto& [one, other] :
           {std::pair(relation.first, relation.second), std::pair(relation.second, relation.first)}) {
        // Neither argument can exceed the largest. With a result in [5, 9] and the other argument
        // at most 3, this one must itself lie in [5, 9].
        Interval allowed = largest ? Interval{-UNLIMITED, result.high} : Interval{result.low, UNLIMITED};
        // If the other argument can't be the result, this one is.
        if (largest ? box[other].high < result.low : box[other].low > result.high) allowed = result;
        meet(one, allowed);
      }
      return;
    }
    case Relation::Choice: {
      // The argument is widened, so that a mere rounding difference doesn't rule out a branch. If
      // neither branch fits, the condition is set to 1 and then to 0, which `meet` finds
      // impossible.
      const auto mayBe = [&](int argument) {
        const Interval shared = common(result, widened(box[argument]));
        return shared.low <= shared.high;
      };
      if (!mayBe(relation.third)) meet(relation.first, {1, 1});
      if (!mayBe(relation.second)) meet(relation.first, {0, 0});
      // Read again, because the lines above may just have fixed it. Only the branch that is taken
      // gets the result's range; the other one stays free.
      if (const Interval truth = box[relation.first]; truth.isNumber())
        meet(truth.low != 0 ? relation.second : relation.third, result);
      return;
    }
    case Relation::Sign:
      // Ranges include their ends, so 0 stays in the argument's range on both sides of the jump.
      if (result.low > 0) meet(relation.first, {0, UNLIMITED});
      if (result.high < 1) meet(relation.first, {-UNLIMITED, 0});
      return;
    case Relation::Zero:
      // A result of 0 only excludes the number 0, which a single range can't express.
      if (result.low > 0) meet(relation.first, {0, 0});
      return;
    case Relation::Integral:
      // A result of at most 7 allows arguments up to 8 - JUMP, since at 8 the result would be 8.
      return meet(relation.first, {result.low, result.high + 1 - JUMP});
    case Relation::LogMean:
    case Relation::Sum:
      return;
  }
}

// Bounds for solvers follow from linear rows without a tolerance, see tightenByFunctions.
bool BoundPropagator::isPassed(const BoundedRow& row) const {
  // The constructor asks this too and stores an empty sum for a row that is refused, so the answer
  // for a row must not change later.
  return care_ == Care::Proof ||
         (care_ == Care::Tolerance &&
          (row.terms.empty() || std::any_of(row.terms.begin(), row.terms.end(), [&](const LinearTerm& term) {
             return term.column >= form_.columns;
           })));
}

void BoundPropagator::passRow(size_t index) {
  const BoundedRow& row = form_.rows[index];
  if (!isPassed(row)) return;
  const bool isSettled = row.settled >= 0 && care_ == Care::Proof;
  // A settled equation gets no room: it determines its column, and slack would blur the exact
  // value.
  const auto room = [&](double value) {
    return std::isfinite(value) && !isSettled ? rowRoom_ * scaleOf(value) : 0;
  };
  const Interval allowed{row.low - room(row.low), row.high + room(row.high)};
  // Without terms the sum is 0, and `pass` has nothing to check: a row that asks for at least 1
  // must fail here.
  if (row.terms.empty()) possible_ &= allowed.holds(0);
  pass(rowSums_[index], allowed);
  if (isSettled) settle(row);
}

// Narrows the box in place, also when it returns false; its ranges are then of no use. The
// backward sweep runs in reverse, so that a range narrowed at a late relation reaches the
// arguments of earlier ones in the same round.
bool BoundPropagator::tighten(Box& box, double cutoff, int passes) {
  box_ = &box;
  possible_ = true;
  for (int round = 0; round < passes; ++round) {
    changed_ = false;
    countWork(2e-7 * static_cast<double>(form_.relations.size() + form_.rows.size()));
    for (size_t i = 0; i < form_.relations.size() && possible_; ++i) forward(i);
    for (size_t i = 0; i < form_.rows.size() && possible_; ++i) passRow(i);
    if (possible_ && cutoff < UNLIMITED) pass(objective_, {-UNLIMITED, cutoff});
    for (size_t i = form_.relations.size(); i-- > 0 && possible_;) backward(i);
    if (!possible_) return false;
    if (!changed_) break;
  }
  return true;
}

namespace {

// The relations of a problem with the bounds that follow from them. Quadratic rows are taken term by term:
// the original squares give tighter bounds, but local searches that start within them fail more often.
struct Region {
  Region(const NBmodel& model, ModelData data, Care care)
      : relations((data.code = {}, relationsOf(model, data))),
        box(relations.box),
        propagator(relations, care) {}

  // The order of these members matters: the box is copied from the relations, and the propagator
  // keeps a reference to them. A copied region would still refer to the relations of the first.
  const Relations relations;
  Box box;
  BoundPropagator propagator;
};

// Takes over tighter bounds. True if any has moved notably.
bool takeBounds(const Box& box, ModelData& data) {
  // Tighter bounds are stored however small the step, but only a relative move above 1e-3, or the
  // first finite bound, is reported. Otherwise the loop in `tightenByFunctions` would go on for
  // tiny gains.
  bool changed = false;
  const auto move = [&](double& bound, double to) {
    changed |= isInfinite(bound) || std::abs(bound - to) > 1e-3 * scaleOf(to);
    bound = to;
  };
  for (int j = 0; j < data.columns; ++j) {
    const bool isWhole = data.columnType[j] != 'C';
    // Continuous bounds are loosened a little. Those of whole columns have been rounded to
    // integers by `meet` and stay exact.
    const auto room = [&](double bound) { return isWhole ? 0 : NEGLIGIBLE * scaleOf(bound); };
    double &lower = data.lower[j], &upper = data.upper[j];
    const double low = box[j].low - room(box[j].low), high = box[j].high + room(box[j].high);
    if (low > lower && !isInfinite(low)) move(lower, low);
    if (high < upper && !isInfinite(high)) move(upper, high);
    if (lower > upper) lower = upper = (lower + upper) / 2;
  }
  return changed;
}

}  // namespace

// Linear rows go first, since they are enough when no row is nonlinear and otherwise give the
// relations a tighter start. After that, single rounds of the propagator alternate with the linear
// rows until no bound moves notably.
bool tightenByFunctions(const NBmodel& model, ModelData& data) {
  const std::vector<bool> isLinear = linearRows(model, data);
  takeBounds(columnBounds(data), data);
  if (!tightenBounds(data, isLinear)) return false;
  if (std::find(isLinear.begin(), isLinear.end(), false) == isLinear.end()) return true;

  Region region(model, data, Care::Tolerance);
  for (int pass = 0; pass < MOST_PASSES; ++pass) {
    if (!region.propagator.tighten(region.box, UNLIMITED, 1)) return false;
    if (!takeBounds(region.box, data)) break;
    if (!tightenBounds(data, isLinear)) return false;
    // The region is built once and keeps its own box, so what the linear rows gained has to be
    // brought back into it.
    const Box left = columnBounds(data);
    for (int j = 0; j < data.columns; ++j) region.box[j] = common(region.box[j], left[j]);
  }
  return true;
}

// Makes a single round without rows taking part. The data stays untouched if that finds a function
// without a value.
bool restrictToDomains(const NBmodel& model, ModelData& data) {
  if (!model.nonlinear) return true;
  Region region(model, data, Care::Domain);
  if (!region.propagator.tighten(region.box, UNLIMITED, 1)) return false;
  // Smaller steps are rounding errors.
  const auto isNotable = [](double from, double to) {
    return !isInfinite(to) && std::abs(to - from) > NEGLIGIBLE * scaleOf(from);
  };
  for (int j = 0; j < data.columns; ++j) {
    const Interval left = region.box[j];
    if (left.low > data.lower[j] && isNotable(data.lower[j], left.low)) data.lower[j] = left.low;
    if (left.high < data.upper[j] && isNotable(data.upper[j], left.high)) data.upper[j] = left.high;
  }
  return true;
}

// The bound is found for minimizing and turned back by the sense: with sense -1, a best of -12 and
// a constant of 5 it is 12 + 5 = 17. A box found empty also yields the infinite value, to which no
// constant is added.
double objectiveLimit(const NBmodel& model, const ModelData& data) {
  Region region(model, data, Care::Tolerance);
  const double best = region.propagator.tighten(region.box, UNLIMITED, MOST_PASSES)
                          ? region.propagator.objectiveBound(region.box)
                          : -UNLIMITED;
  return data.sense * (std::isfinite(best) ? best : -NB_INFINITY) + (std::isfinite(best) ? data.constant : 0);
}

// Works on its own copy of the data, so the caller's bounds stay as they are. The objective is
// bounded last, with the tightened columns; an infeasible problem gives false.
bool mayBeUnbounded(const NBmodel& model, ModelData data) {
  return tightenByFunctions(model, data) && (std::any_of(data.lower.begin(), data.lower.end(), isInfinite) ||
                                             std::any_of(data.upper.begin(), data.upper.end(), isInfinite) ||
                                             isInfinite(objectiveLimit(model, data)));
}

}  // namespace karst::nimba
