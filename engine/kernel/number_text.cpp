/*
 * Turns numbers into text in two ways. The report fields round to a given count of digits or
 * decimals and right-justify the result; the general and exponent forms both start from a Decimal.
 * The template functions read a C format into a Template, convert the value and pad it, and
 * numberText is built on them. Floating-point digits come from std::to_chars, so the locale can't
 * change the decimal point.
 */
#include "engine/kernel/number_text.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstdlib>

namespace karst {
namespace {

std::string rightJustified(const std::string& text, int width) {
  const auto room = static_cast<std::size_t>(std::max(width, 0));
  return text.size() >= room ? text : std::string(room - text.size(), ' ') + text;
}

/// Right-justifies a number; the zero before the point goes first when room is short.
std::string fit(std::string text, int width) {
  // A negative width must become 0 before the cast, or it would turn into a huge unsigned size.
  const auto room = static_cast<std::size_t>(std::max(width, 0));
  const std::size_t lead = text.starts_with('-') ? 1 : 0;
  // "-0.25" in four columns becomes "-.25". A bare "0." keeps its zero, the one digit it has.
  if (text.size() > room && text.compare(lead, 2, "0.") == 0 && text.size() > lead + 2) text.erase(lead, 1);
  return text.size() > room ? std::string(room, '*') : rightJustified(text, width);
}

std::string notFinite(double value, int width) {
  if (std::isnan(value)) return fit("NaN", width);
  const std::string sign = value < 0 ? "-" : "";
  // In eight columns plus infinity is spelled out, while minus infinity would need nine and
  // becomes "-Inf".
  return fit(sign + (width >= 8 + static_cast<int>(sign.size()) ? "Infinity" : "Inf"), width);
}

constexpr std::size_t LONGEST_NUMBER = 512;  // 309 digits, a point and 190 decimals

/// As printf writes it in the C locale.
std::string plainText(double value, std::chars_format form, int precision) {
  // Callers must keep the precision within this buffer: fixedField stops at 190 decimals, decimal
  // at 380 digits, and templates allow two-digit precisions.
  char text[LONGEST_NUMBER];
  return {text, std::to_chars(text, text + sizeof text, value, form, precision).ptr};
}

/// A finite number as sign, 0.DIGITS and a power of ten.
struct Decimal {
  // 12.5 to five digits has the digits "12500" and the exponent 2, since it is 0.12500 times 10^2.
  std::string sign, digits;
  int exponent;
};

Decimal decimal(double value, int digits) {
  digits = std::max(digits, 1);
  if (value == 0) return {"", std::string(digits, '0'), 0};
  const std::string text =
      plainText(std::fabs(value), std::chars_format::scientific, std::min(digits, 380) - 1);
  const std::size_t e = text.find('e');
  // The scientific form has one digit before its point and this one has none, hence the 1 added to
  // the exponent. Rounding is already included: 9.996 to three digits arrives as "1.00e+01" and
  // becomes 0.100E+02.
  Decimal d{value < 0 ? "-" : "", text.substr(0, e), std::atoi(text.c_str() + e + 1) + 1};
  std::erase(d.digits, '.');
  return d;
}

std::string exponentForm(const Decimal& d) {
  char exponent[16];
  std::snprintf(exponent, sizeof exponent, "E%+03d", d.exponent);
  return d.sign + "0." + d.digits + exponent;
}

/// One conversion of a C format, as models and messages write it.
struct Template {
  char flag = 0;
  // Kept as text because a leading zero matters: formatNumber takes it as a request to pad with
  // zeros.
  std::string width;
  int precision = -1;
  char conversion = 0;
};

std::optional<Template> readTemplate(std::string_view format, bool number) {
  if (!format.starts_with('%')) return {};
  format.remove_prefix(1);
  // Takes the front character if it is accepted. Otherwise it returns '\0' and leaves the format
  // as it was, which makes each part of a template optional.
  auto next = [&format](auto accept) {
    const bool taken = !format.empty() && accept(format.front());
    const char c = taken ? format.front() : '\0';
    if (taken) format.remove_prefix(1);
    return c;
  };
  auto digit = [](char c) { return c >= '0' && c <= '9'; };

  Template t;
  t.flag = next([](char c) { return std::string_view(" #+-").find(c) != std::string_view::npos; });
  while (const char c = next(digit)) t.width += c;
  std::string precision;
  if (next([](char c) { return c == '.'; })) {
    while (const char c = next(digit)) precision += c;
    // A point without digits means precision 0, as in C.
    t.precision = std::atoi(precision.substr(0, 2).c_str());
  }
  const std::string_view allowed = number ? "efgEGF" : "sS";
  t.conversion = next([allowed](char c) { return allowed.find(c) != std::string_view::npos; });
  if (t.conversion == 'F') t.conversion = 'f';
  // The template must be the whole format: "%8.2f" passes, "%8.2f kg" does not. Widths and
  // precisions of three digits are refused too.
  if (!t.conversion || !format.empty() || t.width.size() > 2 || precision.size() > 2) return {};
  return t;
}

std::string padded(const Template& t, const std::string& text) {
  // The width counts letters, not bytes, so that columns line up when a letter takes several
  // bytes.
  const int room = std::atoi(t.width.c_str()) - static_cast<int>(countLetters(text));
  const std::string blanks(std::max(room, 0), ' ');
  return t.flag == '-' ? text + blanks : blanks + text;
}

/// The converted number before padding, its exponent widened to three digits.
std::string converted(const Template& t, double value) {
  const bool upper = t.conversion == 'E' || t.conversion == 'G';
  const char conversion = upper ? static_cast<char>(t.conversion - 'A' + 'a') : t.conversion;
  int precision = t.precision < 0 ? 6 : t.precision;
  auto form = conversion == 'e'   ? std::chars_format::scientific
              : conversion == 'f' ? std::chars_format::fixed
                                  : std::chars_format::general;
  if (value == 0) value = 0;  // without its sign
  const bool alternate = t.flag == '#' && std::isfinite(value);
  if (alternate && conversion == 'g') {  // its digits stay, zeros too
    const int digits = std::max(precision, 1);
    // The exponent is taken after rounding, as the C rule for g asks. For 100 under "%#.3g" it is
    // 2, which selects fixed form with 3 - 1 - 2 = 0 decimals; the point added below makes it
    // "100.".
    const int exponent = value == 0 ? 0 : decimal(value, digits).exponent - 1;
    const bool fixed = exponent >= -4 && exponent < digits;
    form = fixed ? std::chars_format::fixed : std::chars_format::scientific;
    precision = fixed ? digits - 1 - exponent : digits - 1;
  }
  std::string result = plainText(value, form, precision);
  if (alternate && result.find('.') == std::string::npos)
    result.insert(std::min(result.find('e'), result.size()), 1, '.');
  if ((t.flag == '+' || t.flag == ' ') && !result.starts_with('-')) result.insert(0, 1, t.flag);
  if (upper) std::ranges::transform(result, result.begin(), [](unsigned char c) { return std::toupper(c); });
  if (!std::isfinite(value)) return result;
  const std::size_t e = result.find_first_of("eE");
  // "e+02" has four characters and becomes "e+002"; "e+100" has five and stays.
  if (e != std::string::npos && result.size() - e == 4) result.insert(e + 2, 1, '0');
  return result;
}

}  // namespace

std::size_t countLetters(std::string_view text) {
  return std::ranges::count_if(text, beginsLetter);
}

std::string integerField(std::int64_t value, int width) {
  return fit(std::to_string(value), width);
}

std::string fixedField(double value, int width, int decimals) {
  if (!std::isfinite(value)) return notFinite(value, width);
  std::string result = plainText(value, std::chars_format::fixed, std::clamp(decimals, 0, 190));
  const bool zero = result.find_first_of("123456789") == std::string::npos;
  // -0.004 with two decimals rounds to "-0.00" and prints as "0.00".
  if (zero && result.starts_with('-')) result.erase(0, 1);
  if (decimals <= 0) result += '.';
  return fit(result, width);
}

std::string exponentField(double value, int width, int digits) {
  if (!std::isfinite(value)) return notFinite(value, width);
  return fit(exponentForm(decimal(value, digits)), width);
}

std::string generalField(double value, int width, int digits) {
  if (!std::isfinite(value)) return notFinite(value, width);
  Decimal d = decimal(value, digits);
  if (value == 0) d.exponent = 1;  // zero has one digit before its point
  const int size = static_cast<int>(d.digits.size());
  // A negative exponent means a magnitude below 0.1, and one above size means too few digits to
  // reach the point. With five digits, 99999 is still fixed and 100000 is not.
  if (d.exponent < 0 || d.exponent > size) return fit(exponentForm(d), width);
  const std::string whole = d.exponent == 0 ? "0" : d.digits.substr(0, d.exponent);
  const std::string text = fit(d.sign + whole + "." + d.digits.substr(d.exponent), width - 4);
  // The width test is needed as well: with four columns or fewer, fit has no room left and returns
  // an empty text without asterisks.
  return text.starts_with('*') || width < 5 ? std::string(std::max(width, 0), '*') : text + "    ";
}

std::optional<std::string> reportField(double value, int width, int digits, double cutoff, bool aligned) {
  // Sign, "0." and "E+00" take seven columns besides the digits.
  if (width < digits + 7) return {};
  // The negated comparison also turns NaN into 0, along with a value equal to the cutoff.
  if (!(std::fabs(value) > cutoff)) value = 0;
  std::string text = generalField(value, width, digits);
  text.erase(text.find_last_not_of(' ') + 1);
  text.erase(0, text.find_first_not_of(' '));

  const bool hasExponent = text.find('E') != text.npos;
  // In 12 columns, 12.5 to five digits is "12.500" with four blanks after it when aligned;
  // otherwise it ends at the right edge.
  const bool hasRoom = static_cast<int>(text.size()) + 4 <= width;
  if (aligned && !hasExponent && hasRoom) text.append(4, ' ');
  return rightJustified(text, width);
}

void blankZeroExponents(std::string& line) {
  // Blanks of equal length replace it, so the columns to its right don't shift.
  constexpr std::string_view zero = "E+00";
  for (std::size_t at = line.find(zero); at != std::string::npos; at = line.find(zero, at + 1))
    line.replace(at, zero.size(), zero.size(), ' ');
}

std::string numberText(double value) {
  // 16 digits show what binary fractions are made of (8.199999999999999). Below 10^16 they are needed to
  // write a whole number without an exponent.
  const double size = std::fabs(value);
  const bool wholeDigits = size >= 1e15 && size < 1e16;
  const std::string text = formatNumber("%.15g", value);
  // One third fails this test at 15 digits and gets 16; 0.1 passes and stays "0.1".
  const bool same = parseLeadingNumber(text).value == value;
  return same && !wholeDigits ? text : formatNumber("%.16g", value);
}

std::string magnitudeField(double value) {
  return rightJustified(numberText(std::fabs(value)), 24);
}

std::string digitsOf(std::int64_t value) {
  // The sign is removed from the text because negating the lowest 64-bit value would overflow.
  std::string text = std::to_string(value);
  if (value < 0) text.erase(0, 1);
  return text;
}

bool isNumberFormat(std::string_view format, bool number) {
  return readTemplate(format, number).has_value();
}

std::string formatNumber(std::string_view format, double value) {
  const auto t = readTemplate(format, true);
  if (!t) return {};
  std::string text = converted(*t, value);
  if (t->width.starts_with('0') && t->flag != '-' && std::isfinite(value)) {
    const std::size_t width = std::atoi(t->width.c_str());
    // The zeros go between sign and digits: -12.5 under "%08.2f" becomes "-0012.50".
    const std::size_t sign = std::isdigit(static_cast<unsigned char>(text.front())) ? 0 : 1;
    if (text.size() < width) text.insert(sign, width - text.size(), '0');
  }
  return padded(*t, text);
}

std::string formatText(std::string_view format, std::string_view text) {
  const auto t = readTemplate(format, false);
  if (!t) return {};
  std::size_t end = 0;
  // Stops at the first byte of the letter after the last one wanted, so no letter is split.
  // Without a precision, -1 matches no count and the whole text stays.
  for (int letters = 0; end < text.size(); ++end)
    if (beginsLetter(text[end]) && letters++ == t->precision) break;
  return padded(*t, std::string(text.substr(0, end)));
}

std::string versionText(std::string_view text, std::initializer_list<int> numbers, std::string_view label) {
  std::string result(text);
  // A blank precedes the first number and a point each later one.
  char before = ' ';
  for (const int number : numbers) {
    result += before + std::to_string(number);
    before = '.';
  }
  return result.append(" (").append(label).append(")");
}

}  // namespace karst
