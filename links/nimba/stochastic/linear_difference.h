#pragma once

#include <vector>

#include "links/nimba/model.h"

namespace karst::nimba {

// A number of a linear model. Row -1 is the objective, column -1 the right-hand side.
struct LinearEntry {
  int row, column;
  double value;
};
// Column by column, the right-hand side last.
bool operator<(const LinearEntry& a, const LinearEntry& b);

// The numbers of `other` that differ from those of the first model, which has the same rows and columns. That
// of the objective's right-hand side is its constant.
std::vector<LinearEntry> compareLinear(const ModelData& first, const ModelData& other);

}  // namespace karst::nimba
