/*
 * Lets a solver from a shared library, loaded at run time, solve a model. NBsetXSolverLibrary
 * loads a library and keeps it in the environment under a number; the parameter ExternalSolver
 * picks one by that number. Solving writes discrete conditions out first if needed, hands the
 * problem over as plain arrays, and lets Incumbent check the point that comes back. Load failures
 * are kept with the library, so that the error message can name the reason later.
 */
#include "links/nimba/external_solver.h"

#include <dlfcn.h>

#include <memory>

#include "links/nimba/forms/discrete_form.h"
#include "links/nimba/incumbent.h"
#include "links/nimba/karst_solver.h"
#include "links/nimba/parameters.h"
#include "links/nimba/runs/guarded_call.h"
#include "links/nimba/runs/search_process.h"

namespace karst::nimba {

// A loaded library and its entry function. solve is null if loading failed, and otherwise valid
// only while this object lives, as its end closes the library.
class ExternalLibrary {
 public:
  explicit ExternalLibrary(std::string from) : path(std::move(from)) {
    // An empty path loads nothing and isn't a fault: it takes a solver away.
    if (path.empty()) return;
    // RTLD_NOW resolves all functions at once, so a missing one shows up here and not in the
    // middle of a solve. RTLD_LOCAL keeps the library's names from being used by libraries loaded
    // later.
    handle_.reset(dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL));
    if (handle_) solve = reinterpret_cast<decltype(solve)>(dlsym(handle_.get(), "karstSolve"));
    if (solve) return;
    // Tells why dlopen or dlsym failed, whichever came last. It must be read before the next such
    // call replaces it.
    if (const char* const reason = dlerror()) fault = reason;
  }

  std::string path, fault;
  decltype(&karstSolve) solve = nullptr;

 private:
  std::unique_ptr<void, int (*)(void*)> handle_{nullptr, dlclose};
};

namespace {

int runLibrary(const ExternalLibrary& library, NBmodel& model, const ModelData& data, RunWatch& watch,
               Solution& solution) {
  // Without integer decisions all columns are passed as continuous, whatever the model says.
  const std::vector<char> types = solution.integer ? data.columnType : std::vector<char>(data.columns, 'C');
  std::vector<int> rows, columns1, columns2;
  std::vector<double> coefficients;
  for (const QuadraticTerm& term : data.quadratic) {
    rows.push_back(term.row);
    columns1.push_back(term.column1);
    columns2.push_back(term.column2);
    // A square is held with twice its factor: a coefficient of 6 for x * x goes out as 3. Products
    // of two different columns go out unchanged.
    coefficients.push_back(term.column1 == term.column2 ? term.coefficient / 2 : term.coefficient);
  }
  // Holds only pointers into data and the vectors above, so these must outlive the call. host
  // carries the watch to shallStop, which can't capture anything as it is a plain function
  // pointer.
  const KarstProblem problem{
      .solver = intParameter(model, Parameter::ExternalSolver),
      .rows = data.rows,
      .columns = data.columns,
      .sense = data.sense,
      .constant = data.constant,
      .cost = data.cost.data(),
      .lower = data.lower.data(),
      .upper = data.upper.data(),
      .columnType = types.data(),
      .rhs = data.rhs.data(),
      .rowType = data.rowType.data(),
      .start = data.matrix.start.data(),
      .row = data.matrix.row.data(),
      .coefficient = data.matrix.value.data(),
      .quadraticTerms = static_cast<int>(rows.size()),
      .quadraticRow = rows.data(),
      .quadraticColumn1 = columns1.data(),
      .quadraticColumn2 = columns2.data(),
      .quadraticCoefficient = coefficients.data(),
      .relativeGap = realParameter(model, Parameter::OutsideRelativeGap),
      .seconds = watch.secondsLeft(),
      .shallStop =
          [](const KarstProblem* one) { return int{static_cast<RunWatch*>(one->host)->shallStop()}; },
      .host = &watch,
  };
  std::vector<double> values(data.columns), duals(data.rows), reducedCosts(data.columns);
  KarstSolution answer{KARST_NO_ANSWER, values.data(), 0, 0, duals.data(), reducedCosts.data()};
  if (library.solve(&problem, &answer) != 0) return NB_ERR_SOLVER;

  // Indexed by the library's status, so the order must match those numbers. A number outside the
  // known range becomes unknown and isn't used as an index.
  constexpr int statuses[] = {NB_STATUS_UNKNOWN,    NB_STATUS_OPTIMAL,   NB_STATUS_FEASIBLE,
                              NB_STATUS_INFEASIBLE, NB_STATUS_UNBOUNDED, NB_STATUS_INFEASIBLE_OR_UNBOUNDED};
  const bool isKnown = answer.status >= KARST_OPTIMAL && answer.status <= KARST_INFEASIBLE_OR_UNBOUNDED;
  const int status = isKnown ? statuses[answer.status] : int{NB_STATUS_UNKNOWN};
  if (status == NB_STATUS_OPTIMAL || status == NB_STATUS_FEASIBLE) {
    Incumbent best(model, watch);
    // A point that Incumbent turns down makes the whole answer an error, even if the library
    // called it optimal.
    if (!best.offer(values)) return NB_ERR_SOLVER;
    best.copyTo(solution);
    // For an optimum the bound is the objective computed here, so no gap remains from the
    // library's own rounding.
    solution.bound = status == NB_STATUS_OPTIMAL ? solution.objective : answer.bound;
    if (answer.hasPrices) {
      // Columns and rows that were written out lie behind the model's own, so cutting the ends
      // leaves the model's prices. With 10 rows and 4 added ones, 14 duals become 10.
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
  // Drops any earlier solution. integer must be set before the run, as runLibrary takes the column
  // types from it.
  solution = {{.solved = true, .integer = discrete}};
  const auto& libraries = model.env->externalSolvers;
  const auto found = libraries.find(intParameter(model, Parameter::ExternalSolver));
  if (found == libraries.end() || !found->second->solve) return NB_ERR_XSOLVER;
  ModelData written;
  if (const int code = discrete ? writeOutDecisions(model, written) : NB_OK) return code;
  // Without discrete conditions the model's own data is used directly, and written stays empty.
  const ModelData& data = discrete ? written : model.data;
  return runSearchProcess(model, watch, SharedState::None, solution,
                          [&] { return runLibrary(*found->second, model, data, watch, solution); });
}

std::string externalSolverFault(const NBenv& env) {
  // Gives the first fault found in the order of the container, which need not belong to the solver
  // used last.
  for (const auto& [number, library] : env.externalSolvers)
    if (!library->fault.empty()) return library->fault;
  return {};
}

}  // namespace karst::nimba

using namespace karst::nimba;

extern "C" {

int NBsetXSolverLibrary(NBenv* env, int solver, const char* path) {
  if (!env || !path) return NB_ERR_ARGUMENT;
  return guardedCall([&]() -> int {
    std::shared_ptr<const ExternalLibrary>& held = env->externalSolvers[solver];
    // A library that is already loaded from the same path is kept, while one that failed is tried
    // again. A failed one is stored as well, since its fault is read later.
    if (!held || !held->solve || held->path != path) held = std::make_shared<ExternalLibrary>(path);
    return held->solve ? NB_OK : NB_ERR_XSOLVER;
  });
}

int NBsolveExternally(NBmodel* model, int solver, const char*, int* status, void*) {
  if (!model || solver <= 0) return NB_ERR_ARGUMENT;
  // The choice of solver holds for this call only: all parameters are put back afterwards,
  // whatever code the solve returns.
  const ParameterValues before = model->parameters;
  model->parameters[static_cast<int>(Parameter::ExternalSolver)] = solver;
  const int code =
      isDiscrete(model->data) ? NBsolveMIP(model, status) : NBoptimize(model, NB_METHOD_FREE, status);
  model->parameters = before;
  return code;
}

}  // extern "C"
