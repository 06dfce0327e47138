#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

// Writes the products of a quadratic problem as columns of their own, which linear rows keep at their values.
// One factor of each has to be an integer column of not too many values, and the other one needs limits;
// `region` has those of all columns. False when there is another kind of product, or too many: the problem
// stays as it was then.
bool writeOutProducts(ModelData& data, const ModelData& region);

}  // namespace karst::nimba
