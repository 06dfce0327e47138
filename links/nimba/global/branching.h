#pragma once

#include "links/nimba/relations/relations.h"

namespace karst::nimba {

// How the branching variable is chosen; the values of the parameter.
enum class BranchingRule { Width, LocalWidth, GlobalWidth, Distance, Violation, RelativeViolation };

struct Split {
  int variable = -1;  // -1: nothing is left to split
  double at = 0;  // the end of the lower part; the upper one begins at the next integer for integer variables
};

// Chooses the variable and the place at which to branch, so that the relaxation improves where it is worst
// now. `point` is the relaxation's solution.
Split chooseSplit(const Relations& form, const Box& box, const Box& whole, const std::vector<double>& point,
                  BranchingRule rule);

// The largest violation of a relation by the relaxation's solution, relative to its size.
double largestViolation(const Relations& form, const std::vector<double>& point);

}  // namespace karst::nimba
