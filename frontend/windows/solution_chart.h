#pragma once

#include <vector>

#include "frontend/charts/chart_data.h"
#include "frontend/core/engine_calls.h"
#include "frontend/core/object_list.h"
#include "frontend/core/solution_request.h"

namespace karst {

/// The chart that was asked for, of the values that the engine has just handed over. `objectOf`: the place in
/// the list, from 1, of the object that each value belongs to.
charts::ChartData makeSolutionChart(EngineCalls& engine, const SolutionRequest& request,
                                    const ObjectList& objects, std::vector<int> objectOf);

}  // namespace karst
