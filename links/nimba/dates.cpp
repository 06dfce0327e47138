// The calendar behind the date functions: Gregorian dates, days of 86,400 seconds, no time zones.
#include <atomic>
#include <chrono>
#include <cmath>
#include <ctime>

#include "links/nimba/nimba.h"

namespace {

using std::chrono::sys_days;
using std::chrono::year_month_day;

constexpr double kSecondsPerDay = 86400;
constexpr double kNoDate = -1e30;
constexpr int kLastYear = 32767;

std::atomic<int> baseDate{19000101};

struct DateTime {
  int year, month, day, hour, minute;
  double second;

  bool valid() const {
    return year >= 0 && year <= kLastYear && month >= 1 && day >= 1 &&
           year_month_day(std::chrono::year(year), std::chrono::month(month), std::chrono::day(day)).ok() &&
           hour >= 0 && hour < 24 && minute >= 0 && minute < 60 && second >= 0 && second < 60;
  }
  sys_days date() const {
    return year_month_day(std::chrono::year(year), std::chrono::month(month), std::chrono::day(day));
  }
  double secondOfDay() const { return hour * 3600.0 + minute * 60.0 + second; }
  int packedDate() const { return year * 10000 + month * 100 + day; }
  double packedTime() const { return hour * 10000 + minute * 100 + second; }
};

DateTime unpack(int date, double time) {
  if (!(time >= 0 && time < 1e6)) time = 999999;
  int hoursMinutes = static_cast<int>(time / 100);
  return {date / 10000,       date / 100 % 100,   date % 100,
          hoursMinutes / 100, hoursMinutes % 100, time - hoursMinutes * 100};
}

double secondsBetween(const DateTime& from, const DateTime& to) {
  return (to.date() - from.date()).count() * kSecondsPerDay + (to.secondOfDay() - from.secondOfDay());
}

// Days since the week's Monday.
int weekdayOf(sys_days date) {
  return int(std::chrono::weekday(date).iso_encoding()) - 1;
}

bool addSeconds(const DateTime& base, double seconds, DateTime& out) {
  double total = seconds + base.secondOfDay(), days = std::floor(total / kSecondsPerDay);
  if (!(std::fabs(days) < 366.0 * kLastYear)) return false;
  double rest = std::fmin(total - days * kSecondsPerDay, std::nextafter(kSecondsPerDay, 0));
  year_month_day date(base.date() + std::chrono::days(static_cast<int>(days)));
  int minutes = static_cast<int>(rest / 60);
  out = {int(date.year()), int(unsigned(date.month())), int(unsigned(date.day())), minutes / 60,
         minutes % 60,     rest - minutes * 60.0};
  return out.valid();
}

template <class T>
void give(T* to, T value) {
  if (to) *to = value;
}

DateTime now() {
  using namespace std::chrono;
  auto moment = system_clock::now();
  std::time_t whole = system_clock::to_time_t(moment);
  double fraction = duration<double>(moment - system_clock::from_time_t(whole)).count();
  std::tm local{};
  localtime_r(&whole, &local);
  double second = std::fmin(local.tm_sec, 59) + std::fmax(fraction, 0);
  return {local.tm_year + 1900, local.tm_mon + 1, local.tm_mday, local.tm_hour, local.tm_min, second};
}

}  // namespace

extern "C" {

int NBdateSetBaseDate(int year, int month, int day) {
  DateTime base{year, month, day, 0, 0, 0};
  if (!base.valid()) return NB_ERR_ARGUMENT;
  baseDate = base.packedDate();
  return 0;
}

int NBdateDiffSecs(int year1, int month1, int day1, int hour1, int minute1, double second1, int year2,
                   int month2, int day2, int hour2, int minute2, double second2, double* seconds) {
  DateTime from{year1, month1, day1, hour1, minute1, second1},
      to{year2, month2, day2, hour2, minute2, second2};
  if (!from.valid() || !to.valid()) return NB_ERR_ARGUMENT;
  give(seconds, secondsBetween(from, to));
  return 0;
}

int NBdateYmdhms(double seconds, int baseYear, int baseMonth, int baseDay, int baseHour, int baseMinute,
                 double baseSecond, int* year, int* month, int* day, int* hour, int* minute, double* second,
                 int* weekday) {
  DateTime base{baseYear, baseMonth, baseDay, baseHour, baseMinute, baseSecond}, t;
  if (!base.valid() || !addSeconds(base, seconds, t)) return NB_ERR_ARGUMENT;
  give(year, t.year), give(month, t.month), give(day, t.day);
  give(hour, t.hour), give(minute, t.minute), give(second, t.second);
  give(weekday, weekdayOf(t.date()));
  return 0;
}

int NBdateToday(int* year, int* month, int* day, int* hour, int* minute, double* second, int* weekday) {
  DateTime t = now();
  give(year, t.year), give(month, t.month), give(day, t.day);
  give(hour, t.hour), give(minute, t.minute), give(second, t.second);
  give(weekday, weekdayOf(t.date()));
  return 0;
}

int NBdateNow(int* date, double* time) {
  DateTime t = now();
  give(date, t.packedDate());
  give(time, t.packedTime());
  return 0;
}

int NBdateIsLeapYear(int year) {
  return (year % 4 == 0 && year % 100 != 0) || year % 400 == 0;
}

double NBdateScalarSec(int date, double time) {
  DateTime t = unpack(date, time);
  return t.valid() ? secondsBetween(unpack(baseDate, 0), t) : kNoDate;
}

double NBdateScalarHour(int date, double time) {
  double seconds = NBdateScalarSec(date, time);
  return seconds == kNoDate ? kNoDate : seconds / 3600;
}

int NBdateScalarSecInverse(double seconds, int* date, double* time) {
  DateTime t;
  if (!addSeconds(unpack(baseDate, 0), seconds, t)) return NB_ERR_ARGUMENT;
  give(date, t.packedDate());
  give(time, t.packedTime());
  return 0;
}

int NBdateScalarHourInverse(double hours, int* date, double* time) {
  return NBdateScalarSecInverse(hours * 3600, date, time);
}

int NBdateIsValidDate(int date) {
  return unpack(date, 0).valid();
}
int NBdateIsValidTime(double time) {
  return unpack(20000101, time).valid();
}
int NBdateDayOfWeek(int date) {
  return NBdateIsValidDate(date) ? weekdayOf(unpack(date, 0).date()) : -1;
}
int NBdateYear(int date) {
  return unpack(date, 0).year;
}
int NBdateMonth(int date) {
  return unpack(date, 0).month;
}
int NBdateDay(int date) {
  return unpack(date, 0).day;
}
int NBdateHour(double time) {
  return unpack(0, time).hour;
}
int NBdateMinute(double time) {
  return unpack(0, time).minute;
}
double NBdateSecond(double time) {
  return unpack(0, time).second;
}

int NBdateMakeDate(int year, int month, int day) {
  DateTime t{year, month, day, 0, 0, 0};
  return t.valid() ? t.packedDate() : 0;
}

double NBdateMakeTime(int hour, int minute, double second) {
  DateTime t{2000, 1, 1, hour, minute, second};
  return t.valid() ? t.packedTime() : kNoDate;
}
}
