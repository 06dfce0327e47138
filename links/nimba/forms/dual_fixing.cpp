/*
 * Finds the directions in which something may gain from a change of a variable, then closes
 * infinite sides of the box where going farther can't pay. The constructor collects these
 * directions from the objective, rows and discrete parts, and hands them down through the
 * relations to the columns; on the way it notes where the distances of a column are 0. limit()
 * uses the outcome, so it relies on the constructor having gone through the whole form.
 */
#include "links/nimba/forms/dual_fixing.h"

#include <algorithm>
#include <cmath>

#include "links/nimba/forms/big_m_rows.h"

namespace karst::nimba {
namespace {

class DualFixing {
 public:
  DualFixing(const NBmodel& model, const Relations& form, Box& box)
      : form_(form), box_(box), sides_(form.variables()), distances_(form.columns), sumOf_(form.variables()) {
    const ModelData& data = model.data;
    // Semicontinuous ranges, sets and semidefinite matrices may need a change either way, so their
    // columns count as gaining in both directions and keep their infinite sides.
    for (const SemiContinuous& semi : data.semiContinuous) sides_[semi.column] = Sides::both();
    for (const SpecialSet& set : data.sets)
      for (const int column : set.columns) sides_[column] = Sides::both();
    for (const AllDifferent& set : data.allDifferent)
      for (const int column : set.columns) sides_[column] = Sides::both();
    for (const SemidefiniteMatrix& matrix : data.matrices)
      for (const SemidefiniteMatrix::Element& element : matrix.elements)
        sides_[element.column] = Sides::both();
    // The objective is minimised and gains by smaller values. A row with a low limit gains by
    // larger ones, a row with a high limit by smaller ones.
    pass(form.objective, {false, true});
    for (const BoundedRow& row : form.rows) pass(row.terms, {row.low > -UNLIMITED, row.high < UNLIMITED});
    for (const Relation& relation : form.relations)
      if (relation.kind == Relation::Sum) sumOf_[relation.result] = &relation;
    // Goes backwards because a result must have received the wishes of the relations that use it
    // before it passes them on. This relies on relations standing behind those that define their
    // arguments.
    for (size_t i = form.relations.size(); i-- > 0;) passToArguments(form.relations[i]);
  }

  void limit() {
    for (int j = 0; j < form_.columns; ++j) {
      const auto& [zeros, mayGain] = distances_[j];
      // Without a distance the interval is still empty, with low above high, and gives no place to
      // stop at.
      if (mayGain || zeros.low > zeros.high) continue;
      auto& [low, high] = box_[j];
      const bool isWhole = form_.isIntegral[j];
      // With zeros at 3 and 8.5, going beyond 8.5 only lengthens the distances, so 8.5 is enough,
      // or 9 for a whole column, since 8 and 9 may both be candidates. The max with `low` keeps
      // the interval from becoming empty.
      if (std::isinf(high) && !sides_[j].above)
        high = std::max(low, isWhole ? std::ceil(zeros.high) : zeros.high);
      if (std::isinf(low) && !sides_[j].below)
        low = std::min(high, isWhole ? std::floor(zeros.low) : zeros.low);
    }
  }

 private:
  // Where a column's distances are 0, and whether something gains by larger ones.
  struct Distances {
    Interval zeros{UNLIMITED, -UNLIMITED};
    bool mayGain = false;
  };

  void pass(const std::vector<LinearTerm>& terms, const Sides& sides) {
    // A negative coefficient swaps the directions: where a sum gains by smaller values, a column
    // subtracted in it gains by larger ones.
    for (const LinearTerm& term : terms) sides_[term.column] |= term.coefficient * sides;
  }

  void passToArguments(const Relation& relation) {
    const Sides sides = sides_[relation.result];
    if (!sides.any()) return;
    const auto pass = [&](int variable, const Sides& wanted) {
      if (variable >= 0) sides_[variable] |= wanted;
    };
    switch (relation.kind) {
      case Relation::Sum:
        return this->pass(relation.terms, sides);
      case Relation::Largest:
      case Relation::Smallest:
        pass(relation.first, sides);
        return pass(relation.second, sides);
      case Relation::Sign:
      case Relation::Integral:
        return pass(relation.first, sides);
      case Relation::Choice:
        pass(relation.first, Sides::both());
        pass(relation.second, sides);
        return pass(relation.third, sides);
      case Relation::Univariate: {
        const UnivariateFunction& function = form_.functions[relation.function];
        // A distance leaves the sides of its column alone; marking both would keep limit() from
        // closing them.
        if (isDistance(function) && takeDistance(relation.first, sides)) return;
        const Interval domain = function.domain(), values = box_[relation.first];
        const UnivariateFunction::Shape shape = function.shape(values);
        // If the box reaches outside the domain, staying inside it may itself call for a change
        // either way, so the shape doesn't count then.
        const bool isDefined = domain.low <= values.low && values.high <= domain.high;
        return pass(relation.first, isDefined && shape.rising    ? sides
                                    : isDefined && shape.falling ? -1 * sides
                                                                 : Sides::both());
      }
      default:
        pass(relation.first, Sides::both());
        return pass(relation.second, Sides::both());
    }
  }

  // limit() needs functions that are smallest at 0 and don't fall farther out; one added here must
  // keep to that.
  static bool isDistance(const UnivariateFunction& function) {
    return function == UnivariateFunction::size() || function == UnivariateFunction::power(2);
  }

  // False where the distance isn't that of one column from a number.
  bool takeDistance(int variable, const Sides& sides) {
    LinearTerm term{variable, 1};
    double constant = 0;
    if (const Relation* sum = sumOf_[variable]) {
      if (sum->terms.size() != 1) return false;
      term = sum->terms[0];
      constant = sum->constant;
    }
    if (term.column >= form_.columns) return false;
    Distances& distances = distances_[term.column];
    // The distance is 0 where the sum is: 2x - 6 gives 3. Where this method gives false it has
    // recorded nothing, and the caller falls back on the function's shape.
    const double zero = -constant / term.coefficient;
    distances.zeros = hull(distances.zeros, {zero, zero});
    distances.mayGain |= sides.above;
    return true;
  }

  const Relations& form_;
  Box& box_;
  std::vector<Sides> sides_;  // by variable: whether something gains by larger values, or smaller ones
  std::vector<Distances> distances_;  // by column
  std::vector<const Relation*> sumOf_;
};

}  // namespace

void limitByDominance(const NBmodel& model, const Relations& form, Box& box) {
  DualFixing(model, form, box).limit();
}

}  // namespace karst::nimba
