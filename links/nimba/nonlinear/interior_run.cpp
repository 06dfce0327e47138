/*
 * Runs Ipopt from one start point and hands back the point it ends at, the multipliers of the rows
 * and its status. runInterior sets the options and passes a LocalProblem, through which the solver
 * asks for sizes, limits, nonzero places and values, taken from ModelData and ProblemEvaluation.
 * After each iteration the solver calls back; that updates the model's progress and can end the
 * run. The results return through the RunResult that the problem holds by reference.
 */
#include "links/nimba/nonlinear/interior_run.h"

#include <malloc.h>

#include <IpIpoptApplication.hpp>
#include <IpTNLP.hpp>
#include <algorithm>
#include <cmath>
#include <cstdarg>
#include <mutex>

#include "links/nimba/nonlinear/endless_descent.h"
#include "links/nimba/parameters.h"
#include "links/plain_numbers.h"

namespace karst::nimba {
namespace {

constexpr int kMostIdleIterations = 60;   // without gain, at a feasible point
constexpr int kMostLostIterations = 120;  // without coming nearer to a feasible point
constexpr int kMostRestorations = 200;    // in a row, while the solver only looks for a feasible point
constexpr double kFarBelow = -1e12;       // an objective that may well have no end

// By default Ipopt takes limits of 1e19 and beyond as absent, so 2e19 stands for none; a finite
// bound such as 5 passes unchanged.
double solverBound(double bound) {
  return bound >= NB_INFINITY ? 2e19 : bound <= -NB_INFINITY ? -2e19 : bound;
}

// Apart from the start point, which is copied, it holds references, so what is passed in must
// outlive the solve. Each attempt needs a new object, since the counters for isStuck and isEndless
// are never reset.
class LocalProblem : public Ipopt::TNLP {
 public:
  LocalProblem(NBmodel& model, const ModelData& data, ProblemEvaluation& evaluation, RunWatch& watch,
               std::vector<double> start, bool loosen, RunResult& result)
      : model_(model),
        data_(data),
        evaluation_(evaluation),
        watch_(watch),
        start_(std::move(start)),
        loosen_(loosen),
        result_(result) {}

  // The solver sizes its arrays by these numbers, so they must equal what givePlaces writes. A
  // Hessian size of 0 goes with the limited-memory option in runInterior, under which eval_h isn't
  // needed.
  bool get_nlp_info(int& n, int& m, int& jacobian, int& hessian, IndexStyleEnum& style) override {
    n = data_.columns;
    m = data_.rows;
    jacobian = static_cast<int>(evaluation_.jacobianPlaces().size());
    hessian = evaluation_.hasHessian() ? static_cast<int>(evaluation_.hessianPlaces().size()) : 0;
    style = C_STYLE;
    return true;
  }

  bool get_bounds_info(int n, double* lower, double* upper, int m, double* rowLower,
                       double* rowUpper) override {
    std::transform(data_.lower.begin(), data_.lower.end(), lower, solverBound);
    std::transform(data_.upper.begin(), data_.upper.end(), upper, solverBound);
    for (int i = 0; i < m; ++i) {
      // Equations that outnumber the columns only pass as narrow ranges.
      const double room =
          loosen_ && data_.rowType[i] == 'E' ? 1e-9 * std::max(1.0, std::abs(data_.rhs[i])) : 0;
      // An 'L' row has no lower limit and a 'G' row no upper one. An 'E' row with right-hand side
      // 500 gets 500 twice, or 500 ± 5e-7 when loosened; with 0 the room is 1e-9.
      rowLower[i] = data_.rowType[i] == 'L' ? -2e19 : data_.rhs[i] - room;
      rowUpper[i] = data_.rowType[i] == 'G' ? 2e19 : data_.rhs[i] + room;
    }
    return true;
  }

  bool get_starting_point(int n, bool, double* x, bool, double*, double*, int, bool, double*) override {
    std::copy(start_.begin(), start_.end(), x);
    return true;
  }

  bool get_constraints_linearity(int m, LinearityType* types) override {
    for (int i = 0; i < m; ++i) types[i] = evaluation_.linearRows()[i] ? LINEAR : NON_LINEAR;
    return true;
  }

  // False from an evaluation tells the solver that there is no value at x; within its line search
  // it then tries a shorter step.
  bool eval_f(int, const double* x, bool, double& value) override { return evaluation_.objective(x, value); }
  bool eval_grad_f(int, const double* x, bool, double* slopes) override {
    return evaluation_.objectiveGradient(x, slopes);
  }
  bool eval_g(int, const double* x, bool, int, double* values) override {
    return evaluation_.rows(x, values);
  }

  // The solver first calls with null `values` to learn the places, later for the numbers alone,
  // which must come in the order of those places. eval_h works the same way.
  bool eval_jac_g(int, const double* x, bool, int, int, int* rows, int* columns, double* values) override {
    return values ? evaluation_.jacobian(x, values) : givePlaces(evaluation_.jacobianPlaces(), rows, columns);
  }
  bool eval_h(int, const double* x, bool, double weight, int, const double* multipliers, bool, int, int* rows,
              int* columns, double* values) override {
    return values ? evaluation_.hessian(x, weight, multipliers, values)
                  : givePlaces(evaluation_.hessianPlaces(), rows, columns);
  }

  bool intermediate_callback(Ipopt::AlgorithmMode, int iteration, double objective, double infeasibility,
                             double, double, double, double, double, double, int, const Ipopt::IpoptData*,
                             Ipopt::IpoptCalculatedQuantities*) override {
    Progress& now = model_.progress;
    ++now.iterations;
    now.objective = data_.sense * objective + data_.constant;
    now.infeasibility = infeasibility;
    result_.iterations = iteration;
    // The order matters: isEndless may start a search of its own, so it comes last and is skipped
    // once another test has ended the run. False makes the solver stop and still call
    // finalize_solution.
    return !watch_.shallStop() && !isStuck(iteration, objective, infeasibility) && !isEndless(objective);
  }

  void finalize_solution(Ipopt::SolverReturn, int n, const double* x, const double*, const double*, int m,
                         const double*, const double* multipliers, double, const Ipopt::IpoptData*,
                         Ipopt::IpoptCalculatedQuantities*) override {
    result_.values.assign(x, x + n);
    result_.multipliers.assign(multipliers, multipliers + m);
  }

 private:
  // Where the optimum is a kink, the method never meets its conditions, but comes back to the point again and
  // again; elsewhere it creeps towards what it never reaches.
  bool isStuck(int iteration, double objective, double infeasibility) {
    if (infeasibility > 1e-8) {
      // Only a gain of more than 1% counts: after 1.0, 0.995 doesn't restart the count but 0.98
      // does. With the last gain at iteration 40, iteration 161 ends the run.
      if (infeasibility < 0.99 * leastInfeasibility_) {
        leastInfeasibility_ = infeasibility;
        leastIteration_ = iteration;
      }
      result_.stuck = iteration - leastIteration_ > kMostLostIterations;
      return result_.stuck;
    }
    // A feasible iterate restarts the count, so a run that leaves the feasible points again has
    // the full allowance to come back.
    leastIteration_ = iteration;
    // Relative for large objectives, absolute below 1: at -2000, changes up to 2e-4 are no gain.
    const double same = 1e-7 * std::max(1.0, std::abs(objective));
    if (objective < best_ - same) {
      best_ = objective;
      bestIteration_ = iteration;
    }
    // The second condition lets the run end only at a point about as good as the best one, because
    // the solver returns its current iterate and best_ keeps no point.
    return iteration - bestIteration_ > kMostIdleIterations && objective <= best_ + same;
  }

  // The method takes thousands of steps towards what has no end.
  bool isEndless(double objective) {
    if (askedForEnd_ || objective > kFarBelow) return false;
    // Set before the search, so that it runs at most once per attempt; if it finds nothing, the
    // iterations simply go on.
    askedForEnd_ = true;
    return result_.endless = hasEndlessDescent(model_, data_, watch_);
  }

  static bool givePlaces(const std::vector<Position>& places, int* rows, int* columns) {
    for (size_t i = 0; i < places.size(); ++i) {
      rows[i] = places[i].row;
      columns[i] = places[i].column;
    }
    return true;
  }

  NBmodel& model_;
  const ModelData& data_;
  ProblemEvaluation& evaluation_;
  RunWatch& watch_;
  std::vector<double> start_;
  bool loosen_;
  RunResult& result_;
  // Of the feasible iterates only, as the solver minimises it, without sense and constant.
  double best_ = NB_INFINITY;
  int bestIteration_ = 0;
  bool askedForEnd_ = false;
  double leastInfeasibility_ = NB_INFINITY;
  int leastIteration_ = 0;
};

// Sends the solver's output to the log function.
class LogJournal : public Ipopt::Journal {
 public:
  LogJournal(NBmodel& model, Ipopt::EJournalLevel level) : Journal("nimba", level), model_(model) {}

 protected:
  void PrintImpl(Ipopt::EJournalCategory, Ipopt::EJournalLevel, const char* text) override {
    writeLog(model_, text);
  }
  void PrintfImpl(Ipopt::EJournalCategory, Ipopt::EJournalLevel, const char* format,
                  va_list arguments) override {
    char text[4096];
    const PlainNumbers plain;
    // Longer text is cut at 4095 characters. `plain` has to be alive during this call.
    std::vsnprintf(text, sizeof text, format, arguments);
    writeLog(model_, text);
  }
  void FlushBufferImpl() override {}

 private:
  NBmodel& model_;
};

// The solver takes and frees all its memory in each iteration. Going back and forth to the system for it
// would take half of the time.
void keepFreedMemory() {
  // 32 MiB: smaller blocks come from the heap, which shrinks only when over 64 MiB lie free at its
  // top and grows by 4 MiB more than asked. This holds for the whole process.
  constexpr int kKept = 32 << 20;
  mallopt(M_MMAP_THRESHOLD, kKept);
  mallopt(M_TRIM_THRESHOLD, 2 * kKept);
  mallopt(M_TOP_PAD, kKept / 8);
}

}  // namespace

RunResult runInterior(NBmodel& model, const ModelData& data, ProblemEvaluation& evaluation, RunWatch& watch,
                      const std::vector<double>& start, int iterationsLeft, double tolerance,
                      Descent descent) {
  // Runs may start in several threads; the others wait until the settings are made.
  static std::once_flag prepared;
  std::call_once(prepared, keepFreedMemory);
  RunResult result;
  int free = 0;
  for (int j = 0; j < data.columns; ++j) free += data.lower[j] < data.upper[j];
  if (free == 0) {  // the solver wants something to move
    result.status = Ipopt::Solve_Succeeded;
    result.values = data.lower;
    result.multipliers.assign(data.rows, 0.0);
    return result;
  }
  const auto equations = std::count(data.rowType.begin(), data.rowType.end(), 'E');
  // The second pass happens only when the solver refuses the first for too few degrees of freedom,
  // as with 5 equations in 3 free columns. As narrow ranges they no longer count as equations.
  for (const bool loosen : {false, true}) {
    Ipopt::SmartPtr<Ipopt::IpoptApplication> solver = new Ipopt::IpoptApplication(false);
    const int logLevel = model.log || model.env->log ? intParameter(model, Parameter::NonlinearLogLevel) : 0;
    if (logLevel > 0)
      solver->Jnlst()->AddJournal(
          new LogJournal(model, static_cast<Ipopt::EJournalLevel>(std::min(3 + logLevel, 12))));
    const auto& options = solver->Options();
    options->SetIntegerValue("print_level", 0);
    options->SetStringValue("sb", "yes");
    options->SetNumericValue("tol", tolerance);
    options->SetNumericValue("constr_viol_tol",
                             std::clamp(realParameter(model, Parameter::NonlinearFeasibility), 1e-12, 1e-2));
    options->SetIntegerValue("max_iter", iterationsLeft);
    options->SetIntegerValue("max_resto_iter", kMostRestorations);
    // This limits processor time, while the callback asks the watch only between iterations. With
    // 10 seconds left it is 80; the minimum keeps it positive when no time is left.
    if (watch.secondsLeft() < NB_INFINITY)
      options->SetNumericValue("max_cpu_time", std::max(watch.secondsLeft() * 8, 0.01));
    if (!evaluation.hasHessian()) options->SetStringValue("hessian_approximation", "limited-memory");
    // Else it widens all limits, by more than large ones may be missed by.
    options->SetNumericValue("bound_relax_factor", 0);
    options->SetNumericValue("compl_inf_tol", 1e-8);
    if (descent == Descent::Adaptive) options->SetStringValue("mu_strategy", "adaptive");
    // As many equations as columns: the solver would only look for a point that satisfies them, whatever the
    // objective, though some may follow from others.
    if (equations == free) options->SetStringValue("dependency_detector", "mumps");
    if (solver->Initialize("") != Ipopt::Solve_Succeeded) return result;
    const Ipopt::SmartPtr<Ipopt::TNLP> problem =
        new LocalProblem(model, data, evaluation, watch, start, loosen, result);
    result.status = solver->OptimizeTNLP(problem);
    if (result.status != Ipopt::Not_Enough_Degrees_Of_Freedom) break;
  }
  return result;
}

}  // namespace karst::nimba
