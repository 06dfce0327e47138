#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

// Base-2 logarithms of how large columns, rows and objective of a nonlinear model typically are, as far as
// its figures tell that.
struct NaturalSizes {
  std::vector<double> columns, rows;
  double objective;
};

NaturalSizes naturalSizes(const NBmodel& model);

}  // namespace karst::nimba
