/*
 * Narrows the intervals of columns, including unbounded ones, to where the objective can still be
 * at most a cutoff. The constructor splits the objective into a constant and functions of one
 * column each, whose sum is never above it within the box. Then tighten gives a column the slack
 * left when the other parts are at their minima, and inverts its function to get an interval. The
 * constant uses the box as it is at construction, so it also holds for any smaller box.
 */
#include "links/nimba/global/growth_bounds.h"

#include <map>

#include "fast_paths/fast_paths.h"

namespace karst::nimba {
namespace {

// A separable underestimator of the objective: a sum of functions of one column each. Products are bounded by
// the inequality of weighted arithmetic and geometric means.
class SeparableUnderestimator {
 public:
  SeparableUnderestimator(const Relations& form, const Box& box)
      : form_(form), box_(box), constant_(form.constant) {
    relationOf_.assign(form.variables(), nullptr);
    for (const Relation& relation : form.relations) relationOf_[relation.result] = &relation;
    for (const LinearTerm& term : form.objective) add(term);
  }

  // False means that no point of the box reaches the cutoff; the box may then be partly narrowed.
  // True also covers cases where nothing could be concluded.
  bool tighten(double cutoff, Box& box) const {
    struct Column {
      int index;
      UnivariateFunction function;
      double least;
    };
    std::vector<Column> columns;
    double sum = constant_;
    for (const auto& [column, part] : parts_) {
      // A linear part adds its minimum to the sum, but its column isn't narrowed.
      if (part.powers.empty()) {
        sum += (part.slope * box[column]).low;
        continue;
      }
      std::vector<UnivariateFunction::Part> powers;
      for (const auto& [exponent, factor] : part.powers)
        if (factor != 0) powers.push_back({factor, UnivariateFunction::power(exponent)});
      const std::optional<UnivariateFunction> function =
          UnivariateFunction::sum(std::move(powers), part.slope, {});
      if (!function) return true;
      columns.push_back({column, *function, function->range(box[column]).low});
      sum += columns.back().least;
    }
    // If a part has no finite minimum, there is no usable limit on the others.
    if (!std::isfinite(sum)) return true;
    for (const Column& column : columns) {
      const double tolerance = 1e-9 * (std::abs(cutoff) + std::abs(sum) + std::abs(column.least) + 1);
      // For x^2 - 4x + y^2 with cutoff 5 and no bounds, the minima are -4 and 0: x^2 - 4x is at
      // most 5, so x lies in [-1, 5], and y^2 is at most 9, so y lies in [-3, 3]. The sum isn't
      // updated as columns narrow, which is weaker but still valid.
      const Interval left =
          column.function.inverse({-UNLIMITED, cutoff - (sum - column.least) + tolerance}, box[column.index]);
      if (!(left.low <= left.high)) return false;
      Interval& values = box[column.index];
      values = common(values, {left.low - 1e-9 * std::abs(left.low), left.high + 1e-9 * std::abs(left.high)});
      // Rounding comes after the widening, so an upper end of 2.9999999999 still gives 3.
      if (form_.isIntegral[column.index]) values = {std::ceil(values.low), std::floor(values.high)};
      if (values.low > values.high) return false;
    }
    return true;
  }

 private:
  struct Part {
    double slope = 0;
    UnivariateFunction::Polynomial powers;
  };
  using Degrees = std::map<int, int>;  // by column

  // The powers of columns whose product a variable is; false where it is something else.
  bool multiply(int variable, int times, Degrees& degrees) const {
    constexpr int highest = 12;
    if (variable < form_.columns) return (degrees[variable] += times) <= highest;
    const Relation* relation = relationOf_[variable];
    if (!relation || relation->optional) return false;
    if (relation->kind == Relation::Product)
      return multiply(relation->first, times, degrees) && multiply(relation->second, times, degrees);
    if (relation->kind != Relation::Univariate) return false;
    const std::optional<UnivariateFunction::Polynomial> polynomial =
        form_.functions[relation->function].polynomial();
    // In (x y)^3, the 3 goes down to both factors and gives x^3 y^3.
    return polynomial && polynomial->size() == 1 && polynomial->begin()->second == 1 &&
           multiply(relation->first, times * polynomial->begin()->first, degrees);
  }

  void add(const LinearTerm& term) {
    const Relation* relation = relationOf_[term.column];
    if (relation && relation->kind == Relation::Univariate && relation->first < form_.columns)
      if (const std::optional<UnivariateFunction::Polynomial> polynomial =
              form_.functions[relation->function].polynomial()) {
        Part& part = parts_[relation->first];
        for (const auto& [exponent, factor] : *polynomial)
          (exponent == 1 ? part.slope : part.powers[exponent]) += term.coefficient * factor;
        return;
      }
    Degrees degrees;
    if (!multiply(term.column, 1, degrees)) {
      // Other terms count with their lowest value over the box; if that is infinite, tighten
      // changes nothing.
      constant_ += (term.coefficient * box_[term.column]).low;
      return;
    }
    if (degrees.size() == 1) {
      const auto [column, exponent] = *degrees.begin();
      (exponent == 1 ? parts_[column].slope : parts_[column].powers[exponent]) += term.coefficient;
      return;
    }
    int all = 0;
    bool isEven = true;
    for (const auto& [column, exponent] : degrees) {
      all += exponent;
      isEven &= exponent % 2 == 0;
    }
    // The term is then nonnegative, so leaving it out keeps the sum an underestimate.
    if (isEven && term.coefficient > 0) return;
    for (const auto& [column, exponent] : degrees) {
      // 3xy gives both columns -1.5 times their square, as |xy| is at most (x^2 + y^2) / 2.
      const double share = -std::abs(term.coefficient) * exponent / all;
      UnivariateFunction::Polynomial& powers = parts_[column].powers;
      if (all % 2 == 0) {
        powers[all] += share;
      } else {  // |x|^3 is at most (w x^4 + x^2 / w) / 2; a small w keeps the highest power dominant
        // For -6 x^2 y, the share of x is -4, which becomes -0.1 x^4 - 40 x^2.
        constexpr double weight = 0.05;
        powers[all + 1] += share * weight / 2;
        powers[all - 1] += share / weight / 2;
      }
    }
  }

  const Relations& form_;
  const Box& box_;
  double constant_;
  std::vector<const Relation*> relationOf_;
  std::map<int, Part> parts_;
};

}  // namespace

bool tightenByGrowth(const Relations& form, double cutoff, Box& box) {
  if (!enabled(FastPath::GrowthBounds) || !std::isfinite(cutoff) ||
      std::all_of(box.begin(), box.begin() + form.columns,
                  [](const Interval& values) { return std::isfinite(values.high - values.low); }))
    return true;
  return SeparableUnderestimator(form, box).tighten(cutoff, box);
}

}  // namespace karst::nimba
