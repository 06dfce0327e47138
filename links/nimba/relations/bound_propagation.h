#pragma once

#include "links/nimba/relations/relations.h"

namespace karst::nimba {

// Which points a narrowed box still has.
enum class Care {
  Proof,      // all solutions
  Tolerance,  // all points that a solver would accept, which may violate rows by a little
  Domain,     // all points at which the functions have a value, whatever rows ask for
};

// Feasibility-based bound tightening: takes from a box what no solution can have, by passing bounds along
// relations and rows, both ways.
class BoundPropagator {
 public:
  explicit BoundPropagator(const Relations& form, Care care = Care::Proof);

  // False when nothing is left. Only solutions with an objective up to `cutoff` count.
  bool tighten(Box& box, double cutoff, int passes);
  // What no objective in the box is better than.
  double objectiveBound(Box& box);

 private:
  // A summand: coefficient * variable, with the variable's square beside it where the sum has both. What a
  // parabola leaves open is less than what its two terms do.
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
  const double rowRoom_;       // by which rows may be missed, beside their size
  std::vector<int> squareOf_;  // by variable, -1 = there is none
  std::vector<Sum> relationSums_, rowSums_;
  Sum objective_;
  Box* box_ = nullptr;
  bool possible_ = true, changed_ = false;
  std::vector<Interval> values_, behind_;
  std::vector<double> point_;
};

// Narrows the bounds of a problem's columns to what its limits, sets and rows leave open; those of integer
// columns are whole numbers then. False when nothing is left. No solution that the solvers would accept is
// cut off.
bool narrowByFunctions(const NBmodel& model, ModelData& data);

// Narrows the bounds to where all functions have a value, as far as that can be told column by column.
void keepDefined(const NBmodel& model, ModelData& data);

// What no objective value between the columns' bounds can be better than; infinite when that isn't known.
double objectiveLimit(const NBmodel& model, const ModelData& data);

// Whether limits and rows leave some column without an end, or the objective may have a pole between them:
// else it has an end, large as it may get.
bool hasOpenEnd(const NBmodel& model, ModelData data);

}  // namespace karst::nimba
