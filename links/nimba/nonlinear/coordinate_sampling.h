#pragma once

#include "links/nimba/rows/evaluation.h"

namespace karst::nimba {

// Random search from a local optimum: a fit may end on a plateau, where @EXP(-B*X) is 0 for any large B. One
// or two columns at a time take values of all sizes; those in which the objective is quadratic follow by a
// Newton step (variable projection). Gives feasible points with a better objective, the best first.
std::vector<std::vector<double>> sampleCoordinates(const NBmodel& model, const ModelData& data,
                                                   ProblemEvaluation& evaluation, const Solution& solution);

}  // namespace karst::nimba
