#pragma once

// Gregorian dates, days of 86,400 seconds, years 0 to 32767. Weekdays: 1 = Monday to 7 = Sunday.
namespace karst {

struct DateTime {
  int year = 1, month = 1, day = 1, hour = 0, minute = 0;
  double second = 0;
};

bool isLeapYear(int year);

// False for a day or time that doesn't exist; a second of 60 doesn't.
bool isDateTime(const DateTime& t);

int weekdayOf(const DateTime& t);

double ROUND5(double x);  // to 5 decimals, the precision of seconds

// Seconds from one valid moment to the other.
double secondsBetween(const DateTime& from, const DateTime& to);

// The moment so many seconds after `from`, to 5 decimals of a second; false beyond the years of the calendar.
bool momentAfter(const DateTime& from, double seconds, DateTime& result);

// Standard time values: seconds since the start of the base year, to 5 decimals. False when refused.
bool standardTime(int baseYear, const DateTime& t, double& result);
bool fromStandardTime(int baseYear, double standardTime, DateTime& result);

}  // namespace karst
