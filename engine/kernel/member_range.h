#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace karst {

/// What denseMark holds for a primitive set whose members were given as a range.
inline constexpr int MADE_FROM_RANGE = -2;

/// The names that a member list first..last stands for: FRI..MON, NOV..FEB, A..E, JAN2019..MAR2020, X1..X9.
class MemberRange {
 public:
  MemberRange(std::string_view first, std::string_view last);

  int count() const { return count_; }  ///< 0 when the ends form no range
  std::string name(int i) const;        ///< from 1

 private:
  enum class Kind { Days, Months, Letters, MonthsOfYears, Numbers, Single };
  void recognise(const std::string& first, const std::string& last);
  void set(Kind kind, std::int64_t start, std::int64_t count);

  Kind kind_ = Kind::Single;
  std::int64_t start_ = 0;
  int step_ = 1;
  int count_ = 0;
  std::string text_;  // what stands before a number; the whole name of a single member
};

}  // namespace karst
