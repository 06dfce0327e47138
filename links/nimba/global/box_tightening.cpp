/*
 * Narrows the ranges of a box by interval arithmetic until little more is gained. Each pass of
 * tighten computes results from arguments, then applies rows and the objective's cutoff, then goes
 * through the relations in reverse to narrow arguments from results. New bounds reach the box
 * through meet, which also notes in possible_ that a range has become empty and in changed_ that
 * another pass may pay. The box is changed in place, so it may be partly narrowed when the answer
 * is false.
 */
#include "links/nimba/global/box_tightening.h"

namespace karst::nimba {
namespace {

constexpr double kRounding = 1e-12;  // of bounds that were computed, beside their size
constexpr double kRowRoom = 1e-9;    // by which rows may be missed, beside their size
constexpr double kWholeness = 1e-6;
constexpr double kNotable = 0.02;  // part of its width that a range must lose to start another pass

// The tiny absolute part moves a bound of 0 as well, which the relative part would leave where it
// is.
Interval widened(const Interval& a) {
  return {a.low - kRounding * std::abs(a.low) - 1e-300, a.high + kRounding * std::abs(a.high) + 1e-300};
}


}  // namespace

BoxTightener::BoxTightener(const FactorableForm& form) : form_(form) {}

// Cuts a range down to what is allowed. NaN bounds tell nothing and are ignored. For whole
// variables the bounds are rounded inwards with some slack: [1.2, 3.9999999] becomes [2, 4], as
// the upper end is taken for a 4 that was computed inexactly.
void BoxTightener::meet(Interval& values, Interval allowed, bool whole) {
  if (std::isnan(allowed.low) || std::isnan(allowed.high)) return;
  allowed = widened(allowed);
  if (whole) allowed = {std::ceil(allowed.low - kWholeness), std::floor(allowed.high + kWholeness)};
  const double low = std::max(values.low, allowed.low), high = std::min(values.high, allowed.high);
  // Ends that cross by no more than a relative 1e-9 count as touching: [0, 1] and a lower bound of
  // 1.0000000005 leave the sliver between the two. A wider gap proves that the box holds no
  // solution.
  if (low > high) {
    possible_ &= low - high <= kRowRoom * std::max(1.0, std::min(std::abs(low), std::abs(high)));
    if (possible_ && !whole) values = {high, low};  // they only differ by rounding
    return;
  }
  // Smaller gains are stored too, but don't ask for another pass: of a width of 10, a loss of 0.1
  // is below the 2 percent, one of 0.3 is above.
  const double lost = (low - values.low) + (values.high - high);
  if (lost > kNotable * (values.high - values.low) || (lost > 0 && !std::isfinite(values.high - values.low)))
    changed_ = true;
  values = {low, high};
}

// The margin grows with the size of the parts, not of the sum, because large parts that cancel
// leave a small sum with a large rounding error.
Interval BoxTightener::sumOf(double constant, const std::vector<LinearTerm>& terms) const {
  Interval sum{constant, constant};
  double size = std::abs(constant);
  for (const LinearTerm& term : terms) {
    const Interval part = term.coefficient * (*box_)[term.column];
    sum = sum + part;
    size += std::max(std::isfinite(part.low) ? std::abs(part.low) : 0,
                     std::isfinite(part.high) ? std::abs(part.high) : 0);
  }
  return {sum.low - kRounding * size, sum.high + kRounding * size};
}

// Gives each variable of a sum what the others leave it.
void BoxTightener::passSum(double constant, const std::vector<LinearTerm>& terms, Interval sum) {
  // behind_[i] is the sum of the parts from i to the end and `before` that of the constant and the
  // parts ahead of i. Together they give the sum of all others without subtracting, which wouldn't
  // undo an interval addition. For 2x + y up to 5 with y in [2, 4], 2x is at most 3 and x at most
  // 1.5.
  const size_t count = terms.size();
  parts_.resize(count);
  behind_.resize(count + 1);
  behind_[count] = {0, 0};
  double size = std::max(std::abs(constant), std::isfinite(sum.low) ? std::abs(sum.low) : 0);
  for (size_t i = count; i-- > 0;) {
    parts_[i] = terms[i].coefficient * (*box_)[terms[i].column];
    behind_[i] = behind_[i + 1] + parts_[i];
    size += std::max(std::isfinite(parts_[i].low) ? std::abs(parts_[i].low) : 0,
                     std::isfinite(parts_[i].high) ? std::abs(parts_[i].high) : 0);
  }
  const double room = kRounding * size;
  Interval before{constant, constant};
  for (size_t i = 0; i < count && possible_; ++i) {
    const Interval others = before + behind_[i + 1];
    const Interval allowed{sum.low - others.high - room, sum.high - others.low + room};
    const double factor = terms[i].coefficient;
    const int column = terms[i].column;
    // Has to happen before the `continue`, or later terms would miss this part. It is the part as
    // it was before this call narrowed the column: wider, but still valid.
    before = before + parts_[i];
    if (allowed.low <= parts_[i].low && allowed.high >= parts_[i].high) continue;
    // A negative factor swaps the ends: -2y in [-6, 4] gives y in [-2, 3].
    meet((*box_)[column],
         factor > 0 ? Interval{allowed.low / factor, allowed.high / factor}
                    : Interval{allowed.high / factor, allowed.low / factor},
         form_.whole[column]);
  }
}

void BoxTightener::forward(const Relation& relation) {
  Box& box = *box_;
  Interval& result = box[relation.result];
  const bool whole = form_.whole[relation.result];
  if (relation.kind == Relation::Sum) return meet(result, sumOf(relation.constant, relation.terms), whole);
  const Interval first = box[relation.first];
  switch (relation.kind) {
    case Relation::Bend: {
      const Curve& curve = form_.curves[relation.curve];
      // An optional relation may go without a value, so nothing follows from it here. Any other
      // must have one, which cuts the argument itself down to the domain before the range is
      // taken.
      if (!isDefined(relation)) {
        if (relation.optional) return;
        meet(box[relation.first], curve.domain(), false);
        if (!possible_) return;
      }
      return meet(result, curve.range(box[relation.first]), whole);
    }
    case Relation::Product:
      return meet(result, first * box[relation.second], whole);
    case Relation::Quotient:
      return meet(result, first / box[relation.second], whole);
    case Relation::Largest:
    case Relation::Smallest: {
      const Interval second = box[relation.second];
      return meet(result,
                  relation.kind == Relation::Largest
                      ? Interval{std::max(first.low, second.low), std::max(first.high, second.high)}
                      : Interval{std::min(first.low, second.low), std::min(first.high, second.high)},
                  whole);
    }
    case Relation::Sign:
      // An argument of 0 leaves the sign open: [0, 5] gives [0, 1], and only a range strictly on
      // one side of 0 settles it.
      return meet(result, {first.low > 0 ? 1.0 : 0.0, first.high < 0 ? 0.0 : 1.0}, whole);
    case Relation::Zero:
      return meet(result, {first.low == 0 && first.high == 0 ? 1.0 : 0.0, first.holds(0) ? 1.0 : 0.0}, whole);
    case Relation::Sum:
      break;
  }
}

// Whether the function has a value for all arguments in the box.
bool BoxTightener::isDefined(const Relation& relation) const {
  const Interval domain = form_.curves[relation.curve].domain(), argument = (*box_)[relation.first];
  return argument.low >= domain.low && argument.high <= domain.high;
}

void BoxTightener::backward(const Relation& relation) {
  Box& box = *box_;
  const Interval result = box[relation.result];
  if (relation.kind == Relation::Sum) return passSum(relation.constant, relation.terms, result);
  const auto tell = [&](int variable, const Interval& allowed) {
    if (possible_) meet(box[variable], allowed, form_.whole[variable]);
  };
  const auto factor = [&](int one, int other, const Interval& product) {
    // If both the product and the other factor can be 0, this factor can be anything. Otherwise it
    // is the quotient: a product in [6, 12] and another factor in [2, 3] leave [2, 6].
    if (!product.holds(0) || !box[other].holds(0)) tell(one, product / box[other]);
  };
  switch (relation.kind) {
    case Relation::Bend:
      if (relation.optional && !isDefined(relation)) return;
      return tell(relation.first, form_.curves[relation.curve].inverse(result, box[relation.first]));
    case Relation::Product:
      factor(relation.first, relation.second, result);
      return factor(relation.second, relation.first, result);
    case Relation::Quotient:
      // The divisor may be 0 here, and then an optional quotient ties its arguments to nothing.
      if (relation.optional && box[relation.second].holds(0)) return;
      tell(relation.first, result * box[relation.second]);
      return factor(relation.second, relation.result, box[relation.first]);
    case Relation::Largest:
    case Relation::Smallest: {
      const bool largest = relation.kind == Relation::Largest;
      for (const auto& [one, other] : {std::pair(relation.first, relation.second),
                                       std::pair(relation.second, relation.first)}) {
        // Neither argument can exceed the largest. If the result is in [5, 8] and the other
        // argument is at most 3, this one must be in [5, 8] too.
        Interval allowed = largest ? Interval{-kUnlimited, result.high} : Interval{result.low, kUnlimited};
        // Where the other one can't be it, this one is.
        if (largest ? box[other].high < result.low : box[other].low > result.high) allowed = result;
        tell(one, allowed);
      }
      return;
    }
    case Relation::Sign:
      if (result.low > 0) tell(relation.first, {0, kUnlimited});
      if (result.high < 1) tell(relation.first, {-kUnlimited, 0});
      return;
    case Relation::Zero:
      if (result.low > 0) tell(relation.first, {0, 0});
      return;
    case Relation::Sum:
      return;
  }
}

bool BoxTightener::tighten(Box& box, double cutoff, int passes) {
  box_ = &box;
  possible_ = true;
  for (int pass = 0; pass < passes; ++pass) {
    changed_ = false;
    for (const Relation& relation : form_.relations) {
      forward(relation);
      if (!possible_) return false;
    }
    for (const BoundedRow& row : form_.rows) {
      const auto room = [](double value) {
        return std::isfinite(value) ? kRowRoom * std::max(1.0, std::abs(value)) : 0;
      };
      const Interval allowed{row.low - room(row.low), row.high + room(row.high)};
      // passSum has no variable to narrow in an empty row, so this is where its bounds are checked
      // against 0.
      if (row.terms.empty()) possible_ &= allowed.holds(0);
      passSum(0, row.terms, allowed);
      if (!possible_) return false;
    }
    if (cutoff < kUnlimited) passSum(form_.constant, form_.objective, {-kUnlimited, cutoff});
    for (size_t i = form_.relations.size(); i-- > 0 && possible_;) backward(form_.relations[i]);
    if (!possible_) return false;
    if (!changed_) break;
  }
  return true;
}

}  // namespace karst::nimba
