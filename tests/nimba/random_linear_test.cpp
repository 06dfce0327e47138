// Random linear models whose answer is known from how they were made: by every method, with presolve and
// without.
#include <cmath>
#include <random>

#include "tests/nimba/test_model.h"

using namespace nimba_test;

namespace {

// The values index the statuses arrays of the tests below, so both must keep the same order.
enum class Kind { Optimal, Unbounded, Infeasible };

// Draws a point first, then builds bounds, rows and costs around it so that it is optimal. Reduced
// costs and row duals get the signs that minimising demands: at least 0 at a lower bound or a
// binding G row, at most 0 at an upper bound or a binding L row, 0 where there is slack. The two
// other kinds then spoil this on purpose.
class RandomModel {
 public:
  // Of many long rows the solver takes the dual, also where each has a column of its own.
  RandomModel(Kind kind, unsigned seed, bool hasManyRows = false)
      : random_(seed),
        rows_(hasManyRows ? 1200 : whole(1, 8)),
        columns_(hasManyRows ? LONG + rows_ * whole(0, 1) : whole(1, 8)) {
    std::vector<Expr> x;
    std::vector<double> point, price(columns_), ray(columns_);
    for (int j = 0; j < columns_; ++j) {
      // The bounds always enclose the value: for 3, a finite lower bound is 1, 2 or 3, and a
      // finite upper bound 3, 4 or 5.
      const int value = whole(-5, 5);
      point.push_back(value);
      const double lower = whole(0, 2) ? value - whole(0, 2) : -INF;
      const double upper = whole(0, 2) ? value + whole(0, 2) : INF;
      x.push_back(model.column(lower, upper));
      limits.emplace_back(lower, upper);
      // The column's reduced cost, and its part of the unbounded ray.
      if (lower == value && upper == value)
        price[j] = whole(-3, 3);
      else if (lower == value)
        price[j] = whole(0, 3);
      else if (upper == value)
        price[j] = -whole(0, 3);
      // The ray moves a column only towards an infinite bound, so following it never breaks a
      // limit.
      ray[j] = lower == -INF && whole(0, 1) ? -whole(0, 2) : upper == INF ? whole(0, 2) : 0;
    }
    if (kind == Kind::Unbounded) {
      // This column absorbs what the others do along the ray. Its value of 0 at the point keeps
      // the later change of its coefficient from altering any activity.
      x.push_back(model.column(0, INF));
      limits.emplace_back(0, INF);
      point.push_back(0), price.push_back(0), ray.push_back(1);
      ++columns_;
    }

    std::vector<double> cost = price;
    for (int i = 0; i < rows_; ++i) {
      std::vector<double> row(columns_);
      double activity = 0, drift = 0;
      for (int j = 0; j < columns_; ++j) {
        // With many rows, row 3 draws from the first 25 columns and, if it exists, column 28,
        // which no other row draws from.
        if (j < LONG ? whole(0, 2) > 0 : j == LONG + i) row[j] = whole(-4, 4);
        activity += row[j] * point[j], drift += row[j] * ray[j];
      }
      // If the other columns drift by 1 and the last coefficient is 2, drift is 3 and the
      // coefficient becomes -1, which makes the sum 0.
      if (kind == Kind::Unbounded) row.back() -= drift;  // the ray leaves each row as it is
      const char type = "LEG"[whole(0, 2)];
      // The distance of the right side from the activity. Only a row with distance 0 may have a
      // dual other than 0; otherwise the point would not be optimal.
      const int away = type == 'E' || whole(0, 1) ? 0 : whole(1, 5);
      const double dual = away > 0      ? 0
                          : type == 'E' ? whole(-3, 3)
                          : type == 'G' ? whole(0, 3)
                                        : -whole(0, 3);
      // Adding dual times row here means that subtracting it again leaves exactly the reduced
      // costs drawn above.
      for (int j = 0; j < columns_; ++j) cost[j] += dual * row[j];
      model.row(sum(row, x), type, activity + (type == 'L' ? away : -away));
      // With activity 7 and distance 2, the same sum must be at most 4 and at least 5.
      if (kind == Kind::Infeasible && i == 0) model.row(sum(row, x), 'L', activity - away - 1);
      if (kind == Kind::Infeasible && i == 0) model.row(sum(row, x), 'G', activity - away);
    }
    if (kind == Kind::Unbounded) {
      double gain = 0;
      for (int j = 0; j < columns_; ++j) gain += cost[j] * ray[j];
      // The last column moves by 1 along the ray, so the cost of one step becomes gain - (gain +
      // 1) = -1, and the objective falls without end.
      cost.back() -= gain + 1;
    }
    model.minimise(sum(cost, x));
    for (int j = 0; j < columns_; ++j) objective += cost[j] * point[j];
  }

  // Must stay before model, whose initialiser uses it.
  Env env;
  Model model{env};
  double objective = 0;  // at the point that is an optimum, if there is one
  std::vector<std::pair<double, double>> limits;

 private:
  int whole(int least, int most) { return std::uniform_int_distribution(least, most)(random_); }
  static Expr sum(const std::vector<double>& coefficients, const std::vector<Expr>& x) {
    Expr total = 0;
    for (size_t j = 0; j < x.size(); ++j)
      if (coefficients[j] != 0) total = total + coefficients[j] * x[j];
    return total;
  }

  static constexpr int LONG = 25;  // columns in any row
  // The declaration order counts: rows_ draws from random_, and columns_ is computed from rows_.
  std::mt19937 random_;
  int rows_, columns_;
};

TEST(RandomLinear, EveryMethodFindsTheKnownAnswer) {
  constexpr int presolve = 1041;
  constexpr int statuses[] = {NB_STATUS_OPTIMAL, NB_STATUS_UNBOUNDED, NB_STATUS_INFEASIBLE};
  for (unsigned seed = 0; seed < 20; ++seed)
    for (const Kind kind : {Kind::Optimal, Kind::Unbounded, Kind::Infeasible}) {
      // One model goes through all eight pairs of method and presolve, so a wrong answer in just
      // one of them points to that pair.
      RandomModel one(kind, seed);
      for (const int method : {0, 1, 2, 3})
        for (const int reduce : {0, 126}) {
          SCOPED_TRACE(testing::Message() << "seed " << seed << ", kind " << int(kind) << ", method "
                                          << method << ", presolve " << reduce);
          NBsetModelIntParameter(one.model.handle, presolve, reduce);
          ASSERT_EQ(one.model.load(), 0);
          int status = 0;
          ASSERT_EQ(NBoptimize(one.model.handle, method, &status), 0);
          ASSERT_EQ(status, statuses[int(kind)]);
          if (kind != Kind::Optimal) continue;
          ASSERT_NEAR(one.model.objectiveValue(), one.objective, 1e-5);
          // Not by a last digit either: the root or logarithm of a slack below 0 is undefined.
          const std::vector<double> values = one.model.primal();
          for (size_t j = 0; j < values.size(); ++j)
            ASSERT_TRUE(one.limits[j].first <= values[j] && values[j] <= one.limits[j].second)
                << "column " << j << ": " << values[j];
        }
    }
}

TEST(RandomLinear, ManyRowsHaveTheKnownAnswerAndItsPrices) {
  constexpr int statuses[] = {NB_STATUS_OPTIMAL, NB_STATUS_UNBOUNDED, NB_STATUS_INFEASIBLE};
  for (unsigned seed = 0; seed < 4; ++seed)
    for (const Kind kind : {Kind::Optimal, Kind::Unbounded, Kind::Infeasible}) {
      SCOPED_TRACE(testing::Message() << "seed " << seed << ", kind " << int(kind));
      RandomModel one(kind, seed, true);
      ASSERT_EQ(optimise(one.model), statuses[int(kind)]);
      if (kind != Kind::Optimal) continue;
      ASSERT_NEAR(one.model.objectiveValue(), one.objective, 1e-5);
      const std::vector<double> slacks = one.model.slacks(), duals = one.model.duals(),
                                values = one.model.primal(), costs = one.model.reducedCosts();
      // Complementary slackness: a row with room left must have price 0.
      for (size_t i = 0; i < slacks.size(); ++i) ASSERT_NEAR(slacks[i] * duals[i], 0, 1e-5);
      for (size_t j = 0; j < values.size(); ++j) {
        // When minimising, a positive reduced cost is right only at the lower bound and a negative
        // one only at the upper. The bounds are compared exactly, the costs with a margin.
        ASSERT_TRUE(costs[j] < 1e-6 || values[j] == one.limits[j].first) << "column " << j;
        ASSERT_TRUE(costs[j] > -1e-6 || values[j] == one.limits[j].second) << "column " << j;
      }
    }
}

// All columns at 0 satisfy every row, and each coefficient of at least 1 keeps a column to 100 at
// most, so the model has an optimum. Five steps must end in the limit's error code yet leave a
// feasible plan that gains more than 1. From the barrier method only the error and a status other
// than optimal are demanded.
TEST(RandomLinear, ALimitOfStepsLeavesAPlanForManyRowsToo) {
  constexpr int iterationLimit = 1030, barrierLimit = 3166;
  Env env;
  Model model(env);
  std::mt19937 random(1);
  std::vector<Expr> x;
  Expr gain = 0;
  for (int j = 0; j < 25; ++j) {
    x.push_back(model.column(0, INF));
    gain = gain + (1 + j % 7) * x.back();
  }
  for (int i = 0; i < 1200; ++i) {
    Expr use = 0;
    for (const Expr& column : x) use = use + std::uniform_int_distribution(1, 9)(random) * column;
    model.row(use, 'L', 100);
  }
  model.maximise(gain);
  ASSERT_EQ(model.load(), 0);
  NBsetModelIntParameter(model.handle, iterationLimit, 5);
  int status = 0;
  ASSERT_EQ(NBoptimize(model.handle, 0, &status), NB_ERR_ITERATION_LIMIT);
  EXPECT_EQ(status, NB_STATUS_FEASIBLE);
  EXPECT_GT(model.objectiveValue(), 1);
  NBsetModelIntParameter(model.handle, barrierLimit, 5);
  EXPECT_EQ(NBoptimize(model.handle, NB_METHOD_BARRIER, &status), NB_ERR_ITERATION_LIMIT);
  EXPECT_NE(status, NB_STATUS_OPTIMAL);
}

}  // namespace
