// The date functions of the interface; the calendar itself is in numerics.
#include <atomic>
#include <chrono>
#include <cmath>
#include <ctime>

#include "links/nimba/data_output.h"
#include "numerics/calendar.h"

namespace {

using karst::DateTime;
using karst::isDateTime;
using karst::nimba::give;

// Stands for an invalid date or time where a double is returned. NBdateScalarHour compares with it
// exactly, so it has to be passed on unchanged.
constexpr double NO_DATE = -1e30;

// The day from which the scalar functions count, packed like every date here and shared by the
// whole process, not kept per model.
std::atomic<int> baseDate{19000101};

// 15 March 2024 becomes 20240315, so packed dates with positive years sort in calendar order.
int packedDate(const DateTime& t) {
  return t.year * 10000 + t.month * 100 + t.day;
}
// 13:45:30.5 becomes 134530.5; the fraction of the second is kept.
double packedTime(const DateTime& t) {
  return t.hour * 10000 + t.minute * 100 + t.second;
}

// An invalid time unpacks to an hour beyond the day.
DateTime unpack(int date, double time) {
  // Written as a negation so that NaN fails too, which also keeps the cast below within the range
  // of int. The replacement unpacks to hour 99.
  if (!(time >= 0 && time < 1e6)) time = 999999;
  int hoursMinutes = static_cast<int>(time / 100);
  // For 134530.5, `hoursMinutes` is 1345, which gives hour 13, minute 45 and, from 134530.5 -
  // 134500, second 30.5.
  return {date / 10000,       date / 100 % 100,   date % 100,
          hoursMinutes / 100, hoursMinutes % 100, time - hoursMinutes * 100};
}

// Days since the week's Monday.
int weekday(const DateTime& t) {
  return karst::weekdayOf(t) - 1;
}

void give(const DateTime& t, int* year, int* month, int* day, int* hour, int* minute, double* second,
          int* dayOfWeek) {
  give(year, t.year), give(month, t.month), give(day, t.day);
  give(hour, t.hour), give(minute, t.minute), give(second, t.second);
  give(dayOfWeek, weekday(t));
}

DateTime now() {
  using namespace std::chrono;
  auto moment = system_clock::now();
  std::time_t whole = system_clock::to_time_t(moment);
  // The conversion to whole seconds may round up, which would make this fraction negative; the
  // fmax below turns that into 0.
  double fraction = duration<double>(moment - system_clock::from_time_t(whole)).count();
  std::tm local{};
  localtime_r(&whole, &local);
  // A leap second, 60 in `tm_sec`, counts as 59 so that the sum stays below 60.
  double second = std::fmin(local.tm_sec, 59) + std::fmax(fraction, 0);
  return {local.tm_year + 1900, local.tm_mon + 1, local.tm_mday, local.tm_hour, local.tm_min, second};
}

}  // namespace

extern "C" {

int NBdateSetBaseDate(int year, int month, int day) {
  DateTime base{year, month, day, 0, 0, 0};
  // A date that is rejected leaves the earlier base in force.
  if (!isDateTime(base)) return NB_ERR_ARGUMENT;
  baseDate = packedDate(base);
  return 0;
}

int NBdateDiffSecs(int year1, int month1, int day1, int hour1, int minute1, double second1, int year2,
                   int month2, int day2, int hour2, int minute2, double second2, double* seconds) {
  DateTime from{year1, month1, day1, hour1, minute1, second1},
      to{year2, month2, day2, hour2, minute2, second2};
  if (!isDateTime(from) || !isDateTime(to)) return NB_ERR_ARGUMENT;
  give(seconds, karst::secondsBetween(from, to));
  return 0;
}

int NBdateYmdhms(double seconds, int baseYear, int baseMonth, int baseDay, int baseHour, int baseMinute,
                 double baseSecond, int* year, int* month, int* day, int* hour, int* minute, double* second,
                 int* weekday) {
  DateTime base{baseYear, baseMonth, baseDay, baseHour, baseMinute, baseSecond}, t;
  // The outputs are written only after both checks, so they keep their content on an error.
  if (!isDateTime(base) || !karst::momentAfter(base, seconds, t)) return NB_ERR_ARGUMENT;
  give(t, year, month, day, hour, minute, second, weekday);
  return 0;
}

int NBdateToday(int* year, int* month, int* day, int* hour, int* minute, double* second, int* weekday) {
  give(now(), year, month, day, hour, minute, second, weekday);
  return 0;
}

int NBdateNow(int* date, double* time) {
  DateTime t = now();
  give(date, packedDate(t));
  give(time, packedTime(t));
  return 0;
}

int NBdateIsLeapYear(int year) {
  return karst::isLeapYear(year);
}

double NBdateScalarSec(int date, double time) {
  DateTime t = unpack(date, time);
  // The base counts from midnight. With base 19000101, the date 19000102 and the time 10000 (one
  // o'clock) give 86400 + 3600 = 90000.
  return isDateTime(t) ? karst::secondsBetween(unpack(baseDate, 0), t) : NO_DATE;
}

double NBdateScalarHour(int date, double time) {
  double seconds = NBdateScalarSec(date, time);
  // The test comes before the division, since NO_DATE / 3600 would no longer be recognisable as
  // NO_DATE.
  return seconds == NO_DATE ? NO_DATE : seconds / 3600;
}

int NBdateScalarSecInverse(double seconds, int* date, double* time) {
  DateTime t;
  // Undoes NBdateScalarSec only if the base date hasn't been changed between the two calls.
  if (!karst::momentAfter(unpack(baseDate, 0), seconds, t)) return NB_ERR_ARGUMENT;
  give(date, packedDate(t));
  give(time, packedTime(t));
  return 0;
}

int NBdateScalarHourInverse(double hours, int* date, double* time) {
  return NBdateScalarSecInverse(hours * 3600, date, time);
}

int NBdateIsValidDate(int date) {
  // Midnight is a valid time, so the date alone decides.
  return isDateTime(unpack(date, 0));
}
int NBdateIsValidTime(double time) {
  // Any valid day would do here; the time alone decides.
  return isDateTime(unpack(20000101, time));
}
int NBdateDayOfWeek(int date) {
  // 0 is Monday, so an invalid date needs a negative answer.
  return NBdateIsValidDate(date) ? weekday(unpack(date, 0)) : -1;
}
int NBdateYear(int date) {
  // This and the next two functions only split the digits, without a check: 20241399 still gives
  // 2024, 13 and 99.
  return unpack(date, 0).year;
}
int NBdateMonth(int date) {
  return unpack(date, 0).month;
}
int NBdateDay(int date) {
  return unpack(date, 0).day;
}
int NBdateHour(double time) {
  // An invalid time gives 99 here, since it is unpacked as 999999.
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
  // 0 can't be mistaken for a date, because its month and day would be 0.
  return isDateTime(t) ? packedDate(t) : 0;
}

double NBdateMakeTime(int hour, int minute, double second) {
  DateTime t{2000, 1, 1, hour, minute, second};
  return isDateTime(t) ? packedTime(t) : NO_DATE;
}
}
