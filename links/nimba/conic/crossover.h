#pragma once

#include "links/nimba/conic/cone_program.h"

namespace karst::nimba {

// Crossover for quadratic programs with linear rows: where a slack and its dual are both 0 at the optimum,
// the interior-point method stops far off the limit. Solves once more with the rows that seem to bind as
// equations. Where that isn't needed, or leads to no optimum, the values and slacks stay.
void moveOntoBindingRows(const ConeProgram& program, const std::vector<double>& duals,
                         std::vector<double>& values, std::vector<double>& slacks);

}  // namespace karst::nimba
