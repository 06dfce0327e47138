#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

// About how many processor seconds the barrier method takes for a linear program, by the size of the factors
// that it computes in each step. The simplex method has no such measure: its steps are counted afterwards.
double barrierSeconds(const ModelData& data);

}  // namespace karst::nimba
