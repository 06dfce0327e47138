#pragma once

#include "links/nimba/relations/relations.h"

namespace karst::nimba {

// Dual fixing: limits a column beyond the places at which its distances are 0 (those of two bus stops are the
// houses), if nothing gains by values farther out. A best solution within the limits remains.
void limitByDominance(const NBmodel& model, const Relations& form, Box& box);

}  // namespace karst::nimba
