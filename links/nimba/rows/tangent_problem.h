#pragma once

#include <optional>

#include "links/nimba/rows/evaluation.h"

namespace karst::nimba {

// The linearisation of a problem at a point, of which solution.primal and solution.slack are known. Nothing
// where it can't be computed there.
std::optional<ModelData> tangentProblem(const ModelData& data, ProblemEvaluation& evaluation,
                                        const Solution& point);

}  // namespace karst::nimba
