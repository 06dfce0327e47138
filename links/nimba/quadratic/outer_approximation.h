#pragma once

#include "links/nimba/quadratic/quadratic_search.h"

namespace karst::nimba {

// Outer approximation of a convex problem with integer columns: each round solves a MIP in which tangents,
// among them perspective cuts (see convex_form.h), stand for the functions, and adds the tangents at its
// solution.
//
// `relaxed` is the relaxation's optimum. Nothing where the problem is of another kind.
std::optional<TreeEnd> solveByOuterApproximation(NBmodel& model, const ModelData& data,
                                                 const Solution& relaxed, RunWatch& watch,
                                                 Incumbent& incumbent);

}  // namespace karst::nimba
