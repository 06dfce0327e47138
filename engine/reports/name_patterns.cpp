/*
 * Checks a name against patterns separated by blanks, of which one match is enough; upper case and
 * the removal of blanks make both sides comparable.
 */
#include <algorithm>
#include <string>

#include "engine//reports/reports.h"
#include "engine/kernel/kernel.h"

namespace karst {
namespace {

constexpr std::size_t LONGEST = 512;

std::string compact(std::string_view text) {
  std::string result;
  for (const char c : text)
    if (c != ' ') result += upperCase(c);
  return result;
}

/// The pattern with its star stretched to `length` characters; % stands for any one.
std::string stretch(const std::string& pattern, std::size_t star, std::size_t length) {
  // X* against a name of 3 characters becomes X%%. The pattern may be at most one character longer
  // than the name, which matches() sees to.
  return pattern.substr(0, star) + std::string(length + 1 - pattern.size(), '%') + pattern.substr(star + 1);
}

bool matches(std::string_view word, std::string_view text) {
  if (word.size() > LONGEST || text.size() > LONGEST) return false;
  if (word.empty()) return true;
  std::string name = compact(text);
  if (text.empty() || word.size() > name.size()) return false;
  std::string pattern = compact(word);
  if (const std::size_t star = pattern.find('*'); star != std::string::npos) {
    const char last = star + 1 == pattern.size() ? '%' : pattern.back();
    const std::size_t subscripts = name.find('(');
    // A pattern such as *T has to find COST(1), so the subscripts are cut off unless the pattern
    // itself ends in a parenthesis or a wildcard.
    if (name.back() == ')' && last != ')' && last != '%' && subscripts != std::string::npos) {
      name.resize(subscripts);  // the star speaks of the name alone
      if (pattern.size() > name.size() + 1) return false;
    }
    pattern = stretch(pattern, star, name.size());
  }
  for (std::size_t i = 0; i < pattern.size(); ++i)
    if (i >= name.size() || (pattern[i] != '%' && pattern[i] != name[i])) return false;
  // A pattern without subscripts covers each element: X matches X(1), but not X1.
  return pattern.size() == name.size() || name[pattern.size()] == '(';
}

}  // namespace

bool matchesPatterns(std::string_view patterns, std::string_view name) {
  if (patterns.empty()) return true;
  for (std::size_t start = 0; start <= patterns.size();) {
    const std::size_t end = std::min(patterns.find(' ', start), patterns.size());
    if (matches(patterns.substr(start, end - start), name)) return true;
    start = end + 1;
    // A blank at the end would otherwise yield an empty pattern, which matches everything.
    if (start == patterns.size()) break;
  }
  return false;
}

}  // namespace karst
