// beside_ipopt KIND SIZE < numbers: one of beside_ipopt.py's problems written for Ipopt alone, with exact
// derivatives and only the places that aren't 0.
#include <IpIpoptApplication.hpp>
#include <IpTNLP.hpp>
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string_view>
#include <vector>

#include "numerics/jet.h"

namespace {

using karst::numerics::Jet;

// Ipopt by default takes a bound of 1e19 or more in size as no bound at all, so a column with
// these limits is free.
constexpr double ENDLESS = 2e19;

// One entry of the matrix of slopes (equation, column) or of the matrix of second derivatives
// (column, column).
struct Place {
  int row, column;
  auto operator<=>(const Place&) const = default;
};

// Terms of one formula, in the objective (row -1) or in equations.
class Terms {
 public:
  virtual ~Terms() = default;
  // Either target may be null; the terms that would go there are then skipped.
  virtual void addValues(const double* x, double* objective, double* rows) const = 0;
  virtual void addSlopes(const double* x, double* objective, double* jacobian) const = 0;
  virtual void addCurvature(const double* x, double weight, const double* prices, double* hessian) const = 0;
  // Has to run before addSlopes and addCurvature: it notes where this group's entries begin, and
  // they write their numbers in the order in which it listed the places.
  virtual void place(std::vector<Place>& jacobian, std::vector<Place>& hessian) = 0;

 protected:
  // Where this group's entries begin in the solver's arrays of values, as place found them.
  size_t firstSlope_ = 0, firstCurvature_ = 0;
};

// All terms that share one formula of N unknowns. The formula is called with plain doubles for
// values and with Jets for derivatives, so it has to be generic and may only use operations that
// both have.
template <int N, class Formula>
class TermsOf : public Terms {
 public:
  explicit TermsOf(Formula formula) : formula_(formula) {}

  void add(int row, std::array<int, N> columns, std::array<double, 2> data = {}) {
    terms_.push_back({row, columns, data});
  }

  void addValues(const double* x, double* objective, double* rows) const override {
    for (const Term& term : terms_) {
      // An objective term adds to `objective`, another one to the sum of its equation; null means
      // that the caller didn't ask for this kind.
      double* const sum = term.row < 0 ? objective : rows ? rows + term.row : nullptr;
      if (!sum) continue;
      double at[N];
      for (int i = 0; i < N; ++i) at[i] = x[term.columns[i]];
      *sum += formula_(at, term.data);
    }
  }
  void addSlopes(const double* x, double* objective, double* jacobian) const override {
    if (jacobian) jacobian += firstSlope_;
    for (const Term& term : terms_) {
      if (!(term.row < 0 ? objective : jacobian)) continue;
      const Jet<N> value = at(x, term);
      // Slopes of the objective go by column into a full vector. Those of equations fill
      // consecutive entries, so `jacobian` moves on only for terms that place gave entries there.
      for (int i = 0; i < N; ++i) (term.row < 0 ? objective[term.columns[i]] : *jacobian++) += value.first[i];
    }
  }
  // Expects the weight of the objective and one price for each equation. Every entry is assigned,
  // not added to, so the array needs no clearing.
  void addCurvature(const double* x, double weight, const double* prices, double* hessian) const override {
    hessian += firstCurvature_;
    for (const Term& term : terms_) {
      const Jet<N> value = at(x, term);
      // The seconds have to come in the order of the loops in place: for each i, all j up to i.
      // With N = 3 that makes 6 numbers for a term.
      for (const double second : value.second)
        *hessian++ = second * (term.row < 0 ? weight : prices[term.row]);
    }
  }
  void place(std::vector<Place>& jacobian, std::vector<Place>& hessian) override {
    firstSlope_ = jacobian.size();
    firstCurvature_ = hessian.size();
    for (const Term& term : terms_)
      for (int i = 0; i < N; ++i) {
        const int column = term.columns[i];
        if (term.row >= 0) jacobian.push_back({term.row, column});
        // Ipopt wants only one triangle of the symmetric matrix. Putting the larger column first
        // keeps every entry in the lower one: columns 5 and 2 give row 5, column 2, whichever
        // comes first in the term.
        for (int j = 0; j <= i; ++j)
          hessian.push_back({std::max(column, term.columns[j]), std::min(column, term.columns[j])});
      }
  }

 private:
  struct Term {
    int row;
    std::array<int, N> columns;
    std::array<double, 2> data;
  };

  // Value and derivatives of one term. Unknowns are numbered 0 to N - 1 within the term, so the
  // work depends on N and not on the number of columns in the problem.
  Jet<N> at(const double* x, const Term& term) const {
    Jet<N> values[N];
    for (int i = 0; i < N; ++i) values[i] = Jet<N>::variable(x[term.columns[i]], i);
    return formula_(values, term.data);
  }

  Formula formula_;
  std::vector<Term> terms_;
};

// A problem put together from columns, equations and groups of terms, then handed to Ipopt, which
// calls the overridden methods. It has to be complete before the solver starts, because
// get_nlp_info fixes the sizes and places that the later calls rely on.
class Problem : public Ipopt::TNLP {
 public:
  int addColumn(double lower = -ENDLESS, double upper = ENDLESS) {
    lower_.push_back(lower);
    upper_.push_back(upper);
    return static_cast<int>(lower_.size()) - 1;
  }
  int addEquation(double value) {
    sides_.push_back(value);
    return static_cast<int>(sides_.size()) - 1;
  }
  // The group stays in the problem's ownership. The reference remains good when further groups are
  // added, since each has its own allocation and only the pointers move.
  template <int N, class Formula>
  TermsOf<N, Formula>& terms(Formula formula) {
    auto made = std::make_unique<TermsOf<N, Formula>>(formula);
    TermsOf<N, Formula>& result = *made;
    terms_.push_back(std::move(made));
    return result;
  }

  bool get_nlp_info(int& n, int& m, int& jacobian, int& hessian, IndexStyleEnum& style) override {
    // Cleared first so that a second call builds the same lists again instead of doubling them.
    slopes_.clear();
    curvatures_.clear();
    for (const auto& terms : terms_) terms->place(slopes_, curvatures_);
    n = static_cast<int>(lower_.size());
    m = static_cast<int>(sides_.size());
    jacobian = static_cast<int>(slopes_.size());  // the solver adds up what shares a place
    hessian = static_cast<int>(curvatures_.size());
    style = C_STYLE;
    return true;
  }
  bool get_bounds_info(int, double* lower, double* upper, int, double* rowLower, double* rowUpper) override {
    std::copy(lower_.begin(), lower_.end(), lower);
    std::copy(upper_.begin(), upper_.end(), upper);
    // The same value as lower and upper limit makes each row an equation.
    std::copy(sides_.begin(), sides_.end(), rowLower);
    std::copy(sides_.begin(), sides_.end(), rowUpper);
    return true;
  }
  bool get_starting_point(int n, bool, double* x, bool, double*, double*, int, bool, double*) override {
    // Starts every unknown at 1, or at its nearest bound: a column fixed at 0 starts at 0. For the
    // table this also keeps the logarithms finite at the start.
    for (int j = 0; j < n; ++j) x[j] = std::clamp(1.0, lower_[j], upper_[j]);
    return true;
  }
  bool eval_f(int, const double* x, bool, double& value) override {
    value = 0;
    for (const auto& terms : terms_) terms->addValues(x, &value, nullptr);
    // False tells Ipopt that the point can't be evaluated, so that it can try a shorter step.
    return std::isfinite(value);
  }
  bool eval_grad_f(int n, const double* x, bool, double* slopes) override {
    std::fill_n(slopes, n, 0.0);
    for (const auto& terms : terms_) terms->addSlopes(x, slopes, nullptr);
    return true;
  }
  bool eval_g(int, const double* x, bool, int m, double* values) override {
    // Only takes up what the objective's terms add; the sum is dropped.
    double objective = 0;
    std::fill_n(values, m, 0.0);
    for (const auto& terms : terms_) terms->addValues(x, &objective, values);
    return true;
  }
  bool eval_jac_g(int, const double* x, bool, int, int count, int* rows, int* columns,
                  double* values) override {
    // Ipopt asks once without `values` for the places, later with it for the numbers, which must
    // follow the same order.
    if (!values) return givePlaces(slopes_, rows, columns);
    std::fill_n(values, count, 0.0);
    for (const auto& terms : terms_) terms->addSlopes(x, nullptr, values);
    return true;
  }
  bool eval_h(int, const double* x, bool, double weight, int, const double* prices, bool, int, int* rows,
              int* columns, double* values) override {
    if (!values) return givePlaces(curvatures_, rows, columns);
    for (const auto& terms : terms_) terms->addCurvature(x, weight, prices, values);
    return true;
  }
  void finalize_solution(Ipopt::SolverReturn status, int, const double*, const double*, const double*, int,
                         const double*, const double*, double objective, const Ipopt::IpoptData*,
                         Ipopt::IpoptCalculatedQuantities*) override {
    // The only line of output; nothing is printed when the solve ends in another way.
    if (status == Ipopt::SUCCESS) std::printf("objective %.9g\n", objective);
  }

 private:
  static bool givePlaces(const std::vector<Place>& places, int* rows, int* columns) {
    for (const auto& [row, column] : places) {
      *rows++ = row;
      *columns++ = column;
    }
    return true;
  }

  std::vector<double> lower_, upper_, sides_;
  std::vector<std::unique_ptr<Terms>> terms_;
  std::vector<Place> slopes_, curvatures_;
};

// y = a + b * exp(-c * x) + error, with the least squares of errors.
void addFit(Problem& problem, int size, const std::vector<double>& numbers) {
  // `numbers` has to hold 2 * size values: first each x, then each y. With size 3, point 0 is
  // numbers[0] and numbers[3].
  const int a = problem.addColumn(), b = problem.addColumn(), c = problem.addColumn(0);
  auto& squares = problem.terms<1>([](const auto* x, const auto&) { return x[0] * x[0]; });
  auto& curve = problem.terms<4>(
      [](const auto* x, const auto& data) { return x[0] + x[1] * exp(-data[0] * x[2]) + x[3]; });
  for (int i = 0; i < size; ++i) {
    // Each point has an error column of its own, which makes the equation linear in the error and
    // the objective a plain sum of squares.
    const int error = problem.addColumn();
    squares.add(-1, {error});
    curve.add(problem.addEquation(numbers[size + i]), {a, b, c, error}, {numbers[i]});
  }
}

// An oscillator that is brought to rest.
void addControl(Problem& problem, int size) {
  // The time covered is 10 whatever the size: 100 steps are 0.1 long each.
  const double step = 10.0 / size;
  // Unknowns are speed, position and control at the start of a step. The state after the last step
  // adds no cost.
  auto& cost = problem.terms<3>(
      [step](const auto* x, const auto&) { return step * (x[0] * x[0] + x[1] * x[1] + x[2] * x[2]); });
  // Trapezoidal rule: the change of speed is the step times the mean of the pull at both ends.
  // x[0] to x[2] belong to now, x[3] to x[5] to next.
  auto& speed = problem.terms<6>([step](const auto* x, const auto&) {
    const auto pull = [](const auto* at) { return (1 - at[1] * at[1]) * at[0] - at[1] + at[2]; };
    return x[3] - x[0] - step / 2 * (pull(x) + pull(x + 3));
  });
  // The same rule for the position, with speed and position of now first, then those of next.
  auto& way =
      problem.terms<4>([step](const auto* x, const auto&) { return x[3] - x[1] - step / 2 * (x[0] + x[2]); });
  // Speed 0 and position 1 are fixed by equal bounds; only the control, from -0.75 to 1, is free
  // at the start. Braces evaluate from left to right, so the columns get their numbers in this
  // order.
  std::array<int, 3> now{problem.addColumn(0, 0), problem.addColumn(1, 1), problem.addColumn(-0.75, 1)};
  for (int i = 0; i < size; ++i) {
    const std::array<int, 3> next{problem.addColumn(), problem.addColumn(), problem.addColumn(-0.75, 1)};
    cost.add(-1, now);
    speed.add(problem.addEquation(0), {now[0], now[1], now[2], next[0], next[1], next[2]});
    way.add(problem.addEquation(0), {now[0], now[1], next[0], next[1]});
    now = next;
  }
}

// A table with given sums of rows and columns that is as near as can be to another one.
void addTable(Problem& problem, int size, const std::vector<double>& numbers) {
  // The numbers of the other table are divisors inside a logarithm, so each has to be above 0.
  // They come row by row, size * size of them.
  auto& distance =
      problem.terms<1>([](const auto* x, const auto& data) { return x[0] * log(x[0] / data[0]); });
  auto& sum = problem.terms<1>([](const auto* x, const auto&) { return x[0]; });
  for (int i = 0; i < 2 * size - 1; ++i) problem.addEquation(1);  // the last one follows from the others
  for (int i = 0; i < size; ++i)
    for (int j = 0; j < size; ++j) {
      const int cell = problem.addColumn(0);
      distance.add(-1, {cell}, {numbers[i * size + j]});
      sum.add(i, {cell});
      // With size 3, equations 0 to 2 are the rows and 3 and 4 the first two columns. The rows add
      // up to 3, which leaves 1 for the last column without an equation.
      if (j < size - 1) sum.add(size + j, {cell});
    }
}

// A chain of links that are at most so long, hanging as low as it can between two points.
void addChain(Problem& problem, int size) {
  auto& height = problem.terms<1>([](const auto* x, const auto&) { return x[0]; });
  // x[4] is slack of at least 0, which turns "at most so long" into an equation: squared length
  // plus slack is the square of the longest link.
  auto& length = problem.terms<5>([](const auto* x, const auto&) {
    return (x[2] - x[0]) * (x[2] - x[0]) + (x[3] - x[1]) * (x[3] - x[1]) + x[4];
  });
  std::array<int, 2> joint{problem.addColumn(0, 0), problem.addColumn(0, 0)};
  for (int i = 1; i <= size; ++i) {
    // The last joint is the second point of suspension: reach 0 fixes its height at 0, and its
    // other column is fixed at 1.
    const double reach = i < size ? ENDLESS : 0;
    const std::array<int, 2> next{i < size ? problem.addColumn(0) : problem.addColumn(1, 1),
                                  problem.addColumn(-reach, reach)};
    height.add(-1, {next[1]});
    // The links together are at most 2 long, so each one at most 2 / size: with 10 links 0.2,
    // squared 0.04.
    length.add(problem.addEquation(4.0 / size / size),
               {joint[0], joint[1], next[0], next[1], problem.addColumn(0)});
    joint = next;
  }
}

}  // namespace

int main(int, char** arguments) {
  const std::string_view kind = arguments[1];
  const int size = std::atoi(arguments[2]);
  std::vector<double> numbers;
  // Reads up to the end of the input or the first thing that isn't a number.
  for (double number; std::scanf("%lf", &number) == 1;) numbers.push_back(number);
  // Ipopt's objects count their references, so the problem is held by a SmartPtr from the start
  // and never deleted by hand.
  const Ipopt::SmartPtr<Problem> problem = new Problem;
  if (kind == "fit") addFit(*problem, size, numbers);
  if (kind == "control") addControl(*problem, size);
  if (kind == "chain") addChain(*problem, size);
  if (kind == "table") addTable(*problem, size, numbers);
  // Without console output by the solver, and with its banner off below, standard output carries
  // just the objective.
  const Ipopt::SmartPtr<Ipopt::IpoptApplication> solver = new Ipopt::IpoptApplication(false);
  solver->Options()->SetIntegerValue("print_level", 0);
  solver->Options()->SetStringValue("sb", "yes");
  // Ipopt would otherwise widen all bounds a little before it solves, and the objective would
  // belong to a slightly looser problem.
  solver->Options()->SetNumericValue("bound_relax_factor", 0);
  if (solver->Initialize("") == Ipopt::Solve_Succeeded)
    solver->OptimizeTNLP(Ipopt::SmartPtr<Ipopt::TNLP>(GetRawPtr(problem)));
}
