#pragma once

#include "links/nimba/relations/relations.h"

namespace karst::nimba {

// Bounds unbounded columns where the objective grows in all directions, as X^4 + Y^4 - X * Y does: at huge
// values it is worse than `cutoff`. False when nothing is left.
bool tightenByGrowth(const Relations& form, double cutoff, Box& box);

}  // namespace karst::nimba
