#pragma once

#include "links/nimba/relations/relations.h"

namespace karst::nimba {

// What the relation's result can be where its arguments lie in the box.
Interval resultRange(const Relations& form, const Relation& relation, const Box& box);

// Which points a narrowed box still has.
enum class Care {
  Proof,      // all solutions
  Tolerance,  // all points that a solver would accept, within its tolerance
  Domain,     // all points at which the functions have a value, whatever rows ask for
};

// Feasibility-based bound tightening: propagates bounds through relations and rows, forwards and backwards,
// and keeps all solutions.
class BoundPropagator {
 public:
  explicit BoundPropagator(const Relations& form, Care care = Care::Proof);

  // False when nothing is left. Only solutions with an objective up to `cutoff` count.
  bool tighten(Box& box, double cutoff, int passes);
  // A bound on the objective in the box.
  double objectiveBound(Box& box);

 private:
  // A term: coefficient * variable, together with the variable's square if the sum has both. The range of a
  // parabola is smaller than the sum of its two terms' ranges.
  struct Part {
    int variable;
    double coefficient;
    int square = -1;
    double squareCoefficient = 0;
  };
  struct Sum {
    double constant;
    std::vector<Part> parts;
  };

  Sum sumOf(double constant, const std::vector<LinearTerm>& terms) const;
  Interval valueOf(const Part& part) const;
  Interval valueOf(const Sum& sum) const;
  void pass(const Sum& sum, const Interval& values);
  void pass(const Part& part, const Interval& values);
  void settle(const BoundedRow& row);
  void meet(int variable, Interval allowed);
  void restrictToDomain(int variable, const Interval& domain);
  bool isDefined(const Relation& relation) const;
  void forward(size_t index);
  void backward(size_t index);
  bool isPassed(const BoundedRow& row) const;
  void passRow(size_t index);

  const Relations& form_;
  const Care care_;
  const double rowRoom_;       // by which rows may be violated, relative to their size
  std::vector<int> squareOf_;  // by variable, -1 = there is none
  std::vector<Sum> relationSums_, rowSums_;
  Sum objective_;
  Box* box_ = nullptr;
  bool possible_ = true, changed_ = false;
  std::vector<Interval> values_, behind_;
  std::vector<double> point_;
};

// Tightens the bounds of a problem's columns by its limits, sets and rows; those of integer columns become
// integral. False when the problem is infeasible. No solution that the solvers would accept is cut off.
bool tightenByFunctions(const NBmodel& model, ModelData& data);

// Tightens the bounds to the functions' domains, as far as these can be told column by column.
// False where a function has no value anywhere.
bool restrictToDomains(const NBmodel& model, ModelData& data);

// A bound on the objective within the columns' bounds; infinite when none is known.
double objectiveLimit(const NBmodel& model, const ModelData& data);

// Whether the problem may be unbounded: limits and rows leave a column unbounded, or no bound on the
// objective is known, as at a pole.
bool mayBeUnbounded(const NBmodel& model, ModelData data);

}  // namespace karst::nimba
