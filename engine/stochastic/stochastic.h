#pragma once

#include <string_view>

#include "engine/kernel/state.h"

// The face of stochastic: models whose data become known in stages, and what their solutions are in each
// scenario.

namespace karst {

class ReportProgress;

/// Looks for mistakes in the stochastic declarations; the number of the message about the first one, whose
/// arguments are set, 0 = none.
int checkStochasticDeclarations(KSTTYPE& ks);
/// Hands the stochastic declarations to the solver library, which holds the rest of the model already; like
/// checkStochasticDeclarations.
int loadStochasticDeclarations(KSTTYPE& ks);

/// Makes the solution in a scenario, from 1 on, the current one; like checkStochasticDeclarations.
int fetchScenario(KSTTYPE& ks, int scenario);

void writeStaging(KSTTYPE& ks);        ///< the stage of each variable and row
void writeDistributions(KSTTYPE& ks);  ///< of the random variables, with their moments over the scenarios
/// Reports one scenario after the other, the last of which stays the current solution; like OUTSOL and
/// checkStochasticDeclarations.
int writeScenarios(KSTTYPE& ks, bool full, std::string_view names, ReportProgress& progress);

}  // namespace karst
