#include "links/nimba/nonlinear/interior_point.h"

#include <IpIpoptApplication.hpp>
#include <IpTNLP.hpp>
#include <algorithm>
#include <cmath>
#include <cstdarg>
#include <new>
#include <string_view>

#include "links/nimba/nonlinear/distinct_rows.h"
#include "links/nimba/parameters.h"
#include "links/nimba/quadratic/recession.h"
#include "links/nimba/tolerances.h"
#include "links/plain_numbers.h"

namespace karst::nimba {
namespace {

constexpr int MOST_IDLE_ITERATIONS = 60;   // without gain, at a feasible point
constexpr int MOST_LOST_ITERATIONS = 120;  // without halving the violation of the rows
constexpr int MOST_RESTORATIONS = 200;     // in a row, while the solver only looks for a feasible point
constexpr double BEGINNING = 1e-3;         // seconds
constexpr double FAR_BELOW = -1e12;        // an objective that may be unbounded

// Counts the work of one iteration.
void countIteration(const ProblemEvaluation& evaluation) {
  constexpr double least = 6e-4, eachPlace = 2e-6;  // seconds, for the matrix that is factorised
  const size_t places =
      evaluation.linearRows().size() + evaluation.jacobianPlaces().size() + evaluation.hessianPlaces().size();
  countWork(least + eachPlace * static_cast<double>(places));
}

double solverBound(double bound) {
  return bound >= NB_INFINITY ? 2e19 : bound <= -NB_INFINITY ? -2e19 : bound;
}

class LocalProblem : public Ipopt::TNLP {
 public:
  LocalProblem(NBmodel& model, const ModelData& data, const DistinctRows& distinct,
               ProblemEvaluation& evaluation, RunWatch& watch, std::vector<double> start, bool loosen,
               int& lines, RunResult& result)
      : model_(model),
        data_(data),
        distinct_(distinct),
        evaluation_(evaluation),
        watch_(watch),
        start_(std::move(start)),
        loosen_(loosen),
        lines_(lines),
        result_(result),
        placeOfRow_(data.rows),
        allRows_(data.rows),
        allSlopes_(evaluation.jacobianPlaces().size()) {
    for (size_t i = 0; i < distinct.rows.size(); ++i) placeOfRow_[distinct.rows[i].row] = static_cast<int>(i);
  }

  bool get_nlp_info(int& n, int& m, int& jacobian, int& hessian, IndexStyleEnum& style) override {
    n = data_.columns;
    m = static_cast<int>(distinct_.rows.size());
    jacobian = static_cast<int>(distinct_.places.size());
    hessian = evaluation_.hasHessian() ? static_cast<int>(evaluation_.hessianPlaces().size()) : 0;
    style = C_STYLE;
    return true;
  }

  bool get_bounds_info(int n, double* lower, double* upper, int m, double* rowLower,
                       double* rowUpper) override {
    for (int j = 0; j < n; ++j) {
      lower[j] = solverBound(distinct_.lower[j].value);
      upper[j] = solverBound(distinct_.upper[j].value);
    }
    for (int i = 0; i < m; ++i) {
      const double low = distinct_.rows[i].lower.value, high = distinct_.rows[i].upper.value;
      // The solver refuses more equations than columns, but takes them as narrow ranges.
      const double tolerance = loosen_ && low == high ? NEGLIGIBLE * scaleOf(low) : 0;
      rowLower[i] = solverBound(low) - tolerance;
      rowUpper[i] = solverBound(high) + tolerance;
    }
    return true;
  }

  bool get_starting_point(int n, bool, double* x, bool, double*, double*, int, bool, double*) override {
    std::copy(start_.begin(), start_.end(), x);
    return true;
  }

  bool get_constraints_linearity(int m, LinearityType* types) override {
    for (int i = 0; i < m; ++i)
      types[i] = evaluation_.linearRows()[distinct_.rows[i].row] ? LINEAR : NON_LINEAR;
    return true;
  }

  bool eval_f(int, const double* x, bool, double& value) override { return evaluation_.objective(x, value); }
  bool eval_grad_f(int, const double* x, bool, double* slopes) override {
    return evaluation_.objectiveGradient(x, slopes);
  }
  bool eval_g(int, const double* x, bool, int m, double* values) override {
    if (!evaluation_.rows(x, allRows_.data())) return false;
    for (int i = 0; i < m; ++i) values[i] = allRows_[distinct_.rows[i].row];
    return true;
  }

  bool eval_jac_g(int, const double* x, bool, int, int, int* rows, int* columns, double* values) override {
    if (values && !evaluation_.jacobian(x, allSlopes_.data())) return false;
    for (size_t k = 0; k < distinct_.places.size(); ++k) {
      const int from = distinct_.places[k];
      if (values) {
        values[k] = allSlopes_[from];
        continue;
      }
      rows[k] = placeOfRow_[evaluation_.jacobianPlaces()[from].row];
      columns[k] = evaluation_.jacobianPlaces()[from].column;
    }
    return true;
  }
  bool eval_h(int, const double* x, bool, double weight, int m, const double* multipliers, bool, int,
              int* rows, int* columns, double* values) override {
    if (!values) {
      const std::vector<Position>& places = evaluation_.hessianPlaces();
      for (size_t k = 0; k < places.size(); ++k) {
        rows[k] = places[k].row;
        columns[k] = places[k].column;
      }
      return true;
    }
    std::fill(allRows_.begin(), allRows_.end(), 0.0);
    for (int i = 0; i < m; ++i) allRows_[distinct_.rows[i].row] = multipliers[i];
    return evaluation_.hessian(x, weight, allRows_.data(), values);
  }

  bool intermediate_callback(Ipopt::AlgorithmMode, int iteration, double objective, double infeasibility,
                             double, double, double, double, double, double, int, const Ipopt::IpoptData*,
                             Ipopt::IpoptCalculatedQuantities*) override {
    countIteration(evaluation_);
    lines_ = 0;
    Progress& now = model_.progress;
    ++now.iterations;
    now.objective = data_.sense * objective + data_.constant;
    now.infeasibility = infeasibility;
    result_.iterations = iteration;
    return !watch_.shallStop() && !isStalled(iteration, objective, infeasibility) && !isUnbounded(objective);
  }

  void finalize_solution(Ipopt::SolverReturn, int n, const double* x, const double*, const double*, int m,
                         const double*, const double* multipliers, double, const Ipopt::IpoptData*,
                         Ipopt::IpoptCalculatedQuantities*) override {
    result_.values.assign(x, x + n);
    result_.multipliers.assign(multipliers, multipliers + m);
  }

 private:
  // At a kink the method never satisfies its optimality conditions, but returns to the same point again and
  // again; elsewhere it may converge too slowly to get anywhere.
  bool isStalled(int iteration, double objective, double infeasibility) {
    if (infeasibility > 1e-8) {
      if (infeasibility < leastInfeasibility_ / 2) {
        leastInfeasibility_ = infeasibility;
        leastIteration_ = iteration;
      }
      result_.stalled = iteration - leastIteration_ > MOST_LOST_ITERATIONS;
      return result_.stalled;
    }
    leastIteration_ = iteration;
    const double same = ALLOWED * scaleOf(objective);
    if (objective < best_ - same) {
      best_ = objective;
      bestIteration_ = iteration;
    }
    return iteration - bestIteration_ > MOST_IDLE_ITERATIONS && objective <= best_ + same;
  }

  // On unbounded problems the method would take thousands of iterations.
  bool isUnbounded(double objective) {
    if (checkedRays_ || objective > FAR_BELOW) return false;
    checkedRays_ = true;
    return result_.unbounded = hasRecessionDirection(model_, data_, watch_);
  }

  NBmodel& model_;
  const ModelData& data_;
  const DistinctRows& distinct_;
  ProblemEvaluation& evaluation_;
  RunWatch& watch_;
  std::vector<double> start_;
  bool loosen_;
  int& lines_;  // of the solver's journal, since the last iteration
  RunResult& result_;
  double best_ = NB_INFINITY;
  int bestIteration_ = 0;
  bool checkedRays_ = false;
  std::vector<int> placeOfRow_;  // among the distinct ones
  std::vector<double> allRows_, allSlopes_;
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
    std::vsnprintf(text, sizeof text, format, arguments);
    writeLog(model_, text);
  }
  void FlushBufferImpl() override {}

 private:
  NBmodel& model_;
};

struct NonterminatingIteration {};

// Watches the solver's journal for what it reports nowhere else: no memory for the factorisation, and endless
// refactorisation within one iteration.
class JournalMonitor : public Ipopt::Journal {
 public:
  // `lines` counts the journal's lines in one iteration.
  explicit JournalMonitor(int& lines) : Journal("signs", Ipopt::J_WARNING), lines_(lines) {}
  bool isShort() const { return isShort_; }

  bool IsAccepted(Ipopt::EJournalCategory category, Ipopt::EJournalLevel level) const override {
    constexpr int most = 100'000;
    if (++lines_ > most) throw NonterminatingIteration();
    return Journal::IsAccepted(category, level);
  }

 protected:
  void PrintImpl(Ipopt::EJournalCategory, Ipopt::EJournalLevel, const char*) override {}
  void PrintfImpl(Ipopt::EJournalCategory, Ipopt::EJournalLevel, const char* format, va_list) override {
    isShort_ |= std::string_view(format).find("out of memory") != std::string_view::npos;
  }
  void FlushBufferImpl() override {}

 private:
  int& lines_;
  bool isShort_ = false;
};

RunEnd endOf(Ipopt::ApplicationReturnStatus status) {
  switch (status) {
    case Ipopt::Solve_Succeeded:
    case Ipopt::Solved_To_Acceptable_Level:
      return RunEnd::Solved;
    case Ipopt::Infeasible_Problem_Detected:
      return RunEnd::Infeasible;
    case Ipopt::Restoration_Failed:
      return RunEnd::RestorationFailed;
    case Ipopt::Diverging_Iterates:
      return RunEnd::Diverged;
    case Ipopt::Invalid_Number_Detected:
      return RunEnd::Undefined;
    default:
      return RunEnd::Unfinished;
  }
}

void setOptions(Ipopt::OptionsList& options, const NBmodel& model, const ModelData& data,
                const DistinctRows& distinct, const ProblemEvaluation& evaluation, const RunWatch& watch,
                BarrierUpdate barrierUpdate) {
  options.SetIntegerValue("print_level", 0);
  options.SetStringValue("sb", "yes");
  options.SetNumericValue("constr_viol_tol",
                          std::clamp(realParameter(model, Parameter::NonlinearFeasibility), 1e-12, 1e-2));
  options.SetIntegerValue("max_resto_iter", MOST_RESTORATIONS);
  if (watch.secondsLeft() < NB_INFINITY)
    options.SetNumericValue("max_cpu_time", std::max(watch.secondsLeft() * 8, 0.01));
  if (!evaluation.hasHessian()) options.SetStringValue("hessian_approximation", "limited-memory");
  // Nested dissection, the default for large problems, fills the factors where a dense row stands beside
  // many others; approximate minimum degree ordering can leave it for the end.
  std::vector<int> terms(data.rows);
  for (const Position& place : evaluation.jacobianPlaces()) ++terms[place.row];
  constexpr int dense = 1000, forDenseRows = 6;
  if (data.rows > dense && std::any_of(terms.begin(), terms.end(), [](int count) { return count > dense; }))
    options.SetIntegerValue("mumps_pivot_order", forDenseRows);
  // By default it relaxes all limits relative to their size, large ones by more than the feasibility
  // tolerance.
  options.SetNumericValue("bound_relax_factor", 0);
  options.SetNumericValue("compl_inf_tol", 1e-8);
  // The filter rejects points that violate the rows by more than this factor allows, 1e4 by default: with
  // large units the way to an optimum may lead through such points. In nonconvex problems the limit keeps
  // the iterates from diverging.
  double largest = 1;
  for (const DistinctRows::Row& row : distinct.rows)
    for (const double limit : {row.lower.value, row.upper.value})
      if (!isInfinite(limit)) largest = std::max(largest, std::abs(limit));
  options.SetNumericValue("theta_max_fact", isConvex(model) ? NB_INFINITY : 1e4 * largest);
  if (barrierUpdate == BarrierUpdate::Adaptive) {
    options.SetStringValue("mu_strategy", "adaptive");
  } else if (barrierUpdate == BarrierUpdate::Last) {
    // The duals at the start are right, however large.
    options.SetNumericValue("constr_mult_init_max", NB_INFINITY);
    options.SetNumericValue("mu_init", 1e-11);
    options.SetNumericValue("bound_mult_init_val", 1e-9);
    for (const char* push : {"bound_push", "bound_frac", "slack_bound_push", "slack_bound_frac"})
      options.SetNumericValue(push, 1e-8);
  }
  // With as many equations as columns, the solver would ignore the objective and only look for a feasible
  // point, though some equations may be dependent.
  if (distinct.equations() == distinct.freeColumns()) options.SetStringValue("dependency_detector", "mumps");
}

}  // namespace

RunResult runInterior(NBmodel& model, const ModelData& data, ProblemEvaluation& evaluation, RunWatch& watch,
                      const std::vector<double>& start, int iterationsLeft, double tolerance,
                      BarrierUpdate barrierUpdate) {
  countWork(BEGINNING);
  RunResult result;
  const DistinctRows distinct(data, evaluation);
  const int free = distinct.freeColumns(), equations = distinct.equations();
  if (free == 0) {  // the solver needs a free column
    result.end = RunEnd::Solved;
    for (const DistinctRows::Limit& limit : distinct.lower) result.values.push_back(limit.value);
    result.multipliers = distinct.multipliersOf(evaluation, result.values, {});
    return result;
  }
  Ipopt::SmartPtr<Ipopt::IpoptApplication> solver = new Ipopt::IpoptApplication(false);
  const int logLevel = model.log || model.env->log ? intParameter(model, Parameter::NonlinearLogLevel) : 0;
  if (logLevel > 0)
    solver->Jnlst()->AddJournal(
        new LogJournal(model, static_cast<Ipopt::EJournalLevel>(std::min(3 + logLevel, 12))));
  int lines = 0;
  const Ipopt::SmartPtr<JournalMonitor> monitor = new JournalMonitor(lines);
  solver->Jnlst()->AddJournal(GetRawPtr(monitor));
  setOptions(*solver->Options(), model, data, distinct, evaluation, watch, barrierUpdate);
  solver->Options()->SetNumericValue("tol", tolerance);
  solver->Options()->SetIntegerValue("max_iter", iterationsLeft);
  if (solver->Initialize("") != Ipopt::Solve_Succeeded) return result;
  const Ipopt::SmartPtr<Ipopt::TNLP> problem =
      new LocalProblem(model, data, distinct, evaluation, watch, start, equations > free, lines, result);
  Ipopt::ApplicationReturnStatus status = Ipopt::Internal_Error;
  try {
    status = solver->OptimizeTNLP(problem);
  } catch (const NonterminatingIteration&) {  // the last iterate may be good enough
  }
  result.end = endOf(status);
  if (status == Ipopt::Insufficient_Memory || (result.end != RunEnd::Solved && monitor->isShort()))
    throw std::bad_alloc();
  result.multipliers = distinct.multipliersOf(evaluation, result.values, result.multipliers);
  return result;
}

}  // namespace karst::nimba
