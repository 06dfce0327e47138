#pragma once

#include <span>

#include "numerics/functions.h"

namespace karst::nimba {

// The codes of a generated row of which the library knows more than their value; all others are just numeric
// functions.
enum RowCode : int {
  kPlus = 1001,
  kMinus = 1002,
  kMultiply = 1003,
  kDivide = 1004,
  kPower = 1005,
  kPercent = 1015,
  kPosate = 1016,
  kNegate = 1017,
  kSize = 1018,
  kSquareRoot = 1019,
  kLogarithm = 1021,
  kSine = 1023,
  kCosine = 1024,
  kExponential = 1030,
  kIf = 1034,
  kUser = 1054,
  kSum = 1055,
  kAverage = 1056,
  kSmallest = 1057,
  kLargest = 1058,
  kPushNumber = 1062,
  kPushColumn = 1063,
  kMarker = 1070,
  kSumProduct = 1071,
  kSquare = 1077,
  kPushRandom = 1092,
  kSemidefinite = 1174,
};

// The operands of kSemidefinite: order and count of elements, then column, row and column of each element.
constexpr size_t kFirstElement = 2, kElementWords = 3;

// One step of postfix code: `arguments` stack values make one result.
struct RowStep {
  int code = 0;
  int arguments = 0;
  const NumericFunction* function = nullptr;  // null for the codes above that push, mark or call back
  std::span<const int> operands;              // the words behind the code
};

// Reads the step at `position` and moves behind it. False when the code is unknown or cut off.
bool readStep(std::span<const int> words, int& position, RowStep& step);

/// A function of constants; NaN when it has no value. That is a mistake only where the value is used: a
/// choice may leave it aside.
double valueOfConstants(const RowStep& step, std::span<const double> arguments);

}  // namespace karst::nimba
