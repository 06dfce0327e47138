#pragma once

#include <optional>
#include <span>

#include "links/nimba/model.h"

namespace karst::nimba {

// Convex quadratic terms as a sum of squares: of single columns, and of sums of columns.
struct SquareSums {
  std::vector<LinearTerm> columns;            // the coefficient is that of the square
  std::vector<std::vector<LinearTerm>> sums;  // half of each one's square counts
  std::vector<std::vector<LinearTerm>> rest;  // likewise: many long sums that matter little
};

// The terms are those of one row, times `sign`. For columns that binaries turn off, as much of the matrix's
// diagonal as possible becomes squares of single columns. Nothing where the terms aren't convex, or too many
// are connected.
std::optional<SquareSums> squareSums(std::span<const QuadraticTerm> terms, double sign,
                                     const std::vector<bool>& switched);

}  // namespace karst::nimba
