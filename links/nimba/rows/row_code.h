#pragma once

#include <span>

#include "numerics/functions.h"
#include "numerics/scalar_codes.h"

namespace karst::nimba {

// The operands of EP_POSD: order and count of elements, then column, row and column of each element.
constexpr size_t FIRST_ELEMENT = 2, ELEMENT_WORDS = 3;

// One step of postfix code: `arguments` stack values make one result.
struct RowStep {
  int code = 0;  // a ScalarCode
  int arguments = 0;
  const NumericFunction* function = nullptr;  // null where the code pushes, marks, calls back or just adds up
  std::span<const int> operands;              // the words behind the code
};

// Reads the step at `position` and moves behind it. False when the code is unknown or cut off.
bool readStep(std::span<const int> words, int& position, RowStep& step);

// A function of constants; NaN when it has no value. That is a mistake only where the value is used: a
// choice may leave it aside.
double valueOfConstants(const RowStep& step, std::span<const double> arguments);

}  // namespace karst::nimba
