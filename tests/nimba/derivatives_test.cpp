/*
 * Compares the evaluator's slopes and curvatures with central differences at one point.
 * Expressions are built as code words, turned into the words and number table that RowReader
 * takes, and read into a RowFunction, which the evaluator then works on. A last test goes through
 * a loaded model instead and looks at the rounding error claimed for its objective.
 */
#include <cmath>

#include "links/nimba/rows/evaluation.h"
#include "links/nimba/rows/row_reader.h"
#include "tests/nimba/test_model.h"

using namespace nimba_test;
using namespace karst::nimba;

namespace {

// First and second derivatives agree with differences of values and slopes.
TEST(Derivatives, AgreeWithDifferences) {
  Expr x[5];
  for (int j = 0; j < 5; ++j) x[j].code = {{1063}, {j}};
  const Expr user = call(1054, {x[0] * x[1], x[2]}, true);
  const struct {
    const char* what;
    Expr value;
    // Counts the column pairs with a second derivative. In "powers" the cube gives 1, x1 to the
    // power x2 gives 3 and 2 to the power x3 gives 1, so 5; linear terms give none.
    size_t pairs;  // 0: any number
  } cases[] = {
      {"product of sums", (x[0] + 2 * x[1]) * (x[2] - x[3] + 3) * x[4], 0},
      {"sums fall apart", exp(x[0]) + 3 * log(x[1]) - x[2] * x[3] / 4 + x[4], 3},
      {"one column meets many", x[0] * (x[1] + x[2] + x[3] + x[4]), 4},
      {"quotient", (x[0] + x[1]) / (x[2] * x[3]), 0},
      {"powers", pow(x[0], 3) + pow(x[1], x[2]) + pow(2, x[3]), 5},
      {"nested functions", exp(log(x[0] + x[1] * x[2]) * x[3]) - call(1019, {x[0] * x[4] + 1}), 0},
      {"choice", call(1034, {call(1011, {x[0], 1}), x[0] * x[0] * x[1], log(-x[2])}), 0},
      {"smallest", call(1057, {x[0] * x[1], 7 * x[2] * x[3]}, true), 0},
      {"average", call(1056, {x[0] * x[1], x[2], pow(x[3], 2)}, true), 2},
      {"user function", user * x[3], 0},
      {"normal distribution", call(1035, {x[0] * x[1]}) + call(1037, {x[2]}), 0},
  };
  // Sums of products lie factor by factor.
  Expr products = call(1071, {x[0], x[1], x[2], x[3]});
  products.code.insert(products.code.end(), {{2}, {2}});

  FunctionEvaluator evaluator([](std::span<const double> v) { return std::sin(v[0]) * v[1] * v[1]; });
  const auto check = [&](const char* what, const Expr& value, size_t pairs) {
    SCOPED_TRACE(what);
    std::vector<int> words;
    std::vector<double> numbers;
    for (const Word& word : value.code) {
      // A number is replaced by its index in the table, so the size has to be taken before the
      // number is appended.
      words.push_back(word.isNumber ? static_cast<int>(numbers.size()) : word.word);
      if (word.isNumber) numbers.push_back(word.number);
    }
    RowReader reader(numbers, 5);
    ASSERT_EQ(reader.readFunction(words), RowKind::Nonlinear);
    const RowFunction& function = reader.function;
    if (pairs > 0) {
      EXPECT_EQ(function.pairs.size(), pairs);
    }
    // With x2 = 1.9 the log(-x2) in "choice" has no real value, so that case passes only if the
    // branch not chosen does no harm. In "smallest" the two values, 0.91 and 7.98, lie too far
    // apart for a step to swap them.
    std::vector<double> at{1.3, 0.7, 1.9, 0.6, 2.2};
    const size_t n = function.columns.size();
    double middle, up, down;
    std::vector<double> slopes, slopesUp, slopesDown, curvature(function.pairs.size());
    ASSERT_TRUE(evaluator.gradient(function, at.data(), middle, slopes));
    // The weight 2 scales the second derivatives, which is why the slopes' differences are divided
    // by step below and not by 2 * step.
    ASSERT_TRUE(evaluator.hessian(function, at.data(), 2, curvature));
    std::vector<double> full(n * n);
    for (size_t k = 0; k < curvature.size(); ++k) {
      // A pair holds positions in function.columns, not column numbers, and stands for both
      // triangles.
      const auto [a, b] = function.pairs[k];
      full[a * n + b] = full[b * n + a] = curvature[k];
    }
    const double step = 1e-5;
    for (size_t j = 0; j < n; ++j) {
      double& moved = at[function.columns[j]];
      const double before = moved;
      moved = before + step;
      ASSERT_TRUE(evaluator.gradient(function, at.data(), up, slopesUp));
      moved = before - step;
      ASSERT_TRUE(evaluator.gradient(function, at.data(), down, slopesDown));
      moved = before;
      EXPECT_NEAR(slopes[j], (up - down) / (2 * step), 1e-6) << "slope " << j;
      for (size_t i = 0; i < n; ++i)
        EXPECT_NEAR(full[i * n + j], (slopesUp[i] - slopesDown[i]) / step, 1e-4)
            << "curvature " << i << ' ' << j;
    }
  };
  for (const auto& one : cases) check(one.what, one.value, one.pairs);
  check("sum of products", products, 2);
}

// A difference of huge numbers may come out as 0, and so may the slope of its square.
TEST(Derivatives, SquaresOfRoundingErrorsAreNoExactZeros) {
  const Env env;
  Model model(env);
  const Expr a = model.column(-INF, INF), b = model.column(-INF, INF), c = model.column(-INF, INF);
  model.minimise(pow(127 - b * exp(c) - a, 2));
  ASSERT_EQ(model.load(), 0);
  ProblemEvaluation evaluation(*model.handle, model.handle->data);
  // Near 1e20 doubles lie 16384 apart, so 127 + 1e20 - 1e20 comes out as 0 although the true
  // square is 127 * 127 = 16129. The error bound has to admit more than 1e4.
  const double point[] = {1e20, -1e20, 0};
  EXPECT_GT(evaluation.objectiveError(point), 1e4);
}

}  // namespace
