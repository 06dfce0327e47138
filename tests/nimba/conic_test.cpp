/*
 * Solves models with semidefinite matrices, second-order cones and curved objectives, and compares
 * status, objective, primal values and prices with answers that follow from the construction of
 * the data or from a short calculation. A test adds columns, an objective and rows to a Model and
 * solves it with optimise, or loads it first and calls the NB functions on its handle, for example
 * to set parameters. A matrix is handed over as one row built by semidefinite, and it takes a
 * place among the prices like other rows. Random data comes from fixed seeds, so that a run can be
 * repeated.
 */
#include <algorithm>
#include <cmath>
#include <random>

#include "test_model.h"

using namespace nimba_test;

namespace {

constexpr int MATRIX_ROW = 1174;

using Matrix = std::vector<std::vector<double>>;

// Declares the symmetric matrix of these columns, given row by row up to the diagonal, semidefinite.
Expr semidefinite(const std::vector<std::vector<Expr>>& lower) {
  Expr row;
  // The code opens with the marker, the order and a count of elements, followed by three entries
  // per element: the column and its two places. For {{a}, {c, b}} the count is 3 and the code has
  // 3 + 3 * 3 = 12 entries.
  row.code = {{MATRIX_ROW}, {static_cast<int>(lower.size())}, {0}};
  for (int i = 0; i < static_cast<int>(lower.size()); ++i)
    for (int j = 0; j <= i; ++j) {
      ++row.code[2].word;
      // Just the second code entry of an element is copied, so each element must be a bare column.
      // A sum needs a column of its own, tied to it by a row, as some tests below do.
      row.code.insert(row.code.end(), {lower[i][j].code[1], {i}, {j}});
    }
  return row;
}

double inner(const Matrix& a, const Matrix& b) {
  double sum = 0;
  for (size_t i = 0; i < a.size(); ++i)
    for (size_t j = 0; j < a.size(); ++j) sum += a[i][j] * b[i][j];
  return sum;
}

// Problems with a known optimum: the primal and the dual matrix share their eigenvectors, each of which has
// an eigenvalue above 0 in one of the two only.
class KnownOptimum {
 public:
  KnownOptimum(unsigned seed, int order, int rows) : random_(seed), order_(order) {
    Matrix directions;
    for (int k = 0; k < order; ++k) {
      std::vector<double> next = numbers();
      // Gram-Schmidt: what next shares with each earlier direction is taken off, and the division
      // by its length below makes it a unit vector. Without orthonormal directions the factors 1 +
      // k would not be eigenvalues.
      for (const std::vector<double>& other : directions) {
        double share = 0;
        for (int i = 0; i < order; ++i) share += next[i] * other[i];
        for (int i = 0; i < order; ++i) next[i] -= share * other[i];
      }
      double length = 0;
      for (const double x : next) length += x * x;
      for (double& x : next) x /= std::sqrt(length);
      directions.push_back(next);
    }
    const int valued = 1 + static_cast<int>(random_() % order);
    cost = Matrix(order, std::vector<double>(order));
    values = cost;
    // For order 3 and valued 2, values gets the eigenvalues 1, 2, 0 and cost gets 0, 0, 3. Their
    // inner product is therefore 0, which is what makes values optimal.
    for (int k = 0; k < order; ++k)
      for (int i = 0; i < order; ++i)
        for (int j = 0; j < order; ++j)
          (k < valued ? values : cost)[i][j] += (1 + k) * directions[k][i] * directions[k][j];
    for (int r = 0; r < rows; ++r) {
      Matrix row(order);
      for (int i = 0; i < order; ++i) row[i] = numbers();
      // The lower half is copied over the upper one, as the models have columns for one half and
      // rely on symmetry.
      for (int i = 0; i < order; ++i)
        for (int j = 0; j < i; ++j) row[j][i] = row[i][j];
      // This draws a whole vector for one number. Drawing less would change the later rows of each
      // seed.
      const double price = numbers()[0];
      // With the rows held as equations, adding price * row shifts the objective by a constant.
      // The rest, the cost from above, can't be negative on a semidefinite matrix and is 0 at
      // values, so values stays optimal.
      for (int i = 0; i < order; ++i)
        for (int j = 0; j < order; ++j) cost[i][j] += price * row[i][j];
      this->rows.push_back(row);
      prices.push_back(price);
    }
  }

  Matrix cost, values;
  std::vector<Matrix> rows;
  std::vector<double> prices;

 private:
  std::vector<double> numbers() {
    std::vector<double> result(order_);
    for (double& x : result) x = std::uniform_real_distribution<double>(-1, 1)(random_);
    return result;
  }

  std::mt19937 random_;
  int order_;
};

TEST(Conic, MatricesReachTheKnownOptimum) {
  const Env env;
  for (unsigned seed = 0; seed < 60; ++seed) {
    // Orders run from 2 to 7 and rows from 1 to 7. As 6 and 7 share no factor, the first 42 seeds
    // already cover each pairing.
    const int order = 2 + seed % 6, rows = 1 + seed % 7;
    SCOPED_TRACE(testing::Message() << "seed " << seed);
    const KnownOptimum known(seed, order, rows);
    Model model(env);
    std::vector<std::vector<Expr>> x(order);
    for (int i = 0; i < order; ++i)
      for (int j = 0; j <= i; ++j) x[i].push_back(model.column(-INF, INF));
    const auto sum = [&](const Matrix& by) {
      Expr total = 0.0;
      // An off-diagonal element has one column for its two places, so it counts twice, which
      // matches inner.
      for (int i = 0; i < order; ++i)
        for (int j = 0; j <= i; ++j) total = total + (i == j ? 1 : 2) * by[i][j] * x[i][j];
      return total;
    };
    const bool least = seed % 2 == 0;
    least ? model.minimise(sum(known.cost)) : model.maximise(-sum(known.cost));
    // The right sides are computed from values, which makes that matrix feasible by construction.
    for (const Matrix& row : known.rows) model.row(sum(row), 'E', inner(row, known.values));
    model.bareRow(semidefinite(x), 'G');
    ASSERT_EQ(optimise(model), NB_STATUS_OPTIMAL);
    const double wanted = inner(known.cost, known.values);
    EXPECT_NEAR(model.objectiveValue(), least ? wanted : -wanted, 1e-6 * std::max(1.0, std::abs(wanted)));
  }
}

TEST(Conic, InfeasibleAndUnboundedAreToldApart) {
  const Env env;
  const auto solve = [&](double corner, bool withLimit) {
    Model model(env);
    const Expr a = model.column(0, 1), b = model.column(0, withLimit ? 1 : INF),
               c = model.column(corner, INF);
    model.maximise(c);
    // The matrix is semidefinite where c^2 <= a b, for a and b from 0 up. With b <= 1, c reaches
    // 1. Without that limit c grows as sqrt(b), though no straight ray improves it, since a is
    // limited. For c >= 2 the product a b would have to reach 4.
    model.bareRow(semidefinite({{a}, {c, b}}), 'G');
    return optimise(model);
  };
  EXPECT_EQ(solve(0, true), NB_STATUS_OPTIMAL);
  EXPECT_EQ(solve(0, false), NB_STATUS_UNBOUNDED);
  EXPECT_EQ(solve(2, true), NB_STATUS_INFEASIBLE);
}

// Interior-point methods fail numerically on equations that are dependent, or nearly.
TEST(Conic, EquationsThatRepeatOthers) {
  const Env env;
  for (const double second : {4.0, 5.0}) {
    Model model(env);
    const Expr a = model.column(), b = model.column(), c = model.column(-INF, INF),
               v = model.column(-INF, INF);
    model.minimise(a + b - v);
    model.row(a + c + v, 'E', 2);
    // The left side is twice that of the row before, so 4 repeats that row and 5 contradicts it.
    model.row(2 * a + 2 * c + 2 * v, 'E', second);
    model.row(v + b, 'L', 9);
    model.bareRow(semidefinite({{a}, {c, b}}), 'G');
    ASSERT_EQ(optimise(model), second == 4 ? NB_STATUS_OPTIMAL : NB_STATUS_INFEASIBLE);
    if (second == 4) {
      // With v = 2 - a - c the objective is 2 a + b + c - 2. As c >= -sqrt(a b), it can't fall
      // below -2, reached at a = b = c = 0.
      EXPECT_NEAR(model.objectiveValue(), -2, 1e-5);
    }
  }
}

TEST(Conic, PricesTellWhatLimitsAreWorth) {
  const Env env;
  Model model(env);  // the largest c with c^2 <= a b
  const Expr a = model.column(), b = model.column(0, 9), c = model.column();
  model.maximise(c);
  model.row(a, 'L', 4);
  model.bareRow(semidefinite({{a}, {c, b}}), 'G');
  ASSERT_EQ(optimise(model), NB_STATUS_OPTIMAL);
  expectNear(model.primal(), {4, 9, 6});
  // At c = sqrt(a b) = 6 a unit more of a is worth b / (2 c) = 9 / 12, and one of b is worth a /
  // (2 c) = 4 / 12. The limit of b is a bound, so its price appears among the reduced costs. The
  // last 0 belongs to the matrix row.
  expectNear(model.duals(), {0.75, 0});
  expectNear(model.reducedCosts(), {0, 1.0 / 3, 0});
}

// The least eigenvalue t of a matrix: what is left without t on the diagonal is semidefinite.
TEST(Conic, ElementsThatRowsDefineHaveTheirPrices) {
  const Env env;
  Model model(env);
  const Expr t = model.column(-INF, INF), a = model.column(-INF, INF), b = model.column(-INF, INF),
             c = model.column(-INF, INF);
  model.maximise(t);
  model.row(a + t, 'E', 2);
  model.row(2 * b, 'E', 2);
  model.row(c + t, 'E', 2);
  model.bareRow(semidefinite({{a}, {b, c}}), 'G');
  ASSERT_EQ(optimise(model), NB_STATUS_OPTIMAL);
  expectNear(model.primal(), {1, 1, 1, 1});
  // Here t = 2 - b with b = 1. Raising one of the two diagonal elements lifts the least eigenvalue
  // by half as much. The middle row holds 2 b, so a unit more there raises b by 0.5 and lowers t
  // by 0.5.
  expectNear(model.duals(), {0.5, -0.5, 0.5, 0});
}

// The cut of an even ring takes all its edges.
TEST(Conic, LargeMatrices) {
  const Env env;
  constexpr int order = 40;
  Model model(env);
  std::vector<std::vector<Expr>> x(order);
  Expr edges = 0.0;
  for (int i = 0; i < order; ++i) {
    for (int j = 0; j <= i; ++j) x[i].push_back(model.column(-INF, INF));
    model.row(x[i][i], 'E', 1);
    if (i > 0) edges = edges + x[i][i - 1];
  }
  // The added element closes the ring. On a diagonal of ones no element can be below -1, and with
  // an even order alternating signs bring all 40 edges there at once.
  model.minimise(edges + x[order - 1][0]);
  model.bareRow(semidefinite(x), 'G');
  ASSERT_EQ(optimise(model), NB_STATUS_OPTIMAL);
  EXPECT_NEAR(model.objectiveValue(), -order, 1e-6);
  // An edge can go down to -sqrt(d e) for its diagonal elements d and e. A unit more of d
  // therefore gains 1/2 on each of the two edges at d, which makes -1.
  std::vector<double> prices(order, -1);
  prices.push_back(0);
  expectNear(model.duals(), prices);
}

// The nearest semidefinite matrix with a given diagonal: the weighted distances are the dual matrix, which is
// orthogonal to it.
TEST(Conic, NearestMatrices) {
  const Env env;
  constexpr int order = 24;
  // With no rows added, cost is the dual matrix itself, orthogonal to values.
  const KnownOptimum known(7, order, 0);
  for (const bool isEven : {true, false}) {
    SCOPED_TRACE(isEven);
    std::mt19937 random(1);
    const auto next = [&](double from, double to) {
      return std::uniform_real_distribution<double>(from, to)(random);
    };
    Model model(env);
    std::vector<std::vector<Expr>> x(order);
    Expr distance = 0.0;
    std::vector<double> prices;
    for (int i = 0; i < order; ++i) {
      for (int j = 0; j <= i; ++j) {
        const double weight = isEven ? 2 : next(0.3, 5), wanted = known.values[i][j];
        double price = known.cost[i][j];
        if (i == j) price += prices.emplace_back(next(-1, 1));
        const Expr element = x[i].emplace_back(model.column(-INF, INF));
        // The target is shifted so that the slope at the known value, 2 * weight * off, equals
        // price. With weight 2 and price 1 it lies 0.25 lower, and 2 * 2 * 0.25 = 1. The slopes
        // are then the dual matrix plus the prices of the diagonal rows, which makes values
        // optimal.
        const Expr off = element - (wanted - price / (2 * weight));
        distance = distance + (i == j ? 1 : 2) * weight * off * off;
      }
      model.row(x[i][i], 'E', known.values[i][i]);
    }
    model.minimise(distance);
    model.bareRow(semidefinite(x), 'G');
    ASSERT_EQ(optimise(model), NB_STATUS_OPTIMAL);
    const std::vector<double> found = model.primal();
    // The columns were made row by row up to the diagonal, and the found values are read in that
    // order.
    for (int i = 0, place = 0; i < order; ++i)
      for (int j = 0; j <= i; ++j) EXPECT_NEAR(found[place++], known.values[i][j], 1e-5);
    prices.push_back(0);
    expectNear(model.duals(), prices);
  }
}

TEST(Conic, RowsThatMirrorElementsHavePrices) {
  const Env env;
  Model model(env);
  const Expr a = model.column(9, 9), b = model.column(-INF, INF), c = model.column(-INF, INF),
             d = model.column(9, 9);
  model.minimise((b - 1) * (b - 1) + (c - 3) * (c - 3));
  model.row(b - c, 'E', 0);
  model.row(c, 'L', 1.5);
  model.bareRow(semidefinite({{a}, {b, d}}), 'G');
  ASSERT_EQ(optimise(model), NB_STATUS_OPTIMAL);
  expectNear(model.primal(), {9, 1.5, 1.5, 9});
  // On b = c the minimum would be at 2, so the limit 1.5 binds. The slopes there are 2 * 0.5 = 1
  // for b and 2 * -1.5 = -3 for c. A price of 1 on the first row accounts for b and for -1 of c,
  // which leaves -2 to the second. The matrix is slack, as |b| < 9.
  expectNear(model.duals(), {1, -2, 0});
}

// Lyapunov's inequality: the P of least trace with P >= 1 and A'P + PA <= -1 is 1 where A decays fast enough.
// All elements of P are columns, linked by long chains of rows.
TEST(Conic, InequalitiesOfMatrices) {
  const Env env;
  constexpr int order = 12;
  Model model(env);
  std::vector<std::vector<Expr>> p(order), beyondOne(order), decay(order);
  std::mt19937 random(0);
  Matrix a(order, std::vector<double>(order));
  for (int i = 0; i < order; ++i)
    for (int j = 0; j < order; ++j)
      a[i][j] = i == j ? -13.4 : std::uniform_real_distribution<double>(-1.7, 1.7)(random);
  for (std::vector<Expr>& row : p)
    for (int j = 0; j < order; ++j) row.push_back(model.column(-INF, INF));
  Expr trace = 0.0;
  for (int i = 0; i < order; ++i) {
    trace = trace + p[i][i];
    for (int j = 0; j <= i; ++j) {
      const double one = i == j ? 1 : 0;
      // P has columns for both halves, and these rows make it symmetric.
      if (j < i) model.row(p[i][j] - p[j][i], 'E', 0);
      beyondOne[i].push_back(model.column(-INF, INF));
      // The matrix row takes bare columns, so P - 1 gets columns of its own, each defined by a
      // row. The same goes for -1 - A'P - PA in decay.
      model.row(beyondOne[i][j] - p[i][j], 'E', -one);
      decay[i].push_back(model.column(-INF, INF));
      Expr sum = decay[i][j];
      for (int k = 0; k < order; ++k) sum = sum + a[k][i] * p[k][j] + a[k][j] * p[i][k];
      model.row(sum, 'E', -one);
    }
  }
  model.minimise(trace);
  model.bareRow(semidefinite(beyondOne), 'G');
  model.bareRow(semidefinite(decay), 'G');
  ASSERT_EQ(optimise(model), NB_STATUS_OPTIMAL);
  // P - 1 being semidefinite keeps the trace at 12 or more, and P = 1 reaches that.
  EXPECT_NEAR(model.objectiveValue(), order, 1e-5);
}

TEST(Conic, ManyConesAndLongOnes) {
  const Env env;
  {
    constexpr int points = 500;  // on a circle around the place that is nearest to all
    Model model(env);
    const Expr x = model.column(-INF, INF), y = model.column(-INF, INF);
    Expr sum = 0.0;
    for (int i = 0; i < points; ++i) {
      const double angle = 2 * M_PI * i / points;
      const Expr distance = model.column(), dx = model.column(-INF, INF), dy = model.column(-INF, INF);
      // dx and dy lead from (x, y) to a point on the circle of radius 5 around (3, 4). At the
      // centre each of the 500 distances is 5, so the sum is 2500.
      model.row(dx + x, 'E', 3 + 5 * std::cos(angle));
      model.row(dy + y, 'E', 4 + 5 * std::sin(angle));
      model.row(dx * dx + dy * dy, 'L', distance * distance);
      sum = sum + distance;
    }
    model.minimise(sum);
    ASSERT_EQ(optimise(model), NB_STATUS_OPTIMAL);
    EXPECT_NEAR(model.objectiveValue(), 5 * points, 1e-4);
    EXPECT_NEAR(model.primal()[0], 3, 1e-5);
    EXPECT_NEAR(model.primal()[1], 4, 1e-5);
  }
  {
    Model model(env);  // the shortest vector whose numbers sum up to 10
    const Expr length = model.column();
    Expr sum = 0.0, squares = 0.0;
    for (int i = 0; i < 25; ++i) {
      const Expr x = model.column(-INF, INF);
      sum = sum + x;
      squares = squares + x * x;
    }
    model.minimise(length);
    model.row(sum, 'E', 10);
    model.row(squares, 'L', length * length);
    ASSERT_EQ(optimise(model), NB_STATUS_OPTIMAL);
    // Equal numbers are shortest: 25 times 0.4 has the length sqrt(25 * 0.16) = 2. In general the
    // length is a fifth of the sum, hence the price 0.2.
    EXPECT_NEAR(model.objectiveValue(), 2, 1e-6);
    EXPECT_NEAR(model.duals()[0], 0.2, 1e-6);
  }
}

TEST(Conic, WholeNumbersInMatricesAndCones) {
  const Env env;
  {
    Model model(env);  // a b >= 6.25
    const Expr a = model.column(0, 20, 'I'), b = model.column(0, 20, 'I'), c = model.column(2.5, 2.5);
    model.minimise(2 * a + b);
    model.bareRow(semidefinite({{a}, {c, b}}), 'G');
    ASSERT_EQ(model.load(), 0);
    int status = 0;
    ASSERT_EQ(NBsolveMIP(model.handle, &status), 0);
    EXPECT_EQ(status, NB_STATUS_OPTIMAL);
    // a = 2 and b = 4 cost 8. With b = 3 the product would be 6, below 6.25, while (1, 7) and (3,
    // 3) both cost 9.
    expectNear(model.primal(), {2, 4, 2.5});
  }
  {
    Model model(env);  // the integer point in a ball that is farthest out
    const Expr x = model.column(0, 9, 'I'), y = model.column(0, 9, 'I'), t = model.column(0, 5.2);
    model.maximise(1.01 * x + y);
    model.row(x * x + y * y, 'L', t * t);
    ASSERT_EQ(model.load(), 0);
    int status = 0;
    ASSERT_EQ(NBoptimizeQP(model.handle, &status), 0);
    EXPECT_EQ(status, NB_STATUS_OPTIMAL);
    // 5.2^2 = 27.04 admits (4, 3) with 25 but not (5, 2) with 29. The factor 1.01 breaks the tie
    // with (3, 4): 7.04 against 7.03.
    EXPECT_NEAR(model.objectiveValue(), 7.04, 1e-6);
  }
}

// A portfolio of few out of many assets, whose risk is limited. Each fixed binary shrinks the feasible set of
// the cone, until it has hardly an interior.
TEST(Conic, FewAssetsWithLittleRisk) {
  const Env env;
  const struct {
    std::vector<double> ups, risks;  // with the market, and of each alone
    int most, status;
  } cases[] = {
      {{.01, -.04, .04, .06}, {.13, .05, .04, .08}, 3, NB_STATUS_INFEASIBLE},
      {{.06, .04, .06, .04, .2, .1, -.02}, {.1, .11, .07, .12, .05, .11, .03}, 2, NB_STATUS_OPTIMAL}};
  for (const auto& [ups, risks, most, wanted] : cases) {
    Model model(env);
    const Expr market = model.column(-INF), all = model.column(0, .03);
    Expr sum = 0, change = 0, squares = market * market, taken = 0;
    for (size_t i = 0; i < ups.size(); ++i) {
      const Expr share = model.column(), isTaken = model.column(0, 1, 'B');
      if (i == 0) model.maximise(share);
      // Together with the next row this makes a share either 0 or between 0.05 and 1, depending on
      // its binary.
      model.row(share, 'L', isTaken);
      model.row(share, 'G', .05 * isTaken);
      sum = sum + share;
      change = change + ups[i] * share;
      squares = squares + risks[i] * share * (risks[i] * share);
      taken = taken + isTaken;
    }
    model.row(sum, 'E', 1);
    model.row(market, 'E', change);
    model.row(squares, 'L', all * all);
    model.row(taken, 'L', most);
    ASSERT_EQ(model.load(), 0);
    constexpr int globalLook = 6420;
    NBsetModelIntParameter(model.handle, globalLook, 1);
    int status = 0;
    ASSERT_EQ(NBsolveMIP(model.handle, &status), 0);
    EXPECT_EQ(status, wanted);
    if (wanted == NB_STATUS_OPTIMAL) {
      // 0.09 of the fifth asset with 0.91 of the seventh has a risk of about 0.028, so a portfolio
      // exists. The first asset beside the seventh gets no lower than about 0.0306, above the
      // limit of 0.03.
      EXPECT_NEAR(model.objectiveValue(), 0, 1e-6);
    }
  }
}

// Quadratic rows that describe cones, though their matrices are indefinite.
TEST(Conic, QuadraticRowsThatAreCones) {
  const Env env;
  struct Case {
    const char* name;
    bool rotated;
    double constant, wanted;
  };
  for (const auto& [name, rotated, constant, wanted] :
       {Case{"distance", false, 0, 5}, Case{"with a constant", false, 11, 6}, Case{"product", true, 0, 10}}) {
    SCOPED_TRACE(name);
    Model model(env);
    const Expr x = model.column(3, INF), y = model.column(4, INF), p = model.column(), q = model.column();
    model.minimise(rotated ? p + q : p);
    model.row(x * x + y * y + constant, 'L', rotated ? p * q : p * p);
    EXPECT_EQ(optimise(model), NB_STATUS_OPTIMAL);
    // At x = 3 and y = 4 the squares make 25, so p is 5, or 6 once 11 is added. In the product
    // form p q >= 25 makes p + q least at 5 + 5.
    EXPECT_NEAR(model.objectiveValue(), wanted, 1e-6);
    int type = 0;
    EXPECT_EQ(NBgetInfo(model.handle, NB_INFO_MODEL_CLASS, &type), 0);
    EXPECT_EQ(type, 12);
  }
}

TEST(Conic, CurvedObjectivesDontHideContradictions) {
  const Env env;
  for (const double sum : {5.0, 7.0}) {
    SCOPED_TRACE(sum);
    Model model(env);
    const Expr x = model.column(), y = model.column();
    model.minimise(x * x + y * y);
    model.row(x * y, 'G', 10);
    model.row(x + y, 'L', sum);
    // x y >= 10 needs x + y >= 2 sqrt(10), about 6.32, which lies between the two sums.
    EXPECT_EQ(optimise(model), sum < 6 ? NB_STATUS_INFEASIBLE : NB_STATUS_OPTIMAL);
  }
}

TEST(Conic, ObjectivesBesideConesNeedntBeConvex) {
  const Env env;
  Model model(env);
  const Expr x = model.column(0, 1, 'I'), y = model.column(0, 2, 'I');
  model.maximise(y * y);
  // This asks for x >= 1/3, so the whole number x must be 1. It leaves y alone, which reaches 2
  // and the objective 4.
  model.row(9 * x * x, 'G', 1);
  ASSERT_EQ(model.load(), 0);
  int status = 0;
  ASSERT_EQ(NBsolveMIP(model.handle, &status), 0);
  EXPECT_NEAR(model.objectiveValue(), 4, 1e-9);
}

TEST(Conic, SquaresOfSumsMakeConesToo) {
  const Env env;
  Model model(env);
  const Expr x = model.column(-INF, INF), y = model.column(-INF, INF), d = model.column();
  model.minimise(d);
  // (x - y)^2 + (2 x + y - 15)^2 + 9
  model.row(5 * x * x + 2 * x * y + 2 * y * y - 60 * x - 30 * y + 234, 'L', d * d);
  ASSERT_EQ(optimise(model), NB_STATUS_OPTIMAL);
  expectNear(model.primal(), {5, 5, 3});
  // Both squares vanish at x = y = 5, which leaves d = 3. With r more on the right side d = sqrt(9
  // - r), whose slope at r = 0 is -1 / 6.
  expectNear(model.duals(), {-1.0 / 6});
  int type = 0;
  EXPECT_EQ(NBgetInfo(model.handle, NB_INFO_MODEL_CLASS, &type), 0);
  EXPECT_EQ(type, 12);
}

// The place with the least sum of distances, alone and beside a matrix, and no farther than 1 from a point.
TEST(Conic, RootsOfSquaresAreDistances) {
  const Env env;
  for (const bool hasMatrix : {false, true}) {
    SCOPED_TRACE(hasMatrix);
    Model model(env);
    const Expr x = model.column(-INF, INF), y = model.column(-INF, INF);
    const auto distance = [&](double a, double b) { return sqrt((x - a) * (x - a) + (y - b) * (y - b)); };
    Expr sum = distance(0, 0) + 2 * distance(0, 8);
    if (hasMatrix) {  // whose least trace is 6
      const Expr a = model.column(), b = model.column(3, 3), c = model.column();
      model.bareRow(semidefinite({{a}, {b, c}}), 'G');
      sum = sum + a + c;
    }
    model.minimise(sum);
    // On the line x = 0 the sum of distances is y + 2 (8 - y) = 16 - y, which pulls the place up
    // to (0, 8). This row stops it at y = 1 with the sum 15 and the price -1. It must be added
    // last, as duals().back() is read as its price.
    model.row(distance(0, 0), 'L', 1);
    ASSERT_EQ(optimise(model), NB_STATUS_OPTIMAL);
    EXPECT_NEAR(model.primal()[0], 0, 1e-5);
    EXPECT_NEAR(model.primal()[1], 1, 1e-5);
    EXPECT_NEAR(model.objectiveValue(), hasMatrix ? 21 : 15, 1e-5);
    EXPECT_NEAR(model.duals().back(), -1, 1e-5);
  }
}

// The least cost at which a sum of matrices is semidefinite. Rounding keeps the last digits from settling:
// the steps that followed it took three times as long as the way to the optimum.
TEST(Conic, RoundingErrorsEndTheSteps) {
  const Env env;
  constexpr int order = 60, summands = 20;
  for (const unsigned seed : {1, 2, 3}) {
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    std::normal_distribution<double> normal;
    Model model(env);
    std::vector<std::vector<Expr>> sum(order);
    std::vector<Expr> factors;
    for (int k = 0; k < summands; ++k) factors.push_back(model.column(-INF, INF));
    Expr cost = 0.0;
    for (int i = 0; i < order; ++i)
      for (int j = 0; j <= i; ++j) {
        sum[i].push_back(model.column(-INF, INF));
        Expr element = sum[i][j];
        for (const Expr& factor : factors) {
          const double coefficient = normal(random);
          element = element - coefficient * factor;
          if (i == j) cost = cost + coefficient * factor;
        }
        // The rows make sum equal to 60 on the diagonal plus the factors times their matrices, so
        // factors of 0 are feasible. The cost is the trace of sum less 60 * 60, which can't fall
        // below -3600 while sum is semidefinite.
        model.row(element, 'E', i == j ? order : 0);
      }
    model.minimise(cost);
    model.bareRow(semidefinite(sum), 'G');
    ASSERT_EQ(optimise(model), NB_STATUS_OPTIMAL);
    int steps = 0;
    NBgetInfo(model.handle, NB_INFO_BARRIER_ITERATIONS, &steps);
    EXPECT_LE(steps, 25);
  }
}

TEST(Conic, AnIterationLimitProvesNothing) {
  constexpr int barrierLimit = 3166, mipLimit = 5342;
  for (const char type : {'C', 'I'}) {
    const Env env;
    Model model(env);
    Expr distance = 0;
    // Each target lies halfway between two whole numbers, so with type 'I' 2^12 = 4096 choices of
    // these columns share the least cost, 12 * 0.25 = 3.
    for (int j = 0; j < 12; ++j) distance = distance + pow(model.column(0, 100, type) - (j + 0.5), 2);
    model.minimise(distance);
    const Expr x = model.column(0, 100, type), y = model.column(0, 100), far = model.column(0, 7);
    model.row(x * x + y * y - far * far, 'L', 0);
    model.row(x + y, 'G', 7.5);
    ASSERT_EQ(model.load(), 0);
    // Continuous columns are to hit the barrier limit of 2. Whole ones get 1000 there, so that the
    // other limit ends the run.
    NBsetModelIntParameter(model.handle, barrierLimit, type == 'C' ? 2 : 1000);
    NBsetModelDouParameter(model.handle, mipLimit, 2);
    int status = 0;
    EXPECT_EQ(NBoptimizeQP(model.handle, &status), NB_ERR_ITERATION_LIMIT) << type;
    EXPECT_NE(status, NB_STATUS_OPTIMAL) << type;
  }
}

// Beside a fixed column, too: no other solver has to confirm it.
TEST(Conic, DistancesThatCostLessThanTheyBringAreUnbounded) {
  const Env env;
  Model model(env);
  const Expr x = model.column(-INF, INF), y = model.column(-INF, INF), fixed = model.column(0, 0);
  // Along x with y = 0 each unit brings 5 and costs 1, so the gain has no end.
  model.maximise(5 * x - sqrt(x * x + y * y));
  model.row(fixed, 'E', 0);
  EXPECT_EQ(optimise(model), NB_STATUS_UNBOUNDED);
  int iterations = 0;
  EXPECT_EQ(NBgetInfo(model.handle, NB_INFO_BARRIER_ITERATIONS, &iterations), 0);
  EXPECT_GT(iterations, 0);
}

TEST(Conic, FarLimitsHideNothingAndHoldWhereTheyAreReached) {
  const Env env;
  for (const double limit : {1e11, 1e13, 1e20}) {
    SCOPED_TRACE(limit);
    Model model(env);
    const Expr x = model.column(1, limit), y = model.column(-limit, INF);
    model.minimise(sqrt(x * x + y * y));
    model.row(x + y, 'G', 3);
    model.row(x + 2 * y, 'L', limit);
    ASSERT_EQ(optimise(model), NB_STATUS_OPTIMAL);
    // The optimum x = y = 1.5 is far from each of the large limits, whatever their size.
    EXPECT_NEAR(model.objectiveValue(), std::sqrt(4.5), 1e-6);
  }
  Model model(env);
  const Expr x = model.column(), y = model.column(0, 2e10);
  model.maximise(x);
  model.row(sqrt(x * x + 9), 'L', y);
  ASSERT_EQ(optimise(model), NB_STATUS_OPTIMAL);
  // Here the limit does bind: x = sqrt(y^2 - 9) at y = 2e10, where the 9 is far too small to show
  // within 1e-6.
  EXPECT_NEAR(model.objectiveValue() / 2e10, 1, 1e-6);
}

TEST(Conic, LargeNumbersAreNoContradictionByThemselves) {
  const Env env;
  for (const double sum : {1e8, 1e9}) {
    SCOPED_TRACE(sum);
    Model model(env);
    const Expr x = model.column(), y = model.column();
    model.minimise(sqrt(x * x + y * y));
    model.row(x + y, 'G', sum);
    ASSERT_EQ(optimise(model), NB_STATUS_OPTIMAL);
    // The nearest point is x = y = sum / 2. Dividing by sum makes the tolerance relative.
    EXPECT_NEAR(model.objectiveValue() / sum, std::sqrt(0.5), 1e-6);

    Model places(env);
    const Expr a = places.column(), b = places.column();
    const auto distance = [&](double c) { return sqrt((a - c) * (a - c) + (b - sum) * (b - sum)); };
    places.minimise(distance(sum) + distance(1.1 * sum));
    ASSERT_EQ(optimise(places), NB_STATUS_OPTIMAL);
    // The two places are 0.1 * sum apart, and each point on the line between them has just that
    // total.
    EXPECT_NEAR(places.objectiveValue() / sum, 0.1, 1e-6);
  }
}

TEST(Conic, OtherNonlinearRowsAreRefused) {
  const Env env;
  Model model(env);
  const Expr a = model.column(), b = model.column(), c = model.column();
  model.minimise(exp(c));
  model.bareRow(semidefinite({{a}, {c, b}}), 'G');
  ASSERT_EQ(model.load(), 0);
  int status = 0;
  // Loading accepts the exponential beside the matrix; the refusal comes from the solving call.
  EXPECT_EQ(NBoptimize(model.handle, 0, &status), NB_ERR_CONE_ROWS);
}

}  // namespace
