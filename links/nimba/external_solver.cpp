#include "links/nimba/external_solver.h"

#include <dlfcn.h>

#include <algorithm>

#include "links/nimba/conic/conic_solver.h"
#include "links/nimba/forms/discrete_form.h"
#include "links/nimba/incumbent.h"
#include "links/nimba/karst_solver.h"
#include "links/nimba/parameters.h"
#include "links/nimba/runs/guarded_call.h"
#include "links/nimba/runs/search_process.h"

namespace karst::nimba {

class OutsideLibrary {
 public:
  explicit OutsideLibrary(const std::string& path)
      : path_(path), handle_(path.empty() ? nullptr : dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL)) {
    if (handle_) solve_ = reinterpret_cast<Solve>(dlsym(handle_, "karstSolve"));
    if (path.empty() || solve_) return;
    const char* const reason = dlerror();
    if (reason) fault_ = reason;
  }
  ~OutsideLibrary() {
    if (handle_) dlclose(handle_);
  }
  OutsideLibrary(const OutsideLibrary&) = delete;

  const std::string& path() const { return path_; }
  bool canSolve() const { return solve_ != nullptr; }
  const std::string& fault() const { return fault_; }
  int solve(const KarstProblem& problem, KarstSolution& solution) const {
    return solve_(&problem, &solution);
  }

 private:
  using Solve = decltype(&karstSolve);

  std::string path_, fault_;
  void* handle_;
  Solve solve_ = nullptr;
};

namespace {

// The problem as the library sees it; `data` has to stay.
class OutsideProblem {
 public:
  OutsideProblem(const NBmodel& model, const ModelData& data, RunWatch& watch) : types_(data.columnType) {
    for (const QuadraticTerm& term : data.quadratic) {
      rows_.push_back(term.row);
      columns1_.push_back(term.column1);
      columns2_.push_back(term.column2);
      coefficients_.push_back(term.column1 == term.column2 ? term.coefficient / 2 : term.coefficient);
    }
    view_.solver = intParameter(model, Parameter::ExternalSolver);
    view_.rows = data.rows;
    view_.columns = data.columns;
    view_.sense = data.sense;
    view_.constant = data.constant;
    view_.cost = data.cost.data();
    view_.lower = data.lower.data();
    view_.upper = data.upper.data();
    view_.columnType = types_.data();
    view_.rhs = data.rhs.data();
    view_.rowType = data.rowType.data();
    view_.start = data.matrix.start.data();
    view_.row = data.matrix.row.data();
    view_.coefficient = data.matrix.value.data();
    view_.quadraticTerms = static_cast<int>(rows_.size());
    view_.quadraticRow = rows_.data();
    view_.quadraticColumn1 = columns1_.data();
    view_.quadraticColumn2 = columns2_.data();
    view_.quadraticCoefficient = coefficients_.data();
    view_.relativeGap = realParameter(model, Parameter::OutsideRelativeGap);
    view_.seconds = watch.secondsLeft();
    view_.shallStop = [](const KarstProblem* problem) {
      return int{static_cast<RunWatch*>(problem->host)->shallStop()};
    };
    view_.host = &watch;
  }
  OutsideProblem(const OutsideProblem&) = delete;

  void leaveIntegersAside() { std::fill(types_.begin(), types_.end(), 'C'); }
  const KarstProblem& view() const { return view_; }

 private:
  std::vector<char> types_;
  std::vector<int> rows_, columns1_, columns2_;
  std::vector<double> coefficients_;
  KarstProblem view_{};
};

int statusOf(int answer) {
  switch (answer) {
    case KARST_OPTIMAL:
      return NB_STATUS_OPTIMAL;
    case KARST_FEASIBLE:
      return NB_STATUS_FEASIBLE;
    case KARST_INFEASIBLE:
      return NB_STATUS_INFEASIBLE;
    case KARST_UNBOUNDED:
      return NB_STATUS_UNBOUNDED;
    case KARST_INFEASIBLE_OR_UNBOUNDED:
      return NB_STATUS_INFEASIBLE_OR_UNBOUNDED;
    default:
      return NB_STATUS_UNKNOWN;
  }
}

int runLibrary(const OutsideLibrary& library, NBmodel& model, const ModelData& data, RunWatch& watch,
               Solution& solution) {
  OutsideProblem problem(model, data, watch);
  if (!solution.integer) problem.leaveIntegersAside();
  std::vector<double> values(data.columns), duals(data.rows), reducedCosts(data.columns);
  KarstSolution answer{KARST_NO_ANSWER, values.data(), 0, 0, duals.data(), reducedCosts.data()};
  if (library.solve(problem.view(), answer) != 0) return NB_ERR_SOLVER;
  const int status = statusOf(answer.status);
  if (status == NB_STATUS_OPTIMAL || status == NB_STATUS_FEASIBLE) {
    Incumbent best(model);
    if (!best.offer(values)) return NB_ERR_SOLVER;
    best.copyTo(solution);
    solution.bound = status == NB_STATUS_OPTIMAL ? solution.objective : answer.bound;
    if (answer.hasPrices) {
      duals.resize(model.data.rows);
      reducedCosts.resize(model.data.columns);
      solution.dual = std::move(duals);
      solution.reducedCost = std::move(reducedCosts);
    }
  }
  solution.status = status;
  return watch.reason();
}

}  // namespace

bool wantsExternalSolver(const NBmodel& model) {
  return intParameter(model, Parameter::ExternalSolver) > 0 && !model.nonlinear && !isConic(model);
}

int solveExternally(NBmodel& model, bool discrete, RunWatch& watch, Solution& solution) {
  solution = {{.solved = true, .integer = discrete}};
  const auto& libraries = model.env->outsideSolvers;
  const auto found = libraries.find(intParameter(model, Parameter::ExternalSolver));
  if (found == libraries.end() || !found->second->canSolve()) return NB_ERR_XSOLVER;
  ModelData written;
  if (const int code = discrete ? writeOutDecisions(model, written) : NB_OK) return code;
  const ModelData& data = discrete ? written : model.data;
  return runSearchProcess(model, watch, SharedState::SearchOptions, solution,
                          [&] { return runLibrary(*found->second, model, data, watch, solution); });
}

std::string outsideSolverFault(const NBenv& env) {
  for (const auto& [number, library] : env.outsideSolvers)
    if (!library->fault().empty()) return library->fault();
  return {};
}

}  // namespace karst::nimba

using namespace karst::nimba;

extern "C" {

int NBsetXSolverLibrary(NBenv* env, int solver, const char* path) {
  if (!env || !path) return NB_ERR_ARGUMENT;
  return guardedCall([&]() -> int {
    std::shared_ptr<const OutsideLibrary>& held = env->outsideSolvers[solver];
    if (!held || !held->canSolve() || held->path() != path) held = std::make_shared<OutsideLibrary>(path);
    return held->canSolve() ? NB_OK : NB_ERR_XSOLVER;
  });
}

int NBsolveExternally(NBmodel* model, int solver, const char*, int* status, void*) {
  if (!model || solver <= 0) return NB_ERR_ARGUMENT;
  const ParameterValues before = model->parameters;
  model->parameters[static_cast<int>(Parameter::ExternalSolver)] = solver;
  const int code =
      isDiscrete(model->data) ? NBsolveMIP(model, status) : NBoptimize(model, NB_METHOD_FREE, status);
  model->parameters = before;
  return code;
}

}  // extern "C"
