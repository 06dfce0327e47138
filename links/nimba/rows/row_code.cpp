/*
 * Splits a row's postfix code into steps and computes a step whose arguments are constants.
 * readStep is called again and again with the same position: a success moves it behind the code
 * word and its operands, where the next step begins, while a failure leaves it as it was. The step
 * that it fills in tells valueOfConstants which function to apply.
 */
#include "links/nimba/rows/row_code.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "links/nimba/rows/comparisons.h"

namespace karst::nimba {

bool readStep(std::span<const int> words, int& position, RowStep& step) {
  // The number of words behind the code word. Each case checks it before it looks at an operand.
  const int left = static_cast<int>(words.size()) - position - 1;
  if (left < 0) return false;
  const int* operands = words.data() + position + 1;
  int operandCount = 0;
  step.code = words[position];
  step.function = nullptr;
  switch (step.code) {
    case ScalarCode::PUSHNUM:
    case ScalarCode::PUSHVAR:
    case ScalarCode::PUSHRNDV:
      step.arguments = 0;
      operandCount = 1;
      break;
    case ScalarCode::PLUS:
    case ScalarCode::MINUS:
    case ScalarCode::MULTIPLY:
      step.arguments = 2;
      break;
    case ScalarCode::PERCENT:
    case ScalarCode::POSATE:
    case ScalarCode::NEGATE:
      step.arguments = 1;
      break;
    case ScalarCode::MARKER:  // marker 0 opens a group and has two more words
      if (left < 1) return false;
      step.arguments = 0;
      operandCount = operands[0] == 0 ? 3 : 1;
      break;
    case ScalarCode::EP_POSD:  // ends its row
      step.arguments = 0;
      operandCount = left;
      break;
    case ScalarCode::USER:
    case ScalarCode::SUM:
    case ScalarCode::AVG:
      if (left < 1 || operands[0] < 1) return false;
      step.arguments = operands[0];
      operandCount = 1;
      break;
    case ScalarCode::SUMPROD: {
      if (left < 2 || operands[0] < 1 || operands[1] < 1) return false;
      // Computed in 64 bits, as 65536 times 65536 would overflow an int. Arguments are pushed by
      // words of this same code, so there cannot be more of them than words.
      const long long factors = static_cast<long long>(operands[0]) * operands[1];
      if (factors > static_cast<long long>(words.size())) return false;
      step.arguments = static_cast<int>(factors);
      operandCount = 2;
      break;
    }
    default:
      step.function = findByScalarCode(step.code);
      if (!step.function) return false;
      step.arguments = step.function->argCount;
      if (step.arguments < 0) {
        if (left < 1 || operands[0] < 1) return false;
        step.arguments = operands[0];
        operandCount = 1;
      }
  }
  if (operandCount > left) return false;
  step.operands = {operands, static_cast<size_t>(operandCount)};
  position += 1 + operandCount;
  return true;
}

// For an IF only the condition has to be finite; the chosen argument is returned as it is and the
// other may be NaN. Arguments 0, 5 and 7 give 7. Elsewhere one undefined argument makes the result
// undefined.
double valueOfConstants(const RowStep& step, std::span<const double> arguments) {
  constexpr double undefined = std::numeric_limits<double>::quiet_NaN();
  const auto defined = [](double value) { return std::isfinite(value); };
  if (step.code == ScalarCode::IF)
    return defined(arguments[0]) ? arguments[arguments[0] != 0 ? 1 : 2] : undefined;
  if (!std::all_of(arguments.begin(), arguments.end(), defined)) return undefined;
  if (isComparison(step.code))
    return compare(step.code, arguments[0], arguments[1],
                   std::max(std::abs(arguments[0]), std::abs(arguments[1])));
  const NumericResult result = step.function->value(arguments.data(), step.arguments);
  return result.ok() && defined(result.value) ? result.value : undefined;
}

}  // namespace karst::nimba
