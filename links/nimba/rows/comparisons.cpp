/*
 * Compares numbers and settles remainders with a tolerance, and shifts a point where that
 * tolerance gives another result than exact calculation. compare() decides equality first and
 * derives the relations from it, so equality and strict order can't both hold.
 * agreeWithCalculations() evaluates functions that may jump both ways and tries tiny moves of
 * their columns.
 */
#include "links/nimba/rows/comparisons.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "links/nimba/rows/evaluation.h"
#include "links/nimba/tolerances.h"
#include "numerics/scalar_codes.h"

namespace karst::nimba {

bool isComparison(int code) {
  // Relies on the comparison codes being consecutive, from EQUAL to GTHAN.
  return code >= ScalarCode::EQUAL && code <= ScalarCode::GTHAN;
}

bool comparesNumbers(int code) {
  return isComparison(code) || code == ScalarCode::SIGN;
}

double compare(int code, double left, double right, double size) {
  constexpr double rounding = 4e-15;
  // 1.1 * 3 misses 3.3 by about 4.4e-16; with size 3.3, differences up to 1.3e-14 count as equal.
  const bool isEqual = std::abs(left - right) <= rounding * size;
  switch (code) {
    case ScalarCode::EQUAL:
      return isEqual;
    case ScalarCode::NOTEQUAL:
      return !isEqual;
    case ScalarCode::LTOREQ:
      return isEqual || left < right;
    case ScalarCode::GTOREQ:
      return isEqual || left > right;
    case ScalarCode::LTHAN:
      return !isEqual && left < right;
    case ScalarCode::SIGN:
      return isEqual ? 0 : left < right ? -1 : 1;
    default:
      return !isEqual && left > right;
  }
}

bool isRemainder(int code) {
  return code == ScalarCode::MOD || code == ScalarCode::WRAP;
}

double settledRemainder(int code, double value, double divisor, double size) {
  const double least = code == ScalarCode::WRAP ? 1 : 0;
  // A remainder lies from `least` up to just below least + divisor. @WRAP with divisor 5 that
  // gives 5.999999999999999 is 5 above its least value but for rounding, so it becomes 1.
  return compare(ScalarCode::EQUAL, value - least, divisor, size) ? least : value;
}

namespace {

// Whether its value may jump: it compares numbers, takes remainders or rounds.
bool mayJump(const RowFunction& function) {
  return std::ranges::any_of(function.nodes, [](const ExpressionNode& node) {
    return node.kind == ExpressionNode::Function && node.function->pieces == Pieces::Jumping;
  });
}

}  // namespace

void agreeWithCalculations(NBmodel& model, std::vector<double>& point) {
  if (!model.nonlinear || point.empty()) return;
  std::vector<const RowFunction*> functions;
  for (const RowFunction& function : model.nonlinear->functions)
    if (mayJump(function)) functions.push_back(&function);

  FunctionEvaluator rows(userFunction(model)), calculations(userFunction(model), true);
  const auto differs = [&](const RowFunction* function) {
    const double value = rows.value(*function, point.data());
    // Negated so that NaN on either side counts as a difference.
    return !(std::abs(value - calculations.value(*function, point.data())) <= NEGLIGIBLE * scaleOf(value));
  };
  for (const RowFunction* function : functions) {
    if (!differs(function)) continue;
    for (const int column : function->columns) {
      if (model.data.columnType[column] != 'C') continue;
      std::vector<const RowFunction*> touched;
      // The binary search needs each function's columns in ascending order.
      for (const RowFunction* other : functions)
        if (std::binary_search(other->columns.begin(), other->columns.end(), column))
          touched.push_back(other);
      const auto countDifferent = [&] { return std::count_if(touched.begin(), touched.end(), differs); };
      // A column at 0 has a digit of 0 and so stays where it is.
      const double found = point[column], digit = std::abs(found) * std::numeric_limits<double>::epsilon();
      auto fewest = countDifferent();
      double best = found;
      // Small moves come first and a later one must do strictly better, so ties keep the point
      // nearest to the one found. Counting all touched functions keeps a move from mending one and
      // upsetting two others.
      for (const int digits : {-1, 1, -2, 2, -4, 4}) {
        point[column] =
            std::clamp(found + digits * digit, model.data.lower[column], model.data.upper[column]);
        if (const auto different = countDifferent(); different < fewest) {
          fewest = different;
          best = point[column];
        }
      }
      // The trials have left the last move in place, so the best one is put back before the next
      // column is tried.
      point[column] = best;
      if (!differs(function)) break;
    }
  }
}

}  // namespace karst::nimba
