#pragma once

#include "engine/solver/equivalent_model.h"

namespace karst {

/// What a formulation says of stages, random variables and chance constraints. The names of the random
/// variables follow those of the other columns.
void writeStochasticDeclarations(KSTTYPE& ks, const EquivalentNames& names, ModelLines& lines);

}  // namespace karst
