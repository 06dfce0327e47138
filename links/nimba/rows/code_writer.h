#pragma once

#include <initializer_list>
#include <new>

#include "links/nimba/model.h"
#include "links/nimba/rows/row_code.h"

namespace karst::nimba {

// Appends rows to a model's postfix code.
class CodeWriter {
 public:
  explicit CodeWriter(Instructions& code) : code_(code), cutAt_(code.words.size()) {}

  void push(std::initializer_list<int> words) {
    for (const int word : words) code_.words.push_back(word);
  }
  void pushNumber(double value) {
    push({ScalarCode::PUSHNUM, static_cast<int>(code_.numbers.size())});
    code_.numbers.push_back(value);
  }
  // Code of another model, whose numbers are the same.
  void copy(std::span<const int> words) { code_.words.insert(code_.words.end(), words.begin(), words.end()); }
  // Code that stands elsewhere in the same words.
  void copy(const CodeSpan& given) {
    const size_t end = code_.words.size();
    code_.words.resize(end + given.length);
    std::copy_n(code_.words.begin() + given.start, given.length,
                code_.words.begin() + static_cast<long>(end));
  }
  // Adds coefficient * column to the value on top.
  void addTerm(double coefficient, int column) {
    pushNumber(coefficient);
    push({ScalarCode::PUSHVAR, column, ScalarCode::MULTIPLY, ScalarCode::PLUS});
  }
  // The same with a product of two columns.
  void addTerm(double coefficient, int column1, int column2) {
    pushNumber(coefficient);
    push({ScalarCode::PUSHVAR, column1, ScalarCode::MULTIPLY, ScalarCode::PUSHVAR, column2,
          ScalarCode::MULTIPLY, ScalarCode::PLUS});
  }
  // What was written since the last call.
  CodeSpan cut() {
    constexpr size_t most = 2147483640;
    if (code_.words.size() > most || code_.numbers.size() > most) throw std::bad_alloc();
    const int start = static_cast<int>(cutAt_);
    cutAt_ = code_.words.size();
    return {start, static_cast<int>(cutAt_) - start};
  }

 protected:
  Instructions& code_;

 private:
  size_t cutAt_;
};

// The postfix code of a model that has none, because all its terms are linear or quadratic.
Instructions makeCode(const ModelData& data);

}  // namespace karst::nimba
