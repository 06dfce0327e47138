#pragma once

#include "links/nimba/rows/row_code.h"
#include "links/nimba/stochastic/scenario_tree.h"

namespace karst::nimba {

// Writes postfix code that is made from the rows of a stochastic model, with a scenario's numbers in the
// place of random parameters.
class CodeCopier {
 public:
  // Can copy for `count` scenarios from `first` on.
  CodeCopier(const ModelData& data, const ScenarioTree& tree, int first, int count);

  // `columnAt` gives the place of a column's copy.
  template <class ColumnAt>
  void copy(const CodeSpan& place, int scenario, ColumnAt columnAt) {
    const std::span<const int> words = data_.code.at(place);
    RowStep step;
    for (int position = 0; position < place.length;) {
      const int start = position;
      if (!readStep(words, position, step)) throw RowError{NB_ERR_CODE};
      if (step.code == ScalarCode::PUSHVAR) {
        pushColumn(columnAt(step.operands[0]));
      } else if (step.code == ScalarCode::PUSHRNDV) {
        if (static_cast<size_t>(step.operands[0]) >= parameters_) throw RowError{NB_ERR_CODE};
        words_.push_back(ScalarCode::PUSHNUM);
        words_.push_back(static_cast<int>(outcomes_ + (scenario - first_) * parameters_ + step.operands[0]));
      } else {
        const size_t copied = words_.size() + 1;
        words_.insert(words_.end(), words.begin() + start, words.begin() + position);
        if (step.code == ScalarCode::EP_POSD)
          for (size_t k = copied + FIRST_ELEMENT; k < words_.size(); k += ELEMENT_WORDS)
            words_[k] = columnAt(words_[k]);
      }
    }
  }

  void pushNumber(double value) {
    words_.push_back(ScalarCode::PUSHNUM);
    words_.push_back(static_cast<int>(numbers_.size()));
    numbers_.push_back(value);
  }
  void pushColumn(int column) {
    words_.push_back(ScalarCode::PUSHVAR);
    words_.push_back(column);
  }
  void push(ScalarCode code) { words_.push_back(code); }
  // Adds coefficient * column to the value on top.
  void addTerm(double coefficient, int column) {
    pushNumber(coefficient);
    pushColumn(column);
    push(ScalarCode::MULTIPLY);
    push(ScalarCode::PLUS);
  }

  // What was written since the last call.
  CodeSpan cut();
  // Moves the words and numbers to `code`.
  void finish(Instructions& code);

  struct RowError {
    int code;
  };

 private:
  const ModelData& data_;
  int first_;
  size_t parameters_, outcomes_;  // how many; where the first scenario's values stand
  std::vector<int> words_;
  std::vector<double> numbers_;
  size_t cutAt_ = 0;
};

}  // namespace karst::nimba
