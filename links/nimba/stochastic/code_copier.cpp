#include "links/nimba/stochastic/code_copier.h"

#include <new>

namespace karst::nimba {
namespace {

constexpr size_t MOST_WORDS = 2147483640;

}  // namespace

CodeCopier::CodeCopier(const ModelData& data, const ScenarioTree& tree, int first, int count)
    : data_(data),
      first_(first),
      parameters_(data.stochastic.parameterStage.size()),
      outcomes_(data.code.numbers.size()),
      numbers_(data.code.numbers) {
  numbers_.resize(outcomes_ + parameters_ * count);
  for (int i = 0; i < count; ++i) tree.takeOutcomes(first + i, numbers_.data() + outcomes_ + i * parameters_);
}

CodeSpan CodeCopier::cut() {
  if (words_.size() > MOST_WORDS || numbers_.size() > MOST_WORDS) throw std::bad_alloc();
  const CodeSpan span{static_cast<int>(cutAt_), static_cast<int>(words_.size() - cutAt_)};
  cutAt_ = words_.size();
  return span;
}

void CodeCopier::finish(Instructions& code) {
  code.words = std::move(words_);
  code.numbers = std::move(numbers_);
}

}  // namespace karst::nimba
