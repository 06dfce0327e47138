#pragma once

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Whether a nonlinear model has nothing but integer columns, and so few values that all can be tried: the
// model as it stands is best then, bends and all.
bool canTryEverything(NBmodel& model);

// Tries every value of the integer columns, if they are few enough, and keeps the best solution. What it
// finds is proved where no column is continuous. False when there are too many: `solution` stays as it was
// then.
//
// `data` is the problem that is solved, `model` the one that it was written out from.
bool tryDecisions(NBmodel& model, const ModelData& data, RunWatch& watch, Solution& solution);

}  // namespace karst::nimba
