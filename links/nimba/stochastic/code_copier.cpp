/*
 * Lays out the numbers that copied code refers to: the model's own constants first, then a block
 * of parameter values for each scenario.
 */
#include "links/nimba/stochastic/code_copier.h"

namespace karst::nimba {

CodeCopier::CodeCopier(Instructions& code, const ModelData& data, const ScenarioTree& tree, int first,
                       int count)
    : CodeWriter(code),
      data_(data),
      first_(first),
      parameters_(data.stochastic.parameterStage.size()),
      outcomes_(data.code.numbers.size()) {
  std::vector<double>& numbers = code.numbers = data.code.numbers;
  // With 10 constants and 3 parameters, the block of scenario `first` + 1 begins at 10 + 3 = 13.
  numbers.resize(outcomes_ + parameters_ * count);
  for (int i = 0; i < count; ++i) tree.takeOutcomes(first + i, numbers.data() + outcomes_ + i * parameters_);
}

}  // namespace karst::nimba
