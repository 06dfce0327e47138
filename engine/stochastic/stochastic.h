#pragma once

#include <string_view>

#include "engine/kernel/state.h"

// The public interface of stochastic: multistage stochastic programs and chance constraints, and their
// solutions in each scenario.

namespace karst {

class ReportProgress;

/// Looks for mistakes in the stochastic declarations; the number of the message about the first one, whose
/// arguments are set, 0 = none.
int checkStochasticDeclarations(KSTTYPE& ks);
/// Takes the outcomes of tables that stand in attributes from there; like checkStochasticDeclarations.
int readOutcomeAttributes(KSTTYPE& ks);
/// Hands the stochastic declarations to the solver library, which holds the rest of the model already; like
/// checkStochasticDeclarations.
int loadStochasticDeclarations(KSTTYPE& ks);

/// Makes the solution in a scenario, from 1 on, the current one, but for what statements have computed since
/// the solve; like checkStochasticDeclarations.
int fetchScenario(KSTTYPE& ks, int scenario);

/// A value over all scenarios, each with its probability.
struct ScenarioStatistics {
  double mean, deviation, least, greatest;
};
/// Of a variable, by its slot, or of a generated row. Makes the last scenario the current solution; like
/// checkStochasticDeclarations.
int variableStatistics(KSTTYPE& ks, int slot, ScenarioStatistics& result);
int rowStatistics(KSTTYPE& ks, int row, ScenarioStatistics& result);

void writeChanceSets(KSTTYPE& ks);     ///< how often the rows of each set of chance constraints hold
void writeStaging(KSTTYPE& ks);        ///< the stage of each variable and row
void writeDistributions(KSTTYPE& ks);  ///< of the random variables, with their moments over the scenarios
/// Reports one scenario after the other, the last of which stays the current solution; like OUTSOL and
/// checkStochasticDeclarations.
int writeScenarios(KSTTYPE& ks, bool full, std::string_view names, ReportProgress& progress);

// Traces: what the stochastic declarations have come to, and each scenario's solution in a file of its own.
void dumpStages(KSTTYPE& ks);
void dumpStochasticData(KSTTYPE& ks);
void dumpScenarios(KSTTYPE& ks);

}  // namespace karst
