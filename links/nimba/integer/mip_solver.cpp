#include "links/nimba/integer/mip_solver.h"

#include <map>

#include "links/nimba/rows/bounds_from_rows.h"
#include "links/nimba/rows/matrix.h"
#include "links/nimba/tolerances.h"
#include "numerics/interval.h"

namespace karst::nimba {
namespace {

// HiGHS 1.10 finds no solution in some models where a row stands twice, unless it merges parallel rows, and
// that goes together with parallel columns. So a row that is a multiple of an earlier one limits that one,
// and has no limits of its own.
void mergeParallelRows(const ModelData& data, HighsLp& problem) {
  const std::vector<std::vector<LinearTerm>> rows = termsByRow(data);
  std::map<std::vector<std::pair<int, double>>, int> known;
  for (int i = 0; i < data.rows; ++i) {
    if (rows[i].empty()) continue;
    std::vector<std::pair<int, double>> direction;
    for (const LinearTerm& term : rows[i])
      direction.emplace_back(term.column, term.coefficient / rows[i][0].coefficient);
    const int first = known.try_emplace(std::move(direction), i).first->second;
    if (first == i) continue;
    const double factor = rows[first][0].coefficient / rows[i][0].coefficient;
    double &lower = problem.row_lower_[i], &upper = problem.row_upper_[i];
    const Interval limits =
        common({problem.row_lower_[first], problem.row_upper_[first]}, factor * Interval{lower, upper});
    if (limits.low > limits.high) continue;
    problem.row_lower_[first] = limits.low;
    problem.row_upper_[first] = limits.high;
    lower = -kHighsInf;
    upper = kHighsInf;
  }
}

// Columns that may lower the costs without limit, as far as their own limits tell.
std::vector<int> unlimitedColumns(const HighsLp& problem) {
  std::vector<int> found;
  for (int j = 0; j < problem.num_col_; ++j) {
    const double cost = problem.col_cost_[j];
    if ((cost > 0 && problem.col_lower_[j] == -kHighsInf) || (cost < 0 && problem.col_upper_[j] == kHighsInf))
      found.push_back(j);
  }
  return found;
}

// HiGHS 1.10 learns from subproblems that are worse than the best solution. There it takes an unlimited
// column for one that can't lower the costs, and cuts off solutions. So such columns get the limits that
// follow from the rows.
void limitColumns(const ModelData& data, HighsLp& problem) {
  const std::vector<int> unlimited = unlimitedColumns(problem);
  if (unlimited.empty()) return;
  ModelData region = data;
  if (!tightenBounds(region, std::vector<bool>(data.rows, true))) return;
  for (const int j : unlimited) {
    const bool isLower = problem.col_cost_[j] > 0;
    const double limit = isLower ? region.lower[j] : region.upper[j];
    if (isInfinite(limit)) continue;
    const double rounding = data.columnType[j] == 'C' ? REACHED * scaleOf(limit) : 0;
    (isLower ? problem.col_lower_ : problem.col_upper_)[j] = isLower ? limit - rounding : limit + rounding;
  }
}

// Where columns remain unlimited, one more column stands for all costs. It has a limit: the relaxation's
// optimum.
void limitCosts(Highs& solver) {
  const HighsLp& problem = solver.getLp();
  if (unlimitedColumns(problem).empty()) return;
  solver.setOptionValue("solve_relaxation", true);
  solver.run();
  solver.setOptionValue("solve_relaxation", false);
  const bool isBounded = solver.getModelStatus() == HighsModelStatus::kOptimal;
  const double least = solver.getInfo().objective_function_value;
  solver.clearSolver();
  if (!isBounded) return;

  const double unit = std::max(1.0, std::abs(least) / 1000);  // the row's tolerance is an absolute one
  const int columns = problem.num_col_;
  std::vector<int> members;
  std::vector<double> shares;
  for (int j = 0; j < columns; ++j) {
    if (problem.col_cost_[j] == 0) continue;
    members.push_back(j);
    shares.push_back(problem.col_cost_[j] / unit);
  }
  for (const int j : members) solver.changeColCost(j, 0);
  members.push_back(columns);
  shares.push_back(-1);
  solver.addCol(unit, (least - REACHED * scaleOf(least)) / unit, kHighsInf, 0, nullptr, nullptr);
  solver.addRow(-kHighsInf, 0, static_cast<int>(members.size()), members.data(), shares.data());
}

}  // namespace

void fillMipSolver(const ModelData& data, Highs& solver) {
  solver.setOptionValue("output_flag", false);
  solver.setOptionValue("threads", 1);
  // With 1e-6, a binary that is almost 0 may still let a value pass a discontinuity.
  solver.setOptionValue("mip_feasibility_tolerance", 1e-9);
  // What lies beyond these counts as 0 or infinite.
  solver.setOptionValue("small_matrix_value", 1e-12);
  solver.setOptionValue("large_matrix_value", 1e20);
  solver.setOptionValue("mip_rel_gap", 0.0);
  solver.setOptionValue("mip_abs_gap", 0.0);
  // HiGHS 1.10 loses solutions where it merges parallel columns: when it restarts, variable bounds of the
  // single ones remain.
  solver.setOptionValue("presolve_rule_off", 1 << kPresolveRuleParallelRowsAndCols);

  const auto bound = [](double value) { return isInfinite(value) ? std::copysign(kHighsInf, value) : value; };
  HighsLp problem;
  problem.num_col_ = data.columns;
  problem.num_row_ = data.rows;
  for (int j = 0; j < data.columns; ++j) {
    problem.col_cost_.push_back(data.sense * data.cost[j]);
    problem.col_lower_.push_back(bound(data.lower[j]));
    problem.col_upper_.push_back(bound(data.upper[j]));
    problem.integrality_.push_back(data.columnType[j] == 'C' ? HighsVarType::kContinuous
                                                             : HighsVarType::kInteger);
  }
  for (int i = 0; i < data.rows; ++i) {
    problem.row_lower_.push_back(data.rowType[i] == 'L' ? -kHighsInf : data.rhs[i]);
    problem.row_upper_.push_back(data.rowType[i] == 'G' ? kHighsInf : data.rhs[i]);
  }
  problem.a_matrix_.format_ = MatrixFormat::kColwise;
  problem.a_matrix_.num_col_ = data.columns;
  problem.a_matrix_.num_row_ = data.rows;
  problem.a_matrix_.start_ = data.matrix.start;
  problem.a_matrix_.index_ = data.matrix.row;
  problem.a_matrix_.value_ = data.matrix.value;
  mergeParallelRows(data, problem);
  limitColumns(data, problem);
  solver.passModel(std::move(problem));
}

MipAnswer runMipSolver(const ModelData& data, Highs& solver, const HighsCallbackFunctionType& follow) {
  MipAnswer answer;
  const auto take = [&](double objective, const double* values) {
    if (objective >= answer.objective) return;
    answer.objective = objective;
    answer.values.assign(values, values + data.columns);
  };
  limitCosts(solver);
  // The solver's last solution may be worse than one before: a point that was repaired takes its place even
  // where the repair has made it dearer.
  solver.setCallback([&](int what, const std::string& text, const HighsCallbackDataOut* now,
                         HighsCallbackDataIn* reply, void* data) {
    if (what == kCallbackMipImprovingSolution) take(now->objective_function_value, now->mip_solution);
    follow(what, text, now, reply, data);
  });
  solver.startCallback(kCallbackMipInterrupt);
  solver.startCallback(kCallbackMipImprovingSolution);
  solver.startCallback(kCallbackLogging);
  solver.run();
  if (solver.getModelStatus() == HighsModelStatus::kSolveError) {
    answer = {};
    solver.clearSolver();
    solver.setOptionValue("presolve", "off");
    solver.run();
  }
  if (solver.getSolution().value_valid)
    take(solver.getInfo().objective_function_value, solver.getSolution().col_value.data());
  answer.status = solver.getModelStatus();
  return answer;
}

}  // namespace karst::nimba
