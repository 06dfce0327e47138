/*
 * Translates nonlinear expressions into linear forms over a growing list of variables. An
 * operation first folds constants and looks for something simpler or already known; what remains
 * gets a result variable and a relation in form_ that defines it, and the caller receives a form
 * naming that variable. Operands pass through variableOf, because relations refer to variables and
 * not to forms. Two flags steer this: isAsWritten_ keeps relations close to the given expression
 * instead of rewriting them, and isOptional_ marks parts that may not apply, for which no rows are
 * added that would restrict the whole problem. What can't be expressed throws NotUnderstood.
 */
#include "links/nimba/relations/auxiliary_variables.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "fast_paths/fast_paths.h"
#include "links/nimba/relations/bound_propagation.h"
#include "links/nimba/rows/careful_sum.h"
#include "links/nimba/rows/row_code.h"

namespace karst::nimba {
namespace {

// Products of sums are multiplied out up to this many terms, which gives a tighter relaxation.
constexpr size_t MOST_PRODUCTS = 16;

}  // namespace

// Computes a + factor * b by merging, so both inputs must be sorted by column without repeats, and
// the result is too. Terms that cancel exactly disappear: 2x + y with factor -2 and x gives y.
LinearForm sum(const LinearForm& a, double factor, const LinearForm& b) {
  if (factor == 0) return a;
  LinearForm result{a.constant + factor * b.constant, {}};
  auto i = a.terms.begin();
  auto j = b.terms.begin();
  while (i != a.terms.end() || j != b.terms.end()) {
    if (j == b.terms.end() || (i != a.terms.end() && i->column < j->column)) {
      result.terms.push_back(*i++);
    } else if (i == a.terms.end() || j->column < i->column) {
      result.terms.push_back({j->column, factor * j->coefficient});
      ++j;
    } else {
      const double coefficient = i->coefficient + factor * j->coefficient;
      if (coefficient != 0) result.terms.push_back({i->column, coefficient});
      ++i;
      ++j;
    }
  }
  return result;
}

// Terms are just appended, unsorted and with repeats, until total() merges them. This avoids
// copying the growing result for each part, as repeated calls of sum would.
void LongSum::add(double factor, const LinearForm& part) {
  constant += factor * part.constant;
  size += std::abs(factor * part.constant);
  for (const LinearTerm& term : part.terms) terms.push_back({term.column, factor * term.coefficient});
}

LinearForm LongSum::total() {
  // A stable sort keeps the terms of one column in the order they were added, so their rounded sum
  // doesn't depend on the sort.
  std::stable_sort(terms.begin(), terms.end(),
                   [](const LinearTerm& a, const LinearTerm& b) { return a.column < b.column; });
  LinearForm result{settledSum(constant, size), {}};
  for (size_t i = 0; i < terms.size();) {
    const int column = terms[i].column;
    double coefficient = 0, sizes = 0;
    for (; i < terms.size() && terms[i].column == column; ++i) {
      coefficient += terms[i].coefficient;
      // settledSum gets the absolute sizes along with the sum, so a remainder can be seen in
      // proportion: 0.1 + 0.2 - 0.3 leaves about 5.6e-17 against a size of 0.6.
      sizes += std::abs(terms[i].coefficient);
    }
    coefficient = settledSum(coefficient, sizes);
    if (coefficient != 0) result.terms.push_back({column, coefficient});
  }
  return result;
}

LinearForm scaled(double factor, const LinearForm& a) {
  return factor == 0 ? LinearForm{} : sum({}, factor, a);
}

// Takes the columns as independent, so the range can be wider than what is reachable: x - y with
// both in [0, 1] gives [-1, 1] even if a row forces x = y.
Interval rangeOf(const LinearForm& a, const Box& box) {
  Interval range{a.constant, a.constant};
  for (const LinearTerm& term : a.terms) range = range + term.coefficient * box[term.column];
  return range;
}

LinearForm AuxiliaryVariables::add(Relation relation) {
  // Choice is left out because its first two operands are the truth and one of the values, and
  // these may be the same variable without the result being known.
  if (relation.first == relation.second && relation.kind != Relation::Choice) return ofEquals(relation);
  // The flag is part of the key, so an optional relation and a binding one with the same operands
  // get separate variables.
  relation.optional = isOptional_;
  const auto key = std::tuple(relation.kind, relation.first, relation.second, relation.third,
                              relation.function, relation.optional);
  if (const auto known = known_.find(key); known != known_.end()) return variable(known->second);
  // The larger or smaller of two 0/1 variables is again 0 or 1, so in this mode its variable is
  // made whole and boxed to [0, 1].
  const bool joinsTruths = isAsWritten_ &&
                           (relation.kind == Relation::Largest || relation.kind == Relation::Smallest) &&
                           isTruth(relation.first) && isTruth(relation.second);
  const bool isCondition = relation.kind == Relation::Sign || relation.kind == Relation::Zero || joinsTruths;
  relation.result = addVariable(isCondition || relation.kind == Relation::Integral,
                                isCondition ? Interval{0, 1} : Interval{});
  known_[key] = relation.result;
  form_.relations.push_back(std::move(relation));
  return variable(form_.variables() - 1);
}

// x / x is 1, and the other kinds that arrive with equal operands give x itself. The logarithmic
// mean also needs x >= 0, which becomes a row unless the part is optional.
LinearForm AuxiliaryVariables::ofEquals(const Relation& relation) {
  if (relation.kind == Relation::Quotient) return {1, {}};
  if (relation.kind == Relation::LogMean && !isOptional_)
    form_.rows.push_back({0, UNLIMITED, {{relation.first, 1}}});
  return variable(relation.first);
}

// The box and the whole-number flags are parallel arrays and must grow together; the new variable
// has the last index.
int AuxiliaryVariables::addVariable(bool whole, Interval values) {
  form_.box.push_back(values);
  form_.isIntegral.push_back(whole);
  return form_.variables() - 1;
}

// Returns a variable equal to the form, creating a Sum relation where needed. Equal forms share
// one: 2x + 3 has the key (-1, 3), (x, 2), where -1 can't clash with a column. joined has to run
// before the lookup because it may add variables of its own.
int AuxiliaryVariables::variableOf(const LinearForm& given) {
  if (given.isVariable()) return given.terms[0].column;
  const LinearForm form = isOptional_ ? given : joined(given);
  if (form.isVariable()) return form.terms[0].column;
  std::vector<std::pair<int, double>> key{{-1, form.constant}};
  for (const LinearTerm& term : form.terms) key.push_back({term.column, term.coefficient});
  // form_.variables() is the index addVariable hands out next, so no other variable may be added
  // between this line and that call.
  const auto [place, isNew] = sums_.try_emplace(key, form_.variables());
  if (isNew) {
    const int result = isAsWritten_ && isWholeNumber(form) ? addVariable(true, rangeOf(form, form_.box))
                                                           : addVariable(false, {});
    form_.relations.push_back(
        {.kind = Relation::Sum, .result = result, .constant = form.constant, .terms = form.terms});
  }
  return place->second;
}

// Replaces several functions of one variable within a sum by a single curve, where their bends
// work against each other, as in x^4 - x^2. Relaxing the parts separately would lose that they
// share the same x.
LinearForm AuxiliaryVariables::joined(const LinearForm& form) {
  if (isAsWritten_ || !enabled(FastPath::UnivariateSums)) return form;
  std::map<int, std::vector<LinearTerm>> groups;  // by variable
  for (const LinearTerm& term : form.terms)
    if (const auto found = univariateTerms_.find(term.column); found != univariateTerms_.end())
      groups[found->second.variable].push_back(term);
  LinearForm result = form;
  for (const auto& [variable, terms] : groups) {
    if (terms.size() < 2) continue;
    std::vector<UnivariateFunction::Part> parts;
    bool mayRise = false, mayFall = false;  // the slope
    const Interval x = form_.box[variable];
    for (const LinearTerm& term : terms) {
      const UnivariateTerm& univariate = univariateTerms_.at(term.column);
      parts.push_back(
          {term.coefficient, form_.functions[univariate.curve], univariate.scale, univariate.shift});
      // The curvature is needed where the curve is evaluated, at scale * x + shift. The scale
      // enters the second derivative squared, so only the coefficient can turn its sign; an
      // unknown curvature counts as both.
      const Interval argument = univariate.scale * x;
      const auto curvature =
          parts.back().curve.curvature({argument.low + univariate.shift, argument.high + univariate.shift});
      mayRise |= !curvature || (term.coefficient > 0 ? curvature->high > 0 : curvature->low < 0);
      mayFall |= !curvature || (term.coefficient > 0 ? curvature->low < 0 : curvature->high > 0);
    }
    // Parts that all bend the same way gain nothing from joining: their tangents and chords add up
    // to a relaxation just as tight.
    if (!mayRise || !mayFall) continue;
    LinearForm part{0, terms};
    // A linear term in the same variable moves into the curve as well, so it has to leave the sum
    // together with the functions.
    double line = 0;
    for (const LinearTerm& term : form.terms)
      if (term.column == variable) line = term.coefficient;
    if (line != 0) part = sum(part, 1, {0, {{variable, line}}});
    const std::optional<UnivariateFunction> curve = UnivariateFunction::sum(std::move(parts), line, x);
    if (!curve) continue;
    form_.functions.push_back(*curve);
    isOptional_ = false;
    const LinearForm whole =
        add({Relation::Univariate, 0, variable, -1, static_cast<int>(form_.functions.size()) - 1});
    // This row ties the separate function variables to the joined one, since other expressions may
    // still use them. Below, the copied coefficients cancel exactly, so the replaced terms vanish
    // from the result.
    form_.rows.push_back({0, 0, sum(part, -1, whole).terms});
    result = sum(sum(result, -1, part), 1, whole);
  }
  return result;
}

LinearForm AuxiliaryVariables::unknown() {
  form_.isComplete = false;
  return variable(addVariable(false, {}));
}

// A row without terms that must equal 1 can't be met, so an undefined value makes the problem
// infeasible. In an optional part a free variable stands in, so that the other choices remain
// possible.
LinearForm AuxiliaryVariables::undefined() {
  if (isAsWritten_) return unknown();
  if (!isOptional_) form_.rows.push_back({1, 1, {}});
  return isOptional_ ? variable(addVariable(false, {})) : LinearForm{};
}

LinearForm AuxiliaryVariables::univariate(const UnivariateFunction& curve, const LinearForm& argument) {
  if (argument.isConstant()) {
    const double value = curve.value(argument.constant);
    return std::isfinite(value) ? LinearForm{value, {}} : undefined();
  }
  // The curve is stored before variableOf runs, because joined may append functions there and the
  // index taken here would no longer fit.
  const auto [place, isNew] = functions_.try_emplace(curve.key(), static_cast<int>(form_.functions.size()));
  const int index = place->second;
  if (isNew) form_.functions.push_back(curve);
  const int first = variableOf(argument);
  const LinearForm result = add({Relation::Univariate, 0, first, -1, index});
  // Remembered for joined: an argument 2x + 3 is kept as x with scale 2 and shift 3, while one
  // with several terms is kept as its sum variable.
  if (!isOptional_ && !isAsWritten_)
    univariateTerms_[result.terms[0].column] =
        argument.terms.size() == 1 ? UnivariateTerm{argument.terms[0].column, index,
                                                    argument.terms[0].coefficient, argument.constant}
                                   : UnivariateTerm{first, index};
  return result;
}

LinearForm AuxiliaryVariables::power(const LinearForm& base, double exponent) {
  if (exponent == 0) return {1, {}};
  if (exponent == 1) return base;
  if (exponent == 2) return product(base, base);
  // A positive coefficient can be taken out, so (4x)^0.5 becomes 2 * x^0.5 and shares the variable
  // of x^0.5. For a negative one this fails with fractional exponents.
  if (base.constant == 0 && base.terms.size() == 1 && base.terms[0].coefficient > 0)
    return scaled(std::pow(base.terms[0].coefficient, exponent), powerOf(base.terms[0].column, exponent));
  return univariate(UnivariateFunction::power(exponent), base);
}

LinearForm AuxiliaryVariables::powerOf(int base, double exponent) {
  if (const auto known = powers_.find(base); known != powers_.end() && isWhole(exponent) && exponent > 0)
    return powerOf(known->second.first, known->second.second * exponent);
  const LinearForm result = univariate(UnivariateFunction::power(exponent), variable(base));
  if (isWhole(exponent) && exponent > 0) powers_[result.terms[0].column] = {base, exponent};
  return result;
}

LinearForm AuxiliaryVariables::product(const LinearForm& a, const LinearForm& b) {
  if (a.isConstant()) return scaled(a.constant, b);
  if (b.isConstant()) return scaled(b.constant, a);
  const bool same =
      a.terms.size() == b.terms.size() && sum(a, -1, b).isConstant() && a.constant == b.constant;
  // The square of a sum stays a single function of that sum, which keeps it visibly convex instead
  // of splitting it into products.
  if (same && a.terms.size() > 1) return univariate(UnivariateFunction::power(2), a);
  // Up to 16 pairs are multiplied out: four terms by four still are, four by five are not and
  // become one product of two variables.
  if (isAsWritten_ || a.terms.size() * b.terms.size() > MOST_PRODUCTS || isChosenFunction(a, b) ||
      isChosenFunction(b, a))
    return productOf(variableOf(a), variableOf(b));
  // (x + 2)(y + 3) is assembled as 6, then 2y, then 3x, then the product xy.
  LinearForm result{a.constant * b.constant, {}};
  result = sum(result, a.constant, {0, b.terms});
  result = sum(result, b.constant, {0, a.terms});
  for (const LinearTerm& i : a.terms)
    for (const LinearTerm& j : b.terms)
      result = sum(result, i.coefficient * j.coefficient, productOf(i.column, j.column));
  return result;
}

// Recognises a 0/1 variable times a sum that contains an auxiliary variable. Such a sum is
// switched as a whole, with one product instead of one for each term. The caller has ruled out
// constants, so choice has a term to read.
bool AuxiliaryVariables::isChosenFunction(const LinearForm& choice, const LinearForm& function) const {
  if (choice.terms.size() > 1 || function.terms.size() < 2) return false;
  const int decision = choice.terms[0].column;
  return form_.isIntegral[decision] && form_.box[decision].low >= 0 && form_.box[decision].high <= 1 &&
         std::any_of(function.terms.begin(), function.terms.end(),
                     [&](const LinearTerm& term) { return term.column >= form_.columns; });
}

LinearForm AuxiliaryVariables::productOf(int a, int b) {
  // x * x^2 is a power of x.
  const auto baseOf = [&](int index) {
    const auto known = powers_.find(index);
    return known == powers_.end() ? std::pair(index, 1.0) : known->second;
  };
  const auto [baseA, exponentA] = baseOf(a);
  const auto [baseB, exponentB] = baseOf(b);
  if (baseA == baseB) return powerOf(baseA, exponentA + exponentB);
  // A factor that occurs already is joined with it: (x * y) * x is x^2 * y.
  for (const auto& [whole, part] : {std::pair(a, b), std::pair(b, a)})
    if (const auto known = products_.find(whole); known != products_.end()) {
      const auto [first, second] = known->second;
      const int base = baseOf(part).first;
      // Comparing bases instead of variables also joins higher powers: (x^2 * y) * x^3 becomes x^5
      // * y.
      if (baseOf(first).first == base) return product(productOf(first, part), variable(second));
      if (baseOf(second).first == base) return product(productOf(second, part), variable(first));
    }
  // Sorting the operands lets x * y and y * x find the same relation.
  const LinearForm result = add({Relation::Product, 0, std::min(a, b), std::max(a, b)});
  products_[result.terms[0].column] = {a, b};
  return result;
}

LinearForm AuxiliaryVariables::quotient(const LinearForm& a, const LinearForm& b) {
  if (b.isConstant()) {
    if (b.constant == 0) return undefined();
    return scaled(1 / b.constant, a);
  }
  // The factor of a single-term divisor is taken out and applied at the end, as is that of a
  // single-term numerator. So 6x / (2y) and x / y share one relation.
  double divisor = 1;
  int below;
  if (b.constant == 0 && b.terms.size() == 1) {
    divisor = b.terms[0].coefficient;
    below = b.terms[0].column;
  } else {
    below = variableOf(b);
  }
  LinearForm result;
  if (a.isConstant())
    result = scaled(a.constant, univariate(UnivariateFunction::power(-1), variable(below)));
  else if (a.constant != 0 || a.terms.size() > 1)
    result = add({Relation::Quotient, 0, variableOf(a), below});
  else
    result = a.terms[0].column == below
                 ? LinearForm{a.terms[0].coefficient, {}}
                 : scaled(a.terms[0].coefficient, add({Relation::Quotient, 0, a.terms[0].column, below}));
  return scaled(1 / divisor, result);
}

LinearForm AuxiliaryVariables::logMean(const LinearForm& a, const LinearForm& b) {
  return add({Relation::LogMean, 0, variableOf(a), variableOf(b)});
}

// Gives the angle of the point (x, y). It jumps across the negative x axis, so ranges that may
// touch that axis are refused. With x surely positive, atan(y / x) is enough; otherwise the
// half-angle form serves, where x = 0 and y = 1 give 2 * atan(1 / (1 + 0)), a right angle.
LinearForm AuxiliaryVariables::angle(const LinearForm& x, const LinearForm& y) {
  const Interval rangeX = rangeOf(x, form_.box), rangeY = rangeOf(y, form_.box);
  if (rangeX.low < 0 && rangeY.holds(0)) throw NotUnderstood{};
  const UnivariateFunction arc = *UnivariateFunction::ofTable(*findByScalarCode(ScalarCode::ATAN), {0}, 0);
  if (rangeX.low > 0) return univariate(arc, quotient(y, x));
  const LinearForm size = power(sum(product(x, x), 1, product(y, y)), 0.5);
  return scaled(2, univariate(arc, quotient(y, sum(size, 1, x))));
}

LinearForm AuxiliaryVariables::choice(const LinearForm& truth, const LinearForm& yes, const LinearForm& no) {
  if (truth.isConstant()) return truth.constant != 0 ? yes : no;
  if (isAsWritten_) return add({Relation::Choice, 0, variableOf(truth), variableOf(yes), -1, variableOf(no)});
  // Relies on truth being 0 or 1: at 0 the product vanishes and no remains, at 1 it replaces no by
  // yes.
  return sum(no, 1, product(truth, sum(yes, -1, no)));
}

// A sufficient test only: 2n + 3 passes for a whole n, but 0.5n fails even if n happens to be
// even.
bool AuxiliaryVariables::isWholeNumber(const LinearForm& a) const {
  return isWhole(a.constant) && std::all_of(a.terms.begin(), a.terms.end(), [&](const LinearTerm& term) {
           return isWhole(term.coefficient) && form_.isIntegral[term.column];
         });
}

// Tries the cheap range first and tightens bounds only if that leaves negative values open. The
// tightening works on a copy, so form_.box doesn't change.
bool AuxiliaryVariables::mayBeNegative(const LinearForm& a) const {
  if (rangeOf(a, form_.box).low >= 0) return false;
  Box box = form_.box;  // where the ranges of functions aren't known yet
  constexpr int passes = 5;
  return BoundPropagator(form_).tighten(box, UNLIMITED, passes) && rangeOf(a, box).low < 0;
}

// Handles a variable exponent by listing its whole values: for a range of [0, 2] the result is is0
// * 1 + is1 * base + is2 * base^2, where the factors are 0/1 equality tests. The negated
// comparison also rejects a width that is NaN.
LinearForm AuxiliaryVariables::wholePower(const LinearForm& base, const LinearForm& exponent) {
  constexpr double mostExponents = 30;
  const Interval exponents = rangeOf(exponent, form_.box);
  if (!(exponents.high - exponents.low < mostExponents)) throw NotUnderstood{};
  LinearForm result, choices;
  for (double one = std::ceil(exponents.low); one <= exponents.high; ++one) {
    const LinearForm isIt = equality(exponent, {one, {}});
    choices = sum(choices, 1, isIt);
    // At most one of these powers applies, so they are built as optional. With a base of 0, the
    // power for exponent -1 would otherwise add a row that can't be met and rule out the other
    // exponents too. The old flag is put back for nested use.
    const bool wasOptional = std::exchange(isOptional_, true);
    const LinearForm value = power(base, one);
    isOptional_ = wasOptional;
    result = sum(result, 1, product(isIt, value));
  }
  // Exactly one test must hold, which also forces the exponent onto one of the listed values.
  // Tests already folded to constants move to the bounds of the row.
  form_.rows.push_back({1 - choices.constant, 1 - choices.constant, choices.terms});
  return result;
}

LinearForm AuxiliaryVariables::wholeOf(const LinearForm& a) {
  if (a.isConstant()) return {std::floor(a.constant), {}};
  return isWholeNumber(a) ? a : add({Relation::Integral, 0, variableOf(a)});
}

// Extends steps from nonnegative values to all by mirroring. With an unknown sign, a is split into
// max(a, 0) and max(-a, 0), one of which is 0, so steps must give 0 there. If steps rounds down,
// -2.7 yields 0 - 2 = -2.
LinearForm AuxiliaryVariables::signedSteps(const LinearForm& a, const Steps& steps) {
  const Interval range = rangeOf(a, form_.box);
  if (range.low >= 0) return steps(a);
  const LinearForm minus = scaled(-1, a);
  if (range.high <= 0) return scaled(-1, steps(minus));
  // Largest compares two variables, so even the constant 0 needs one.
  const int zero = variableOf({});
  const auto above = [&](const LinearForm& x) { return add({Relation::Largest, 0, variableOf(x), zero}); };
  return sum(steps(above(a)), -1, steps(above(minus)));
}

LinearForm AuxiliaryVariables::rounded(const std::vector<LinearForm>& a, const Steps& steps) {
  if (!a[1].isConstant()) throw NotUnderstood{};
  // The number of digits is cut to a whole number first. Two digits give the unit 100, so 3.14159
  // is stepped as 314.159 and a step down to 314 comes back as 3.14; -1 digits work on tens.
  const double unit = std::pow(10, std::trunc(a[1].constant));
  return scaled(1 / unit, signedSteps(scaled(unit, a[0]), steps));
}

// The result is 1 where above is at least below, ties included. Constant differences are decided
// at once only in the as-written mode; otherwise they get a Sign relation too.
LinearForm AuxiliaryVariables::order(const LinearForm& above, const LinearForm& below) {
  const LinearForm difference = sum(above, -1, below);
  if (isAsWritten_ && difference.isConstant()) return {difference.constant >= 0 ? 1.0 : 0.0, {}};
  return add({Relation::Sign, 0, variableOf(difference)});
}

LinearForm AuxiliaryVariables::equality(const LinearForm& a, const LinearForm& b) {
  const LinearForm difference = sum(a, -1, b);
  if (isAsWritten_ && difference.isConstant()) return {difference.constant == 0 ? 1.0 : 0.0, {}};
  return add({Relation::Zero, 0, variableOf(difference)});
}

bool AuxiliaryVariables::isTruth(int index) const {
  return form_.isIntegral[index] && form_.box[index].low >= 0 && form_.box[index].high <= 1;
}

// Turns a value into 0 or 1, with nonzero counting as true. A 0/1 variable b and its negation 1 -
// b pass unchanged, which saves a Zero relation; other forms become 1 minus the test for being 0.
LinearForm AuxiliaryVariables::truth(const LinearForm& a) {
  if (a.isConstant()) return {a.constant != 0 ? 1.0 : 0.0, {}};
  if (a.terms.size() == 1 && isTruth(a.terms[0].column) &&
      ((a.constant == 0 && a.terms[0].coefficient == 1) || (a.constant == 1 && a.terms[0].coefficient == -1)))
    return a;
  // Outside the as-written mode, add gives the larger or smaller of two truths an ordinary
  // variable that isn't marked as 0/1. Only the relation behind it shows this, so the list is
  // searched.
  if (!isAsWritten_ && a.isVariable())
    for (const Relation& relation : form_.relations)
      if (relation.result == a.terms[0].column &&
          (relation.kind == Relation::Largest || relation.kind == Relation::Smallest) &&
          isTruth(relation.first) && isTruth(relation.second))
        return a;
  return sum({1, {}}, -1, equality(a, {}));
}

}  // namespace karst::nimba
