/*
 * Checks the conversion between calendar dates and seconds counted from the start of a base year,
 * in both directions, including rounding and refusals.
 */
#include "numerics/calendar.h"

#include <gtest/gtest.h>

namespace karst {

TEST(Calendar, StandardTimeGoesThereAndBack) {
  double t = 0;
  ASSERT_TRUE(standardTime(1900, {2000, 2, 29, 23, 59, 59.25}, t));
  // 36583 days lie between 1 January 1900 and 29 February 2000: 36524 up to the year 2000 and 59
  // more.
  EXPECT_EQ(t, (73049.0 - 36466) * 86400 + 86399.25);
  DateTime back;
  for (double shift : {0.0, 0.25, 0.75, -1e9, 1e10}) {
    double again = 0;
    ASSERT_TRUE(fromStandardTime(1900, t + shift, back));
    ASSERT_TRUE(standardTime(1900, back, again));
    EXPECT_NEAR(again, t + shift, 1e-5);
  }
  ASSERT_TRUE(fromStandardTime(1900, t + 0.749996, back));  // rounds up into the next day
  EXPECT_EQ(std::make_tuple(back.month, back.day, back.hour, back.minute, back.second),
            std::make_tuple(3, 1, 0, 0, 0.0));
  EXPECT_EQ(weekdayOf(back), 3);

  double carried = 0;
  ASSERT_TRUE(standardTime(1900, {1900, 1, 1, 0, 0, 59.999996}, carried));
  EXPECT_EQ(carried, 60);
}

TEST(Calendar, RefusesWhatDoesNotExist) {
  double t = 7;
  for (const DateTime& wrong :
       {DateTime{1900, 2, 29}, DateTime{2000, 13, 1}, DateTime{2000, 4, 31}, DateTime{2000, 1, 1, 24},
        DateTime{2000, 1, 1, 0, 0, 60}, DateTime{32768, 1, 1}})
    EXPECT_FALSE(standardTime(1900, wrong, t));
  // A refused date leaves the output as it was.
  EXPECT_EQ(t, 7);
  DateTime back;
  // 1e12 seconds are over 31,000 years, which passes the year 32767; -1e11 leads back beyond year
  // 1.
  for (double far : {1e300, -1e300, 1e12, -1e11}) EXPECT_FALSE(fromStandardTime(1900, far, back));
}

}  // namespace karst
