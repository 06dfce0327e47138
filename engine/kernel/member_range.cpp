/*
 * Reduces the two ends of a member range to a kind, a start, a step and a count, from which each
 * name is computed when it is asked for, so no list of names is stored. The constructor puts both
 * ends in capitals and tries the kinds in a fixed order, and the first that fits wins. Ends that
 * fit none leave the count at 0.
 */
#include "engine/kernel/member_range.h"

#include <algorithm>
#include <cstdio>
#include <optional>

#include "engine/kernel/block.h"
#include "engine/kernel/kernel.h"

namespace karst {
namespace {

constexpr std::string_view DAYS = "SUNMONTUEWEDTHUFRISAT";
constexpr std::string_view MONTHS = "JANFEBMARAPRMAYJUNJULAUGSEPOCTNOVDEC";
constexpr std::string_view DIGITS = "0123456789";

std::string inCapitals(std::string_view text) {
  std::string upper(text);
  std::ranges::transform(upper, upper.begin(), upperCase);
  return upper;
}

/// Place of a three-letter name in a list of such names, from 0; -1 when it isn't there.
int placeIn(std::string_view names, std::string_view name) {
  // Steps of three keep a match from straddling two names: UNM isn't found in SUNMON.
  for (std::size_t i = 0; i < names.size(); i += 3)
    if (name == names.substr(i, 3)) return static_cast<int>(i / 3);
  return -1;
}

/// Months since year 0 of a text like MAR2020.
std::optional<int> monthOfYear(std::string_view text) {
  if (text.size() != 7 || text.find_first_not_of(DIGITS, 3) != text.npos) return {};
  const int month = placeIn(MONTHS, text.substr(0, 3));
  if (month < 0) return {};
  // MAR2020 gives 12 * 2020 + 2 = 24242, so months of different years can be compared and
  // subtracted like plain numbers.
  return 12 * std::stoi(std::string(text.substr(3))) + month;
}

}  // namespace

void MemberRange::set(Kind kind, std::int64_t start, std::int64_t count) {
  kind_ = kind;
  start_ = start;
  count_ = static_cast<int>(count);
}

MemberRange::MemberRange(std::string_view first, std::string_view last) {
  recognise(inCapitals(first), inCapitals(last));
}

void MemberRange::recognise(const std::string& first, const std::string& last) {
  for (const auto& [kind, names] : {std::pair(Kind::Days, DAYS), std::pair(Kind::Months, MONTHS)}) {
    const int from = placeIn(names, first), to = placeIn(names, last),
              cycle = static_cast<int>(names.size() / 3);
    // Adding the cycle lets a range run past the end of its list: FRI..MON has from 5 and to 1, so
    // (1 - 5 + 7) % 7 + 1 = 4 days.
    if (from >= 0 && to >= 0) return set(kind, from, (to - from + cycle) % cycle + 1);
  }
  const auto isLetter = [](const std::string& text) {
    return text.size() == 1 && text[0] >= 'A' && text[0] <= 'Z';
  };
  if (isLetter(first) && isLetter(last) && first <= last)
    return set(Kind::Letters, first[0], last[0] - first[0] + 1);
  if (const auto from = monthOfYear(first), to = monthOfYear(last); from && to && *from <= *to)
    return set(Kind::MonthsOfYears, *from, *to - *from + 1);

  // When an end is all digits the search gives npos, and npos + 1 wraps to 0, so the prefix is
  // empty.
  const std::size_t number = first.find_last_not_of(DIGITS) + 1,
                    lastNumber = last.find_last_not_of(DIGITS) + 1;
  if (number < first.size() && lastNumber < last.size()) {
    if (number != lastNumber || first.compare(0, number, last, 0, number) != 0) return;
    // Eighteen digits fit in 64 bits, so std::stoll can't throw on what gets past this line.
    if (std::max(first.size(), last.size()) - number > 18) return;
    const std::int64_t from = std::stoll(first.substr(number)), to = std::stoll(last.substr(number));
    const std::int64_t count = std::abs(to - from) + 1;
    const std::int64_t width = static_cast<std::int64_t>(from < to ? last.size() : first.size()) + 1;
    if (count > LARGEST_CAPACITY / width) return;  // more names than any table could hold
    text_ = first.substr(0, number);
    // X9..X1 counts down; the other kinds keep the step of 1.
    step_ = from < to ? 1 : -1;
    return set(Kind::Numbers, from, count);
  }
  if (first != last) return;
  text_ = first;
  set(Kind::Single, 0, 1);
}

std::string MemberRange::name(int i) const {
  // For the fourth name of FRI..MON this is 5 + 3 = 8, which % 7 below brings back to 1, MON.
  const std::int64_t at = start_ + step_ * std::int64_t{i - 1};
  switch (kind_) {
    case Kind::Days:
      return std::string(DAYS.substr(at % 7 * 3, 3));
    case Kind::Months:
      return std::string(MONTHS.substr(at % 12 * 3, 3));
    case Kind::Letters:
      return std::string(1, static_cast<char>(at));
    case Kind::MonthsOfYears: {
      char year[16];
      std::snprintf(year, sizeof year, "%04d", static_cast<int>(at / 12));
      return std::string(MONTHS.substr(at % 12 * 3, 3)) + year;
    }
    case Kind::Numbers:
      return text_ + std::to_string(at);
    case Kind::Single:
      break;
  }
  return text_;
}

}  // namespace karst
