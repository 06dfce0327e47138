/*
 * Rewrites a model with nonlinear terms as a form that has linear rows and added columns in their
 * place, and carries that form's solution back. The writer turns the model into relations between
 * variables, tightens their limits, describes variables as piecewise linear functions of one base
 * where it can, finds on which sides each value must be held, and then writes columns and rows.
 * Each of these steps reads what the ones before it stored, so write() keeps their order. The
 * entry functions choose a style and decline models that it doesn't suit. postsolve() then
 * compares the solver's result with the given model before it passes it on.
 */
#include "links/nimba/forms/big_m_form.h"

#include <utility>

#include "links/nimba/forms/big_m_rows.h"
#include "links/nimba/forms/product_form.h"
#include "links/nimba/forms/row_writer.h"
#include "links/nimba/incumbent.h"
#include "links/nimba/linear/linear.h"
#include "links/nimba/point_evaluation.h"
#include "links/nimba/relations/bound_propagation.h"
#include "links/nimba/relations/piecewise_linear.h"
#include "links/nimba/rows/careful_sum.h"
#include "links/nimba/rows/comparisons.h"
#include "links/nimba/rows/integer_rows.h"
#include "links/nimba/rows/nonlinear.h"
#include "links/nimba/tolerances.h"
#include "numerics/scalar_codes.h"

namespace karst::nimba {
namespace {

// Bounds that follow from rows have their rounding errors, and would make binary columns necessary that
// aren't. One that isn't near a short decimal is made clearly wider.
double settled(double value, int side) {
  // A limit of 2.9999999999996 becomes 3. With 1/3, side 1 makes it a little larger and side -1 a
  // little smaller, so that the limit errs outwards; side 0 leaves it as it is.
  const double shown = std::round(value * 1e6) / 1e6;
  return isNear(shown, value, 1e-11) ? shown : value + side * CLEARLY * std::abs(value);
}

// What becomes of terms that no linear rows can hold.
enum class Style {
  BigM,      // binary columns hold them
  Epigraph,  // they stay functions
  Cones,     // the same, but roots that are penalised become columns, too
};

// Writes one form. It keeps references to the model and the form, so both must outlive it, and its
// fields are filled step by step by write(), which is meant to run once for each object.
class BigMWriter {
 public:
  // hasFunctions_ is computed from relations_, so relations_ has to be declared before it. The
  // styles that keep functions ask for complete origins because asWritten() throws for a variable
  // that has none.
  BigMWriter(const NBmodel& model, BigMForm& form, Style style, double gap = 0)
      : model_(model),
        form_(form),
        style_(style),
        gap_(gap),
        relations_(relationsOf(model, model.data, style == Style::BigM ? Origins::Known : Origins::Complete)),
        hasFunctions_(std::ranges::any_of(relations_.relations,
                                          [&](const Relation& relation) { return isFunction(relation); })) {}

  // False where that can't be written, or nothing changes.
  bool write(bool relax) {
    // From here on, row i of the relations is row i of the model. held_, defined_ and writeRows()
    // all count on that.
    relations_.rows.resize(model_.data.rows);  // the functions imply the others
    if (!findLimits()) return false;
    findFunctions();
    findSides(relax);
    ModelData& data = form_.model.data;
    // Columns are the first variables, so the front part of each box has the limits of the model's
    // columns.
    const Box declared(declared_.begin(), declared_.begin() + data.columns),
        known(box_.begin(), box_.begin() + data.columns);
    BigMRows rows(data, declared, known, gap_);
    // The rows are local to this call, so everything that reaches them through rows_, such as
    // valueOf() and columnFor(), may only run while write() does.
    rows_ = &rows;
    values_.resize(relations_.variables());
    for (int j = 0; j < relations_.columns; ++j) values_[j] = variable(j);
    try {
      // Variables behind the columns that no relation defines can't be worked out from others.
      // They are kept as written, or end the attempt if their origin isn't known.
      for (int variable = relations_.columns; variable < relations_.variables(); ++variable)
        if (isUsed_[variable] && !relationOf(variable)) values_[variable] = asWritten(variable);
      // Functions that say the same as their argument leave no relation.
      bool isChanged = std::ranges::all_of(relations_.relations, [](const Relation& relation) {
        return relation.kind == Relation::Sum;
      });
      // Relations must be listed after those that give their arguments, since values_ is read for
      // the arguments here. findFunctions() needs the same order, and passSides() goes through it
      // backwards.
      for (const Relation& relation : relations_.relations) {
        // Nothing in the form reads this value, so it gets no rows or columns. passToArguments()
        // has marked whatever a used value is built from.
        if (!isUsed_[relation.result]) continue;
        // columnFor() makes written_ grow for each function that is kept. If the count is the same
        // afterwards, the relation has become linear and the form differs from the model. A
        // product that stays a quadratic term adds one and so counts as no change.
        const size_t functions = written_.size();
        values_[relation.result] = staysFunction(relation) ? asWritten(relation.result) : valueOf(relation);
        isChanged |= relation.kind != Relation::Sum && written_.size() == functions;
      }
      if (!isChanged) return false;
      rows.finish();
      writeRows();
    } catch (CannotWrite) {
      // The form may be half written by now. writtenForm() drops it when it gets false.
      return false;
    }
    form_.hasBinaries = rows.hasBinaries;
    form_.hasJumps = rows.hasJumps;
    return true;
  }

 private:
  // The function of one value that a variable is. That value is a variable, or a sum of several.
  struct Function {
    int base;  // a variable, or behind them one of bases_; -1 = constant
    // Maps the value of the base to that of the variable: {1, 0} is slope 1 and offset 0, which
    // makes a variable its own base. For a variable 2x + 3 the base is x and this is {2, 3}.
    PiecewiseLinear of;
  };

  bool isProduct(const Relation& relation) const {
    // A square counts as the product of a value with itself. It comes as a power with no second
    // argument, which productOf() recognises by the negative index.
    return relation.kind == Relation::Product ||
           (relation.kind == Relation::Univariate &&
            relations_.functions[relation.function] == UnivariateFunction::power(2));
  }

  // Whether it is neither piecewise linear nor a product.
  bool isFunction(const Relation& relation) const {
    // The kinds not named here, such as Largest, Choice or Sign, are left to valueOf(), which
    // finds linear rows for them or throws.
    return relation.kind == Relation::Quotient || relation.kind == Relation::LogMean ||
           (relation.kind == Relation::Univariate && !isProduct(relation) &&
            relations_.functions[relation.function] != UnivariateFunction::size());
  }

  // Whether a relation is left as it is written.
  bool staysFunction(const Relation& relation) const {
    if (style_ == Style::BigM) return isFunction(relation);
    // A value held from above may not lie above what it stands for, one held from below not under
    // it. Where |x| is minimised, below is enough: r >= x and r >= -x are linear, and the cost
    // pulls r down to the larger one. These sides must be complete before this is asked, which the
    // backward order in passSides() ensures.
    const Sides sides = sides_[relation.result];
    if (relation.kind == Relation::Sum) return false;
    // Linear rows can hold a convex bend from below and a concave one from above. A jump, or a
    // bend that is needed on its other side, would take binary columns, so the function stays.
    if (const std::optional<PiecewiseLinear::Restriction> restriction = restrictionOf(relation))
      return std::ranges::any_of(restriction->breakpoints,
                                 [&](const PiecewiseLinear::Breakpoint& breakpoint) {
                                   return breakpoint.jump != 0 || (breakpoint.turn * sides).above;
                                 });
    switch (relation.kind) {
      case Relation::Univariate:
        // A size that is only held from below is replaced by linear rows in both styles, a root
        // only with cones: r >= sqrt(x*x + y*y) is a cone, while r <= sqrt(x*x + y*y) isn't
        // convex.
        return sides.above || !(relations_.functions[relation.function] == UnivariateFunction::size() ||
                                (style_ == Style::Cones && isRoot(relation)));
      case Relation::Largest:
        return sides.above || relations_.isIntegral[relation.result];
      case Relation::Smallest:
        return sides.below || relations_.isIntegral[relation.result];
      default:
        return true;
    }
  }
  bool isRoot(const Relation& relation) const {
    return relation.kind == Relation::Univariate &&
           relations_.functions[relation.function] == UnivariateFunction::power(0.5);
  }

  // A column that stands for a function until the rows are written.
  LinearForm columnFor(int variable, WrittenFunction function) {
    // The column is a placeholder: written_ remembers its function under the column's number, and
    // writeRows() leaves the column out and hands the function to the row writer.
    const LinearForm column = rows_->addColumn('C', declared_[variable], box_[variable]);
    written_[column.terms[0].column] = std::move(function);
    return column;
  }
  LinearForm asWritten(int variable) {
    const auto origin = relations_.origins.find(variable);
    if (origin == relations_.origins.end()) throw CannotWrite{};
    return columnFor(variable, {origin->second, {}, {}});
  }

  // What the columns have of their own, and what all rows leave to each variable.
  bool findLimits() {
    constexpr int passes = 1000;  // a limit may follow from period to period
    // box_ goes on to take in what the rows say, while declared_ is only tightened by the
    // relations at the end. definedBy() and findSides() need the latter: limits drawn from a row
    // can't show whether that row may be relaxed.
    declared_ = box_ = relations_.box;
    takeLimitsOfSums();
    if (!BoundPropagator(relations_).tighten(box_, UNLIMITED, passes)) {
      // A form that has no solution proves that the model has none, so it is written with wider limits.
      box_ = relations_.box;
      // The second attempt does without the limits from takeLimitsOfSums(). If it fails as well,
      // there is no form.
      if (!BoundPropagator(relations_).tighten(box_, UNLIMITED, passes)) return false;
    }
    for (size_t i = 0; i < box_.size(); ++i) {
      const auto [low, high] = relations_.box[i];
      Interval& values = box_[i];
      // A variable with a single value must keep it. Moving its two ends apart would turn a fixed
      // value into a range, and other code asks isNumber() to choose simpler rows.
      const int outwards = values.isNumber() ? 0 : 1;
      // Limits that propagation didn't change are the given ones and are neither rounded nor
      // widened.
      if (values.low != low) values.low = settled(values.low, -outwards);
      if (values.high != high) values.high = settled(values.high, outwards);
    }
    Relations alone = relations_;
    alone.rows.clear();
    return BoundPropagator(alone).tighten(declared_, UNLIMITED, 1);
  }

  // A sum that a row limits can't reach what its columns could together.
  void takeLimitsOfSums() {
    // Rows and sums meet under a common key. With the row x + 2y <= 5 and the sum 2x + 4y + 1,
    // both have the key of x + 2y; its upper limit 5 is multiplied by 2 and the constant is added,
    // so the sum is at most 11.
    std::map<Sum, Interval> limits;
    for (const Relation& relation : relations_.relations)
      if (relation.kind == Relation::Sum && relation.terms.size() > 1) limits[withoutFactor(relation.terms)];
    if (limits.empty()) return;
    for (const BoundedRow& row : relations_.rows)
      if (row.terms.size() > 1)
        if (const auto sum = limits.find(withoutFactor(row.terms)); sum != limits.end())
          sum->second = common(sum->second, (1 / row.terms[0].coefficient) * Interval{row.low, row.high});
    for (const Relation& relation : relations_.relations) {
      if (relation.kind != Relation::Sum || relation.terms.size() < 2) continue;
      const Interval values = relation.terms[0].coefficient * limits[withoutFactor(relation.terms)];
      Interval& own = box_[relation.result];
      own = common(own, {values.low + relation.constant, values.high + relation.constant});
    }
  }

  void findFunctions() {
    functions_.reserve(relations_.variables());
    // Each variable starts as its own base. The relations then replace this in order, so
    // functionOf() finds the final functions of its arguments.
    for (int i = 0; i < relations_.variables(); ++i) functions_.push_back({i, {1, 0}});
    for (const Relation& relation : relations_.relations) functions_[relation.result] = functionOf(relation);
    baseLimits_.resize(bases_.size());
    for (const Relation& relation : relations_.relations) {
      const Function& function = functions_[relation.result];
      // A sum that serves as a base is no variable and has no limits in box_. They are worked out
      // backwards from results that are straight functions of it: if 2b + 1 lies in [1, 7], b lies
      // in [0, 3].
      if (function.base < relations_.variables() || !function.of.isStraight()) continue;
      const auto [slope, offset] = function.of.first();
      Interval& limits = baseLimits_[function.base - relations_.variables()];
      const Interval values = box_[relation.result];
      limits = common(limits, (1 / slope) * Interval{values.low - offset, values.high - offset});
    }
  }

  Function functionOf(const Relation& relation) {
    // The answer for a relation that can't be put as a function of one base. Its result becomes a
    // base itself, so relations further on can still be functions of it.
    const Function own{relation.result, {1, 0}};
    const auto of = [&](int variable) -> const Function& { return functions_[variable]; };
    // The base of all these variables, if it is the same one.
    const auto baseOf = [&](std::initializer_list<int> variables) -> std::optional<int> {
      // Constants have the base -1 and go with any other, so the largest of x and 3 is a function
      // of x, while that of x and y gives nothing. If all are constant, -1 is returned, which is
      // not the same as nothing.
      int base = -1;
      for (const int variable : variables) {
        if (of(variable).base < 0) continue;
        if (base >= 0 && base != of(variable).base) return {};
        base = of(variable).base;
      }
      return base;
    };
    switch (relation.kind) {
      case Relation::Sum:
        return sumOf(relation);
      case Relation::Sign:
        return {of(relation.first).base, PiecewiseLinear::sign(of(relation.first).of)};
      case Relation::Zero:
        return {of(relation.first).base, PiecewiseLinear::zero(of(relation.first).of)};
      case Relation::Univariate: {
        if (relations_.functions[relation.function] != UnivariateFunction::size()) return own;
        // |f| is the larger of f and -f, which keeps it a function of the same base.
        PiecewiseLinear minus(0, 0);
        minus.add(-1, of(relation.first).of);
        return {of(relation.first).base, PiecewiseLinear::largest(of(relation.first).of, minus)};
      }
      case Relation::Largest:
      case Relation::Smallest: {
        const std::optional<int> base = baseOf({relation.first, relation.second});
        if (!base) return own;
        if (relation.kind == Relation::Largest)
          return {*base, PiecewiseLinear::largest(of(relation.first).of, of(relation.second).of)};
        PiecewiseLinear result = of(relation.first).of;  // a + b - the largest
        result.add(1, of(relation.second).of);
        result.add(-1, PiecewiseLinear::largest(of(relation.first).of, of(relation.second).of));
        return {*base, result};
      }
      case Relation::Choice: {
        const std::optional<int> base = baseOf({relation.first, relation.second, relation.third});
        // A binary column may be a condition: between 0 and 1 its function is neither true nor false.
        if (!base || !of(relation.first).of.isStep()) return own;
        return {*base, PiecewiseLinear::choice(of(relation.first).of, of(relation.second).of,
                                               of(relation.third).of)};
      }
      default:
        return own;
    }
  }

  Function sumOf(const Relation& relation) {
    // Starts as a constant and takes on the first base that a term has. |x| + 2x remains a
    // function of x alone, with slope 1 below 0 and 3 above; x + y has two bases and becomes a new
    // base.
    Function result{-1, {0, relation.constant}};
    bool hasOneBase = true;
    for (const LinearTerm& term : relation.terms) {
      const int base = functions_[term.column].base;
      hasOneBase &= result.base < 0 || base < 0 || base == result.base;
      if (base >= 0) result.base = base;
    }
    if (hasOneBase) {
      for (const LinearTerm& term : relation.terms)
        result.of.add(term.coefficient, functions_[term.column].of);
      return result;
    }
    // Sums that only differ by a factor are the same value.
    const auto [place, isNew] =
        knownBases_.try_emplace(withoutFactor(relation.terms), static_cast<int>(bases_.size()));
    // The first sum with this key sets the scale of the base. If that was 2x + 4y, a later x + 2y
    // + 3 gets slope 0.5 and offset 3, and both share the same breakpoints, limits and binary
    // columns where these are needed.
    if (isNew) bases_.push_back(relation.terms);
    const double slope = relation.terms[0].coefficient / bases_[place->second][0].coefficient;
    // Bases that are sums are numbered behind all variables; limitsOfBase() and termsOfBase()
    // subtract that again.
    return {relations_.variables() + place->second, {slope, relation.constant}};
  }

  // Equal for sums that only differ by a factor.
  using Sum = std::vector<std::pair<int, double>>;
  static Sum withoutFactor(const std::vector<LinearTerm>& terms) {
    Sum sum;
    // The quotients are shortened because their last digits may differ between sums that are meant
    // to be equal. The order of the terms is part of the key, so equal sums need their terms in
    // the same order.
    for (const LinearTerm& term : terms)
      sum.emplace_back(term.column, shortened(term.coefficient / terms[0].coefficient));
    return sum;
  }

  Interval limitsOfBase(int base) const {
    return base < relations_.variables() ? box_[base] : baseLimits_[base - relations_.variables()];
  }
  std::vector<LinearTerm> termsOfBase(int base) const {
    return base < relations_.variables() ? std::vector<LinearTerm>{{base, 1}}
                                         : bases_[base - relations_.variables()];
  }

  // Nothing where the relation is better written by itself.
  std::optional<PiecewiseLinear::Restriction> restrictionOf(const Relation& relation) const {
    const Function& function = functions_[relation.result];
    // A result that is its own base would only be described as itself, so it has to be written by
    // its kind.
    if (relation.kind == Relation::Sum || function.base == relation.result) return {};
    if (function.base < 0) return function.of.restrictedTo({});
    // The terms of a long sum would stand in several rows.
    constexpr size_t shortSum = 2;
    if (relation.kind == Relation::Univariate && termsOfBase(function.base).size() > shortSum) return {};
    const Interval limits = limitsOfBase(function.base);
    // With a single value left for the base there is no range to restrict the function to.
    if (!(limits.low < limits.high)) return {};
    return function.of.restrictedTo(limits);
  }

  // The values whose largest, or smallest, it is.
  std::vector<int> argumentsOf(const Relation& relation) const {
    // Nested relations of one kind are opened up: the largest of (the largest of a and b) and c
    // gives a, b, c. The second argument is pushed first so that the first one is taken first and
    // the order stays as written.
    std::vector<int> arguments, open{relation.second, relation.first};
    while (!open.empty()) {
      const int variable = open.back();
      open.pop_back();
      const Relation* inner = relationOf(variable);
      // An inner relation that is a function of another base is kept whole, since restrictionOf()
      // may write it better. The ones opened up here get no sides from this relation, so they cost
      // no rows unless something else uses them.
      if (inner && inner->kind == relation.kind && functions_[variable].base == variable)
        open.insert(open.end(), {inner->second, inner->first});
      else if (std::find(arguments.begin(), arguments.end(), variable) == arguments.end())
        arguments.push_back(variable);
    }
    return arguments;
  }
  const Relation* relationOf(int variable) const {
    // Columns and variables without a relation give null. place_ is filled by findSides(), so this
    // can't be used before it.
    return variable < relations_.columns || place_[variable] < 0 ? nullptr
                                                                 : &relations_.relations[place_[variable]];
  }

  // Equations that define a column are held on one side only as long as nothing gains by the other one.
  void findSides(bool relax) {
    place_.assign(relations_.variables(), -1);
    for (size_t i = 0; i < relations_.relations.size(); ++i)
      place_[relations_.relations[i].result] = static_cast<int>(i);
    // The column -1 marks a row that defines nothing and is held on both sides. Without `relax`
    // that is every row.
    defined_.assign(relations_.rows.size(), {-1, 0});
    if (relax)
      for (int i = 0; i < model_.data.rows; ++i) defined_[i] = definedBy(relations_.rows[i]);
    held_.assign(relations_.rows.size(), Sides::both());
    for (size_t i = 0; i < held_.size(); ++i)
      if (defined_[i].column >= 0) held_[i] = {};
    // Holding one more row asks for more sides of its other terms, which may make further rows
    // necessary, so everything is passed again until nothing changes. held_ only gains sides, as
    // the old ones are always taken over, and so this ends.
    for (bool changed = true; std::exchange(changed, false);) {
      passSides();
      for (size_t i = 0; i < held_.size(); ++i) {
        if (defined_[i].column < 0) continue;
        // The value that the column stands for may not go beyond its own limits either.
        const Interval rest = restOf(relations_.rows[i], defined_[i]), own = declared_[defined_[i].column];
        Sides needed = sides_[defined_[i].column];
        // Take x = y + z where x is at most 4 but y + z can reach 6. Even if nothing else needs x,
        // the row must keep x from being below y + z, or the limit of 4 would no longer apply to y
        // + z.
        needed |= {own.low > rest.low, own.high < rest.high};
        // Turns sides of the column into sides of the row. In y + z - x = 0, holding x from below
        // means holding the row from above, as the coefficient of x is negative.
        needed = defined_[i].coefficient * needed;
        needed |= held_[i];
        changed |= needed.above != held_[i].above || needed.below != held_[i].below;
        held_[i] = needed;
      }
    }
    // postsolve() needs these equations to move each such column back onto the value that it
    // stands for.
    for (int i = 0; i < model_.data.rows; ++i)
      if (defined_[i].column >= 0 && !(held_[i].above && held_[i].below))
        form_.relaxed.push_back({i, defined_[i]});
  }

  // What an equation leaves to the column that it defines.
  Interval restOf(const BoundedRow& row, const LinearTerm& defined) const {
    // Needs a row with equal limits, hence only `low`. For x - 2y = 3 with y in [0, 1], x is left
    // with [3, 5].
    Interval rest{row.low, row.low};
    for (const LinearTerm& term : row.terms)
      if (term.column != defined.column) rest = rest + -term.coefficient * declared_[term.column];
    return (1 / defined.coefficient) * rest;
  }

  // The column that an equation defines, if it can take all values that this may give.
  LinearTerm definedBy(const BoundedRow& row) const {
    if (row.low != row.high) return {-1, 0};
    const bool isNonlinear = std::any_of(row.terms.begin(), row.terms.end(), [&](const LinearTerm& term) {
      return term.column >= relations_.columns;
    });
    for (const LinearTerm& term : row.terms) {
      // An integral column can't take every value that the rest of the row gives, and variables
      // behind the columns have relations of their own.
      if (term.column >= relations_.columns || relations_.isIntegral[term.column]) continue;
      const Interval rest = restOf(row, term), own = declared_[term.column];
      if (own.isNumber()) continue;
      if (own.low <= rest.low && own.high >= rest.high) return term;
      // For a row with nonlinear terms, it is enough that the column has room on one side. Its
      // limit on the other side makes findSides() hold the row there.
      if (isNonlinear && (own.low <= rest.low || own.high >= rest.high)) return term;
    }
    return {-1, 0};
  }

  void passSides() {
    sides_.assign(relations_.variables(), {});
    isInside_.assign(relations_.variables(), false);
    isUsed_.assign(relations_.variables(), false);
    const ModelData& data = model_.data;  // sets and matrices hold their columns on both sides
    for (const SemiContinuous& semi : data.semiContinuous) sides_[semi.column] = Sides::both();
    for (const SpecialSet& set : data.sets)
      for (const int column : set.columns) sides_[column] = Sides::both();
    for (const SemidefiniteMatrix& matrix : data.matrices)
      for (const SemidefiniteMatrix::Element& element : matrix.elements)
        sides_[element.column] = Sides::both();
    for (const LinearTerm& term : relations_.objective) {
      // The cost is minimised, so a term with a positive coefficient gains by being too small and
      // is needed from below, the second entry of Sides. A negative coefficient turns this round.
      sides_[term.column] |= term.coefficient * Sides{false, true};
      isUsed_[term.column] = true;
    }
    for (size_t i = 0; i < relations_.rows.size(); ++i) {
      const BoundedRow& row = relations_.rows[i];
      // A row whose sum is held from above has terms that gain by being too small.
      const Sides sides{row.low > -UNLIMITED && held_[i].below, row.high < UNLIMITED && held_[i].above};
      for (const LinearTerm& term : row.terms) {
        // The defined column gets no sides from its own equation. Otherwise a row once held would
        // keep asking for itself instead of following what the rest of the model needs. The column
        // is still used, since it stands in the row.
        if (term.column != defined_[i].column) sides_[term.column] |= term.coefficient * sides;
        if (sides.any()) isUsed_[term.column] = true;
      }
    }
    // Going backwards, all relations that use a result have passed their sides on before the
    // result passes them to its own arguments.
    for (size_t i = relations_.relations.size(); i-- > 0;)
      if (const Relation& relation = relations_.relations[i]; sides_[relation.result].any())
        passToArguments(relation);
  }

  void passToArguments(const Relation& relation) {
    const Sides sides = sides_[relation.result];
    // The arguments of a function that stays are part of its original text, so their values
    // needn't be built for it.
    const bool isUsed = isUsed_[relation.result] && (style_ == Style::BigM || !staysFunction(relation));
    const auto pass = [&](int variable, const Sides& wanted) {
      if (variable < 0) return;
      sides_[variable] |= wanted;
      isInside_[variable] = true;
      if (isUsed) isUsed_[variable] = true;
    };
    const auto signOf = [](const Interval& values) {
      return values.low >= 0 ? 1 : values.high <= 0 ? -1 : 0;
    };
    const auto byRange = [&](const Interval& values) {
      const int sign = signOf(values);
      return sign != 0 ? sign * sides : Sides::both();
    };
    if (const std::optional<PiecewiseLinear::Restriction> restriction = restrictionOf(relation)) {
      const int base = functions_[relation.result].base;
      if (base < 0) return;
      // A function that rises throughout passes the sides on as they are, one that falls turns
      // them round, and one that does both needs its base on both sides. |x| on [1, 2] only rises;
      // on [-1, 2] it has slope -1 and then 1.
      bool rises = restriction->start.slope > 0, falls = restriction->start.slope < 0;
      double slope = restriction->start.slope;
      for (const PiecewiseLinear::Breakpoint& breakpoint : restriction->breakpoints) {
        slope += breakpoint.turn;
        // Slopes are added up turn by turn, so a flat piece may come out as a tiny number. The
        // margin keeps that from counting as a rise or fall.
        rises |= slope > 1e-12 || breakpoint.jump > 0;
        falls |= slope < -1e-12 || breakpoint.jump < 0;
      }
      for (const LinearTerm& term : termsOfBase(base))
        pass(term.column, rises && falls ? Sides::both() : term.coefficient * ((falls ? -1 : 1) * sides));
      return;
    }
    switch (relation.kind) {
      case Relation::Sum:
        for (const LinearTerm& term : relation.terms) pass(term.column, term.coefficient * sides);
        return;
      case Relation::Largest:
      case Relation::Smallest:
        for (const int argument : argumentsOf(relation)) pass(argument, sides);
        return;
      case Relation::Choice: {
        // A branch that the condition can never pick gets no sides. valueOf() doesn't read it
        // either when the condition is fixed.
        const Interval truth = box_[relation.first];
        if (truth.high > 0) pass(relation.second, sides);
        if (truth.low < 1) pass(relation.third, sides);
        // A fixed condition gets an equation in valueOf(), hence both sides. Otherwise its
        // direction follows from the branches: if the second is never below the third, a larger
        // condition gives a larger result.
        pass(relation.first,
             truth.isNumber() ? Sides::both() : byRange(box_[relation.second] - box_[relation.third]));
        return;
      }
      case Relation::Sign:
        return pass(relation.first, sides);
      case Relation::Product:
        // x * y rises with x where y can't be negative and falls where y can't be positive. If y
        // can have either sign, x is needed on both sides.
        pass(relation.first, byRange(box_[relation.second]));
        pass(relation.second, byRange(box_[relation.first]));
        return;
      case Relation::Univariate:
        if (isRoot(relation)) return pass(relation.first, sides);
        [[fallthrough]];
      // How the result moves with these arguments isn't known here, so both sides are asked for.
      // pass() ignores the negative index of a missing second argument.
      default:
        pass(relation.first, Sides::both());
        pass(relation.second, Sides::both());
    }
  }

  LinearForm lineOf(double constant, const std::vector<LinearTerm>& terms) const {
    LongSum sum{constant};
    for (const LinearTerm& term : terms) sum.add(term.coefficient, values_[term.column]);
    return sum.total();
  }

  // Limits are known from the relations and from the columns that the value is now made of.
  // Narrower ones let the rows do with smaller factors.
  Interval limitsOf(int variable) const { return common(box_[variable], rows_->limitsOf(values_[variable])); }

  LinearForm valueOf(const Relation& relation) {
    const Sides sides = sides_[relation.result];
    // Comes before the choice by kind: a nested expression of one base needs only the breakpoints
    // of the whole, not rows for each of its parts.
    if (const std::optional<PiecewiseLinear::Restriction> restriction = restrictionOf(relation))
      return valueOf(*restriction, functions_[relation.result].base, sides);
    const LinearForm& first = relation.first >= 0 ? values_[relation.first] : LinearForm{};
    const Interval result = box_[relation.result];
    switch (relation.kind) {
      case Relation::Sum:
        return lineOf(relation.constant, relation.terms);
      case Relation::Univariate:
        if (style_ == Style::Cones && isRoot(relation)) return rows_->root(first);
        if (isProduct(relation)) return productOf(relation);
        // A size is twice what is above 0, less the value itself.
        return sum(scaled(-1, first), 2, rows_->positivePart(first, limitsOf(relation.first), sides));
      case Relation::Largest:
      case Relation::Smallest: {
        // The smallest is minus the largest of the negated lines: for 2 and 5, the largest of -2
        // and -5 is -2, which gives 2. The sides turn round with the sign.
        const double sign = relation.kind == Relation::Largest ? 1 : -1;
        std::vector<LinearForm> lines;
        for (const int argument : argumentsOf(relation)) lines.push_back(scaled(sign, values_[argument]));
        return scaled(sign, rows_->largest(lines, sign * sides));
      }
      case Relation::Choice: {
        // With the condition fixed, an equation holds it at its value, because that may follow
        // from rows and not from the condition itself. The result is then just the branch that is
        // picked.
        if (const Interval truth = box_[relation.first]; truth.isNumber()) {
          rows_->hold(sum(first, -1, {truth.low, {}}), 'E');
          return values_[truth.low != 0 ? relation.second : relation.third];
        }
        // Written as no + condition * (yes - no): with 7 and 4, the result is 4 + 3 * condition,
        // so only one product with the switch is needed.
        const LinearForm &yes = values_[relation.second], &no = values_[relation.third];
        return sum(no, 1, rows_->timesSwitch(sum(yes, -1, no), first, sides));
      }
      case Relation::Sign:
        return rows_->isOver(first, limitsOf(relation.first), true, sides, result);
      case Relation::Zero: {
        // One switch is 1 from 0 on, the other only above 0, so their difference is 1 exactly at
        // 0: it is 0 - 0 below, 1 - 0 at 0 and 1 - 1 above. The row rules out 0 - 1, which would
        // give -1.
        const Interval limits = limitsOf(relation.first);
        const LinearForm isLeast = rows_->isOver(first, limits, true, Sides::both()),
                         isAbove = rows_->isOver(first, limits, false, Sides::both());
        rows_->hold(sum(isLeast, -1, isAbove), 'G');
        return sum(isLeast, -1, isAbove);
      }
      case Relation::Integral:
        return rows_->wholeBelow(first, result);
      case Relation::Product:
        return productOf(relation);
      default:
        throw CannotWrite{};
    }
  }

  // What the function is at first, and what each breakpoint adds.
  LinearForm valueOf(const PiecewiseLinear::Restriction& restriction, int base, Sides sides) {
    if (base < 0) return {restriction.start.offset, {}};
    const LinearForm line = lineOf(0, termsOfBase(base));
    const Interval limits = limitsOfBase(base);
    rows_->holdWithin(line, restriction.holds);
    // Starts from the leftmost piece and adds what changes at each breakpoint. For |x| on [-1, 2]
    // that is -x at first and a turn of 2 at 0, so -x + 2 * (the part of x above 0): 1 at x = -1
    // and 2 at x = 2.
    LongSum value{restriction.start.offset};
    value.add(restriction.start.slope, line);
    for (const PiecewiseLinear::Breakpoint& breakpoint : restriction.breakpoints) {
      const LinearForm beyond = sum(line, -breakpoint.at, {1, {}});
      const Interval range{limits.low - breakpoint.at, limits.high - breakpoint.at};
      // A slope that changes here as well needs to know exactly.
      if (breakpoint.jump != 0)
        value.add(breakpoint.jump,
                  rows_->isOver(beyond, range, breakpoint.isBehind,
                                breakpoint.turn == 0 ? breakpoint.jump * sides : Sides::both()));
      if (breakpoint.turn != 0)
        value.add(breakpoint.turn,
                  rows_->positivePart(beyond, range, breakpoint.turn * sides, breakpoint.isBehind));
    }
    return value.total();
  }

  // Products that nothing else depends on stay quadratic terms, unless there are other functions, too.
  LinearForm productOf(const Relation& relation) {
    const bool isSquare = relation.second < 0;
    LinearForm first = values_[relation.first], second = isSquare ? first : values_[relation.second];
    // A factor that has become a constant leaves a linear line, so no function is kept and write()
    // counts the relation as changed.
    if (first.isConstant()) return scaled(first.constant, second);
    if (second.isConstant()) return scaled(second.constant, first);
    if (isInside_[relation.result] || hasFunctions_)
      if (const auto product = rows_->product(first, second, sides_[relation.result])) return *product;
    constexpr size_t most = 16;  // pairs
    // Multiplying out gives a term for each pair. Factors with 5 and 4 terms would give 20, so
    // each gets a column of its own and the product has one pair; a square of 4 terms, with 16, is
    // still multiplied out.
    if (first.terms.size() * second.terms.size() > most) {
      first = rows_->columnOf(first);
      if (!isSquare) second = rows_->columnOf(second);
    }
    return columnFor(relation.result, {{}, first, isSquare ? LinearForm{} : second});
  }

  // The rows as code, from which the form is loaded.
  void writeRows() {
    ModelData& data = form_.model.data;
    std::vector<int> columns(data.columns);
    int count = 0;
    // Moves the columns up over the placeholders and notes their new numbers. If column 2 of four
    // is one, column 3 becomes 2. Writing in place works because `count` never passes j.
    // Placeholders are added behind the model's columns, so those keep their numbers, which
    // postsolve() counts on.
    for (int j = 0; j < data.columns; ++j) {
      columns[j] = count;
      if (written_.contains(j)) continue;
      data.columnType[count] = data.columnType[j];
      data.lower[count] = data.lower[j];
      data.upper[count++] = data.upper[j];
    }
    data.columns = count;
    data.columnType.resize(count), data.lower.resize(count), data.upper.resize(count);
    data.code = {};
    RowWriter writer(data.code, written_, std::move(columns));
    // The relations have their cost as something to minimise, so it is multiplied by the sense to
    // become the model's own objective again.
    LinearForm cost = scaled(data.sense, lineOf(relations_.constant, relations_.objective));
    cost.constant += data.constant;
    data.code.objective = writer.write(cost);
    data.rowType.clear();
    const auto add = [&](char type, const LinearForm& line, int squared) {
      data.rowType.push_back(type);
      data.code.rows.push_back(writer.write(line, squared));
    };
    for (size_t i = 0; i < relations_.rows.size(); ++i) {
      const BoundedRow& row = relations_.rows[i];
      const bool above = row.high < UNLIMITED && held_[i].above,
                 below = row.low > -UNLIMITED && held_[i].below;
      // A row that needn't be held stays as an empty equation, 0 = 0. Leaving it out would shift
      // the numbers of the rows after it, on which postsolve() and the matrices depend.
      if (!above && !below)
        add('E', {}, -1);
      else
        add(!below ? 'L' : !above ? 'G' : 'E', lineOf(above ? -row.high : -row.low, row.terms), -1);
    }
    for (const BigMRows::Row& row : rows_->rows) add(row.type, row.line, row.squared);
    const Instructions& given = model_.data.code;
    // Rows with matrices are copied word for word from the given model in place of what the writer
    // made of them. Their column numbers still fit, as the model's columns haven't moved.
    for (const SemidefiniteMatrix& matrix : model_.data.matrices) {
      const CodeSpan& place = given.rows[matrix.row];
      data.code.rows[matrix.row] = {static_cast<int>(data.code.words.size()), place.length};
      data.code.words.insert(data.code.words.end(), given.words.begin() + place.start,
                             given.words.begin() + place.start + place.length);
    }
    data.rows = static_cast<int>(data.rowType.size());
  }

  const NBmodel& model_;
  BigMForm& form_;
  const Style style_;
  const double gap_;
  Relations relations_;
  const bool hasFunctions_;
  // By variable. declared_ follows from the limits of the columns alone, box_ from the rows as
  // well.
  Box declared_, box_;
  std::vector<Function> functions_;             // by variable
  std::vector<std::vector<LinearTerm>> bases_;  // sums that are the one value of some functions
  std::map<Sum, int> knownBases_;
  // By index in bases_, so without the offset that a Function's base has.
  Box baseLimits_;
  std::vector<int> place_;                  // by variable: its relation, or -1
  std::vector<LinearTerm> defined_;         // by row: the column that it defines, or -1
  std::vector<Sides> held_;                 // by row
  // By variable: on which sides its value must be right. Rebuilt by each passSides(), with held_
  // as the input.
  std::vector<Sides> sides_;                // by variable
  std::vector<bool> isInside_;              // by variable: whether it is an argument of a relation
  std::vector<bool> isUsed_;                // by variable: whether its value stands in the form
  std::map<int, WrittenFunction> written_;  // by column that stands for one
  BigMRows* rows_ = nullptr;
  std::vector<LinearForm> values_;  // by variable
};

// What kinds of functions there are.
struct Functions {
  bool piecewiseLinear = false, roots = false, others = false;
};

Functions functionsOf(const NBmodel& model) {
  Functions found;
  if (!model.nonlinear) return found;
  for (const RowFunction& function : model.nonlinear->functions)
    for (const ExpressionNode& node : function.nodes) {
      found.piecewiseLinear |= node.kind == ExpressionNode::Choice;
      found.others |= node.kind == ExpressionNode::User;
      // Sets one flag for each function: any that isn't curved counts as piecewise linear, a
      // square root as a root, and the rest as others.
      if (node.kind != ExpressionNode::Function) continue;
      (node.function->pieces != Pieces::Curved         ? found.piecewiseLinear
       : node.function->scalarCode == ScalarCode::SQRT ? found.roots
                                                       : found.others) = true;
    }
  return found;
}

// A problem whose products all have a binary factor, as a linear one.
bool writeProducts(BigMForm& form) {
  ModelData& data = form.model.data;
  // The tightened limits go into a copy, so that they serve as known limits without replacing the
  // form's own.
  ModelData region = data;
  if (!tightenByFunctions(form.model, region) || !writeOutProducts(data, region)) return false;
  form.hasProducts = true;
  return true;
}

std::optional<BigMForm> writtenForm(const NBmodel& model, Style style, bool relax, double gap = 0) {
  // The form starts as a copy of the model and is then rewritten in place. Loading comes last,
  // since it reads the code that write() has made.
  BigMForm form(model);
  if (!BigMWriter(model, form, style, gap).write(relax)) return {};
  form.isEpigraph = style != Style::BigM;
  dropText(form.model.data);
  if (!form.load(true)) return {};
  // If no nonlinear functions are left after loading, the code has done its work and the plain
  // data describe the form.
  if (!form.model.nonlinear) form.model.data.code = {};
  return form;
}

}  // namespace

bool hasPiecewiseLinearTerms(const NBmodel& model) {
  return functionsOf(model).piecewiseLinear;
}

std::optional<BigMForm> bigMForm(const NBmodel& model, double gap, bool relax) {
  const Functions functions = functionsOf(model);
  // With functions, there must be piecewise linear ones, or nothing but products. Without
  // functions, the only reason for a form is a quadratic part that isn't convex.
  if (model.nonlinear ? !functions.piecewiseLinear && (functions.roots || functions.others)
                      : model.data.quadratic.empty() || isConvex(model))
    return {};
  std::optional<BigMForm> form =
      model.nonlinear ? writtenForm(model, Style::BigM, relax, gap) : BigMForm(model);
  // The form is of no use if some piecewise linear term is left over.
  if (!form || functionsOf(form->model).piecewiseLinear) return {};
  // What remains nonconvex here is a purely quadratic form, and writeProducts() tries to make that
  // linear. If it can't, there is no form.
  if (form->model.nonlinear || form->model.data.quadratic.empty() || isConvex(form->model)) return form;
  if (!writeProducts(*form)) return {};
  form->model.data.code = {};
  dropText(form->model.data);
  if (!form->load(false)) return {};
  return form;
}

std::optional<BigMForm> epigraphForm(const NBmodel& model, bool relax) {
  if (!functionsOf(model).piecewiseLinear) return {};
  return writtenForm(model, Style::Epigraph, relax);
}

std::optional<BigMForm> secondOrderConeForm(const NBmodel& model) {
  const Functions functions = functionsOf(model);
  // Roots can turn into cones, but other curved functions would stay, and then the form would
  // still be nonlinear. The check at the end also turns down forms in which a root is needed from
  // above and so stayed.
  if (!functions.roots || functions.others) return {};
  std::optional<BigMForm> form = writtenForm(model, Style::Cones, true);
  return form && !form->model.nonlinear ? std::move(form) : std::nullopt;
}

bool BigMForm::postsolve(NBmodel& given) {
  Solution& found = model.solution;
  const ModelData& data = given.data;
  const std::vector<char>& types = model.data.columnType;
  found.addedRows = model.data.rows - data.rows;
  found.addedColumns = model.data.columns - data.columns;
  // The added columns stand behind the model's own, so counting starts after those.
  found.addedIntegers = static_cast<int>(std::count(types.begin() + data.columns, types.end(), 'B'));
  // An added row means nothing in the given model.
  if (found.errorRow >= data.rows) found.errorRow = -1;
  given.progress = model.progress;

  // An epigraph form with all equations intact has the same solutions in the model's columns, so
  // the solver's status can be taken over without a comparison.
  const bool isExact = isEpigraph && relaxed.empty();
  Incumbent best(given);
  // Whether the values are worth in the model what the solver said.
  const auto offer = [&](const std::vector<double>& values) {
    // Keeps the model's own columns and measures them in the given model. The sense makes a loss
    // positive either way: when maximising, 9.9 against a reported 10 is a loss of 0.1, and beyond
    // the tolerance the point doesn't confirm the result.
    Solution point;
    point.primal.assign(values.begin(), values.begin() + data.columns);
    // A column that a relaxed equation defines may lie beyond its value where that costs nothing.
    if (!relaxed.empty()) moveOntoEquations(given, relaxed, point);
    best.offer(point.primal);
    return data.sense * (best.objective() - found.objective) <= REACHED * scaleOf(found.objective);
  };
  bool holds = found.primal.empty() && found.status == NB_STATUS_INFEASIBLE;
  const bool isUnbounded = found.status == NB_STATUS_UNBOUNDED;
  // A binary column may be slightly off 0 or 1, and a large factor magnifies that: 1e-7 times 1e6
  // lets a row slip by 0.1. So the integers are fixed at whole values and the linear rest is
  // solved again before the point is measured.
  if (!found.primal.empty() && !isUnbounded && model.data.quadratic.empty() && !model.nonlinear &&
      isDiscrete(model.data)) {
    ModelData rest = fixIntegers(model.data, found.primal);
    substituteFixedIntegers(rest);
    if (Solution exact; solveUndisturbed(model, rest, exact)) holds = offer(exact.primal);
  }
  // Without that second solution, or if it falls short, the solver's own values get their chance.
  if (!found.primal.empty() && !holds) holds = offer(found.primal);
  // With an equation relaxed or a jump in the form, a ray of the form needn't be one of the model,
  // so an unbounded result isn't passed on.
  if (isUnbounded) holds = relaxed.empty() && !hasJumps;
  holds |= isExact && found.status != NB_STATUS_UNKNOWN;
  // The solver claims no optimum here, so any point that the given model accepts is enough, even
  // if it is worth less than reported.
  holds |= found.status == NB_STATUS_FEASIBLE && !best.isEmpty();

  Solution& solution = given.solution;
  // Cleared before the check, so a result that doesn't hold leaves no old values behind.
  solution = {};
  if (!holds) return false;
  static_cast<SolutionFigures&>(solution) = found;
  // Rows and columns have kept their places.
  if (isEpigraph && !found.dual.empty() && !found.reducedCost.empty()) {
    // Only the parts for the model's own rows and columns are taken; those for added ones stand
    // behind them.
    solution.dual.assign(found.dual.begin(), found.dual.begin() + data.rows);
    solution.reducedCost.assign(found.reducedCost.begin(), found.reducedCost.begin() + data.columns);
  }
  if (!best.isEmpty()) {
    best.copyTo(solution);
  } else if (isExact && !found.primal.empty()) {
    // No point was accepted as an incumbent, but an exact form's values are still the solver's
    // answer for the model. They are passed on and described as they are.
    solution.primal.assign(found.primal.begin(), found.primal.begin() + data.columns);
    describePoint(given, data, solution);
  }
  return true;
}

}  // namespace karst::nimba
