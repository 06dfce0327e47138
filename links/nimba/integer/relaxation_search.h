#pragma once

#include <functional>

#include "links/nimba/runs/node_limit.h"

namespace karst::nimba {

// What a kind of problem brings to its branch and bound.
struct NodeSolver {
  // Solves the relaxation of a node, whose integer columns count as continuous. Gives 0 or an error code;
  // after NB_ERR_SOLVER the search branches without a solution.
  std::function<int(const ModelData& node, Solution& relaxed)> relax;
  // Keeps a solution that is better than all before, found with the integer columns fixed. False when it
  // isn't exact enough.
  std::function<bool(Solution& found)> keep;
};

// Branch and bound for problems whose relaxations take long, with pseudocosts. Only solutions with costs
// below `cutoff`, which is in terms of minimising, count.
TreeEnd searchByRelaxations(NBmodel& model, ModelData data, double cutoff, const NodeSolver& solver,
                            RunWatch& watch);

}  // namespace karst::nimba
