/*
 * Converts between calendar dates and counts of seconds. The chrono library counts the days
 * between dates, while the time of day is plain arithmetic kept apart from it. secondsBetween and
 * momentAfter don't check their dates, so a DateTime has to pass isDateTime first, as the standard
 * time functions see to.
 */
#include "numerics/calendar.h"

#include <chrono>
#include <cmath>

namespace karst {

namespace {

using namespace std::chrono;

constexpr double DAY = 86400;
constexpr int LAST_YEAR = 32767;

year_month_day dateOf(const DateTime& t) {
  return year{t.year} / month{static_cast<unsigned>(t.month)} / day{static_cast<unsigned>(t.day)};
}

bool isDate(int y, int m, int d) {
  // The ranges come first because dateOf casts to unsigned and chrono's month and day hold only
  // small numbers; ok() then refuses days such as 30 February.
  return y >= 0 && y <= LAST_YEAR && m >= 1 && m <= 12 && d >= 1 && d <= 31 && dateOf({y, m, d}).ok();
}

double timeOfDay(const DateTime& t) {
  return t.hour * 3600.0 + t.minute * 60.0 + t.second;
}

}  // namespace

bool isLeapYear(int y) {
  return year{y}.is_leap();
}

bool isDateTime(const DateTime& t) {
  return isDate(t.year, t.month, t.day) && t.hour >= 0 && t.hour <= 23 && t.minute >= 0 && t.minute <= 59 &&
         t.second >= 0 && t.second < 60;
}

int weekdayOf(const DateTime& t) {
  return static_cast<int>(weekday{sys_days{dateOf(t)}}.iso_encoding());
}

double ROUND5(double x) {
  return std::floor(x * 100000 + 0.5) / 100000;
}

double secondsBetween(const DateTime& from, const DateTime& to) {
  const auto apart = sys_days{dateOf(to)} - sys_days{dateOf(from)};
  return static_cast<double>(apart.count()) * DAY + (timeOfDay(to) - timeOfDay(from));
}

bool momentAfter(const DateTime& from, double seconds, DateTime& result) {
  // Written as a negation so that NaN is refused too; the bound keeps the number of days within an
  // int.
  if (!(std::fabs(seconds) < LAST_YEAR * 366 * DAY)) return false;
  const double since = timeOfDay(from) + seconds;
  // Rounding down also serves negative seconds: 1 second before midnight is day -1 and 86399.
  // Rounding can lift rest to a full day, which is carried over below.
  double whole = std::floor(since / DAY), rest = ROUND5(since - whole * DAY);
  if (rest >= DAY) {
    rest -= DAY;
    whole++;
  }
  const sys_days at = sys_days{dateOf(from)} + days{static_cast<int>(whole)};
  if (at < sys_days{year{0} / 1 / 1} || at > sys_days{year{LAST_YEAR} / 12 / 31}) return false;
  const year_month_day date{at};
  const int second = static_cast<int>(rest);
  result = {static_cast<int>(date.year()),
            static_cast<int>(static_cast<unsigned>(date.month())),
            static_cast<int>(static_cast<unsigned>(date.day())),
            second / 3600,
            second / 60 % 60,
            ROUND5(rest - second / 60 * 60)};
  return true;
}

bool standardTime(int baseYear, const DateTime& t, double& result) {
  const DateTime base{baseYear};
  if (!isDateTime(base) || !isDateTime(t)) return false;
  DateTime rounded = t;
  // 59.999999 becomes 60 here, which isDateTime would refuse, so the check comes before;
  // secondsBetween simply adds it.
  rounded.second = ROUND5(t.second);
  result = secondsBetween(base, rounded);
  return true;
}

bool fromStandardTime(int baseYear, double standardTime, DateTime& result) {
  const DateTime base{baseYear};
  return isDateTime(base) && momentAfter(base, standardTime, result);
}

}  // namespace karst
