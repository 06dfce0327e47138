#pragma once

#include <vector>

namespace karst::nimba {

// A discrete joint distribution of some random parameters.
struct OutcomeTable {
  std::vector<int> parameters;
  std::vector<double> probabilities;
  std::vector<double> values;  // outcome after outcome, one for each parameter
};

struct ParameterDistribution {
  int parameter;
  int code;  // as NBsampCreate takes it
  std::vector<double> arguments;
};

struct ParameterCorrelation {
  int first, second;
  double coefficient;
};

// A joint chance constraint: the rows hold together with at least ('G') or at most ('L') this probability.
struct ChanceSet {
  char sense;
  std::vector<int> rows;
  double probability;
  double weight;  // 0 = a hard limit, else the penalty for exceeding it by 1
};

// What makes a model stochastic. Stage 0 is decided before anything is known; a decision of a later stage
// knows the outcomes up to its own. Where there is only one stage, all is decided at once.
struct StochasticData {
  int stages = 0;                          // 0 = the model isn't stochastic
  bool usesParameters = false;             // there are rows with random parameters
  std::vector<int> columnStage, rowStage;  // -1 = not given
  std::vector<int> parameterStage;
  std::vector<double> parameterValue;  // of parameters without distribution
  std::vector<OutcomeTable> tables;
  std::vector<ParameterDistribution> distributions;
  int correlationKind = 0;
  std::vector<ParameterCorrelation> correlations;
  std::vector<ChanceSet> chanceSets;
  std::vector<int> sampleSizes;  // per stage
};

}  // namespace karst::nimba
