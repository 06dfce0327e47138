#pragma once

#include <functional>
#include <span>
#include <string>
#include <string_view>

#include "numerics/scalar_codes.h"

namespace karst {

/// One row as the generator or the solver library keeps it: left side less right side.
struct CodedRow {
  std::span<const int> words;
  std::span<const double> numbers;
  std::string_view relation;  ///< " <=" and the like; empty for an objective
};

/// Name of the column, or random variable, that an operation pushes.
using PushedName = std::function<std::string(ScalarCode, int)>;

struct CodeText {
  std::string text;     ///< every item after a blank
  int unknownCode = 0;  ///< an operation that the modelling language can't express; then there is no text
};
/// Writes a row's code as an expression of the modelling language, with its relation and right side.
CodeText codeAsText(const CodedRow& row, const PushedName& nameOf);

}  // namespace karst
