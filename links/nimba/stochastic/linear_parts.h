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
struct PartBlocks;

// A linear stochastic model cut into the parts below the nodes of a level, each as if its node were sure to
// come. The parts have the same shape: one is kept whole, of the others what differs. They are solved on all
// threads; what comes out doesn't depend on how many there are.
class LinearParts {
 public:
  // Null when a part isn't linear, or has a row without value.
  static std::unique_ptr<LinearParts> cut(NBmodel& model, const ScenarioLayout& layout, int level);
  ~LinearParts();

  enum class Outcome { Solved, Infeasible, Unbounded, Failed };
  struct Answer {
    Outcome outcome = Outcome::Failed;
    // The objective, times the sense. Where a part is infeasible with stage 0 fixed: by how much it misses.
    double value = 0;
    // Change of the value with each column of stage 0, when they are fixed.
    std::vector<double> slope;
    std::vector<double> shares;  // of a solved part with stage 0 fixed, when values are wanted
    std::vector<double> primal, dual, reducedCost;  // in the part's own layout, when wanted
  };

  // A part's value is a sum: what the plan for stage 0 costs itself comes last, and each of the shares before
  // depends on some columns of that plan only. Answers have a share's value and then its change with each of
  // these columns, from `start` on; `column` is -1 at the value.
  struct Shares {
    std::vector<int> start{0}, column;
    int count() const { return static_cast<int>(start.size()) - 1; }
  };
  const Shares& shares() const { return shares_; }
  // Multiplies the prices of each share's rows and columns.
  void weigh(const double* weights, Answer& answer) const;

  int count() const { return static_cast<int>(differences_.size()); }
  double probability(int part) const { return layout_.tree.probability(level_, part); }
  // The first part as a model. Its first columns are those of stage 0, its first rows name no others.
  const ModelData& first() const { return *first_; }
  int ownColumns() const { return ownColumns_; }  // of stage 0
  int ownRows() const { return ownRows_; }
  // Neighbouring parts that one solver solves one after the other.
  int groups() const { return static_cast<int>(groups_.size()); }
  int firstOf(int group) const {
    return static_cast<int>(static_cast<long long>(group) * count() / groups());
  }

  // The bases from which the parts go on, group by group; a part begins where it ended.
  std::vector<std::vector<unsigned char>>& bases() { return bases_; }

  // To be called when some parts have been solved. Where a block of theirs has many bases, looking through
  // them takes longer than solving whole parts, which is the method then.
  void settleMethod();

  // Solves every `stride`th part, with stage 0 fixed at these values unless they are null. Calls `take` with
  // each answer, on any thread; the parts of a group come in their order. Gives 0 or the code of what stopped
  // it; without a watch nothing does.
  int solve(const double* stageZero, bool wantValues, int stride, RunWatch* watch,
            const std::function<void(int group, int part, Answer& answer)>& take);

  // The values of the model's columns in a part that is a single scenario.
  std::vector<double> columnsOf(const Answer& answer) const;
  // Add a part's values to those of the whole deterministic equivalent, in its terms.
  void addPrimal(const Answer& answer, int part, std::vector<double>& all) const;
  void addPrices(const Answer& answer, int part, double weight, std::vector<double>& duals,
                 std::vector<double>& reducedCosts) const;

 private:
  class Group;

  LinearParts(NBmodel& model, const ScenarioLayout& layout, int level);
  void forgetBases();
  void layOutShares();
  int slotOf(int row, int column) const;
  void divide(const LinearDifference& difference, Answer& answer) const;
  void solveGroup(int group, const double* stageZero, bool wantValues, int stride,
                  const std::function<bool()>& shallStop,
                  const std::function<void(int group, int part, Answer& answer)>& take);
  std::span<unsigned char> keptBasis(int group, int part);
  // What some groups have found becomes known to all.
  void shareBases(int first, int end);
  // False when the part has no optimum with this plan.
  bool solveInBlocks(int group, int part, const double* stageZero, bool wantValues, Answer& answer);
  void add(const std::vector<double>& values, const Copies& from, const Copies& to, int part, double factor,
           std::vector<double>& all) const;

  NBmodel& model_;
  const ScenarioLayout& layout_;
  int level_;
  ScenarioLayout own_;  // of the first part, and where the columns and rows of any stand
  int ownColumns_ = 0, ownRows_ = 0;
  std::unique_ptr<ModelData> first_;
  std::vector<LinearDifference> differences_;
  std::vector<std::vector<unsigned char>> bases_;
  std::vector<unsigned char> startBasis_;  // for solvers that are new
  std::vector<std::unique_ptr<Group>> groups_;
  Shares shares_;
  std::vector<int> shareOfRow_, shareOfColumn_;  // -1: of stage 0
  std::vector<int> slotOfEntry_;                 // in the shares, of the first part's coefficients of stage 0
  std::unique_ptr<PartBlocks> blocks_;           // null when the parts don't fall apart
  std::unique_ptr<BlockBases> blockBases_;
  bool basesAreNew_ = true;  // some, at the last solve
  std::vector<std::unique_ptr<BlockSolver>> blockSolvers_;
};

}  // namespace karst::nimba
