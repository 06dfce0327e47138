#pragma once

#include "links/nimba/global/factorable_form.h"

namespace karst::nimba {

// Takes from a box what no solution can have, by passing bounds along relations and rows, both ways.
class BoxTightener {
 public:
  explicit BoxTightener(const FactorableForm& form);

  // False when nothing is left. Only solutions with an objective up to `cutoff` count.
  bool tighten(Box& box, double cutoff, int passes);

 private:
  void meet(Interval& values, Interval allowed, bool whole);
  void forward(const Relation& relation);
  void backward(const Relation& relation);
  void passSum(double constant, const std::vector<LinearTerm>& terms, Interval sum);
  bool isDefined(const Relation& relation) const;
  Interval sumOf(double constant, const std::vector<LinearTerm>& terms) const;

  const FactorableForm& form_;
  Box* box_ = nullptr;
  bool possible_ = true, changed_ = false;
  std::vector<Interval> parts_, behind_;
};

}  // namespace karst::nimba
