#pragma once

#include "links/nimba/forms/row_values.h"
#include "numerics/interval.h"

namespace karst::nimba {

// A piecewise linear function: the course of a value that depends on one column alone. It starts straight,
// and at each corner it leaps up by `leap`, and its slope grows by `turn`.
struct Course {
  struct Corner {
    double at, leap, turn;
    bool isBehind;  // whether the place itself belongs to what comes behind
  };

  int column;
  LinearExpression start;
  std::vector<Corner> corners;  // from left to right
};

// Nothing where the value depends on several columns, or is curved. `limits` are those of the columns.
std::optional<Course> courseOf(const RowValues& row, int place, std::span<const Interval> limits);

}  // namespace karst::nimba
