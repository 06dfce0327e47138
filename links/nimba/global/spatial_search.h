#pragma once

#include "links/nimba/global/stall_limit.h"
#include "links/nimba/incumbent.h"
#include "links/nimba/relations/relations.h"

namespace karst::nimba {

struct SpatialResult {
  bool finished = false;      // no open nodes are left
  double bound = -UNLIMITED;  // no solution is better: in terms of minimising, without the model's constant
  int nodes = 0;
  long iterations = 0;
};

// Spatial branch and bound: splits the box of the factorable reformulation into ever smaller ones, and prunes
// those that are proved to hold nothing better than the incumbent.
SpatialResult searchSpatially(NBmodel& model, const ModelData& data, const Relations& form, Incumbent& best,
                              RunWatch& watch, StallLimit patience);

}  // namespace karst::nimba
