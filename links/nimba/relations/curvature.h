#pragma once

#include "links/nimba/relations/relations.h"

namespace karst::nimba {

// Whether each nonlinear function has the curvature that its row needs, wherever it is defined between the
// columns' bounds: convex in an objective to be minimised and in <= rows, concave in >= rows, linear in
// equations. As far as the rules for sums and compositions prove it for each summand.
bool functionsAreConvex(const NBmodel& model, const ModelData& data);

}  // namespace karst::nimba
