/*
 * Reads typed numbers strictly, with no result for doubtful text, and compares them with stored
 * ones within a small tolerance.
 */
#include "frontend/core/number_fields.h"

#include <cmath>

namespace karst {
namespace {

/// Blanks may stand before a number, but not behind it: there, something may be missing.
bool endsWithSpace(const QString& text) {
  return !text.isEmpty() && text.back().isSpace();
}

}  // namespace

bool isNoneText(const QString& text) {
  const QString word = text.trimmed();
  // Every text starts with an empty one, so a blank field must be ruled out first.
  return !word.isEmpty() && QStringLiteral("NONE").startsWith(word, Qt::CaseInsensitive);
}

std::optional<int> readIntegerField(const QString& text) {
  if (text.isEmpty() || isNoneText(text)) return 0;
  bool isNumber = false;
  const int value = text.toInt(&isNumber);
  if (!isNumber || endsWithSpace(text)) return {};
  return value;
}

std::optional<double> readRealField(const QString& text) {
  if (text.isEmpty() || isNoneText(text)) return 0.0;
  bool isNumber = false;
  const double value = text.toDouble(&isNumber);
  // Written as a negation so that NaN, which fails every comparison, is refused too.
  if (!isNumber || endsWithSpace(text) || !(std::abs(value) <= 1e200)) return {};
  return value;
}

bool valuesDiffer(double stored, double typed) {
  if (stored == typed) return false;
  // A ratio to 0 is useless, so the stored value itself is measured.
  if (typed == 0) return std::abs(stored) > 1e-10;
  const double ratio = stored / typed;
  // Opposite signs give a negative ratio and therefore differ.
  return !(ratio >= 0.9999999999 && ratio <= 1.0000000001);
}

}  // namespace karst
