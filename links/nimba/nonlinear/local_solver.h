#pragma once

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

constexpr double BEYOND_ALL_VALUES = 1e20;  // a problem with a better objective counts as unbounded

// Quick leaves out what is only worth its time for a final solution: exact last digits, and most of the
// further starts where nothing was found.
enum class Effort { Quick, Full };

// Solves a continuous problem with quadratic or nonlinear terms into `solution`, from as many start points as
// the parameters say. Gives 0 or the code of what stopped it; the best point found so far is kept then.
int solveLocally(NBmodel& model, const ModelData& data, int starts, RunWatch& watch, Solution& solution,
                 Effort effort = Effort::Full);

// The problem with all columns between -reach and reach.
ModelData withArtificialBounds(const ModelData& data, double reach);

// The problem's start point, completed and moved between the bounds.
std::vector<double> startingPoint(const ModelData& data);

}  // namespace karst::nimba
