/*
 * Decides which variable's range to split and where. chooseSplit prefers integer variables with
 * fractional values, then variables that violated relations depend on, and last the range that has
 * kept most of its original width. For the second choice, Scores hands the violations from results
 * down to arguments, and the branching rule ranks the variables reached. splitPoint then places
 * the cut between the relaxation's value and the middle of the range. largestViolation measures a
 * point with the same violationOf.
 */
#include "links/nimba/global/branching.h"

#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

constexpr double NARROWEST = 1e-9;  // relative to a range's values; narrower ones aren't split

double widthOf(const Interval& values) {
  return values.high - values.low;
}

// Unlimited ranges can always be split, integer ones while they hold two values. For others the
// limit is relative: near 1000 the width must exceed 1e-6.
bool canSplit(const Relations& form, const Box& box, int variable) {
  const Interval values = box[variable];
  if (!std::isfinite(widthOf(values))) return true;
  if (form.isIntegral[variable]) return widthOf(values) >= 1;
  return widthOf(values) > NARROWEST * std::max(1.0, std::min(std::abs(values.low), std::abs(values.high)));
}

// By how much the point violates the relation.
double violationOf(const Relations& form, const Relation& relation, const std::vector<double>& point) {
  // An argument that the relation lacks has a negative index; place 0 is read instead, just to
  // stay inside the vector.
  const double result = point[relation.result], first = point[std::max(relation.first, 0)],
               second = point[std::max(relation.second, 0)];
  double expected = result;
  switch (relation.kind) {
    case Relation::Sum:
      // Sums ask for no split of their own; they only pass on what their result has collected.
      return 0;
    case Relation::Univariate:
      expected = form.functions[relation.function].value(first);
      break;
    case Relation::Product:
      expected = first * second;
      break;
    case Relation::Quotient:
      // Equals the distance between result and quotient, but stays finite for a divisor of 0. With
      // result 2, first 6 and second 4 it is 2 / 4 = 0.5, as is 2 - 1.5.
      return std::abs(result * second - first) / std::max(std::abs(second), 1e-6);
    case Relation::LogMean:
      expected = logarithmicMean(first, second);
      break;
    case Relation::Largest:
      expected = std::max(first, second);
      break;
    case Relation::Smallest:
      expected = std::min(first, second);
      break;
    case Relation::Choice:
      expected = first > 0.5 ? second : point[relation.third];
      break;
    case Relation::Integral:
      expected = wholeBelow(first);
      break;
    case Relation::Sign:
      // The result is read as 1 above 0.5, and the violation is how far the argument lies on the
      // wrong side of 0: result 1 with argument -3 gives 3.
      return result > 0.5 ? std::max(-first, 0.0) : std::max(first, 0.0);
    case Relation::Zero:
      return result > 0.5 ? std::abs(first) : 0;
  }
  // Where the function has no finite value, a violation of 1 keeps the relation in the running.
  return std::isfinite(expected) ? std::abs(result - expected) : 1;
}

// How far inside its range a value lies: 1 in the middle, 0 at the ends.
double centrality(const Interval& values, double at) {
  // In [0, 10] a value of 2 gives 0.4. Fixed variables get 0, unlimited ones 1.
  const double width = widthOf(values);
  if (!std::isfinite(width)) return 1;
  return width > 0 ? std::clamp(2 * std::min(at - values.low, values.high - at) / width, 0.0, 1.0) : 0;
}

class Scores {
 public:
  Scores(const Relations& form, const Box& box, const std::vector<double>& point)
      : form_(form), box_(box), point_(point), of_(form.variables()) {}

  // Passes the violation of each relation down to the columns that it depends on.
  void collect(bool relative) {
    // Goes backwards so that a result has received the scores of later relations that use it
    // before it passes its own total on to its arguments.
    for (size_t i = form_.relations.size(); i-- > 0;) {
      const Relation& relation = form_.relations[i];
      const double violation = violationOf(form_, relation, point_);
      const double size = scaleOf(point_[relation.result]);
      double own = violation <= 1e-9 * size ? 0 : violation;
      if (relative) own /= size;
      const double score = own + of_[relation.result];
      if (score > 0) pass(relation, score);
    }
  }

  double operator[](int variable) const { return of_[variable]; }

 private:
  void pass(const Relation& relation, double score) {
    if (relation.kind == Relation::Sum) {
      // Terms share the score by how much each can move the sum: 2x with x in [0, 3] and y in [0,
      // 2] get 6/8 and 2/8. If all columns are fixed, the score is dropped.
      double all = 0;
      for (const LinearTerm& term : relation.terms) all += share(term);
      for (const LinearTerm& term : relation.terms)
        if (all > 0) of_[term.column] += score * share(term) / all;
      return;
    }
    if (relation.second < 0) {
      of_[relation.first] += score;
      return;
    }
    // The 0.05 leaves an argument at the end of its range some score. Both arguments may get
    // nearly the full score; it isn't divided between them.
    const double first = 0.05 + centrality(box_[relation.first], point_[relation.first]),
                 second = 0.05 + centrality(box_[relation.second], point_[relation.second]);
    if (widthOf(box_[relation.first]) > 0) of_[relation.first] += score * first;
    if (widthOf(box_[relation.second]) > 0) of_[relation.second] += score * second;
  }

  double share(const LinearTerm& term) const {
    // The cap keeps the quotient in `pass` from becoming infinity by infinity.
    return std::min(std::abs(term.coefficient) * widthOf(box_[term.column]), 1e30);
  }

  const Relations& form_;
  const Box& box_;
  const std::vector<double>& point_;
  std::vector<double> of_;
};

// Wide ranges are split at the middle of their orders of magnitude, not of their values.
double middleOf(const Interval& values) {
  // Unlimited ends are replaced by 1e10 in size, unless the range lies wholly beyond that. [0, 10]
  // is split at 5, but [0, infinity) at about 99999, the middle on a logarithmic scale.
  constexpr double reach = 1e10, wide = 1e3;
  const double low = std::max(values.low, std::min(-reach, values.high)),
               high = std::min(values.high, std::max(reach, values.low));
  if (high - low < wide) return (low + high) / 2;
  const auto scale = [](double value) { return std::copysign(std::log1p(std::abs(value)), value); };
  const double middle = (scale(low) + scale(high)) / 2;
  return std::copysign(std::expm1(std::abs(middle)), middle);
}

// Whether a value isn't integral, as far as the relaxation's accuracy shows that.
bool isFractional(double value) {
  return !isNear(value, std::round(value), REACHED);
}

// The integer variable with the smallest domain on which a nonlinear term depends; -1 without one.
int narrowestInteger(const Relations& form, const Box& box) {
  int narrowest = -1;
  for (const Relation& relation : form.relations) {
    if (relation.kind == Relation::Sum) continue;
    for (const int j : {relation.first, relation.second})
      if (j >= 0 && form.isIntegral[j] && canSplit(form, box, j) &&
          (narrowest < 0 || widthOf(box[j]) < widthOf(box[narrowest])))
        narrowest = j;
  }
  return narrowest;
}

double splitPoint(const Interval& values, double at) {
  const double width = widthOf(values), middle = middleOf(values);
  // In wide ranges a value nearer to 0 than the middle draws the cut towards itself: 1 in [0,
  // infinity) gives about 50000.
  if (!(width < 1e3))
    return std::abs(at) < std::abs(middle) && at > values.low && at < values.high && at != 0
               ? (at + middle) / 2
               : middle;
  constexpr double pull = 0.25, margin = 0.15;  // towards the middle; off the ends
  // In [0, 10] a value of 1 gives 2; a value of 0 would give 1.25 and is moved to 1.5, so that
  // neither side becomes a sliver.
  return std::clamp((1 - pull) * at + pull * middle, values.low + margin * width,
                    values.high - margin * width);
}

}  // namespace

// The point needs a value for each variable of the form, results of relations included. Without
// relations the answer is 0.
double largestViolation(const Relations& form, const std::vector<double>& point) {
  double largest = 0;
  for (const Relation& relation : form.relations)
    largest = std::max(largest, violationOf(form, relation, point) / scaleOf(point[relation.result]));
  return largest;
}

// A negative variable in the answer means that no range could be split. An empty point is allowed;
// the middles of the ranges then stand in for it.
Split chooseSplit(const Relations& form, const Box& box, const Box& whole, const std::vector<double>& point,
                  BranchingRule rule) {
  Split best;
  double most = 0;
  const auto offer = [&](int variable, double score) {
    // Written so that a NaN score is refused as well; of equal scores the first stays.
    if (!(score > most) || !canSplit(form, box, variable)) return;
    most = score;
    best.variable = variable;
  };
  std::vector<double> at = point;
  if (at.empty())
    for (const Interval& values : box) at.push_back(middleOf(values));

  // Integer variables first.
  for (int j = 0; j < form.variables(); ++j)
    if (form.isIntegral[j] && isFractional(at[j])) offer(j, std::abs(at[j] - std::round(at[j])));
  if (best.variable < 0) {
    Scores scores(form, box, at);
    scores.collect(rule != BranchingRule::Violation);
    for (int j = 0; j < form.variables(); ++j) {
      // Variables beyond the form's columns are split only if they are integral. Since those
      // without a score are passed over under each rule, the width rules rank only what a
      // violation has reached.
      if ((j >= form.columns && !form.isIntegral[j]) || scores[j] <= 0) continue;
      const double width = std::min(widthOf(box[j]), 1e30);
      double score = scores[j];
      switch (rule) {
        case BranchingRule::Width:
          score = width;
          break;
        case BranchingRule::LocalWidth:
          score = width / scaleOf(at[j]);
          break;
        case BranchingRule::GlobalWidth:
          score = width / std::max(std::min(widthOf(whole[j]), 1e30), 1e-30);
          break;
        case BranchingRule::Distance:
          // The lower limit of 1e-6 lets a variable at the end of its range still be chosen when
          // nothing better is offered.
          score = std::max(centrality(box[j], at[j]), 1e-6) * width /
                  std::max(std::min(widthOf(whole[j]), 1e30), 1e-30);
          break;
        case BranchingRule::Violation:
        case BranchingRule::RelativeViolation:
          break;
      }
      offer(j, score);
    }
  }
  // If the relaxation's solution violates no relation, the widest range is split.
  if (best.variable < 0)
    for (int j = 0; j < form.columns; ++j)
      offer(j, std::min(widthOf(box[j]), 1e30) / std::max(std::min(widthOf(whole[j]), 1e30), 1e-30));
  if (best.variable < 0) return best;
  // Branching on an unbounded variable may never end, so the integer variable with the smallest domain is
  // taken if a nonlinear term depends on it.
  if (!std::isfinite(widthOf(box[best.variable])))
    if (const int integer = narrowestInteger(form, box); integer >= 0) best.variable = integer;

  const Interval values = box[best.variable];
  if (!form.isIntegral[best.variable]) {
    best.at = splitPoint(values, at[best.variable]);
  } else {
    const double value = at[best.variable];
    best.at = std::floor(isFractional(value) ? value : splitPoint(values, value));
  }
  // Keeps both `at` and the next integer inside the range, as 2 and 3 for a value of 2.4. canSplit
  // has made sure of a width of at least 1, so the limits can't cross.
  if (form.isIntegral[best.variable]) best.at = std::clamp(best.at, values.low, values.high - 1);
  return best;
}

}  // namespace karst::nimba
