#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

// Solves an ordinary model that stands in for the host's stochastic one. The host's callback is asked as if
// the solve was its own. Gives 0 or the code of what stopped it.
int solveStandIn(NBmodel& host, NBmodel& model);

}  // namespace karst::nimba
