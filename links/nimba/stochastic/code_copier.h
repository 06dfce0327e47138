#pragma once

#include "links/nimba/rows/code_writer.h"
#include "links/nimba/stochastic/scenario_tree.h"

namespace karst::nimba {

// Writes postfix code that is made from the rows of a stochastic model, with a scenario's numbers in the
// place of random parameters.
class CodeCopier : public CodeWriter {
 public:
  // Copies rows of `data` into `code`, for `count` scenarios from `first` on.
  CodeCopier(Instructions& code, const ModelData& data, const ScenarioTree& tree, int first, int count)
      : CodeWriter(code),
        data_(data),
        first_(first),
        parameters_(data.stochastic.parameterStage.size()),
        outcomes_(data.code.numbers.size()) {
    std::vector<double>& numbers = code.numbers = data.code.numbers;
    numbers.resize(outcomes_ + parameters_ * count);
    for (int i = 0; i < count; ++i)
      tree.takeOutcomes(first + i, numbers.data() + outcomes_ + i * parameters_);
  }

  // `columnAt` gives the place of a column's copy.
  template <class ColumnAt>
  void copy(const CodeSpan& place, int scenario, ColumnAt columnAt) {
    const std::span<const int> words = data_.code.at(place);
    std::vector<int>& copy = code_.words;
    RowStep step;
    for (int position = 0; position < place.length;) {
      const int start = position;
      if (!readStep(words, position, step)) throw RowError{NB_ERR_CODE};
      if (step.code == ScalarCode::PUSHVAR) {
        push({ScalarCode::PUSHVAR, columnAt(step.operands[0])});
      } else if (step.code == ScalarCode::PUSHRNDV) {
        if (static_cast<size_t>(step.operands[0]) >= parameters_) throw RowError{NB_ERR_CODE};
        push({ScalarCode::PUSHNUM,
              static_cast<int>(outcomes_ + (scenario - first_) * parameters_ + step.operands[0])});
      } else {
        const size_t copied = copy.size() + 1;
        copy.insert(copy.end(), words.begin() + start, words.begin() + position);
        if (step.code == ScalarCode::EP_POSD)
          for (size_t k = copied + FIRST_ELEMENT; k < copy.size(); k += ELEMENT_WORDS)
            copy[k] = columnAt(copy[k]);
      }
    }
  }

  struct RowError {
    int code;
  };

 private:
  const ModelData& data_;
  int first_;
  size_t parameters_, outcomes_;  // how many; where the first scenario's values stand
};

}  // namespace karst::nimba
