/*
 * Tests the sensitivity ranges of costs and right-hand sides by solving changed problems again.
 * randomProblem builds linear problems around a point that satisfies their rows, and solve turns
 * one into an Answer with its optimum, values, duals and ranges. One test moves a single number to
 * just inside and just beyond its range and compares the new optimum with a straight line; another
 * restates the problem in other units and expects the ranges to scale along. A small curved model
 * is checked against results worked out by hand. Each solve creates a new Model, so only the
 * environment is shared.
 */
#include <random>

#include "tests/nimba/test_model.h"

using namespace nimba_test;

// Within its range a cost or right-hand side changes the objective linearly, since the basis stays optimal;
// beyond it the slope changes.

namespace {

// `limits`, `types` and `rows` run in parallel, and each row has one factor per column, zeros
// included.
struct Problem {
  int sense = 1;
  std::vector<double> costs{}, limits{};
  std::string types{};
  std::vector<std::vector<double>> rows{};
};

// The ranges are distances from the present number, not end points. Without an optimum, `optimum`
// is NaN and the vectors are empty.
struct Answer {
  double optimum;
  std::vector<double> values, duals;
  std::vector<double> costDown{}, costUp{}, limitDown{}, limitUp{};
};

/// Integer data make many vertices degenerate.
Problem randomProblem(unsigned seed, bool whole) {
  std::mt19937 random(seed);
  const auto number = [&](double least, double most) {
    // The generator's output is fixed by the standard, unlike that of the library's distributions,
    // so a seed doesn't depend on the library here.
    const double value = least + (most - least) * (random() / double(std::mt19937::max()));
    return whole ? std::round(value) : value;
  };
  const int columns = 2 + random() % 4, rows = 2 + random() % 4;
  Problem p{random() % 2 == 0 ? 1 : -1};
  std::vector<double> point(columns);
  for (double& value : point) value = number(0, 5);
  for (int j = 0; j < columns; ++j) p.costs.push_back(number(-6, 9));
  for (int i = 0; i <= rows; ++i) {
    const bool all = i == rows;  // bounds the others
    double activity = 0;
    std::vector<double>& row = p.rows.emplace_back();
    for (const double value : point) activity += value * row.emplace_back(all ? 1 : number(0, 6));
    const char type = all ? 'L' : "LLGE"[random() % 4];
    p.types += type;
    // Keeps `point` feasible: with an activity of 12 and a draw of 3, the limit is 15 for 'L', 9
    // for 'G' and 12 for 'E'. The last row gets 1 more, so the point never touches it.
    p.limits.push_back(activity + (type == 'E' ? 0 : number(0, 5) * (type == 'L' ? 1 : -1)) + all);
  }
  return p;
}

Answer solve(const Env& env, const Problem& p) {
  Model model(env);
  std::vector<Expr> columns;
  for (std::size_t j = 0; j < p.costs.size(); ++j) columns.push_back(model.column());
  const auto sum = [&](const std::vector<double>& factors) {
    Expr total = factors[0] * columns[0];
    for (std::size_t j = 1; j < columns.size(); ++j) total = total + factors[j] * columns[j];
    return total;
  };
  p.sense > 0 ? model.minimise(sum(p.costs)) : model.maximise(sum(p.costs));
  for (std::size_t i = 0; i < p.rows.size(); ++i) model.row(sum(p.rows[i]), p.types[i], p.limits[i]);
  if (optimise(model) != NB_STATUS_OPTIMAL) return {NAN, {}, {}};
  Answer a{model.objectiveValue(), model.primal(), model.duals()};
  a.costDown.resize(columns.size()), a.costUp.resize(columns.size());
  a.limitDown.resize(p.rows.size()), a.limitUp.resize(p.rows.size());
  EXPECT_EQ(NBgetObjectiveRanges(model.handle, a.costDown.data(), a.costUp.data()), 0);
  EXPECT_EQ(NBgetConstraintRanges(model.handle, a.limitDown.data(), a.limitUp.data()), 0);
  return a;
}

TEST(Ranges, EndWhereTheBasisChanges) {
  const Env env;
  for (unsigned seed = 1; seed <= 60; ++seed) {
    // In a degenerate vertex the basis can change while the objective stays straight, so for these
    // seeds nothing is expected beyond the range.
    const bool degenerate = seed % 3 == 0;
    Problem p = randomProblem(seed, degenerate);
    const Answer a = solve(env, p);
    ASSERT_FALSE(std::isnan(a.optimum)) << seed;
    // `number` refers into p, so solve sees the change and the old value must be put back before
    // the next check. The slope is the column's value for a cost and the row's dual for a limit.
    const auto check = [&](double& number, double range, double direction, double slope) {
      constexpr double far = 50;
      const double kept = number;
      EXPECT_GE(range, 0) << seed;
      for (const bool inside : {true, false}) {
        if (!inside && (range > far || degenerate)) continue;
        // A range of 2 is tried at 1.98 and 2.12. The added 0.02 makes a step even where the range
        // is 0, and `far` keeps endless ranges to a finite one.
        const double change = direction * (inside ? 0.99 * std::min(range, far) : 1.05 * range + 0.02);
        number = kept + change;
        const double expected = a.optimum + slope * change, found = solve(env, p).optimum;
        // If the changed problem has no optimum, `found` is NaN and the comparison false, which
        // counts as a bend.
        const bool straight = std::abs(found - expected) <= 1e-7 * std::max(1.0, std::abs(expected));
        EXPECT_EQ(straight, inside) << "seed " << seed << ", " << kept << " changed by " << change << ": "
                                    << found << " for " << expected;
      }
      number = kept;
    };
    for (std::size_t j = 0; j < p.costs.size(); ++j) {
      check(p.costs[j], a.costUp[j], 1, a.values[j]);
      check(p.costs[j], a.costDown[j], -1, a.values[j]);
    }
    for (std::size_t i = 0; i < p.limits.size(); ++i) {
      check(p.limits[i], a.limitUp[i], 1, a.duals[i]);
      check(p.limits[i], a.limitDown[i], -1, a.duals[i]);
    }
  }
}

/// Columns and rows in units that differ a millionfold.
Problem inOtherUnits(Problem p, const std::vector<double>& columnUnits, const std::vector<double>& rowUnits) {
  // Substituting x = unit * x' and multiplying rows leaves the optimum as it was. With a column
  // unit of 4 and a row unit of 2, cost 3 becomes 12 and 5x <= 10 becomes 40x' <= 20.
  for (std::size_t i = 0; i < p.rows.size(); ++i) {
    p.limits[i] *= rowUnits[i];
    for (std::size_t j = 0; j < p.costs.size(); ++j) p.rows[i][j] *= rowUnits[i] * columnUnits[j];
  }
  for (std::size_t j = 0; j < p.costs.size(); ++j) p.costs[j] *= columnUnits[j];
  return p;
}

TEST(Ranges, OfCurvedModelsFollowTheCurve) {
  const Env env;
  Model model(env);
  const Expr x = model.column(), y = model.column();
  model.minimise(exp(x) - x + y);
  model.row(x + y, 'G', 4);
  model.row(x - y, 'L', 1);
  model.row(2 * x + y, 'G', 1);
  ASSERT_EQ(optimise(model), NB_STATUS_OPTIMAL);
  std::vector<double> less(3), more(3);
  ASSERT_EQ(
      NBgetNLPRanges(model.handle, nullptr, less.data(), more.data(), nullptr, nullptr, nullptr, nullptr), 0);
  // The first row binds, so y = 4 - x and exp(x) - 2x is least at x = log 2. Lowering the limit 4
  // leaves x there and lowers y. The other two rows are slack, and their ranges are the distances
  // to their activities, 2 log 2 - 4 and 4 + log 2.
  const double half = std::log(2.0);
  EXPECT_NEAR(less[0], 4 - half, 1e-5);  // until y is 0
  EXPECT_NEAR(less[1], 1 + 4 - 2 * half, 1e-5);
  EXPECT_NEAR(more[2], 3 + half, 1e-5);
}

TEST(Ranges, FollowTheUnits) {
  const Env env;
  for (unsigned seed = 1; seed <= 40; ++seed) {
    const Problem p = randomProblem(seed, false);
    std::mt19937 random(seed);
    const auto units = [&](std::size_t count) {
      std::vector<double> all(count);
      // Powers of two from 2^-10 to 2^10 scale without rounding. The cast comes before the
      // subtraction because unsigned numbers would wrap below 0.
      for (double& unit : all) unit = std::exp2(static_cast<int>(random() % 21) - 10);
      return all;
    };
    const std::vector<double> columnUnits = units(p.costs.size()), rowUnits = units(p.rows.size());
    const Answer a = solve(env, p), b = solve(env, inOtherUnits(p, columnUnits, rowUnits));
    const auto expectScaled = [seed](const std::vector<double>& from, const std::vector<double>& to,
                                     const std::vector<double>& scales) {
      for (std::size_t k = 0; k < from.size(); ++k) {
        // 1e30 stands for a range without end and is the same in any unit.
        const double expected = from[k] >= 1e30 ? 1e30 : from[k] * scales[k];
        // The tolerance is relative, plus a small part of the unit so that ranges near 0 don't
        // have to match exactly.
        EXPECT_NEAR(to[k], expected, 1e-6 * (expected + 1e-3 * scales[k])) << seed << ", " << k;
      }
    };
    expectScaled(a.costDown, b.costDown, columnUnits);
    expectScaled(a.costUp, b.costUp, columnUnits);
    expectScaled(a.limitDown, b.limitDown, rowUnits);
    expectScaled(a.limitUp, b.limitUp, rowUnits);
  }
}

}  // namespace
