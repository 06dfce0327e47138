/*
 * Builds stochastic models in the order the library calls need. Columns and parameters come first,
 * each noting its stage in a list; load() then hands over the model and both lists. Outcomes or
 * distributions follow, and after solve() the figures can be read. Parameters are known by the
 * order in which random() created them, starting at 0.
 */
#pragma once

#include <cmath>

#include "tests/nimba/test_model.h"

namespace nimba_test {

// A small stochastic model for tests: columns and parameters with their stages, then outcomes.
class StochasticModel : public Model {
 public:
  using Model::Model;

  Expr decision(int stage, double low = 0, double high = INF, char type = 'C') {
    columnStages.push_back(stage);
    return column(low, high, type);
  }
  Expr random(int stage) {
    parameterStages.push_back(stage);
    Expr result;
    result.code = {{1092}, {static_cast<int>(parameterStages.size()) - 1}};
    return result;
  }
  void load(int stages) {
    ASSERT_EQ(Model::load(), 0);
    ASSERT_EQ(NBsetNumStages(handle, stages), 0);
    ASSERT_EQ(NBloadVariableStages(handle, columnStages.data()), 0);
    std::vector<int> ended = parameterStages;
    // The stages go over with a -1 behind the last one. A copy takes it, since outcomes() still
    // looks up stages by parameter.
    ended.push_back(-1);
    ASSERT_EQ(NBloadStocParData(handle, ended.data(), nullptr), 0);
  }
  // One parameter's outcomes and their probabilities.
  void outcomes(int parameter, const std::vector<double>& probabilities, const std::vector<double>& values) {
    const int count = static_cast<int>(values.size());
    std::vector<int> starts(count + 1), parameters(count, parameter);
    // Each outcome is a block of one value, so block i starts at i: three values give 0, 1, 2, 3,
    // the last being the end.
    for (int i = 0; i <= count; ++i) starts[i] = i;
    ASSERT_EQ(NBaddDiscreteBlocks(handle, parameterStages[parameter], count, probabilities.data(),
                                  starts.data(), nullptr, nullptr, parameters.data(), values.data(), 0),
              0);
  }
  void distribution(int parameter, int code, const std::vector<double>& arguments) {
    ASSERT_EQ(NBaddParamDistIndep(handle, -1, -1, parameter, code, static_cast<int>(arguments.size()),
                                  arguments.data(), 0),
              0);
  }
  void option(int id, int value) { ASSERT_EQ(NBsetModelStocIntParameter(handle, id, value), 0); }

  int solve() {
    int status = 0;
    EXPECT_EQ(NBsolveSP(handle, &status), 0);
    return status;
  }
  double info(int item) const {
    double value = 0;
    // NaN marks a figure that isn't available, so no comparison with a number passes by mistake.
    return NBgetStocInfo(handle, item, 0, &value) == 0 ? value : std::nan("");
  }
  std::vector<double> scenario(int index) const {
    std::vector<double> values(lower.size());
    EXPECT_EQ(NBgetScenarioPrimalSolution(handle, index, values.data(), nullptr), 0);
    return values;
  }

  std::vector<int> columnStages, parameterStages;
};

}  // namespace nimba_test
