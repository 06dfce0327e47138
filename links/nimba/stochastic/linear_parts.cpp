/*
 * Solves the parts of a stochastic model by changing one solver's problem from part to part.
 * Cutting writes the first part out in full, keeps the differences of the others, looks for blocks
 * and lays out the shares. A solve spreads groups of neighbouring parts over the threads. Within a
 * group, a part goes to the block solver if stage 0 is fixed and there are blocks; without them,
 * or when that finds no optimum, it goes to the group's simplex solver. The bases it ends with
 * stay for the next solve.
 */
#include "links/nimba/stochastic/linear_parts.h"

#include <ClpSimplex.hpp>
#include <algorithm>
#include <atomic>
#include <cmath>
#include <new>

#include "links/nimba/linear/clp_model.h"
#include "links/nimba/linear/linear.h"
#include "links/nimba/parameters.h"
#include "links/nimba/runs/parallel.h"
#include "links/nimba/stochastic/part_blocks.h"
#include "short_ways/short_ways.h"

namespace karst::nimba {
namespace {

// Enough to keep all threads busy, few enough to keep a solver for each.
constexpr int MOST_GROUPS = 128;
// With more blocks than this, several make one separable component.
constexpr int MOST_SHARES = 1000;
constexpr unsigned char UNKNOWN_BASIS = 255;  // in the place of its first byte

// Thrown by `writePart` while the constructor runs; `cut` turns it into null.
struct NotLinear {};

// Each failure but a lack of memory counts as not linear, and so do quadratic terms. The caller of
// `cut` learns no error code.
ModelData writePart(NBmodel& model, const ScenarioLayout& layout) {
  int code = NB_OK;
  const std::unique_ptr<NBmodel> part = writeEquivalent(model, layout, code);
  if (code == NB_ERR_MEMORY) throw std::bad_alloc();
  if (code != NB_OK || part->nonlinear || !part->data.quadratic.empty()) throw NotLinear();
  return std::move(part->data);
}

}  // namespace

// Keeps a solver, and changes in it only what differs from subproblem to subproblem.
class LinearParts::Group {
 public:
  // The solver begins as the first part. The limits of stage 0 are copied before a subproblem can
  // change them, because `apply` puts them back from these copies. `startBasis_` is read here, so
  // it helps only groups that are built after it was set.
  Group(const LinearParts& parts) : parts_(parts), first_(*parts.first_), log_(parts.model_, 0) {
    simplex_.passInMessageHandler(&log_);
    fillSimplex(parts.model_, first_, simplex_);
    const auto keep = [](const double* from, int count) { return std::vector<double>(from, from + count); };
    limits_[0] = keep(simplex_.columnLower(), parts.ownColumns_);
    limits_[1] = keep(simplex_.columnUpper(), parts.ownColumns_);
    limits_[2] = keep(simplex_.rowLower(), parts.ownRows_);
    limits_[3] = keep(simplex_.rowUpper(), parts.ownRows_);
    noLimit_[0].assign(parts.ownRows_, -COIN_DBL_MAX);
    noLimit_[1].assign(parts.ownRows_, COIN_DBL_MAX);
    useBasis(parts.startBasis_, simplex_);
  }

  std::vector<unsigned char> basis() const { return basisOf(simplex_); }

  // `basis` is the warm start, if it is known, and gets the last basis. An empty one isn't kept.
  void solve(int part, const double* stageZero, bool wantValues, std::span<unsigned char> basis,
             Answer& answer) {
    const LinearDifference& difference = parts_.differences_[part];
    // Until the matching call at the end, the solver holds this part. An early return in between
    // would leave its numbers mixed into the next one.
    apply(simplex_, difference, true, stageZero);
    if (taken(ShortWay::KeptBases) && !basis.empty() && basis[0] != UNKNOWN_BASIS)
      useBasis({basis.begin(), basis.end()}, simplex_);
    const bool isOptimal = resolve(simplex_);
    // Read while the solver still has this part's problem, and kept even if there was no optimum.
    if (!basis.empty()) std::ranges::copy(this->basis(), basis.begin());
    if (isOptimal) {
      answer.outcome = Outcome::Solved;
      // The solver's costs already carry the sense, the constants don't. When maximising, -10 from
      // the solver with constants 5 and 2 gives -10 - 7 = -17.
      answer.value = simplex_.objectiveValue() + first_.sense * (first_.constant + difference.constant);
      takeSlope(simplex_, answer);
      if (wantValues) {
        const double* values = simplex_.primalColumnSolution();
        answer.primal.assign(values, values + first_.columns);
        takePrices(simplex_, answer);
      }
    } else {
      findMiss(difference, stageZero, answer);
      if (wantValues) takePrices(*elastic_, answer);
    }
    apply(simplex_, difference, false, stageZero);
  }

 private:
  // Turns the solver's problem into the subproblem, or back into the first one.
  void apply(ClpSimplex& simplex, const LinearDifference& difference, bool on,
             const double* stageZero) const {
    // The elastic problem has penalties in the place of costs, so the costs of a part mustn't
    // reach it.
    if (&simplex == &simplex_) {
      double* cost = simplex.objective();
      for (const auto& [column, value] : difference.cost)
        cost[column] = first_.sense * (on ? value : first_.cost[column]);
    }
    double *lower = simplex.rowLower(), *upper = simplex.rowUpper();
    for (const auto& [row, value] : difference.rhs) {
      const double side = on ? value : first_.rhs[row];
      // An L row has only an upper limit and a G row only a lower one; their other side has to
      // stay infinite. Other rows get both.
      if (first_.rowType[row] != 'L') lower[row] = side;
      if (first_.rowType[row] != 'G') upper[row] = side;
    }
    // The last argument makes Clp keep an entry that becomes 0, rather than drop it from the
    // matrix.
    for (const LinearDifference::Coefficient& one : difference.coefficients)
      simplex.modifyCoefficient(one.row, one.column, on ? one.value : one.firstValue, true);
    // Without a plan, stage 0 keeps its own limits. With one, the copies below must come after the
    // loop over the sides, as they overrule it for the rows of stage 0.
    if (!stageZero) return;
    const auto setStageZero = [&](const double* columnsLower, const double* columnsUpper,
                                  const double* rowsLower, const double* rowsUpper) {
      std::copy_n(columnsLower, parts_.ownColumns_, simplex.columnLower());
      std::copy_n(columnsUpper, parts_.ownColumns_, simplex.columnUpper());
      std::copy_n(rowsLower, parts_.ownRows_, lower);
      std::copy_n(rowsUpper, parts_.ownRows_, upper);
    };
    // The first stage's own rows have only fixed columns, so they lose their limits.
    if (on)
      setStageZero(stageZero, stageZero, noLimit_[0].data(), noLimit_[1].data());
    else
      setStageZero(limits_[0].data(), limits_[1].data(), limits_[2].data(), limits_[3].data());
  }

  // The reduced cost of a column fixed by two equal limits tells how the minimised value changes
  // as they move together. So this is a slope only while stage 0 is fixed.
  void takeSlope(const ClpSimplex& simplex, Answer& answer) const {
    const double* costs = simplex.dualColumnSolution();
    answer.slope.assign(costs, costs + parts_.ownColumns_);
  }

  void takePrices(const ClpSimplex& simplex, Answer& answer) const {
    const double *duals = simplex.dualRowSolution(), *costs = simplex.dualColumnSolution();
    answer.dual.assign(duals, duals + first_.rows);
    answer.reducedCost.assign(costs, costs + first_.columns);
    // Clp minimises, so the sense brings prices back into the model's terms. Zero is treated
    // apart, since -1 times 0 would be -0.
    for (std::vector<double>* prices : {&answer.dual, &answer.reducedCost})
      for (double& price : *prices) price = price == 0 ? 0 : first_.sense * price;
  }

  // Phase 1: no costs but a penalty of 1 for each unit by which a row is violated. If none is, the subproblem
  // was unbounded.
  void findMiss(const LinearDifference& difference, const double* stageZero, Answer& answer) {
    // Built at the group's first miss and then kept. It starts from `first_`, as `simplex_` holds
    // the current part at this time.
    if (!elastic_) {
      elastic_ = std::make_unique<ClpSimplex>();
      elastic_->passInMessageHandler(&log_);
      ModelData data = first_;
      data.sense = 1;
      std::fill(data.cost.begin(), data.cost.end(), 0.0);
      for (int row = 0; row < data.rows; ++row)
        for (const double sign : {1.0, -1.0}) {
          // A row gets a column for each direction in which it can be violated: L only -1, G only
          // +1, others both. If x <= 4 and x is fixed at 6, the column with -1 takes 2, and the
          // miss is 2.
          if (data.rowType[row] == (sign > 0 ? 'L' : 'G')) continue;
          data.cost.push_back(1);
          data.lower.push_back(0);
          data.upper.push_back(NB_INFINITY);
          data.matrix.row.push_back(row);
          data.matrix.value.push_back(sign);
          // The new columns stand behind the real ones, so that the column numbers in the
          // differences still fit.
          data.matrix.start.push_back(static_cast<int>(data.matrix.row.size()));
          ++data.columns;
        }
      fillSimplex(parts_.model_, data, *elastic_);
    }
    apply(*elastic_, difference, true, stageZero);
    const bool isKnown = resolve(*elastic_);
    answer.value = elastic_->objectiveValue();
    constexpr double tolerance = 1e-7;
    // A miss of 2 means infeasible; one of 1e-9 counts as none, which leaves unbounded. If even
    // this problem has no optimum, nothing is known about the part.
    if (!isKnown)
      answer.outcome = Outcome::Failed;
    else
      answer.outcome = answer.value > tolerance ? Outcome::Infeasible : Outcome::Unbounded;
    // Here the slope is that of the miss, not of the cost.
    takeSlope(*elastic_, answer);
    apply(*elastic_, difference, false, stageZero);
  }

  const LinearParts& parts_;
  const ModelData& first_;
  // Stands before both solvers, which use it as their message handler without owning it. Members
  // are destroyed in reverse order, so it outlives them.
  CoinLog log_;
  ClpSimplex simplex_;
  std::unique_ptr<ClpSimplex> elastic_;
  // The first stage's own limits: those of its columns, then of its rows; and what its rows have while it is
  // fixed.
  std::vector<double> limits_[4], noLimit_[2];
};

std::unique_ptr<LinearParts> LinearParts::cut(NBmodel& model, const ScenarioLayout& layout, int level) {
  try {
    return std::unique_ptr<LinearParts>(new LinearParts(model, layout, level));
  } catch (const NotLinear&) {
    return nullptr;
  }
}

LinearParts::LinearParts(NBmodel& model, const ScenarioLayout& layout, int level)
    : model_(model), layout_(layout), level_(level) {
  own_.tree = layout.tree.under(level, 0);
  own_.columns = layout.columns.on(own_.tree);
  own_.rows = layout.rows.on(own_.tree);
  ownColumns_ = own_.columns.membersAt(0);
  ownRows_ = own_.rows.membersAt(0);
  first_ = std::make_unique<ModelData>(writePart(model, own_));

  // Sized first, because `count()` is its length and each task writes only its own place. Part 0
  // keeps an empty difference.
  differences_.resize(layout.tree.nodes(level));
  const int threads = std::max(intParameter(model, Parameter::Threads), 1);
  inParallel(count() - 1, threads, [&](int number, int) {
    const ScenarioLayout part{layout.tree.under(level, number + 1), own_.columns, own_.rows};
    differences_[number + 1] = compareLinear(*first_, writePart(model, part));
  });

  // There are never more groups than parts, so none is empty. 300 parts make 128 groups, which
  // begin at parts 0, 2, 4, 7 and so on.
  groups_.resize(std::min(count(), MOST_GROUPS));
  blocks_ = findPartBlocks(*first_, ownColumns_, ownRows_, differences_);
  if (blocks_) {
    blockBases_ = std::make_unique<BlockBases>(blocks_->blocks.size());
    blockSolvers_.resize(groups_.size());
  }
  forgetBases();
  layOutShares();
}

void LinearParts::forgetBases() {
  // With blocks, a part keeps one byte for each block, the number of its basis; without them, one
  // for each column and row. A change of method therefore has to start the bases anew.
  const size_t size = blocks_ ? blocks_->blocks.size() : static_cast<size_t>(first_->columns) + first_->rows;
  bases_.clear();
  for (int group = 0; group < groups(); ++group)
    bases_.emplace_back(size * (firstOf(group + 1) - firstOf(group)), UNKNOWN_BASIS);
}

void LinearParts::settleMethod() {
  constexpr int many = 100;
  if (!blocks_ || std::ranges::max(blockBases_->counts()) < many) return;
  // The solvers refer to the blocks and the common bases, so they go first. `forgetBases` comes
  // last, as it sizes the bases by whether there are blocks. The shares stay as they are.
  blockSolvers_.clear();
  blockBases_.reset();
  blocks_.reset();
  forgetBases();
}

// Appends to `shares_` and `slotOfEntry_`, so it may run only once. Without blocks everything
// behind stage 0 is share 0.
void LinearParts::layOutShares() {
  shareOfRow_.assign(first_->rows, 0);
  shareOfColumn_.assign(first_->columns, 0);
  const int blocks = blocks_ ? static_cast<int>(blocks_->blocks.size()) : 1;
  const int count = taken(ShortWay::ScenarioShares) ? std::min(blocks, MOST_SHARES) : 1;
  for (int block = 0; blocks_ && block < blocks; ++block) {
    // Neighbouring blocks go together: of 2500 blocks in 1000 shares, block 7 comes to 7 * 1000 /
    // 2500 = 2. The product may be too large for an int.
    const int share = static_cast<int>(static_cast<long long>(block) * count / blocks);
    for (const int row : blocks_->blocks[block].rows) shareOfRow_[row] = share;
    for (const int column : blocks_->blocks[block].columns) shareOfColumn_[column] = share;
  }
  std::fill_n(shareOfRow_.begin(), ownRows_, -1);
  std::fill_n(shareOfColumn_.begin(), ownColumns_, -1);

  // The last list is for the plan's own cost and has all columns of stage 0. The others get the
  // columns with a coefficient in one of their rows.
  std::vector<std::vector<int>> columns(count + 1);
  const SparseMatrix& matrix = first_->matrix;
  for (int j = 0; j < ownColumns_; ++j) {
    columns[count].push_back(j);
    for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k)
      if (const int share = shareOfRow_[matrix.row[k]]; share >= 0) columns[share].push_back(j);
  }
  // A coefficient may be 0 in the first part and not in another. Its column has to be listed too,
  // or `slotOf` would point to a wrong place.
  for (const LinearDifference& difference : differences_)
    for (const LinearDifference::Coefficient& one : difference.coefficients)
      if (one.column < ownColumns_ && shareOfRow_[one.row] >= 0)
        columns[shareOfRow_[one.row]].push_back(one.column);
  // Sorted and without duplicates, as `slotOf` searches by halving. If share 0 depends on column
  // 1, and share 1 on columns 0 and 1, `column` is -1, 1, -1, 0, 1, -1, 0, 1 and `start` is 0, 2,
  // 5, 8.
  for (std::vector<int>& own : columns) {
    std::sort(own.begin(), own.end());
    own.erase(std::unique(own.begin(), own.end()), own.end());
    shares_.column.push_back(-1);
    shares_.column.insert(shares_.column.end(), own.begin(), own.end());
    shares_.start.push_back(static_cast<int>(shares_.column.size()));
  }
  // Runs through the matrix from its beginning, so an entry's place here is its place `k` in the
  // matrix.
  for (int j = 0; j < ownColumns_; ++j)
    for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k)
      slotOfEntry_.push_back(slotOf(matrix.row[k], j));
}

// -1 for rows of the first stage.
int LinearParts::slotOf(int row, int column) const {
  // The column must be listed in the row's share, as the search gives a place in any case.
  const int share = shareOfRow_[row];
  if (share < 0) return -1;
  const auto begin = shares_.column.begin();
  return static_cast<int>(
      std::lower_bound(begin + shares_.start[share], begin + shares_.start[share + 1], column) - begin);
}

// Splits a solved subproblem's value and slopes into separable components, by its values and duals.
void LinearParts::divide(const LinearDifference& difference, Answer& answer) const {
  // Needs the primal and dual values, so it runs only when values are wanted. All shares are in
  // terms of minimising, whereas the duals in the answer carry the sense and are multiplied by it
  // once more.
  const ModelData& first = *first_;
  std::vector<double>& shares = answer.shares;
  shares.assign(shares_.column.size(), 0);
  const int own = shares_.start[shares_.count() - 1];  // the first stage's own cost
  const auto addCost = [&](int column, double cost) {
    const int share = shareOfColumn_[column];
    shares[share < 0 ? own : shares_.start[share]] += first.sense * cost * answer.primal[column];
    if (share < 0) shares[own + 1 + column] += first.sense * cost;
  };
  for (int j = 0; j < first.columns; ++j) addCost(j, first.cost[j]);
  // Only the change is added: a cost of 5 that is 7 in this part counts 5 above and 2 here.
  for (const auto& [column, cost] : difference.cost) addCost(column, cost - first.cost[column]);
  shares[own] += first.sense * (first.constant + difference.constant);
  // One more unit of a stage 0 column takes its coefficient from what is left of the row's side.
  // With coefficient 3 and dual 2, the slope gets -6 when minimising.
  for (size_t k = 0; k < slotOfEntry_.size(); ++k)
    if (slotOfEntry_[k] >= 0)
      shares[slotOfEntry_[k]] -= first.sense * first.matrix.value[k] * answer.dual[first.matrix.row[k]];
  for (const LinearDifference::Coefficient& one : difference.coefficients)
    if (one.column < ownColumns_ && shareOfRow_[one.row] >= 0)
      shares[slotOf(one.row, one.column)] -=
          first.sense * (one.value - one.firstValue) * answer.dual[one.row];
}

void LinearParts::weigh(const double* weights, Answer& answer) const {
  // Starts behind stage 0, whose share of -1 would read in front of the weights.
  for (int i = ownRows_; i < first_->rows; ++i) answer.dual[i] *= weights[shareOfRow_[i]];
  for (int j = ownColumns_; j < first_->columns; ++j) answer.reducedCost[j] *= weights[shareOfColumn_[j]];
}

LinearParts::~LinearParts() = default;

void LinearParts::add(const std::vector<double>& values, const Copies& from, const Copies& to, int part,
                      double factor, std::vector<double>& all) const {
  const int scenario = layout_.tree.firstScenario(level_, part);
  for (int i = 0; i < from.members(); ++i) {
    const int level = from.level(i);
    // What lies above the cut belongs to several parts, and each would add it again.
    if (level < level_) continue;
    // A part's nodes on a level are neighbours in the whole tree. If its first is 6, its copies 0,
    // 1 and 2 go to 6, 7 and 8.
    const int node = layout_.tree.nodeOf(scenario, level);
    for (int k = 0; k < own_.tree.nodes(level); ++k)
      all[to.at(i, node + k)] += factor * values[from.at(i, k)];
  }
}

std::vector<double> LinearParts::columnsOf(const Answer& answer) const {
  std::vector<double> columns(own_.columns.members());
  for (int j = 0; j < own_.columns.members(); ++j) columns[j] = answer.primal[own_.columns.at(j, 0)];
  return columns;
}

void LinearParts::addPrimal(const Answer& answer, int part, std::vector<double>& all) const {
  add(answer.primal, own_.columns, layout_.columns, part, 1, all);
}
void LinearParts::addPrices(const Answer& answer, int part, double weight, std::vector<double>& duals,
                            std::vector<double>& reducedCosts) const {
  // The part was solved as if it were sure to come, so its prices count by its probability.
  add(answer.dual, own_.rows, layout_.rows, part, weight * probability(part), duals);
  add(answer.reducedCost, own_.columns, layout_.columns, part, weight * probability(part), reducedCosts);
}

std::span<unsigned char> LinearParts::keptBasis(int group, int part) {
  std::vector<unsigned char>& bases = bases_[group];
  const int first = firstOf(group);
  // The bytes of a group are shared evenly by its parts: 12 bytes for parts 4 and 5 give part 5
  // the last 6. The span writes straight into `bases_` and is void after `forgetBases`.
  const size_t size = bases.size() / (firstOf(group + 1) - first);
  return std::span(bases).subspan((part - first) * size, size);
}

bool LinearParts::solveInBlocks(int group, int part, const double* stageZero, bool wantValues,
                                Answer& answer) {
  std::unique_ptr<BlockSolver>& solver = blockSolvers_[group];
  if (!solver) solver = std::make_unique<BlockSolver>(model_, *first_, *blocks_, *blockBases_);
  // On false the answer is untouched, and `solveGroup` lets the simplex solver find the outcome.
  if (!solver->solve(stageZero, differences_[part], keptBasis(group, part))) return false;
  answer.outcome = Outcome::Solved;
  answer.value = solver->value() + first_->sense * (first_->constant + differences_[part].constant);
  // Taken before the sense is applied, since slopes are in terms of minimising and prices aren't.
  answer.slope.assign(solver->reducedCost().begin(), solver->reducedCost().begin() + ownColumns_);
  if (!wantValues) return true;
  answer.primal = solver->primal();
  answer.dual = solver->dual();
  answer.reducedCost = solver->reducedCost();
  for (std::vector<double>* prices : {&answer.dual, &answer.reducedCost})
    for (double& price : *prices) price = price == 0 ? 0 : first_->sense * price;
  return true;
}

void LinearParts::solveGroup(int group, const double* stageZero, bool wantValues, int stride,
                             const std::function<bool()>& shallStop,
                             const std::function<void(int, int, Answer&)>& take) {
  const bool inBlocks = stageZero && blocks_;
  // One answer serves all parts of the group. Lists that a part doesn't fill still have what an
  // earlier one left, such as `primal` after an infeasible part, so `take` has to go by the
  // outcome.
  Answer answer;
  for (int part = firstOf(group); part < firstOf(group + 1) && !shallStop(); ++part) {
    // Goes by the part's number, not its place in the group: a stride of 4 gives parts 0, 4, 8,
    // however they are grouped.
    if (part % stride != 0) continue;
    if (!inBlocks || !solveInBlocks(group, part, stageZero, wantValues, answer)) {
      if (!groups_[group]) groups_[group] = std::make_unique<Group>(*this);
      // With blocks, the kept bytes are numbers of block bases, which this solver can't read, so
      // it gets none.
      groups_[group]->solve(part, stageZero, wantValues,
                            blocks_ ? std::span<unsigned char>() : keptBasis(group, part), answer);
    }
    if (stageZero && wantValues && answer.outcome == Outcome::Solved) divide(differences_[part], answer);
    take(group, part, answer);
  }
  if (inBlocks && blockSolvers_[group]) blockSolvers_[group]->rest();
}

int LinearParts::solve(const double* stageZero, bool wantValues, int stride, RunWatch* watch,
                       const std::function<void(int, int, Answer&)>& take) {
  const bool inBlocks = stageZero && blocks_;
  constexpr double little = 1e5;  // is done before another thread wakes up
  // 200 columns and 100 rows in 500 parts make 150000, enough for threads; with a stride of 2 it
  // is 75000, and one thread does it all. The 1.0 keeps the product from overflowing an int.
  const bool alone = inBlocks && (1.0 * first_->columns + first_->rows) * count() / stride < little;
  const int threads = alone ? 1 : std::max(intParameter(model_, Parameter::Threads), 1);
  std::atomic<bool> stopped = false;
  const auto solveGroups = [&](int first, int end) {
    inParallel(end - first, threads, [&](int number, int thread) {
      const auto shallStop = [&] {  // callbacks stay on the caller's thread
        // Only thread 0 asks the watch; the others see `stopped` before their next part. A part
        // that has begun is finished.
        if (watch && thread == 0 && watch->shallStop()) stopped = true;
        return stopped.load();
      };
      solveGroup(first + number, stageZero, wantValues, stride, shallStop, take);
    });
    // The solvers read the common bases while they work, so these may grow only when all threads
    // are done.
    if (inBlocks) shareBases(first, end);
  };
  // The first group is solved alone, so that its optimal bases give the others a warm start.
  const int ahead = (inBlocks ? basesAreNew_ : startBasis_.empty()) ? 1 : 0;
  // Cleared before the first group runs, because `shareBases` sets it again if this solve finds
  // something new.
  basesAreNew_ = false;
  solveGroups(0, ahead);
  // Has to come before the other groups, whose new solvers begin with it. There is no first solver
  // if the watch stopped the run before its first part.
  if (!inBlocks && groups_[0]) startBasis_ = groups_[0]->basis();
  solveGroups(ahead, groups());
  return watch ? watch->reason() : int{NB_OK};
}

// In the order of the groups, so that the result doesn't depend on the threads.
void LinearParts::shareBases(int first, int end) {
  // Counted once before the loop: each group numbered its finds from these counts on, whatever the
  // groups before it have added since.
  const std::vector<int> known = blockBases_->counts();
  for (int group = first; group < end; ++group)
    if (blockSolvers_[group]) blockSolvers_[group]->handOver(known, *blockBases_, bases_[group]);
  basesAreNew_ |= blockBases_->counts() != known;
}

}  // namespace karst::nimba
