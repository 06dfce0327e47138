#pragma once

#include <optional>
#include <span>
#include <vector>

#include "links/nimba/model.h"

namespace karst::nimba {

struct LinearEquation {
  std::span<const LinearTerm> terms;
  double rhs;
};

// Marks the linearly independent equations, since dependent ones make the interior-point method's system
// singular. Empty if they are inconsistent. Gives up, and keeps what is left, where that takes long.
std::optional<std::vector<bool>> findIndependent(const std::vector<LinearEquation>& equations, int columns);

}  // namespace karst::nimba
