/*
 * Runs postfix code on a stack of numbers to get its value at one point. A step takes its
 * arguments from the top of the stack and leaves one result there, markers aside, so complete code
 * ends with a single value. A step that can't be read, a stack that runs short or a result that
 * isn't finite gives NaN.
 */
#include "links/nimba/rows/code_value.h"

#include <cmath>
#include <numeric>

#include "links/nimba/rows/row_code.h"

namespace karst::nimba {
namespace {

// Factors lie in blocks of `count`, one block after another, so product i multiplies the i-th
// number of each block. With count 2 and each 2, the factors 1 2 3 4 give 1 * 3 + 2 * 4 = 11.
double sumOfProducts(std::span<const double> factors, int count, int each) {
  double sum = 0;
  for (int i = 0; i < count; ++i) {
    double product = 1;
    for (int f = 0; f < each; ++f) product *= factors[f * count + i];
    sum += product;
  }
  return sum;
}

}  // namespace

double CodeValue::of(const CodeSpan& place) {
  const std::span<const int> words(code_.words.data() + place.start, place.length);
  stack_.clear();
  RowStep step;
  for (int position = 0; position < place.length;) {
    if (!readStep(words, position, step) || static_cast<size_t>(step.arguments) > stack_.size())
      return std::nan("");
    const size_t first = stack_.size() - step.arguments;
    // A view into stack_ itself, so the value must be ready before the stack is resized and pushed
    // to below.
    const std::span<const double> a(stack_.data() + first, step.arguments);
    double value = 0;
    switch (step.code) {
      case ScalarCode::MARKER:
        continue;
      case ScalarCode::PUSHNUM:
        value = code_.numbers[step.operands[0]];
        break;
      case ScalarCode::PUSHVAR:
        value = columns_[step.operands[0]];
        break;
      case ScalarCode::PUSHRNDV:
        value = outcomes_[step.operands[0]];
        break;
      case ScalarCode::PLUS:
        value = a[0] + a[1];
        break;
      case ScalarCode::MINUS:
        value = a[0] - a[1];
        break;
      case ScalarCode::MULTIPLY:
        value = a[0] * a[1];
        break;
      case ScalarCode::PERCENT:
        value = a[0] * 0.01;
        break;
      case ScalarCode::POSATE:
        value = a[0];
        break;
      case ScalarCode::NEGATE:
        value = -a[0];
        break;
      case ScalarCode::SUM:
      case ScalarCode::AVG:
        value =
            std::accumulate(a.begin(), a.end(), 0.0) / (step.code == ScalarCode::SUM ? 1 : step.arguments);
        break;
      case ScalarCode::SUMPROD:
        value = sumOfProducts(a, step.operands[0], step.operands[1]);
        break;
      case ScalarCode::USER:
        value = user_(a);
        break;
      default:
        value = step.function ? valueOfConstants(step, a) : std::nan("");
    }
    stack_.resize(first);
    stack_.push_back(value);
  }
  // Empty code leaves nothing on the stack and so gives NaN, as do operands left over.
  return stack_.size() == 1 && std::isfinite(stack_[0]) ? stack_[0] : std::nan("");
}

}  // namespace karst::nimba
