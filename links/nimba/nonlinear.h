#pragma once

#include <memory>
#include <span>
#include <vector>

#include "links/nimba/model.h"
#include "links/nimba/row_terms.h"

namespace karst::nimba {

// The nonlinear part of a row.
struct RowFunction {
  int row;                   // -1 = objective
  std::vector<int> columns;  // on which it depends, rising
};

// Rows that are neither linear nor quadratic. What such a row has in columns that it uses only linearly
// stands in the matrix like the terms of any other row.
struct Nonlinear {
  std::vector<RowFunction> functions;  // the objective first, then by row
};

}  // namespace karst::nimba
