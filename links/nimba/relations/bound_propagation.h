#pragma once

#include "links/nimba/relations/relations.h"

namespace karst::nimba {

// Feasibility-based bound tightening: takes from a box what no solution can have, by passing bounds along
// relations and rows, both ways.
class BoundPropagator {
 public:
  explicit BoundPropagator(const Relations& form);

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
  bool isDefined(const Relation& relation) const;
  void forward(size_t index);
  void backward(size_t index);

  const Relations& form_;
  std::vector<int> squareOf_;  // by variable, -1 = there is none
  std::vector<Sum> relationSums_, rowSums_;
  Sum objective_;
  Box* box_ = nullptr;
  bool possible_ = true, changed_ = false;
  std::vector<Interval> values_, behind_;
  std::vector<double> point_;
};

}  // namespace karst::nimba
