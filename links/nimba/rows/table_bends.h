#pragma once

#include <optional>
#include <vector>

#include "numerics/functions.h"
#include "numerics/interval.h"

namespace karst::nimba {

// Inflection points of a function of the table along one of its arguments, with its domain and range.
struct TableBends {
  bool firstConvex = true;  // left of the first inflection point
  std::vector<double> bends = {};
  Interval domain = {}, values = {};
};

// The other arguments are constants. Nothing where the inflection points aren't known.
std::optional<TableBends> bendsOf(const NumericFunction& function, const std::vector<double>& arguments,
                                  int place);

}  // namespace karst::nimba
