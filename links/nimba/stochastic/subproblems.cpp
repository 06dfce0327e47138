/*
 * Splits the later stages of a linear stochastic model into independent pieces and solves them for
 * a given first stage. Construction writes out the subproblem of node 0, compares the others with
 * it, and keeps one set of numbers per component plus the values that change with the node.
 * solve() deals components and nodes out to tasks; for each pair, solveComponent() fills in a copy
 * of the numbers, moves the first-stage terms to the right-hand side and gets the slope from the
 * duals. Tasks only read the components and write to solvers and basis slices of their own.
 */
#include "links/nimba/stochastic/subproblems.h"

#include <algorithm>
#include <atomic>
#include <new>
#include <numeric>

#include "links/nimba/parameters.h"
#include "links/nimba/rows/groups.h"
#include "links/nimba/rows/matrix.h"
#include "links/nimba/runs/parallel.h"

namespace karst::nimba {
namespace {

// Enough tasks to keep all threads busy, few enough for the cuts that are made of them.
constexpr int FEWEST_TASKS = 128, MOST_PARTS = 1000;

// Ends construction early; create() turns it into null, while std::bad_alloc passes through to the
// caller.
struct NotLinear {};

ModelData writeSubproblem(NBmodel& model, const ScenarioLayout& layout) {
  int code = NB_OK;
  const std::unique_ptr<NBmodel> written = writeEquivalent(model, layout, code);
  if (code == NB_ERR_MEMORY) throw std::bad_alloc();
  if (code != NB_OK || isNonlinear(*written)) throw NotLinear();
  ModelData data = std::move(written->data);
  // Turns maximising into minimising, so that costs, duals and slopes have the same direction
  // throughout: max 3x + 5 is kept as min -3x - 5.
  if (data.sense < 0) {
    data.sense = 1;
    data.constant = -data.constant;
    for (double& cost : data.cost) cost = -cost;
  }
  return data;
}

// A negative index stands for the objective or the constant side: (-1, -1) is the constant, (2,
// -1) the right-hand side of row 2, (-1, 4) the cost of column 4. A coefficient that only other
// subproblems have counts as 0.
double numberAt(const ModelData& data, const LinearEntry& place) {
  if (place.column < 0) return place.row < 0 ? data.constant : data.rhs[place.row];
  if (place.row < 0) return data.cost[place.column];
  for (int k = data.matrix.start[place.column]; k < data.matrix.start[place.column + 1]; ++k)
    if (data.matrix.row[k] == place.row) return data.matrix.value[k];
  return 0;
}

}  // namespace

// `numbers` holds right-hand sides, costs, couplings and changing coefficients in this order, and
// solveComponent() finds them by the sizes alone: with 2 rows, 3 columns and 4 couplings they
// start at 0, 2, 5 and 9.
struct Subproblems::Component {
  using Place = ComponentSolver::Place;
  std::vector<int> rows, columns;  // of the subproblem
  ModelData data;                  // of the first subproblem
  std::vector<Place> couplings;    // coefficients of first-stage columns
  std::vector<Place> changing;     // coefficients of its own columns that differ from node to node
  // The first subproblem's right-hand sides, costs, and these coefficients.
  std::vector<double> numbers;
  std::vector<int> random;           // places of those numbers that differ
  // With 3 random numbers, those of node 2 are at 6 to 8.
  std::vector<double> randomValues;  // node after node
};

std::unique_ptr<Subproblems> Subproblems::create(NBmodel& model, const ScenarioLayout& layout, int level,
                                                 bool isFirstStageFixed) {
  try {
    return std::unique_ptr<Subproblems>(new Subproblems(model, layout, level, isFirstStageFixed));
  } catch (const NotLinear&) {
    return nullptr;
  }
}

Subproblems::Subproblems(NBmodel& model, const ScenarioLayout& layout, int level, bool isFirstStageFixed)
    : model_(model), layout_(layout), level_(level), own_(layout.on(layout.tree.subtree(level, 0))) {
  // Otherwise both counts stay 0, and the first stage's rows and columns go into components like
  // all others.
  if (isFirstStageFixed) {
    firstColumns_ = own_.columns.membersAt(0);
    firstRows_ = own_.rows.membersAt(0);
  }
  const ModelData first = writeSubproblem(model, own_);
  // Node 0 is what the others are compared with, so its list stays empty. Each parallel call
  // writes only the slot of its own node.
  std::vector<std::vector<LinearEntry>> differences(count());
  const int threads = std::max(intParameter(model, Parameter::Threads), 1);
  inParallel(count() - 1, threads, [&](int number, int) {
    const ScenarioLayout other = layout.on(layout.tree.subtree(level, number + 1));
    differences[number + 1] = compareLinear(first, writeSubproblem(model, other));
  });
  std::vector<LinearEntry> random;  // what differs anywhere, with the first subproblem's numbers
  for (const std::vector<LinearEntry>& difference : differences) {
    std::vector<LinearEntry> all;
    // Both lists are sorted by place, so the union is too, with each place once. The merge below
    // and the binary search in findComponents() need that order.
    std::ranges::set_union(random, difference, std::back_inserter(all), std::less<>());
    random = std::move(all);
  }
  for (LinearEntry& entry : random) entry.value = numberAt(first, entry);
  const std::vector<Component*> owners = findComponents(first, random);
  for (int node = 0; node < count(); ++node) {
    auto next = differences[node].begin();
    for (size_t k = 0; k < random.size(); ++k) {
      const auto& [row, column, firstValue] = random[k];
      // `random` has all places of the difference, so a place that isn't before *next is the same
      // one. Elsewhere the node has the first subproblem's number.
      const bool differs = next != differences[node].end() && !(random[k] < *next);
      const double value = differs ? (next++)->value : firstValue;
      // Numbers without owner are averaged: the first subproblem's value is already in
      // firstStage_, and each node adds its weighted distance from it. Costs of 4 and 6 at
      // probability 0.5 each give 4 + 0.5 * 2 = 5.
      if (owners[k])
        owners[k]->randomValues.push_back(value);
      else
        (column < 0 ? firstStage_.constant : firstStage_.cost[column]) +=
            probability(node) * (value - firstValue);
    }
  }

  // The split depends on the model's size, not on the threads. 3 components at 100 nodes give 3
  // parts by 42 clusters, 126 tasks; 5000 components give 1000 parts by 1 cluster.
  parts_ = std::clamp(static_cast<int>(components_.size()), 1, MOST_PARTS);
  clusters_ = std::clamp(FEWEST_TASKS / parts_, 1, count());
  solvers_.resize(components_.size() * clusters_);
}

// Tells for each random number whose it is; null = an expected one of the first stage.
std::vector<Subproblems::Component*> Subproblems::findComponents(const ModelData& first,
                                                                 const std::vector<LinearEntry>& random) {
  const SparseMatrix& matrix = first.matrix;
  // Rows are members from 0 on, columns follow from first.rows on. First-stage columns join
  // nothing: once they are fixed, they no longer tie rows together.
  Groups groups(first.rows + first.columns);
  for (int j = firstColumns_; j < first.columns; ++j)
    for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k) groups.join(matrix.row[k], first.rows + j);
  // A coefficient may be 0 in the first subproblem but not in others. It must join here too, as
  // all nodes share the same components.
  for (const LinearEntry& entry : random)
    if (entry.row >= 0 && entry.column >= firstColumns_) groups.join(entry.row, first.rows + entry.column);
  std::vector<int> numberOf(first.rows + first.columns, -1);
  // Makes a group's component when it is first asked for. That may move the earlier ones in
  // memory, so a reference lasts only until the next new component.
  const auto componentOf = [&](int member) -> Component& {
    int& number = numberOf[groups.find(member)];
    if (number < 0) {
      number = static_cast<int>(components_.size());
      components_.emplace_back();
    }
    return components_[number];
  };

  std::vector<int> stageRows(firstRows_), stageColumns(firstColumns_), rowPlace(first.rows, -1),
      columnPlace(first.columns);
  std::iota(stageRows.begin(), stageRows.end(), 0);
  std::iota(stageColumns.begin(), stageColumns.end(), 0);
  firstStage_ = partOf(first, stageRows, stageColumns, rowPlace);
  firstStage_.constant = first.constant;
  for (int i = firstRows_; i < first.rows; ++i) componentOf(i).rows.push_back(i);
  // A column that is in no row still gets a component, of its own.
  for (int j = firstColumns_; j < first.columns; ++j) {
    std::vector<int>& columns = componentOf(first.rows + j).columns;
    columnPlace[j] = static_cast<int>(columns.size());
    columns.push_back(j);
  }
  for (Component& component : components_) {
    component.data = partOf(first, component.rows, component.columns, rowPlace);
    component.numbers = component.data.rhs;
    component.numbers.insert(component.numbers.end(), component.data.cost.begin(), component.data.cost.end());
  }

  for (int j = 0; j < firstColumns_; ++j)
    for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k) {
      const int row = matrix.row[k];
      // Random coefficients are left to the loop below; taken here as well, they would be
      // subtracted twice.
      if (row < firstRows_ || std::binary_search(random.begin(), random.end(), LinearEntry{row, j, 0}))
        continue;
      componentOf(row).couplings.push_back({rowPlace[row], j});
      componentOf(row).numbers.push_back(matrix.value[k]);
    }
  std::vector<Component*> owners;
  // Couplings must get their numbers before changing coefficients do, since solveComponent()
  // expects them in one block. So within a component, `random` has to list first-stage columns
  // first.
  for (const auto& [row, column, value] : random) {
    owners.push_back(nullptr);
    if (row < 0 && column < firstColumns_) continue;
    Component& component = componentOf(row < 0 ? first.rows + column : row);
    // These pointers last because the loops above have already made the components of all later
    // rows and columns.
    owners.back() = &component;
    if (column < 0) {
      component.random.push_back(rowPlace[row]);
    } else if (row < 0) {
      component.random.push_back(component.data.rows + columnPlace[column]);
    } else {
      component.random.push_back(static_cast<int>(component.numbers.size()));
      component.numbers.push_back(value);
      if (column < firstColumns_)
        component.couplings.push_back({rowPlace[row], column});
      else
        component.changing.push_back({rowPlace[row], columnPlace[column]});
    }
  }
  return owners;
}

Subproblems::~Subproblems() = default;

void Subproblems::solveComponent(int number, int node, const std::vector<double>& firstStage,
                                 std::unique_ptr<ComponentSolver>& solver, Answer& answer) {
  const Component& component = components_[number];
  // A copy, because tasks on other threads read the same component for other nodes.
  std::vector<double> numbers = component.numbers;
  const double* value = component.randomValues.data() + node * component.random.size();
  for (const int place : component.random) numbers[place] = *value++;
  double* const rhs = numbers.data();
  const double *const cost = rhs + component.rows.size(), *const coupling = cost + component.columns.size();
  // With a coefficient of 3 and a first-stage value of 2, a right-hand side of 10 becomes 4.
  for (size_t k = 0; k < component.couplings.size(); ++k)
    rhs[component.couplings[k].row] -= coupling[k] * firstStage[component.couplings[k].column];

  // The bases of a component lie node after node in equal slices, so tasks with different nodes
  // never touch the same one.
  const size_t size = bases_[number].size() / count();
  const std::span<unsigned char> basis = std::span(bases_[number]).subspan(node * size, size);
  answer.component = number;
  answer.node = node;
  if (!solver) solver = std::make_unique<ComponentSolver>(model_, component.data, component.changing);
  solver->solve(rhs, cost, coupling + component.couplings.size(), basis, answer);
  // Raising a first-stage column by 1 lowers the right-hand side by its coefficient: 3 with a dual
  // of 1.5 gives a slope of -4.5. A column in several rows gets several terms, which have to be
  // added up.
  answer.slope.clear();
  for (size_t k = 0; k < component.couplings.size(); ++k)
    answer.slope.push_back(
        {component.couplings[k].column, -coupling[k] * answer.dual[component.couplings[k].row]});
}

int Subproblems::solve(const std::vector<double>& firstStage, int stride, RunWatch* watch,
                       const std::function<void(int, const Answer&)>& take) {
  // Runs only while there are no bases, before the threads start, and without calling `take`. All
  // nodes then begin from the same basis, whichever task comes first.
  if (bases_.empty()) {  // the first node's are a warm start for all others
    Answer answer;
    for (const Component& component : components_) {
      const size_t size = component.rows.size() + component.columns.size();
      std::vector<unsigned char>& bases = bases_.emplace_back(size * count(), ComponentSolver::UNKNOWN_BASIS);
      const int number = static_cast<int>(bases_.size()) - 1;
      solveComponent(number, 0, firstStage, solvers_[number * clusters_], answer);
      for (int node = 1; node < count(); ++node)
        std::copy_n(bases.begin(), size, bases.begin() + node * size);
    }
  }
  const int threads = std::max(intParameter(model_, Parameter::Threads), 1);
  std::atomic<bool> stopped = false;
  inParallel(tasks(), threads, [&](int task, int thread) {
    // Cuts a range into nearly equal slices without gaps: 10 components in 4 parts begin at 0, 2,
    // 5 and 7. The product is formed as size_t, so it doesn't overflow an int.
    const auto firstOf = [](int share, int shares, size_t all) {
      return static_cast<int>(all * share / shares);
    };
    const int part = task / clusters_, cluster = task % clusters_;
    Answer answer;
    for (int number = firstOf(part, parts_, components_.size());
         number < firstOf(part + 1, parts_, components_.size()); ++number) {
      // The flag carries the stop to the other threads, which look at it before each solve.
      if (watch && thread == 0 && watch->shallStop())
        stopped = true;  // calls back on the caller's thread only
      std::unique_ptr<ComponentSolver>& solver = solvers_[number * clusters_ + cluster];
      for (int node = firstOf(cluster, clusters_, count()); node < firstOf(cluster + 1, clusters_, count());
           ++node) {
        if (node % stride != 0) continue;
        if (stopped) return;
        solveComponent(number, node, firstStage, solver, answer);
        take(task, answer);
      }
      // Still null if the stride skipped all nodes of this cluster.
      if (solver) solver->freeSimplex();
    }
  });
  return watch ? watch->reason() : int{NB_OK};
}

// Goes from the place in the component to the column of the first subproblem, and from there to
// the node's copy. With a fixed first stage, its entries aren't touched and have to be filled
// elsewhere.
void Subproblems::takePrimal(const Answer& answer, std::vector<double>& primal) const {
  const std::vector<int>& columns = components_[answer.component].columns;
  for (size_t j = 0; j < columns.size(); ++j)
    primal[layout_.columns.ofSubtree(own_.columns, columns[j], answer.node)] = answer.primal[j];
}

// Adds instead of assigning, so that several weighted answers can be summed; the caller has to
// start from zeros.
void Subproblems::addDuals(const Answer& answer, double weight, std::vector<double>& duals,
                           std::vector<double>& reducedCosts) const {
  const Component& component = components_[answer.component];
  for (size_t i = 0; i < component.rows.size(); ++i)
    duals[layout_.rows.ofSubtree(own_.rows, component.rows[i], answer.node)] += weight * answer.dual[i];
  for (size_t j = 0; j < component.columns.size(); ++j)
    reducedCosts[layout_.columns.ofSubtree(own_.columns, component.columns[j], answer.node)] +=
        weight * answer.reducedCost[j];
}

}  // namespace karst::nimba
