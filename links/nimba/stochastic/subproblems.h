#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "links/nimba/runs/run_watch.h"
#include "links/nimba/stochastic/component_solver.h"
#include "links/nimba/stochastic/deterministic_equivalent.h"
#include "links/nimba/stochastic/linear_difference.h"

namespace karst::nimba {

// Once the first stage of a linear model is fixed, the rest decomposes into a subproblem for each node of the
// second stage, and each of these into components without common rows or columns. The subproblems differ in
// some numbers only. They are solved on all threads; the results don't depend on how many there are.
class Subproblems {
 public:
  // There is one for each node of a level. Where the first stage isn't fixed, they have its columns and rows
  // too. Null when a subproblem isn't linear, or has a row without value.
  static std::unique_ptr<Subproblems> create(NBmodel& model, const ScenarioLayout& layout, int level = 1,
                                             bool isFirstStageFixed = true);
  ~Subproblems();

  // The rows and columns of the first stage, with the expected costs. All objectives here are minimised.
  const ModelData& firstStage() const { return firstStage_; }
  int count() const { return layout_.tree.nodes(level_); }
  double probability(int node) const { return layout_.tree.probability(level_, node); }

  struct Answer : ComponentSolver::Answer {
    int component = 0, node = 0;
    std::vector<LinearTerm> slope;  // how the value depends on the first stage
  };

  // Some neighbouring components at some neighbouring nodes, solved one after the other.
  int tasks() const { return parts_ * clusters_; }
  // Solves every `stride`th subproblem. Calls `take` with each answer, on any thread, but in order within a
  // task. Gives 0 or the code of what stopped it; without a watch nothing does.
  int solve(const std::vector<double>& firstStage, int stride, RunWatch* watch,
            const std::function<void(int task, const Answer& answer)>& take);

  // The last basis of each component at each node, as a warm start for its next solve.
  using Bases = std::vector<std::vector<unsigned char>>;
  Bases& bases() { return bases_; }

  // Put an answer into the solution of the deterministic equivalent; for those of level 1.
  void takePrimal(const Answer& answer, std::vector<double>& primal) const;
  void addDuals(const Answer& answer, double weight, std::vector<double>& duals,
                std::vector<double>& reducedCosts) const;

 private:
  struct Component;

  Subproblems(NBmodel& model, const ScenarioLayout& layout, int level, bool isFirstStageFixed);
  std::vector<Component*> findComponents(const ModelData& first, const std::vector<LinearEntry>& random);
  void solveComponent(int component, int node, const std::vector<double>& firstStage,
                      std::unique_ptr<ComponentSolver>& solver, Answer& answer);

  NBmodel& model_;
  const ScenarioLayout& layout_;
  int level_;
  const ScenarioLayout own_;              // of the first subproblem
  int firstColumns_ = 0, firstRows_ = 0;  // of the first stage, if it is fixed
  ModelData firstStage_;
  std::vector<Component> components_;
  int parts_ = 1, clusters_ = 1;  // of components; of nodes
  Bases bases_;
  std::vector<std::unique_ptr<ComponentSolver>> solvers_;  // by component and cluster
};

}  // namespace karst::nimba
