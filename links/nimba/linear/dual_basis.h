#pragma once

#include <vector>

#include "links/nimba/model.h"

class ClpSimplex;

namespace karst::nimba {

// Whether the dual is far smaller for the simplex method, which it isn't for rows of a few columns once
// presolve has been there.
bool hasManyLongRows(const ModelData& data);

// The basis that belongs to the one of the dual: a row is binding where its dual value is basic there.
std::vector<unsigned char> basisFromDual(const ModelData& data, const ModelData& dual,
                                         const ClpSimplex& solved);

}  // namespace karst::nimba
