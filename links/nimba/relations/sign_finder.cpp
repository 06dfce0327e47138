/*
 * Proves the sign of a linear form from the rows of a problem. The constructor narrows the box by
 * the rows, then collects linear forms that can't fall below 0: the sides of rows, the gaps
 * between a maximum or minimum and its arguments, and simpler forms of the same sign. signOf()
 * simplifies its value likewise and subtracts multiples of the collected forms until the box alone
 * shows the rest to be at or above 0. The search is cut off by depth and number of tries, so a 0
 * is no proof that both signs occur.
 */
#include "links/nimba/relations/sign_finder.h"

#include <cmath>

#include "links/nimba/relations/bound_propagation.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {

// Keeps a reference to the relations, which must outlive the finder. The places and the box have
// to be ready before simpler() is called at the end.
SignFinder::SignFinder(const Relations& relations)
    : relations_(relations),
      place_(relations.variables(), -1),
      box_(relations.box),
      knownOf_(relations.variables()) {
  constexpr int passes = 10;
  for (size_t i = 0; i < relations.relations.size(); ++i)
    place_[relations.relations[i].result] = static_cast<int>(i);
  // That a function has no value on one side is no row's doing.
  Relations byRows = relations;
  for (Relation& relation : byRows.relations) relation.optional = true;
  // Where rows contradict each other, no side is wrong.
  if (!BoundPropagator(byRows).tighten(box_, UNLIMITED, passes)) box_ = relations.box;
  std::vector<LinearForm> sides;
  for (const BoundedRow& row : relations.rows) {
    // A row 2 <= x <= 5 gives x - 2 and 5 - x, and an equation gives both sides too.
    if (row.low > -UNLIMITED) sides.push_back({-row.low, row.terms});
    if (row.high < UNLIMITED) sides.push_back(scaled(-1, {-row.high, row.terms}));
  }
  for (const Relation& relation : relations.relations) {
    if (relation.kind != Relation::Largest && relation.kind != Relation::Smallest) continue;
    // A maximum minus its argument is never below 0; for a minimum the difference is turned round.
    const double sign = relation.kind == Relation::Largest ? 1 : -1;
    for (const int argument : {relation.first, relation.second})
      sides.push_back(scaled(sign, sum(variable(relation.result), -1, formOf(argument))));
  }
  for (const LinearForm& side : sides) add(side);
  // Only after all plain sides are in: simpler() may need them to find the sign of a divisor.
  for (const LinearForm& side : sides)
    if (const std::optional<LinearForm> same = simpler(side)) add(*same);
}

void SignFinder::add(const LinearForm& value) {
  for (const LinearTerm& term : value.terms) knownOf_[term.column].push_back(static_cast<int>(known_.size()));
  known_.push_back(value);
}

LinearForm SignFinder::formOf(int variable) const {
  const Relation* relation = relationOf(variable);
  return relation && relation->kind == Relation::Sum ? LinearForm{relation->constant, relation->terms}
                                                     : karst::nimba::variable(variable);
}

// A value of the same sign, without functions that don't matter for it. Nothing where there are none.
std::optional<LinearForm> SignFinder::simpler(const LinearForm& value) {
  // a^4 - b^4 has the sign of a - b.
  if (value.constant == 0 && value.terms.size() == 2 &&
      value.terms[0].coefficient == -value.terms[1].coefficient) {
    const Relation *a = relationOf(value.terms[0].column), *b = relationOf(value.terms[1].column);
    if (a && b && a->kind == Relation::Univariate && b->kind == a->kind && a->function == b->function) {
      const auto [convex, concave, rising, falling] =
          relations_.functions[a->function].shape(hull(box_[a->first], box_[b->first]));
      // Monotone over the hull of both ranges, since a and b may lie anywhere in it. A falling
      // function turns the sign: 3/a - 3/b above 0 becomes 3b - 3a.
      if (rising || falling)
        return scaled(value.terms[0].coefficient * (rising ? 1 : -1),
                      sum(formOf(a->first), -1, formOf(b->first)));
    }
  }
  // 1 - a/b has the sign of b - a where b is above 0.
  int divisor = -1;
  LongSum whole;
  for (const LinearTerm& term : value.terms) {
    const Relation* part = relationOf(term.column);
    if (!part) return {};
    const bool isReciprocal = part->kind == Relation::Univariate &&
                              relations_.functions[part->function] == UnivariateFunction::power(-1);
    if (!isReciprocal && part->kind != Relation::Quotient) return {};
    const int below = isReciprocal ? part->first : part->second;
    // One common divisor is needed, as the whole value is multiplied by it: 2 + 3/b - a/b becomes
    // 2b + 3 - a.
    if (divisor >= 0 && below != divisor) return {};
    divisor = below;
    whole.add(term.coefficient, isReciprocal ? LinearForm{1, {}} : formOf(part->first));
  }
  if (divisor < 0) return {};
  whole.add(value.constant, formOf(divisor));
  // This recursion ends, because the divisor's relation comes before those that divide by it.
  const int sign = signOf(formOf(divisor));
  if (sign == 0) return {};
  return scaled(sign, whole.total());
}

int SignFinder::signOf(const LinearForm& value) {
  constexpr int mostRows = 3;
  const LinearForm same = simpler(value).value_or(value);
  for (const int sign : {1, -1}) {
    // Each direction has its own tries. A value that is fixed at 0 gets sign 1, which is tried
    // first.
    tries_ = 0;
    if (isNeverBelow(scaled(sign, same), mostRows)) return sign;
  }
  return 0;
}

// Takes away what rows keep above 0, until limits alone hold the rest there.
bool SignFinder::isNeverBelow(const LinearForm& value, int rows) {
  constexpr int mostTries = 100;
  constexpr size_t mostAdded = 4;  // terms, which other rows would have to hold
  if (rangeOf(value, box_).low >= -ALLOWED * scaleOf(value.constant)) return true;
  if (rows == 0 || value.terms.empty()) return false;
  const auto lowest = [&](const LinearTerm& term) { return (term.coefficient * box_[term.column]).low; };
  // The term that pulls the value down furthest has to go first.
  const LinearTerm worst = *std::ranges::min_element(value.terms, {}, lowest);
  for (const int index : knownOf_[worst.column]) {
    const LinearForm& known = known_[index];
    if (known.terms.size() > value.terms.size() + mostAdded) continue;
    const double part =
        worst.coefficient / std::ranges::find(known.terms, worst.column, &LinearTerm::column)->coefficient;
    // A negative multiple would add the known form, which proves nothing.
    if (part <= 0) continue;
    if (++tries_ > mostTries) return false;
    LongSum rest{value.constant, value.terms};
    rest.add(-part, known);
    if (isNeverBelow(rest.total(), rows - 1)) return true;
  }
  return false;
}

}  // namespace karst::nimba
