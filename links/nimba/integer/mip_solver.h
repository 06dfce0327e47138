#pragma once

#include <Highs.h>

#include "links/nimba/model.h"

namespace karst::nimba {

// Hands a linear problem with integer columns to the MIP solver, which minimises: costs change their sign for
// maximising, and the constant is left out. It stays silent, and takes the same steps in every run.
void fillMipSolver(const ModelData& data, Highs& solver);

// Solves it, and once more without presolve where that has led to a point that violates the model.
HighsModelStatus runMipSolver(Highs& solver);

}  // namespace karst::nimba
