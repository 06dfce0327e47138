#pragma once

#include "links/nimba/rows/evaluation.h"
#include "links/nimba/runs/run_watch.h"

// What makes an optimum of the interior method as neat as that of a linear model.
namespace karst::nimba {

// The interior method stops short of whatever binds. Solves once more with binding rows and bounds taken as
// equations, which gives exact figures; keeps them if they belong to the same solution.
void sharpen(NBmodel& model, const ModelData& data, ProblemEvaluation& evaluation, RunWatch& watch,
             Solution& solution);

// The interior method leaves a column that costs nothing anywhere. Those in which nothing is curved go where
// a linear model has them: as near to their limits as the rows allow.
void settleStraightColumns(NBmodel& model, const ModelData& data, ProblemEvaluation& evaluation,
                           RunWatch& watch, Solution& solution);

// A row that only touches its limit, as a parabola touches 0 at its foot, is missed by a hair a long way
// beside the place. Goes there, whatever the objective loses.
void goWhereRowsTouch(NBmodel& model, Solution& solution);

}  // namespace karst::nimba
