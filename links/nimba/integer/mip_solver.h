#pragma once

#include <Highs.h>

#include "links/nimba/model.h"

namespace karst::nimba {

// Hands a linear problem with integer columns to the MIP solver, which minimises: costs change their sign for
// maximising, and the constant is left out. It stays silent, and takes the same steps in every run.
void fillMipSolver(const ModelData& data, Highs& solver);

struct MipAnswer {
  HighsModelStatus status;
  double objective = NB_INFINITY;
  std::vector<double> values;  // of the best solution; empty without one
};

// Solves it, and once more without presolve where that has led to a point that violates the model. `follow`
// hears of each better solution and of what the solver logs, and is asked now and then whether to stop.
MipAnswer runMipSolver(const ModelData& data, Highs& solver, const HighsCallbackFunctionType& follow);

}  // namespace karst::nimba
