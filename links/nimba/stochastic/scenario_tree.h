#pragma once

#include <vector>

#include "links/nimba/model.h"

namespace karst::nimba {

// Everything that may happen, stage after stage. The root is known from the start; every node of a level
// stands for what has become known until then, and the nodes of the last level are the scenarios. Nodes with
// the same past are neighbours, so a node's number tells those of its past.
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

  // What is left when a node is sure to come.
  ScenarioTree under(int level, int node) const;
  // One scenario in which every parameter is what it is on average.
  ScenarioTree average() const;

 private:
  friend class TreeBuilder;
  struct Level {
    std::vector<double> probability;  // of each node, its past included
    std::vector<int> parameters;      // that become known here
    std::vector<double> values;       // node after node
  };
  std::vector<Level> levels_;
  std::vector<double> constants_;  // what the parameters are that have no distribution
};

// The level at which a random parameter of this stage becomes known: after the decisions of stage 0 at the
// earliest.
inline int levelOfParameter(int stage) {
  return stage > 1 ? stage : 1;
}

// How many scenarios the tree will have; there may be too many to build it.
double countScenarios(const NBmodel& model);

// The tree of a model with stages. It depends on the model and its seed alone.
ScenarioTree buildTree(const NBmodel& model);

}  // namespace karst::nimba
