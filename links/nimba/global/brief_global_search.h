#pragma once

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Brief global search after a local one, to prove that its solution is the best one or to find a better one.
// If `known` is a local optimum, it ends much sooner when it makes no progress. `known` may be empty, and is
// only replaced by a better solution or a proof. True when the result is proved.
bool searchGloballyBriefly(NBmodel& model, double seconds, RunWatch& watch, Solution& known);

}  // namespace karst::nimba
