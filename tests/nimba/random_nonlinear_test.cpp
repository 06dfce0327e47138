// Small random quadratic and nonlinear models beside a grid of points. KARST_RANDOM_MODELS=10000 tries that
// many of each kind, KARST_FIRST_MODEL=500 begins with the 500th.
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <functional>
#include <numeric>
#include <optional>
#include <random>

#include "links/nimba/nonlinear/local_solver.h"
#include "links/nimba/point_evaluation.h"
#include "links/nimba/quadratic/outer_approximation.h"
#include "links/nimba/quadratic/quadratic_search.h"
#include "links/nimba/rows/integer_rows.h"
#include "tests/nimba/test_model.h"

using namespace nimba_test;

namespace {

// A formula as the library reads it, as C++ computes it (NaN where it is undefined), and as people read it.
struct Formula {
  Expr code;
  std::function<double(const std::vector<double>&)> value;
  std::string text;
};

using Operation = double (*)(double, double);

// The lambda captures copies of both formulas, so the result stays usable after the temporaries it
// was built from are gone. Each combination puts itself in parentheses, so the text needs no
// precedence rules.
Formula combine(const Formula& a, const Formula& b, int code, Operation operation, const std::string& sign) {
  return {call(code, {a.code, b.code}), [=](const auto& x) { return operation(a.value(x), b.value(x)); },
          "(" + a.text + sign + b.text + ")"};
}

Formula apply(const Formula& a, int code, double (*function)(double), const std::string& name) {
  // Infinite intermediate results have no value for the library.
  return {call(code, {a.code}),
          [=](const auto& x) {
            // The log of 0 is minus infinity, which becomes NaN here. Otherwise exp(log(0)) would
            // come out as a plausible 0. NaN then passes through the enclosing arithmetic until
            // at() rejects the point.
            const double value = function(a.value(x));
            return std::isfinite(value) ? value : NAN;
          },
          name + "(" + a.text + ")"};
}

// A seeded random model kept in two forms: codes that load() hands to the library, and C++
// functions that at() and bestOnGrid() evaluate independently. The constructor makes all random
// draws, so the model is fixed afterwards. `whole` changes only the column types and draws
// nothing, so one seed gives the same formulas with and without whole numbers.
class RandomModel {
 public:
  struct Row {
    Formula left;
    char type;
    double right;
  };

  // `wavy` ones also have sines, choices and the larger of two values.
  RandomModel(unsigned seed, bool quadratic, bool whole, bool wavy = false)
      : random_(seed), quadratic_(quadratic), wavy_(wavy) {
    // The columns must exist before the first formula, since leaf() picks among them by
    // lower.size(). Bounds are finite whole numbers between -3 and 7 and at least 1 apart, so a
    // grid can cover them; a whole column has at most 6 values.
    const int columns = from(1, 2);
    for (int j = 0; j < columns; ++j) {
      lower.push_back(from(-3, 2));
      upper.push_back(lower.back() + from(1, 5));
      types += whole ? 'I' : 'C';
    }
    objective = formula();
    sense = from(0, 1) ? 1 : -1;
    for (int i = from(0, 2); i > 0; --i)
      rows.push_back({formula(), from(0, 1) ? 'L' : 'G', double(from(-5, 15))});
  }

  std::string text() const {
    std::string result = (sense > 0 ? "min " : "max ") + objective.text;
    for (const Row& row : rows)
      result += "\n  " + row.left.text + (row.type == 'L' ? " <= " : " >= ") + std::to_string(row.right);
    for (size_t j = 0; j < lower.size(); ++j)
      result +=
          "\n  " + std::to_string(lower[j]) + " <= x" + std::to_string(j) + " <= " + std::to_string(upper[j]);
    return result;
  }

  // The objective at a point; nothing where a row doesn't hold or something is undefined.
  std::optional<double> at(const std::vector<double>& x, double tolerance) const {
    for (const Row& row : rows) {
      // The tolerance is relative to the size of the row but at least absolute: with 1e-4, a row
      // that is 15.001 against a limit of 15 has room 0.0015 and holds.
      const double value = row.left.value(x), room = tolerance * std::max({1.0, std::abs(value), row.right});
      // The condition is negated as a whole rather than turned round because comparisons with NaN
      // are false, so an undefined row counts as broken.
      if (!(row.type == 'L' ? value <= row.right + room : value >= row.right - room)) return {};
    }
    const double value = objective.value(x);
    return std::isfinite(value) ? std::optional(value) : std::nullopt;
  }

  // Tries the grid points with no tolerance. `steps` divides the range of continuous columns only;
  // whole columns advance by 1, so for them the grid is a complete enumeration.
  std::optional<double> bestOnGrid(int steps) const {
    std::optional<double> best;
    std::vector<double> x = lower;
    for (;;) {
      if (const auto value = at(x, 0); value && (!best || sense * (*value - *best) < 0)) best = value;
      size_t j = 0;
      for (; j < x.size(); ++j) {
        // Counts like an odometer, with column 0 fastest. A column that passes its upper bound
        // returns to its lower one and carries to the next; once the last has carried, j equals
        // the number of columns and the search ends. Whole columns from 0 to 1 give (0,0), (1,0),
        // (0,1), (1,1). Continuous steps add up with rounding, so the point at the upper bound may
        // be left out.
        if ((x[j] += types[j] == 'I' ? 1 : (upper[j] - lower[j]) / steps) <= upper[j]) break;
        x[j] = lower[j];
      }
      if (j == x.size()) return best;
    }
  }

  // Adds the columns in index order, because the formulas already refer to them by index. A result
  // other than 0 is passed on for check() to judge.
  int load(Model& model) const {
    for (size_t j = 0; j < lower.size(); ++j) model.column(lower[j], upper[j], types[j]);
    if (sense > 0)
      model.minimise(objective.code);
    else
      model.maximise(objective.code);
    for (const Row& row : rows) model.row(row.left.code, row.type, row.right);
    return model.load();
  }

  std::vector<double> lower, upper;
  std::string types;
  int sense = 1;
  Formula objective;
  std::vector<Row> rows;

 private:
  // Both ends are included. How the distribution maps random bits to numbers is up to the standard
  // library, so a seed is sure to name the same model only with the same library.
  int from(int least, int most) { return std::uniform_int_distribution(least, most)(random_); }

  Formula leaf() {
    // One leaf in four is a constant from 1 to 5, the rest are columns.
    if (from(0, 3) == 0) {
      const double number = from(1, 5);
      return {Expr(number), [=](const auto&) { return number; }, std::to_string(int(number))};
    }
    const int column = from(0, int(lower.size()) - 1);
    Expr code;
    // The reference is written by index, since formulas are made before there is a Model whose
    // column() could supply an expression.
    code.code = {{1063}, {column}};
    return {code, [=](const auto& x) { return x[column]; }, "x" + std::to_string(column)};
  }

  Formula plus(const Formula& a, const Formula& b) {
    return combine(
        a, b, 1001, [](double p, double q) { return p + q; }, " + ");
  }
  Formula times(const Formula& a, const Formula& b) {
    return combine(
        a, b, 1003, [](double p, double q) { return p * q; }, "*");
  }

  Formula formula() { return quadratic_ ? polynomial() : tree(3); }

  // Adds one to four terms to a leaf, each a factor times one leaf or a product of two, so the
  // degree never exceeds 2. A typical text is ((x0 + (-3*(x0*x1))) + (2*x1)). Factors may be 0 and
  // leaves may be constants, so quadratic terms can vanish.
  Formula polynomial() {
    Formula sum = leaf();
    for (int i = from(1, 4); i > 0; --i) {
      const double factor = from(-4, 4);
      const Formula number{Expr(factor), [=](const auto&) { return factor; }, std::to_string(int(factor))};
      sum = plus(sum, times(number, from(0, 2) ? times(leaf(), leaf()) : leaf()));
    }
    return sum;
  }

  Formula tree(int depth) {
    if (depth == 0) return leaf();
    const Formula a = tree(depth - 1);
    // Number 8 has no case of its own and falls to the sum at the end. Cases 9 to 11 can only be
    // drawn for wavy models. The wider range also changes what a seed yields, so a seed's trees
    // differ between wavy and other models.
    switch (from(0, wavy_ ? 11 : 8)) {
      case 0:
        return apply(a, 1030, std::exp, "exp");
      case 1:
        return apply(a, 1021, std::log, "log");
      case 2:
        return apply(a, 1019, std::sqrt, "sqrt");
      case 3:
        return apply(
            a, 1077, [](double p) { return p * p; }, "sqr");
      case 4:
        return apply(a, 1018, std::abs, "abs");
      case 5:
        return combine(
            a, tree(depth - 1), 1002, [](double p, double q) { return p - q; }, " - ");
      case 6:
        return combine(
            a, leaf(), 1004, [](double p, double q) { return p / q; }, "/");
      case 7:
        return times(a, leaf());
      case 9:
        return apply(a, 1023, std::sin, "sin");
      case 10: {
        const Formula b = leaf();
        return {call(1058, {a.code, b.code}, true),
                [=](const auto& x) {
                  const double p = a.value(x);
                  // Without this test an operand of minus infinity would vanish, as the larger of
                  // it and 2 is 2. The second operand is a leaf and always finite.
                  return std::isfinite(p) ? std::max(p, b.value(x)) : NAN;
                },
                "max(" + a.text + ", " + b.text + ")"};
      }
      case 11: {
        const Formula b = leaf(), c = tree(depth - 1);
        return {call(1034, {call(1011, {a.code, b.code}), b.code, c.code}),
                [=](const auto& x) {
                  const double p = a.value(x);
                  // An undefined p must be caught first: its comparison would be false and quietly
                  // choose c. With b = 3, a p of 5 gives 3 and a p of 2 gives the value of c,
                  // which may be undefined only where it is chosen.
                  return !std::isfinite(p) ? NAN : p > b.value(x) ? b.value(x) : c.value(x);
                },
                "(" + a.text + " > " + b.text + " ? " + b.text + " : " + c.text + ")"};
      }
      default:
        return plus(a, tree(depth - 1));
    }
  }

  std::mt19937 random_;
  bool quadratic_, wavy_;
};

// Integer models are enumerated, so their answers are exact. For others no claim may contradict a point of
// the grid.
void check(const Env& env, const RandomModel& one, bool whole, bool global = false) {
  Model model(env);
  // 40 steps make up to 41 points per continuous column, about 1700 for two of them.
  const std::optional<double> best = one.bestOnGrid(40);
  if (one.load(model) != 0) {  // a constant without a value
    EXPECT_FALSE(best);
    return;
  }
  int status = 0;
  const int code = global  ? NBsolveGOP(model.handle, &status)
                   : whole ? NBsolveMIP(model.handle, &status)
                           : NBoptimize(model.handle, 0, &status);
  // Only the global solver may run out of time; whatever status it then reports still goes through
  // the checks below.
  ASSERT_TRUE(code == 0 || (global && code == NB_ERR_TIME_LIMIT)) << code;
  if (status == NB_STATUS_OPTIMAL || status == NB_STATUS_LOCAL_OPTIMAL) {
    // The solver's point is evaluated by the C++ functions, with room for its feasibility
    // tolerance. This must succeed before the reported objective can be compared with the value
    // there.
    const std::optional<double> there = one.at(model.primal(), 1e-4);
    const double found = model.objectiveValue(), size = std::max(1.0, std::abs(found));
    ASSERT_TRUE(there) << "the solution breaks a row";
    EXPECT_NEAR(found, *there, 1e-6 * size);
    // A local optimum may be worse than a grid point, so only a claim of optimality is held
    // against the grid.
    if (status == NB_STATUS_OPTIMAL && best) {
      // Multiplying by the sense turns both directions into minimisation: when maximising, 10
      // against a grid value of 9 reads -10 <= -9. The test is one-sided, since the true optimum
      // may lie between grid points.
      EXPECT_LE(one.sense * found, one.sense * *best + 1e-5 * size);
    }
  } else if (status == NB_STATUS_INFEASIBLE) {
    EXPECT_FALSE(best) << "there is a solution with " << *best;
  }
  if (whole) {
    // With whole numbers the grid holds all candidates, so a solution must be reported exactly
    // when one exists.
    EXPECT_EQ(status == NB_STATUS_OPTIMAL, best.has_value());
  }
  // The bound is checked whatever the status, so also after a time limit. It may not be worse than
  // a point that was actually found.
  if (double bound; global && best && NBgetInfo(model.handle, NB_INFO_GLOBAL_BOUND, &bound) == 0) {
    EXPECT_LE(one.sense * bound, one.sense * *best + 1e-7 * std::max(1.0, std::abs(*best)));
  }
}

// An unset variable gives the default. Text that isn't a number reads as 0, which as a count means
// no models.
int setting(const char* name, int otherwise) {
  const char* text = std::getenv(name);
  return text ? std::atoi(text) : otherwise;
}

TEST(RandomNonlinear, NothingIsClaimedThatAPointDisproves) {
  const int first = setting("KARST_FIRST_MODEL", 1), count = setting("KARST_RANDOM_MODELS", 15);
  const Env env;
  for (int seed = first; seed < first + count; ++seed)
    for (const bool quadratic : {true, false})
      for (const bool whole : {true, false}) {
        const RandomModel one(seed, quadratic, whole);
        // A failure prints the seed and the readable formulas, enough to run that model alone.
        SCOPED_TRACE("model " + std::to_string(seed) + (whole ? ", whole numbers\n" : "\n") + one.text());
        check(env, one, whole);
      }
}

TEST(RandomNonlinear, TheGlobalSolverProvesWhatIsTrue) {
  constexpr int globalTimeLimit = 6406;
  const int first = setting("KARST_FIRST_MODEL", 1), count = setting("KARST_RANDOM_MODELS", 15);
  const Env env;
  // The limit is set on the environment before check() creates its models from it.
  NBsetEnvIntParameter(env.env, globalTimeLimit, 2);
  for (int seed = first; seed < first + count; ++seed)
    for (const bool quadratic : {true, false})
      for (const bool whole : {true, false}) {
        const RandomModel one(seed, quadratic, whole, true);
        SCOPED_TRACE("model " + std::to_string(seed) + (whole ? ", whole numbers\n" : "\n") + one.text());
        check(env, one, whole, true);
      }
}

// Convex quadratic functions of whole numbers, some of them flat in a direction, under linear rows.
TEST(RandomNonlinear, QuadraticSearchFindsTheBestWholeNumbers) {
  const Env env;
  // The seed is fixed, so the settings from the environment don't affect these rounds.
  std::mt19937 random(1);
  const auto from = [&](int least, int most) { return std::uniform_int_distribution(least, most)(random); };
  for (int round = 0; round < 500; ++round) {
    SCOPED_TRACE(round);
    const int columns = from(1, 4), squares = from(1, 5), rows = from(0, 2), sense = from(0, 1) ? 1 : -1;
    // A line holds one factor per column and then a constant, hence the extra entry. Fewer squares
    // than columns leave a direction in which the cost is flat.
    std::vector<std::vector<double>> squared(squares, std::vector<double>(columns + 1)),
        left(rows, squared[0]);
    for (auto* const lines : {&squared, &left})
      for (std::vector<double>& line : *lines)
        for (double& value : line) value = from(-4, 4) + 0.1 * from(0, 3);
    Model model(env);
    std::vector<Expr> x;
    for (int j = 0; j < columns; ++j) x.push_back(model.column(-3, 3, 'I'));
    const auto sum = [&](const std::vector<double>& line) {
      Expr total = line[columns];
      for (int j = 0; j < columns; ++j) total = total + line[j] * x[j];
      return total;
    };
    Expr total = 0.0;
    for (const auto& line : squared) total = total + pow(sum(line), 2);
    // Maximising the negated sum is the same problem, so one enumeration of the minimum serves
    // both directions.
    sense > 0 ? model.minimise(total) : model.maximise(-total);
    for (const auto& line : left) model.row(sum(line), 'L', 0);
    ASSERT_EQ(model.load(), 0);
    if (model.handle->data.quadratic.empty()) continue;  // all squares were of constants

    double wanted = INF;
    std::vector<double> point(columns, -3);
    const auto valueOf = [&](const std::vector<double>& line) {
      // The constant is the starting value of the sum, and only the first `columns` entries are
      // multiplied.
      return std::inner_product(point.begin(), point.end(), line.begin(), line[columns]);
    };
    for (int j = 0; j < columns;) {
      // The factors are tenths, which binary numbers hold inexactly, so a row that is met with
      // equality needs this small margin.
      if (std::all_of(left.begin(), left.end(), [&](const auto& line) { return valueOf(line) <= 1e-9; })) {
        double value = 0;
        for (const auto& line : squared) value += valueOf(line) * valueOf(line);
        wanted = std::min(wanted, value);
      }
      // Moves to the next of the 7^columns points, at most 2401, carrying from one column to the
      // next. When the last one carries, j reaches `columns` and ends the outer loop.
      for (j = 0; j < columns && ++point[j] > 3; ++j) point[j] = -3;
    }

    constexpr int threads = 1048;
    NBsetModelIntParameter(model.handle, threads, 1 + round % 3);
    karst::nimba::RunWatch watch(*model.handle, 10);
    karst::nimba::Solution relaxed;
    // The search starts from an arbitrary point rather than a solved relaxation, and must find the
    // optimum all the same.
    relaxed.primal.assign(columns, 0.5);
    karst::nimba::Incumbent best(*model.handle);
    const auto result =
        karst::nimba::searchQuadratic(*model.handle, model.handle->data, relaxed, watch, best);
    ASSERT_TRUE(result && result->finished);
    // If no point satisfied the rows, the search must finish without an incumbent.
    if (wanted < INF) {
      EXPECT_NEAR(sense * best.objective(), wanted, 1e-6);
    } else {
      EXPECT_TRUE(best.isEmpty());
    }
  }
}

// Convex costs of columns that binaries turn on or off, in small units and large ones.
TEST(RandomNonlinear, ConvexSearchesFindTheBestDecisions) {
  const Env env;
  constexpr int withRootsNearZero = 97;  // the optimum is next to where a square root has an infinite slope
  // One generator serves all rounds, so here the setting chooses a whole sequence rather than a
  // single model, and a round depends on the draws before it.
  std::mt19937 random(setting("KARST_FIRST_MODEL", withRootsNearZero));
  const auto from = [&](int least, int most) { return std::uniform_int_distribution(least, most)(random); };
  for (int round = setting("KARST_RANDOM_MODELS", 15); round-- > 0;) {
    SCOPED_TRACE(round);
    const int count = from(3, 5), sense = from(0, 1) ? 1 : -1;
    const bool offAtOne = from(0, 1), joined = from(0, 1);
    Model model(env);
    std::vector<Expr> x, z;
    const bool onlySquares = from(0, 1), limited = from(0, 1);
    const double unit = onlySquares ? std::pow(100, from(0, 2)) : 1;
    Expr cost = 0.0, all = 0.0, on = 0.0, load = 0.0;
    // Returns a convex function of the column. The powers, the logarithm and the negated root need
    // an argument that isn't negative, so they are drawn only for columns that start at 0. Adding
    // 0.1 keeps the logarithm defined there.
    const auto bend = [&](const Expr& column, bool positive) {
      switch (onlySquares ? 0 : from(0, positive ? 4 : 1)) {
        case 0:
          return column * column;
        case 1:
          return exp(0.1 * from(-5, 5) * column + from(-1, 1));
        case 2:
          return pow(column, 0.5 * from(3, 7));
        case 3:
          return (column + 0.1) * log(column + 0.1);
        default:
          return -pow(column, 0.5);
      }
    };
    for (int j = 0; j < count; ++j) {
      const bool positive = from(0, 1);
      // Each x is followed by its binary, so x[j] is column 2j of the model and z[j] column 2j +
      // 1. The enumeration below relies on this order.
      x.push_back(model.column(positive ? 0 : -5 * unit, 10 * unit));
      // Costs use the amount in units, so they have the same size whether x runs to 10 or to
      // 100000.
      const Expr amount = 1 / unit * x[j];
      z.push_back(model.column(0, 1, 'B'));
      const Expr open = offAtOne ? 1 - z[j] : z[j];
      cost = cost + 0.1 * from(1, 30) * bend(amount, positive) + from(-9, 9) * amount + from(0, 20) * open;
      load = load + 0.1 * from(1, 9) * bend(amount, positive);
      // These two rows tie x to its switch: closed leaves only 0, while open allows, with a unit
      // of 100 and draws of 5 and 2, the range from -200 to 500.
      model.row(x[j] - from(2, 8) * unit * open, 'L', 0);
      model.row(x[j] + from(0, 3) * unit * open, 'G', 0);
      all = all + amount;
      on = on + open;
    }
    for (int k = 0; joined && k < count; ++k)
      cost = cost + 0.1 * pow(1 / unit * x[k] - from(1, 3) / unit * x[from(0, count - 1)], 2);
    model.row(all, 'G', from(0, 2 * count));
    model.row(on, 'L', from(1, count));
    if (limited) model.row(load + exp(0.1 / unit * x[0] - 0.2 / unit * x[1]), 'L', from(2, 40));
    sense > 0 ? model.minimise(cost) : model.maximise(-cost);
    ASSERT_EQ(model.load(), 0);

    using namespace karst::nimba;
    RunWatch watch(*model.handle, 20);
    const ModelData& data = model.handle->data;
    Solution relaxed;
    ASSERT_EQ(solveLocally(*model.handle, data, 1, watch, relaxed), 0);
    if (relaxed.status != NB_STATUS_OPTIMAL) continue;
    // Checked against every assignment of the binaries.
    double wanted = INF;
    // Bit j of the choice is the value of z[j]. With three binaries, choice 5 sets entries 1 and 5
    // to 1 and leaves entry 3 at 0.
    for (int choice = 0; choice < 1 << count; ++choice) {
      std::vector<double> decided(data.columns);
      for (int j = 0; j < count; ++j) decided[2 * j + 1] = choice >> j & 1;
      Solution one;
      ASSERT_EQ(solveLocally(*model.handle, fixIntegers(data, decided), 1, watch, one, Effort::Quick), 0);
      // The remaining problem is convex, so its local optimum is the best for this assignment.
      // Assignments without a solution leave `wanted` alone.
      if (one.status == NB_STATUS_OPTIMAL) wanted = std::min(wanted, sense * one.objective);
    }
    const bool isQuadratic = !model.handle->nonlinear && !limited;
    for (const auto search : {solveByOuterApproximation, searchQuadratic}) {
      // The quadratic search is tried only when the costs are quadratic and the rows linear; outer
      // approximation runs on every model that gets here.
      if (search == searchQuadratic && !isQuadratic) continue;
      Incumbent best(*model.handle);
      const auto result = search(*model.handle, data, relaxed, watch, best);
      EXPECT_TRUE(result && result->finished);
      EXPECT_EQ(best.isEmpty(), wanted == INF);
      if (!best.isEmpty()) {
        EXPECT_NEAR(sense * best.objective(), wanted, 1e-5 * std::max(1.0, std::abs(wanted)));
      }
    }
  }
}

}  // namespace
