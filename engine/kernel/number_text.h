// Numbers become text here. Pure functions: options arrive as arguments.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>

#include "numerics/number_parser.h"

namespace karst {

// --- Report fields: right-justified in `width` columns; what doesn't fit fills its field with asterisks. ---

/// A whole number.
std::string integerField(std::int64_t value, int width);

/// Always with `decimals` digits after the point: 12.50.
std::string fixedField(double value, int width, int decimals);

/// Always with an exponent: 0.12500E+02.
std::string exponentField(double value, int width, int digits);

/// Fixed form for 0 and for magnitudes from 0.1 up to 10^digits, with four blanks after it where an exponent
/// would stand; exponent form for all others.
std::string generalField(double value, int width, int digits);

/// The number column of every report: `digits` is the option PRECIS, `cutoff` the option CUTOFF below which a
/// value prints as zero. `aligned` ends fixed numbers where the mantissas of exponent forms end. Nothing when
/// the field is too narrow.
std::optional<std::string> reportField(double value, int width, int digits, double cutoff, bool aligned);

/// Blanks every "E+00" of a finished report line.
void blankZeroExponents(std::string& line);

// --- Free text: as short as the number allows; exponents have three digits at least (1e+020). ---

/// The fewest digits, up to 16, that read back as the same number; negative zero is 0.
std::string numberText(double value);

/// The magnitude as in numberText, right-justified in 24 columns.
std::string magnitudeField(double value);

/// The digits of a whole number's magnitude; a sign is the caller's affair.
std::string digitsOf(std::int64_t value);

/// Whether a template may format a number (or a text): '%', a flag, width, precision and one of e f g E G (or
/// s).
bool isNumberFormat(std::string_view format, bool number);

/// A number by such a template; empty when isNumberFormat refuses it.
std::string formatNumber(std::string_view format, double value);

/// Whether the byte is a letter's first: some have several.
constexpr bool beginsLetter(char c) {
  return (c & 0xC0) != 0x80;
}
std::size_t countLetters(std::string_view text);

/// A text by such a template; empty when isNumberFormat refuses it.
std::string formatText(std::string_view format, std::string_view text);

/// "text 18.0.0 (label)", with as many numbers as given.
std::string versionText(std::string_view text, std::initializer_list<int> numbers, std::string_view label);

}  // namespace karst
