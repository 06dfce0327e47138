#pragma once

#include <optional>
#include <vector>

#include "numerics/functions.h"
#include "numerics/interval.h"

namespace karst::nimba {

// Where a function of the table bends which way along one of its arguments.
struct TableBends {
  bool firstConvex = true;  // left of the first bend
  std::vector<double> bends = {};
  Interval domain = {}, values = {};
};

// The other arguments are constants. Nothing where the bends aren't known.
std::optional<TableBends> bendsOf(const NumericFunction& function, const std::vector<double>& arguments,
                                  int place);

}  // namespace karst::nimba
