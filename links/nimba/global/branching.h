#pragma once

#include "links/nimba/relations/relations.h"

namespace karst::nimba {

// What makes a variable the one to split; the values of the parameter.
enum class BranchingRule { Width, LocalWidth, GlobalWidth, Distance, Violation, RelativeViolation };

struct Split {
  int variable = -1;  // -1: nothing is left to split
  double at = 0;      // the end of the lower part; whole numbers go on at the next one
};

// Where to cut the box in two, so that the relaxation gets better where it is worst now. `point` is the
// solution of the relaxation.
Split chooseSplit(const Relations& form, const Box& box, const Box& whole, const std::vector<double>& point,
                  BranchingRule rule);

// The largest difference between a relation and the relaxation's solution, beside its size.
double largestViolation(const Relations& form, const std::vector<double>& point);

}  // namespace karst::nimba
