#include "links/nimba/stochastic/subproblems.h"

#include <ClpSimplex.hpp>
#include <algorithm>
#include <atomic>
#include <cmath>
#include <new>

#include "fast_paths/fast_paths.h"
#include "links/nimba/linear/clp_model.h"
#include "links/nimba/linear/linear.h"
#include "links/nimba/parameters.h"
#include "links/nimba/runs/parallel.h"
#include "links/nimba/stochastic/subproblem_blocks.h"

namespace karst::nimba {
namespace {

// Enough to keep all threads busy, few enough to keep a solver for each.
constexpr int MOST_GROUPS = 128;
// With more blocks than this, several make one separable component.
constexpr int MOST_COMPONENTS = 1000;
constexpr unsigned char UNKNOWN_BASIS = 255;  // in the place of its first byte

struct NotLinear {};

ModelData writeSubproblem(NBmodel& model, const ScenarioLayout& layout) {
  int code = NB_OK;
  const std::unique_ptr<NBmodel> written = writeEquivalent(model, layout, code);
  if (code == NB_ERR_MEMORY) throw std::bad_alloc();
  if (code != NB_OK || isNonlinear(*written)) throw NotLinear();
  return std::move(written->data);
}

}  // namespace

// Keeps a solver, and changes in it only what differs from subproblem to subproblem.
class Subproblems::Group {
 public:
  Group(const Subproblems& subproblems)
      : subproblems_(subproblems), first_(*subproblems.first_), log_(subproblems.model_, 0) {
    simplex_.passInMessageHandler(&log_);
    fillSimplex(subproblems.model_, first_, simplex_);
    const auto keep = [](const double* from, int count) { return std::vector<double>(from, from + count); };
    limits_[0] = keep(simplex_.columnLower(), subproblems.firstStageColumns_);
    limits_[1] = keep(simplex_.columnUpper(), subproblems.firstStageColumns_);
    limits_[2] = keep(simplex_.rowLower(), subproblems.firstStageRows_);
    limits_[3] = keep(simplex_.rowUpper(), subproblems.firstStageRows_);
    noLimit_[0].assign(subproblems.firstStageRows_, -COIN_DBL_MAX);
    noLimit_[1].assign(subproblems.firstStageRows_, COIN_DBL_MAX);
    useBasis(subproblems.warmStartBasis_, simplex_);
  }

  std::vector<unsigned char> basis() const { return basisOf(simplex_); }

  // `basis` is the warm start, if it is known, and gets the last basis. An empty one isn't kept.
  void solve(int node, const double* firstStage, bool wantValues, std::span<unsigned char> basis,
             Answer& answer) {
    const LinearDifference& difference = subproblems_.differences_[node];
    apply(simplex_, difference, true, firstStage);
    if (enabled(FastPath::WarmStarts) && !basis.empty() && basis[0] != UNKNOWN_BASIS)
      useBasis({basis.begin(), basis.end()}, simplex_);
    const bool isOptimal = resolve(simplex_);
    if (!basis.empty()) std::ranges::copy(this->basis(), basis.begin());
    if (isOptimal) {
      answer.outcome = Outcome::Solved;
      answer.value = simplex_.objectiveValue() + first_.sense * (first_.constant + difference.constant);
      takeSlope(simplex_, answer);
      if (wantValues) {
        const double* values = simplex_.primalColumnSolution();
        answer.primal.assign(values, values + first_.columns);
        readDuals(simplex_, answer);
      }
    } else {
      solvePhaseOne(difference, firstStage, answer);
      if (wantValues) readDuals(*elastic_, answer);
    }
    apply(simplex_, difference, false, firstStage);
  }

 private:
  // Turns the solver's problem into the subproblem, or back into the first one.
  void apply(ClpSimplex& simplex, const LinearDifference& difference, bool on,
             const double* firstStage) const {
    if (&simplex == &simplex_) {
      double* cost = simplex.objective();
      for (const auto& [column, value] : difference.cost)
        cost[column] = first_.sense * (on ? value : first_.cost[column]);
    }
    double *lower = simplex.rowLower(), *upper = simplex.rowUpper();
    for (const auto& [row, value] : difference.rhs) {
      const double side = on ? value : first_.rhs[row];
      if (first_.rowType[row] != 'L') lower[row] = side;
      if (first_.rowType[row] != 'G') upper[row] = side;
    }
    for (const LinearDifference::Coefficient& one : difference.coefficients)
      simplex.modifyCoefficient(one.row, one.column, on ? one.value : one.firstValue, true);
    if (!firstStage) return;
    const auto setFirstStage = [&](const double* columnsLower, const double* columnsUpper,
                                   const double* rowsLower, const double* rowsUpper) {
      std::copy_n(columnsLower, subproblems_.firstStageColumns_, simplex.columnLower());
      std::copy_n(columnsUpper, subproblems_.firstStageColumns_, simplex.columnUpper());
      std::copy_n(rowsLower, subproblems_.firstStageRows_, lower);
      std::copy_n(rowsUpper, subproblems_.firstStageRows_, upper);
    };
    // The first stage's own rows have only fixed columns, so they lose their limits.
    if (on)
      setFirstStage(firstStage, firstStage, noLimit_[0].data(), noLimit_[1].data());
    else
      setFirstStage(limits_[0].data(), limits_[1].data(), limits_[2].data(), limits_[3].data());
  }

  void takeSlope(const ClpSimplex& simplex, Answer& answer) const {
    const double* costs = simplex.dualColumnSolution();
    answer.slope.assign(costs, costs + subproblems_.firstStageColumns_);
  }

  void readDuals(const ClpSimplex& simplex, Answer& answer) const {
    const double *duals = simplex.dualRowSolution(), *costs = simplex.dualColumnSolution();
    answer.dual.assign(duals, duals + first_.rows);
    answer.reducedCost.assign(costs, costs + first_.columns);
    for (std::vector<double>* duals : {&answer.dual, &answer.reducedCost})
      for (double& dual : *duals) dual = dual == 0 ? 0 : first_.sense * dual;
  }

  // Phase 1: no costs but a penalty of 1 for each unit by which a row is violated. If none is, the subproblem
  // was unbounded.
  void solvePhaseOne(const LinearDifference& difference, const double* firstStage, Answer& answer) {
    if (!elastic_) {
      elastic_ = std::make_unique<ClpSimplex>();
      elastic_->passInMessageHandler(&log_);
      ModelData data = first_;
      data.sense = 1;
      std::fill(data.cost.begin(), data.cost.end(), 0.0);
      for (int row = 0; row < data.rows; ++row)
        for (const double sign : {1.0, -1.0}) {
          if (data.rowType[row] == (sign > 0 ? 'L' : 'G')) continue;
          data.cost.push_back(1);
          data.lower.push_back(0);
          data.upper.push_back(NB_INFINITY);
          data.matrix.row.push_back(row);
          data.matrix.value.push_back(sign);
          data.matrix.start.push_back(static_cast<int>(data.matrix.row.size()));
          ++data.columns;
        }
      fillSimplex(subproblems_.model_, data, *elastic_);
    }
    apply(*elastic_, difference, true, firstStage);
    const bool isKnown = resolve(*elastic_);
    answer.value = elastic_->objectiveValue();
    constexpr double tolerance = 1e-7;
    if (!isKnown)
      answer.outcome = Outcome::Failed;
    else
      answer.outcome = answer.value > tolerance ? Outcome::Infeasible : Outcome::Unbounded;
    takeSlope(*elastic_, answer);
    apply(*elastic_, difference, false, firstStage);
  }

  const Subproblems& subproblems_;
  const ModelData& first_;
  CoinLog log_;
  ClpSimplex simplex_;
  std::unique_ptr<ClpSimplex> elastic_;
  // The first stage's own limits: those of its columns, then of its rows; and what its rows have while it is
  // fixed.
  std::vector<double> limits_[4], noLimit_[2];
};

std::unique_ptr<Subproblems> Subproblems::create(NBmodel& model, const ScenarioLayout& layout, int level) {
  try {
    return std::unique_ptr<Subproblems>(new Subproblems(model, layout, level));
  } catch (const NotLinear&) {
    return nullptr;
  }
}

Subproblems::Subproblems(NBmodel& model, const ScenarioLayout& layout, int level)
    : model_(model), layout_(layout), level_(level) {
  ownLayout_.tree = layout.tree.subtree(level, 0);
  ownLayout_.columns = layout.columns.on(ownLayout_.tree);
  ownLayout_.rows = layout.rows.on(ownLayout_.tree);
  firstStageColumns_ = ownLayout_.columns.membersAt(0);
  firstStageRows_ = ownLayout_.rows.membersAt(0);
  first_ = std::make_unique<ModelData>(writeSubproblem(model, ownLayout_));

  differences_.resize(layout.tree.nodes(level));
  const int threads = std::max(intParameter(model, Parameter::Threads), 1);
  inParallel(count() - 1, threads, [&](int number, int) {
    const ScenarioLayout own{layout.tree.subtree(level, number + 1), ownLayout_.columns, ownLayout_.rows};
    differences_[number + 1] = compareLinear(*first_, writeSubproblem(model, own));
  });

  groups_.resize(std::min(count(), MOST_GROUPS));
  blocks_ = findSubproblemBlocks(*first_, firstStageColumns_, firstStageRows_, differences_);
  if (blocks_) {
    blockBases_ = std::make_unique<BlockBases>(blocks_->blocks.size());
    blockSolvers_.resize(groups_.size());
  }
  resetBases();
  layOutComponents();
}

void Subproblems::resetBases() {
  const size_t size = blocks_ ? blocks_->blocks.size() : static_cast<size_t>(first_->columns) + first_->rows;
  bases_.clear();
  for (int group = 0; group < groups(); ++group)
    bases_.emplace_back(size * (firstOf(group + 1) - firstOf(group)), UNKNOWN_BASIS);
}

void Subproblems::chooseMethod() {
  constexpr int many = 100;
  if (!blocks_ || std::ranges::max(blockBases_->counts()) < many) return;
  blockSolvers_.clear();
  blockBases_.reset();
  blocks_.reset();
  resetBases();
}

void Subproblems::layOutComponents() {
  componentOfRow_.assign(first_->rows, 0);
  componentOfColumn_.assign(first_->columns, 0);
  const int blocks = blocks_ ? static_cast<int>(blocks_->blocks.size()) : 1;
  const int count = enabled(FastPath::SeparableComponents) ? std::min(blocks, MOST_COMPONENTS) : 1;
  for (int block = 0; blocks_ && block < blocks; ++block) {
    const int component = static_cast<int>(static_cast<long long>(block) * count / blocks);
    for (const int row : blocks_->blocks[block].rows) componentOfRow_[row] = component;
    for (const int column : blocks_->blocks[block].columns) componentOfColumn_[column] = component;
  }
  std::fill_n(componentOfRow_.begin(), firstStageRows_, -1);
  std::fill_n(componentOfColumn_.begin(), firstStageColumns_, -1);

  std::vector<std::vector<int>> columns(count + 1);
  const SparseMatrix& matrix = first_->matrix;
  for (int j = 0; j < firstStageColumns_; ++j) {
    columns[count].push_back(j);
    for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k)
      if (const int component = componentOfRow_[matrix.row[k]]; component >= 0)
        columns[component].push_back(j);
  }
  for (const LinearDifference& difference : differences_)
    for (const LinearDifference::Coefficient& one : difference.coefficients)
      if (one.column < firstStageColumns_ && componentOfRow_[one.row] >= 0)
        columns[componentOfRow_[one.row]].push_back(one.column);
  for (std::vector<int>& own : columns) {
    sortUnique(own);
    components_.column.push_back(-1);
    components_.column.insert(components_.column.end(), own.begin(), own.end());
    components_.start.push_back(static_cast<int>(components_.column.size()));
  }
  for (int j = 0; j < firstStageColumns_; ++j)
    for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k)
      slotOfEntry_.push_back(slotOf(matrix.row[k], j));
}

// -1 for rows of the first stage.
int Subproblems::slotOf(int row, int column) const {
  const int component = componentOfRow_[row];
  if (component < 0) return -1;
  const auto begin = components_.column.begin();
  return static_cast<int>(std::lower_bound(begin + components_.start[component],
                                           begin + components_.start[component + 1], column) -
                          begin);
}

// Splits a solved subproblem's value and slopes into separable components, by its values and duals.
void Subproblems::splitIntoComponents(const LinearDifference& difference, Answer& answer) const {
  const ModelData& first = *first_;
  std::vector<double>& components = answer.components;
  components.assign(components_.column.size(), 0);
  const int own = components_.start[components_.count() - 1];  // the first stage's own cost
  const auto addCost = [&](int column, double cost) {
    const int component = componentOfColumn_[column];
    components[component < 0 ? own : components_.start[component]] +=
        first.sense * cost * answer.primal[column];
    if (component < 0) components[own + 1 + column] += first.sense * cost;
  };
  for (int j = 0; j < first.columns; ++j) addCost(j, first.cost[j]);
  for (const auto& [column, cost] : difference.cost) addCost(column, cost - first.cost[column]);
  components[own] += first.sense * (first.constant + difference.constant);
  for (size_t k = 0; k < slotOfEntry_.size(); ++k)
    if (slotOfEntry_[k] >= 0)
      components[slotOfEntry_[k]] -= first.sense * first.matrix.value[k] * answer.dual[first.matrix.row[k]];
  for (const LinearDifference::Coefficient& one : difference.coefficients)
    if (one.column < firstStageColumns_ && componentOfRow_[one.row] >= 0)
      components[slotOf(one.row, one.column)] -=
          first.sense * (one.value - one.firstValue) * answer.dual[one.row];
}

void Subproblems::weighComponents(const double* weights, Answer& answer) const {
  for (int i = firstStageRows_; i < first_->rows; ++i) answer.dual[i] *= weights[componentOfRow_[i]];
  for (int j = firstStageColumns_; j < first_->columns; ++j)
    answer.reducedCost[j] *= weights[componentOfColumn_[j]];
}

Subproblems::~Subproblems() = default;

void Subproblems::add(const std::vector<double>& values, const Copies& from, const Copies& to, int node,
                      double factor, std::vector<double>& all) const {
  const int scenario = layout_.tree.firstScenario(level_, node);
  for (int i = 0; i < from.members(); ++i) {
    const int level = from.level(i);
    if (level < level_) continue;
    const int begin = layout_.tree.nodeOf(scenario, level);
    for (int k = 0; k < ownLayout_.tree.nodes(level); ++k)
      all[to.at(i, begin + k)] += factor * values[from.at(i, k)];
  }
}

std::vector<double> Subproblems::columnsOf(const Answer& answer) const {
  std::vector<double> columns(ownLayout_.columns.members());
  for (int j = 0; j < ownLayout_.columns.members(); ++j)
    columns[j] = answer.primal[ownLayout_.columns.at(j, 0)];
  return columns;
}

void Subproblems::addPrimal(const Answer& answer, int node, std::vector<double>& all) const {
  add(answer.primal, ownLayout_.columns, layout_.columns, node, 1, all);
}
void Subproblems::addDuals(const Answer& answer, int node, double weight, std::vector<double>& duals,
                           std::vector<double>& reducedCosts) const {
  add(answer.dual, ownLayout_.rows, layout_.rows, node, weight * probability(node), duals);
  add(answer.reducedCost, ownLayout_.columns, layout_.columns, node, weight * probability(node),
      reducedCosts);
}

std::span<unsigned char> Subproblems::keptBasis(int group, int node) {
  std::vector<unsigned char>& bases = bases_[group];
  const int first = firstOf(group);
  const size_t size = bases.size() / (firstOf(group + 1) - first);
  return std::span(bases).subspan((node - first) * size, size);
}

bool Subproblems::solveInBlocks(int group, int node, const double* firstStage, bool wantValues,
                                Answer& answer) {
  std::unique_ptr<BlockSolver>& solver = blockSolvers_[group];
  if (!solver) solver = std::make_unique<BlockSolver>(model_, *first_, *blocks_, *blockBases_);
  if (!solver->solve(firstStage, differences_[node], keptBasis(group, node))) return false;
  answer.outcome = Outcome::Solved;
  answer.value = solver->value() + first_->sense * (first_->constant + differences_[node].constant);
  answer.slope.assign(solver->reducedCost().begin(), solver->reducedCost().begin() + firstStageColumns_);
  if (!wantValues) return true;
  answer.primal = solver->primal();
  answer.dual = solver->dual();
  answer.reducedCost = solver->reducedCost();
  for (std::vector<double>* duals : {&answer.dual, &answer.reducedCost})
    for (double& dual : *duals) dual = dual == 0 ? 0 : first_->sense * dual;
  return true;
}

void Subproblems::solveGroup(int group, const double* firstStage, bool wantValues, int stride,
                             const std::function<bool()>& shallStop,
                             const std::function<void(int, int, Answer&)>& take) {
  const bool inBlocks = firstStage && blocks_;
  Answer answer;
  for (int node = firstOf(group); node < firstOf(group + 1) && !shallStop(); ++node) {
    if (node % stride != 0) continue;
    if (!inBlocks || !solveInBlocks(group, node, firstStage, wantValues, answer)) {
      if (!groups_[group]) groups_[group] = std::make_unique<Group>(*this);
      groups_[group]->solve(node, firstStage, wantValues,
                            blocks_ ? std::span<unsigned char>() : keptBasis(group, node), answer);
    }
    if (firstStage && wantValues && answer.outcome == Outcome::Solved)
      splitIntoComponents(differences_[node], answer);
    take(group, node, answer);
  }
  if (inBlocks && blockSolvers_[group]) blockSolvers_[group]->freeSimplex();
}

int Subproblems::solve(const double* firstStage, bool wantValues, int stride, RunWatch* watch,
                       const std::function<void(int, int, Answer&)>& take) {
  const bool inBlocks = firstStage && blocks_;
  constexpr double little = 1e5;  // is done before another thread wakes up
  const bool alone = inBlocks && (1.0 * first_->columns + first_->rows) * count() / stride < little;
  const int threads = alone ? 1 : std::max(intParameter(model_, Parameter::Threads), 1);
  std::atomic<bool> stopped = false;
  const auto solveGroups = [&](int first, int end) {
    inParallel(end - first, threads, [&](int number, int thread) {
      const auto shallStop = [&] {  // callbacks stay on the caller's thread
        if (watch && thread == 0 && watch->shallStop()) stopped = true;
        return stopped.load();
      };
      solveGroup(first + number, firstStage, wantValues, stride, shallStop, take);
    });
    if (inBlocks) shareBases(first, end);
  };
  // The first group is solved alone, so that its optimal bases give the others a warm start.
  const int ahead = (inBlocks ? basesAreNew_ : warmStartBasis_.empty()) ? 1 : 0;
  basesAreNew_ = false;
  solveGroups(0, ahead);
  if (!inBlocks && groups_[0]) warmStartBasis_ = groups_[0]->basis();
  solveGroups(ahead, groups());
  return watch ? watch->reason() : int{NB_OK};
}

// In the order of the groups, so that the result doesn't depend on the threads.
void Subproblems::shareBases(int first, int end) {
  const std::vector<int> known = blockBases_->counts();
  for (int group = first; group < end; ++group)
    if (blockSolvers_[group]) blockSolvers_[group]->handOver(known, *blockBases_, bases_[group]);
  basesAreNew_ |= blockBases_->counts() != known;
}

}  // namespace karst::nimba
