#pragma once

#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "links/nimba/runs/run_watch.h"
#include "links/nimba/stochastic/deterministic_equivalent.h"
#include "links/nimba/stochastic/linear_difference.h"

namespace karst::nimba {

class BlockSolver;
struct BlockBases;
struct SubproblemBlocks;

// The scenario subproblems of a linear model: one for each node of a level, as if that node were certain.
// They have the same shape, so the first is kept whole, and of the others only the differences. They are
// solved on all threads; the results don't depend on how many there are.
class Subproblems {
 public:
  // Null when a subproblem isn't linear, or has a row without value.
  static std::unique_ptr<Subproblems> create(NBmodel& model, const ScenarioLayout& layout, int level);
  ~Subproblems();

  enum class Outcome { Solved, Infeasible, Unbounded, Failed };
  struct Answer {
    Outcome outcome = Outcome::Failed;
    // The objective, times the sense. If infeasible with the first stage fixed: the sum of violations.
    double value = 0;
    // The value's slope in each first-stage column, when these are fixed.
    std::vector<double> slope;
    std::vector<double>
        components;  // of a solved subproblem with the first stage fixed, when values are wanted
    std::vector<double> primal, dual, reducedCost;  // in the subproblem's own layout, when wanted
  };

  // A subproblem's value is the sum of separable components, each of which depends on some first-stage
  // columns only; the last one is the first stage's own cost. An answer's shares have, from `start` on, a
  // component's value and then its slope in each of these columns; `column` is -1 at the value.
  struct Components {
    std::vector<int> start{0}, column;
    int count() const { return static_cast<int>(start.size()) - 1; }
  };
  const Components& components() const { return components_; }
  // Multiplies the duals and reduced costs of each component by its weight.
  void weighComponents(const double* weights, Answer& answer) const;

  int count() const { return static_cast<int>(differences_.size()); }
  double probability(int node) const { return layout_.tree.probability(level_, node); }
  // The first subproblem as a model. The first stage's columns come first, and so do the rows that have no
  // others.
  const ModelData& first() const { return *first_; }
  int firstStageColumns() const { return firstStageColumns_; }
  int firstStageRows() const { return firstStageRows_; }
  // Neighbouring subproblems that one solver solves one after the other.
  int groups() const { return static_cast<int>(groups_.size()); }
  int firstOf(int group) const {
    return static_cast<int>(static_cast<long long>(group) * count() / groups());
  }

  // The last basis of each subproblem, group by group, as a warm start for its next solve.
  std::vector<std::vector<unsigned char>>& bases() { return bases_; }

  // To be called when some subproblems have been solved. Where a block has many optimal bases, trying them
  // takes longer than the simplex method on whole subproblems, which is used from then on.
  void chooseMethod();

  // Solves every `stride`th subproblem, with the first-stage columns fixed at `firstStage` unless it is null.
  // Calls `take` with each answer, on any thread, but in order within a group. Gives 0 or the code of what
  // stopped it; without a watch nothing does.
  int solve(const double* firstStage, bool wantValues, int stride, RunWatch* watch,
            const std::function<void(int group, int node, Answer& answer)>& take);

  // The values of the model's columns in a subproblem that is a single scenario.
  std::vector<double> columnsOf(const Answer& answer) const;
  // Add a subproblem's values or duals to those of the deterministic equivalent, in its terms.
  void addPrimal(const Answer& answer, int node, std::vector<double>& all) const;
  void addDuals(const Answer& answer, int node, double weight, std::vector<double>& duals,
                std::vector<double>& reducedCosts) const;

 private:
  class Group;

  Subproblems(NBmodel& model, const ScenarioLayout& layout, int level);
  void resetBases();
  void layOutComponents();
  int slotOf(int row, int column) const;
  void splitIntoComponents(const LinearDifference& difference, Answer& answer) const;
  void solveGroup(int group, const double* firstStage, bool wantValues, int stride,
                  const std::function<bool()>& shallStop,
                  const std::function<void(int group, int node, Answer& answer)>& take);
  std::span<unsigned char> keptBasis(int group, int node);
  // Makes the bases that some groups have found known to all.
  void shareBases(int first, int end);
  // False when the subproblem has no optimum with this first-stage solution.
  bool solveInBlocks(int group, int node, const double* firstStage, bool wantValues, Answer& answer);
  void add(const std::vector<double>& values, const Copies& from, const Copies& to, int node, double factor,
           std::vector<double>& all) const;

  NBmodel& model_;
  const ScenarioLayout& layout_;
  int level_;
  ScenarioLayout ownLayout_;  // of the first subproblem, and where the columns and rows of any stand
  int firstStageColumns_ = 0, firstStageRows_ = 0;
  std::unique_ptr<ModelData> first_;
  std::vector<LinearDifference> differences_;
  std::vector<std::vector<unsigned char>> bases_;
  std::vector<unsigned char> warmStartBasis_;  // warm start of new solvers
  std::vector<std::unique_ptr<Group>> groups_;
  Components components_;
  std::vector<int> componentOfRow_, componentOfColumn_;  // -1: of the first stage
  std::vector<int> slotOfEntry_;  // place in the shares of the first subproblem's first-stage coefficients
  std::unique_ptr<SubproblemBlocks> blocks_;  // null when the subproblems don't decompose into small blocks
  std::unique_ptr<BlockBases> blockBases_;
  bool basesAreNew_ = true;  // whether the last solve found new ones
  std::vector<std::unique_ptr<BlockSolver>> blockSolvers_;
};

}  // namespace karst::nimba
