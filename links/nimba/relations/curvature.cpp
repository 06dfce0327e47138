/*
 * Proves convexity or concavity from the structure of expressions, without sampling points. The
 * nonlinear functions arrive as relations, and the reader's constructor walks them once in order,
 * so a relation has to come after those that yield its arguments. For each result it narrows the
 * interval and records the curvature, where later relations and finally the summands look them up.
 * Products and logarithms that the composition rules can't settle are matched against known convex
 * patterns. A false flag means unproven, not disproved.
 */
#include "links/nimba/relations/curvature.h"

#include "links/nimba/relations/bound_propagation.h"
#include "links/nimba/rows/nonlinear.h"

namespace karst::nimba {
namespace {

struct Curvature {
  bool convex = false, concave = false;

  bool isLinear() const { return convex && concave; }
};

class CurvatureReader {
 public:
  explicit CurvatureReader(const Relations& form)
      : form_(form), box_(form.box), relationOf_(form.variables()), curvatures_(form.variables()) {
    // Columns are linear in themselves; results of relations start with both flags false until
    // their own relation is read.
    std::fill_n(curvatures_.begin(), form.columns, Curvature{true, true});
    for (const Relation& relation : form.relations) {
      relationOf_[relation.result] = &relation;
      box_[relation.result] = common(box_[relation.result], resultRange(form, relation, box_));
      curvatures_[relation.result] = of(relation);
    }
  }

  Curvature of(const std::vector<LinearTerm>& terms) const {
    Curvature sum{true, true};
    for (const auto& [variable, coefficient] : terms) {
      const Curvature& term = curvatures_[variable];
      // A negative coefficient swaps the two: 2 * u - 3 * v is convex where u is convex and v
      // concave.
      sum.convex &= coefficient > 0 ? term.convex : term.concave;
      sum.concave &= coefficient > 0 ? term.concave : term.convex;
    }
    return sum;
  }

 private:
  Curvature of(const Relation& relation) const {
    const int first = relation.first, second = relation.second;
    switch (relation.kind) {
      case Relation::Sum:
        return of(relation.terms);
      case Relation::Univariate: {
        Curvature composed = compose(form_.functions[relation.function], first);
        // The composition rules can't give this, as the logarithm is concave and its argument
        // convex.
        composed.convex |= isLogarithm(relation) && isSumOfExponentials(first);
        return composed;
      }
      case Relation::Product:
        // Sets convex alone, concave stays false. Both orders are tried because either factor may
        // hold the logarithm.
        return {isEntropy(first, second) || isEntropy(second, first) || isLineTimesLogarithm(first, second) ||
                isLineTimesLogarithm(second, first)};
      case Relation::LogMean:
        // The logarithmic mean is concave and rises in both arguments, so concave arguments keep
        // it concave.
        return {false, curvatures_[first].concave && curvatures_[second].concave};
      default:  // local solvers may stop at a kink that isn't an optimum
        return {};
    }
  }

  Curvature compose(const UnivariateFunction& outer, int argument) const {
    const Curvature& inner = curvatures_[argument];
    const Interval domain = outer.domain(), values = box_[argument];
    // Elsewhere the points at which the function has a value aren't a convex set.
    if ((values.low < domain.low && !inner.concave) || (values.high > domain.high && !inner.convex))
      return {};
    // Judged over the reachable part of the domain: a square counts as rising where its argument
    // can't be negative.
    const UnivariateFunction::Shape shape = outer.shape(common(values, domain));
    // A rising outer function needs the inner curvature to match its own, a falling one the
    // opposite: exp(u) is convex for convex u, 1 / u for positive concave u.
    const auto isCurved = [&](bool isOuterCurved, bool same, bool other) {
      return isOuterCurved && (inner.isLinear() || (shape.rising && same) || (shape.falling && other));
    };
    return {isCurved(shape.convex, inner.convex, inner.concave),
            isCurved(shape.concave, inner.concave, inner.convex)};
  }

  struct Line {
    int variable;
    double slope, constant;
  };
  // What the variable is made of, where that is one other variable.
  Line lineOf(int variable) const {
    const Relation* relation = relationOf_[variable];
    // Anything else stands for itself, as 1 * variable + 0.
    if (!relation || relation->kind != Relation::Sum || relation->terms.size() != 1) return {variable, 1, 0};
    return {relation->terms[0].column, relation->terms[0].coefficient, relation->constant};
  }

  bool isLogarithm(const Relation& relation) const {
    return relation.kind == Relation::Univariate &&
           form_.functions[relation.function] == UnivariateFunction::logarithm();
  }

  // (a * x + b) * log(c * x + d), as in x * log(x + 0.001): whether its second derivative stays positive.
  bool isLineTimesLogarithm(int factor, int other) const {
    const Relation* logarithm = relationOf_[other];
    if (!logarithm || !isLogarithm(*logarithm)) return false;
    const Line line = lineOf(factor), inner = lineOf(logarithm->first);
    // Both factors must depend on the same column; a second derivative in a variable that is
    // itself curved would prove nothing.
    if (line.variable != inner.variable || line.variable >= form_.columns || line.slope <= 0 ||
        inner.slope <= 0)
      return false;
    // The logarithm needs c * x + d > 0, so x stays above -d / c even where its bound is lower.
    const double low = std::max(box_[line.variable].low, -inner.constant / inner.slope);
    // The second derivative has the sign of a * (c * x + 2 * d) - b * c, which grows with x, so
    // the lowest x decides. With x >= 0, x * log(x + 0.001) gives 0.002 >= 0 and passes; (x + 1) *
    // log(x) gives 0 >= 1 and fails.
    return line.slope * (inner.slope * low + 2 * inner.constant) >= inner.slope * line.constant;
  }

  // x * (a + b * log(c * x / y)) is convex for all positive x and y, as they occur in mixtures.
  bool isEntropy(int column, int other) const {
    return column < form_.columns && box_[column].low >= 0 && isLogarithmOfShare(column, other);
  }
  bool isLogarithmOfShare(int column, int variable) const {
    const Relation* relation = relationOf_[variable];
    if (!relation) return false;
    if (relation->kind == Relation::Sum)
      return std::all_of(relation->terms.begin(), relation->terms.end(), [&](const LinearTerm& term) {
        return term.coefficient > 0 && isLogarithmOfShare(column, term.column);
      });
    if (!isLogarithm(*relation)) return false;
    const Line share = lineOf(relation->first);
    if (share.slope <= 0 || share.constant != 0) return false;
    if (share.variable == column) return true;
    const Relation* quotient = relationOf_[share.variable];
    return quotient && quotient->kind == Relation::Quotient && quotient->first == column &&
           curvatures_[quotient->second].isLinear() && box_[quotient->second].low >= 0;
  }

  // Such a sum has a convex logarithm.
  bool isSumOfExponentials(int variable) const {
    const Relation* relation = relationOf_[variable];
    if (!relation) return false;
    if (relation->kind == Relation::Sum)
      return relation->constant >= 0 &&
             std::all_of(relation->terms.begin(), relation->terms.end(), [&](const LinearTerm& term) {
               // A positive factor just shifts the exponent: 3 * exp(u) is exp(u + log(3)).
               return term.coefficient > 0 && isSumOfExponentials(term.column);
             });
    return relation->kind == Relation::Univariate &&
           form_.functions[relation->function] == UnivariateFunction::exponential() &&
           curvatures_[relation->first].convex;
  }

  // relationOf_ points into its relations, so it must outlive the reader.
  const Relations& form_;
  Box box_;
  std::vector<const Relation*> relationOf_;  // by variable, as all below; null = none
  std::vector<Curvature> curvatures_;
};

}  // namespace

bool functionsAreConvex(const NBmodel& model, const ModelData& data) {
  const Relations form = summandsOf(model, data);
  const CurvatureReader reader(form);
  // Advances once per summand, so the rows of the form must follow the order of the two loops
  // below.
  auto summand = form.rows.begin();
  for (const RowFunction& function : model.nonlinear->functions)
    for (size_t i = 0; i < function.summands.size(); ++i) {
      const Curvature curvature = reader.of(summand++->terms);
      const char type = function.row < 0 ? (data.sense > 0 ? 'L' : 'G') : data.rowType[function.row];
      // Types other than L and G need both flags. Summands are judged one by one, so curvatures
      // that would cancel out in the total still give false.
      if ((type != 'G' && !curvature.convex) || (type != 'L' && !curvature.concave)) return false;
    }
  return true;
}

}  // namespace karst::nimba
