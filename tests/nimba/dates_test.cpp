/*
 * Takes dates to seconds since the start of 1900 and back, and checks that impossible dates and
 * seconds out of reach are refused. Those calls get their reference date as arguments. The packed
 * calls do not, so NBdateSetBaseDate has to run before them.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <tuple>

#include "links/nimba/nimba.h"

namespace {

double secondsSince1900(int y, int m, int d, int h = 0, int min = 0, double s = 0) {
  double seconds = -1;
  EXPECT_EQ(0, NBdateDiffSecs(1900, 1, 1, 0, 0, 0, y, m, d, h, min, s, &seconds));
  return seconds;
}

TEST(Dates, SecondsAndDatesAreInverse) {
  struct Case {
    int year, month, day, hour, minute;
    double second, seconds;
    int weekday;  // 0 = Monday
  };
  // By hand: 1 March 1900 is 31 + 28 = 59 days after 1 January, and 59 mod 7 = 3 is a Thursday, as
  // day 0 was a Monday. The last case lies before the reference, so its seconds are negative.
  const Case cases[] = {
      {1900, 1, 1, 0, 0, 0, 0, 0},
      {1900, 3, 1, 0, 0, 0, 59 * 86400.0, 3},  // 1900 had no leap day
      {2000, 2, 29, 12, 30, 15.25, 36583 * 86400.0 + 45015.25, 1},
      {2026, 12, 25, 23, 59, 59.5, 46379 * 86400.0 + 86399.5, 4},
      {1899, 12, 31, 23, 0, 0, -3600, 6},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.year);
    EXPECT_DOUBLE_EQ(c.seconds, secondsSince1900(c.year, c.month, c.day, c.hour, c.minute, c.second));
    int y, m, d, h, min, weekday;
    double s;
    ASSERT_EQ(0, NBdateYmdhms(c.seconds, 1900, 1, 1, 0, 0, 0, &y, &m, &d, &h, &min, &s, &weekday));
    EXPECT_EQ(std::tuple(c.year, c.month, c.day, c.hour, c.minute), std::tuple(y, m, d, h, min));
    EXPECT_DOUBLE_EQ(c.second, s);
    EXPECT_EQ(c.weekday, weekday);
  }
}

TEST(Dates, RefuseWhatIsNoDate) {
  double seconds;
  EXPECT_NE(0, NBdateDiffSecs(1900, 1, 1, 0, 0, 0, 1900, 2, 29, 0, 0, 0, &seconds));
  EXPECT_NE(0, NBdateDiffSecs(1900, 1, 1, 0, 0, 0, 2000, 1, 1, 24, 0, 0, &seconds));
  EXPECT_NE(0, NBdateDiffSecs(1900, 1, 1, 0, 0, 0, 2000, -1, 1, 0, 0, 0, &seconds));
  int y, m, d, h, min, weekday;
  for (double far : {1e300, -1e15, std::nan("")})
    EXPECT_NE(0, NBdateYmdhms(far, 1900, 1, 1, 0, 0, 0, &y, &m, &d, &h, &min, &seconds, &weekday));
}

TEST(Dates, PackedDatesCountFromTheBaseDate) {
  ASSERT_EQ(0, NBdateSetBaseDate(2000, 1, 1));
  // 29 February is 31 + 28 = 59 days after the base date, and 12:30:15.25 is 43200 + 1800 + 15.25
  // seconds.
  double seconds = NBdateScalarSec(20000229, 123015.25), time;
  EXPECT_DOUBLE_EQ(59 * 86400 + 45015.25, seconds);
  int date;
  ASSERT_EQ(0, NBdateScalarSecInverse(seconds, &date, &time));
  EXPECT_EQ(20000229, date);
  EXPECT_DOUBLE_EQ(123015.25, time);
  // Here 0 means no: 2001 has no 29 February, and 126000 would be minute 60.
  EXPECT_EQ(0, NBdateIsValidDate(20010229));
  EXPECT_EQ(0, NBdateIsValidTime(126000));
}

}  // namespace
