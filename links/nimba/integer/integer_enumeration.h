#pragma once

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Whether a nonlinear model has only integer columns, and so few combinations of their values that all can be
// tried: then it is best solved as it stands, without linearising any terms.
bool canEnumerateIntegers(NBmodel& model);

// Enumerates all integer assignments, and keeps the best solution. False when there are too many, or columns
// are continuous: `solution` stays as it was then.
//
// `data` is the problem that is solved, `model` the one that it was written out from.
bool enumerateIntegers(NBmodel& model, const ModelData& data, RunWatch& watch, Solution& solution);

}  // namespace karst::nimba
