#pragma once

#include <functional>
#include <optional>

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Solves a model that falls into connected components: no row, function, product or set joins them, so each
// is solved alone. `solve` fills in a model's solution and gives 0 or the code of what stopped it. Nothing
// where there is one component only, or one of them has no solution that can be relied on.
std::optional<int> solveByComponents(NBmodel& model, RunWatch& watch,
                                     const std::function<int(NBmodel&, RunWatch&)>& solve);

}  // namespace karst::nimba
