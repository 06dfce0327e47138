/*
 * Converts an option's value to the text of its field and back, and steps or compares such values.
 * A field's words take precedence over digits, both in textOf() and when whole numbers are read.
 * Limits are checked after reading, so text can be a number and still give no value.
 */
#include <algorithm>

#include "frontend/core/number_fields.h"
#include "frontend/core/option_pages.h"

namespace karst {
namespace {

const QString NONE_WORD = QStringLiteral("None");

/// With six digits, or with as many as it takes to read the same number back.
QString realText(double value) {
  // Seventeen digits identify a double, so the loop ends there at the latest. 0.5 passes with six
  // digits, one third needs sixteen.
  for (int digits = 6;; ++digits) {
    const QString text = QString::number(value, 'g', digits);
    if (digits == 17 || text.toDouble() == value) return text;
  }
}

}  // namespace

QString OptionField::textOf(OptionValue value) const {
  const bool isReal = kind == Real || kind == RealOrNone;
  if (kind == RealOrNone && value.integer == 0) return NONE_WORD;
  for (const OptionChoice& word : choices)
    if (isReal ? word.value == value.real : word.value == value.integer) return word.text;
  return isReal ? realText(value.real) : QString::number(value.integer);
}

std::optional<int> OptionField::readInteger(const QString& text) const {
  const QString start = text.trimmed();
  // Words come before the general "none" rule, since their value need not be 0: "None" of SPMAXS
  // is -1. The start of a word is enough, and the first match wins.
  for (const OptionChoice& word : choices)
    if (!start.isEmpty() && word.text.startsWith(start, Qt::CaseInsensitive)) return word.value;
  return readIntegerField(text);
}

std::optional<OptionValue> OptionField::read(const QString& text, const OptionsRecord& limits) const {
  OptionValue value = limits[option];
  if (kind == Real || kind == RealOrNone) {
    const std::optional<double> real = readRealField(text);
    if (!real) return {};
    value.real = *real;
    // Keeps "none" apart from a real 0; an empty field counts as the number 0.
    if (kind == RealOrNone) value.integer = !isNoneText(text);
  } else {
    const std::optional<int> integer = readInteger(text);
    if (!integer) return {};
    value.integer = *integer;
  }
  if (!limits.isWithinLimits(option, value)) return {};
  return value;
}

QString OptionField::stepped(const QString& text, int steps, const OptionsRecord& limits) const {
  const std::optional<int> value = readInteger(text);
  if (!value) return text;
  // Added in 64 bits, so a value near the end of int can't overflow before it is limited.
  return textOf({limits.withinLimits(option, std::int64_t{*value} + steps), 0});
}

bool isOtherValue(OptionKind kind, OptionValue stored, OptionValue chosen) {
  switch (kind) {
    case OptionKind::Integer:
      return stored.integer != chosen.integer;
    case OptionKind::Real:
      return valuesDiffer(stored.real, chosen.real);
    default:
      // Two values of "none" are equal whatever their real parts hold.
      return stored.integer != chosen.integer ||
             (chosen.integer != 0 && valuesDiffer(stored.real, chosen.real));
  }
}

}  // namespace karst
