#pragma once

#include <vector>

#include "links/nimba/model.h"

namespace karst::nimba {

// A scenario tree. The root is known from the start; every node of a level stands for what has become known
// until then, and the nodes of the last level are the scenarios. The children of a node are neighbours, so a
// node's number also gives its ancestors.
class ScenarioTree {
 public:
  ScenarioTree() = default;

  int levels() const { return static_cast<int>(levels_.size()); }  // the root included
  int nodes(int level) const { return static_cast<int>(levels_[level].probability.size()); }
  int scenarios() const { return nodes(levels() - 1); }
  int nodeOf(int scenario, int level) const { return scenario / scenariosOf(level); }
  int firstScenario(int level, int node) const { return node * scenariosOf(level); }
  int scenariosOf(int level) const { return scenarios() / nodes(level); }
  double probability(int level, int node) const { return levels_[level].probability[node]; }
  double probability(int scenario) const { return levels_.back().probability[scenario]; }
  // One value for each random parameter.
  void takeOutcomes(int scenario, double* values) const;
  double largestOutcome() const;  // in magnitude

  // The tree when it is certain that this node is reached.
  ScenarioTree subtree(int level, int node) const;
  // A single scenario with every parameter at its mean.
  ScenarioTree average() const;

 private:
  friend class TreeBuilder;
  struct Level {
    std::vector<double> probability;  // of reaching each node
    std::vector<int> parameters;      // that become known here
    std::vector<double> values;       // node after node
  };
  std::vector<Level> levels_;
  std::vector<double> constants_;  // values of the parameters without distribution
};

// The level at which a random parameter of this stage becomes known: after the first stage at the earliest.
inline int levelOfParameter(int stage) {
  return stage > 1 ? stage : 1;
}

// How many scenarios the tree will have; there may be too many to build it.
double countScenarios(const NBmodel& model);

// The tree of a model with stages. It depends on the model and its seed alone.
ScenarioTree buildTree(const NBmodel& model);

}  // namespace karst::nimba
