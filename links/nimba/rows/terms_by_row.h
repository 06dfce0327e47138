#pragma once

#include <vector>

#include "links/nimba/model.h"

namespace karst::nimba {

// The matrix by rows, without coefficients of 0; columns rise.
std::vector<std::vector<LinearTerm>> termsByRow(const ModelData& data);

// By row: whether it has neither quadratic terms nor a function.
std::vector<bool> linearRows(const NBmodel& model, const ModelData& data);

}  // namespace karst::nimba
