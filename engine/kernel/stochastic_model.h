#pragma once

#include <algorithm>
#include <functional>
#include <map>
#include <string>
#include <unordered_set>
#include <vector>

namespace karst {

/// What the stochastic declarations of a model say, as the analysis of its rows finds them, and the expected
/// values of its last solve. Variables are meant by their slots.
struct StochasticModel {
  /// A distribution of its own, or a table of outcomes that several random variables have in common.
  struct Distribution {
    std::string name;  ///< of a table
    int type;          ///< place in distributionTypes, or outcomeTable
    int randoms, outcomes;
    std::vector<double> numbers;  ///< parameters; of a table, for each outcome its probability and values
    /// Attributes that hold the outcomes of a table and their probabilities; 0 = none.
    int outcomeAttribute = 0, probabilityAttribute = 0;
  };
  /// Random variables that take their values together.
  struct Instance {
    std::string name;  ///< of a table's instance
    int distribution;
    std::vector<int> variables;
    int attribute = 0;  ///< whose elements they are; 0 = they were given one by one
  };
  struct Correlation {
    int first, second;
    double coefficient;
  };
  /// Its name stands in Stochastic::chanceSets.
  struct ChanceSet {
    char relation;  ///< 'G': its rows hold together with at least this probability; 'L': at most
    double probability, weight;
  };
  /// Minus infinity = not known.
  struct ExpectedValues {
    double plan, waitAndSee, perfectInformation, meanPlan, modelling;
  };
  static constexpr int OUTCOME_TABLE = -1;

  std::vector<Distribution> distributions;
  std::map<std::string, int, std::less<>> tables, instanceNames;  ///< in capitals
  std::vector<Instance> instances;
  std::unordered_set<int> distributed;  ///< random variables that have a distribution
  std::vector<Correlation> correlations;
  int correlationKind = 0;  ///< as the solver library numbers them
  std::vector<ChanceSet> chanceSets;

  ExpectedValues expected{};
  int currentScenario = 1;      ///< the one whose solution is in the engine's tables
  int keptScenarios = 0;        ///< of the last solve; 0 when the option SPCTLG asks for none
  int infeasibleScenario = -1;  ///< from 1; 0 = the scenarios don't fit together; -1 = not known

  /// Calls use(slot) for each slot that stands here.
  void slots(const std::function<void(int&)>& use) {
    for (Instance& instance : instances) std::ranges::for_each(instance.variables, use);
    std::unordered_set<int> now;
    for (int slot : distributed) use(slot), now.insert(slot);
    distributed = std::move(now);
  }
};

}  // namespace karst
