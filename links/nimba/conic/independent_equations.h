#pragma once

#include <optional>
#include <span>
#include <vector>

#include "links/nimba/rows/row_terms.h"

namespace karst::nimba {

struct LinearEquation {
  std::span<const LinearTerm> terms;
  double rhs;
};

// Tells for each equation whether it says something that those before it don't: an interior method takes the
// others for a riddle. Nothing where the equations contradict each other. Gives up, and keeps what is left,
// where that takes long.
std::optional<std::vector<bool>> findIndependent(const std::vector<LinearEquation>& equations, int columns);

}  // namespace karst::nimba
