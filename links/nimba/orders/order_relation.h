#pragma once

#include <vector>

#include "links/nimba/model.h"

namespace karst::nimba {

// A row that lets one column come after another: `after` >= `before` + `step`, plus what the binary columns
// in `binaries` give or take.
struct OrderRelation {
  int before, after;
  double step;
  std::vector<LinearTerm> binaries;
};

std::vector<OrderRelation> orderRelations(const ModelData& data,
                                          const std::vector<std::vector<LinearTerm>>& rows);

}  // namespace karst::nimba
