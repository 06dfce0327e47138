#pragma once

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Searches globally for so many seconds where a local search can't tell whether its answer is the best one:
// most models are small enough for that. Behind a local optimum it ends much sooner if it gets nowhere.
// `known` is that answer, or empty; it is only replaced by what says more. True when nothing is left to look
// for.
bool lookGlobally(NBmodel& model, double seconds, RunWatch& watch, Solution& known);

}  // namespace karst::nimba
