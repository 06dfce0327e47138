/*
 * Checks the conversion of numbers to text: fields of fixed width for reports, free text of the
 * shortest useful length, and output through templates that the user supplies. The expected texts
 * fix each blank, sign and exponent digit. What does not fit or is not allowed has its own result:
 * asterisks in the fixed fields, an empty text for a refused template.
 */
#include "engine/kernel/number_text.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

using namespace karst;

namespace {

constexpr double ENDLESS = std::numeric_limits<double>::infinity();
constexpr double NOT_A_NUMBER = std::numeric_limits<double>::quiet_NaN();

// Rounding comes before the choice of form: 0.09999999996 becomes 0.1000000 without an exponent,
// while 9999999.6 becomes 10000000, too long for 7 digits, and gets one. Aligned fields leave four
// blanks where an exponent would stand, so that the points line up. Values within the tolerance of
// 1e-9, and those that are not numbers, print as zero.
TEST(NumberText, ReportFieldShowsSignificantDigits) {
  struct {
    double value;
    int width, digits;
    bool aligned;
    const char* text;
  } const cases[] = {
      {1234.5678, 15, 7, false, "       1234.568"},
      {1234.5678, 15, 7, true, "   1234.568    "},
      {0.05, 15, 7, false, "  0.5000000E-01"},
      {0.05, 15, 7, true, "  0.5000000E-01"},
      {12345678, 15, 7, true, "  0.1234568E+08"},
      {-0.05, 14, 7, true, "-0.5000000E-01"},
      {-1234.5678, 14, 7, true, " -1234.568    "},
      {9, 16, 7, true, "    9.000000    "},
      {0.5, 16, 7, true, "   0.5000000    "},
      {0.09999999996, 16, 7, true, "   0.1000000    "},
      {9999999.6, 16, 7, true, "   0.1000000E+08"},
      {9999999.4, 16, 7, true, "    9999999.    "},
      {-5e-10, 16, 7, true, "    0.000000    "},
      {NOT_A_NUMBER, 16, 7, true, "    0.000000    "},
      {1.0 / 3, 24, 17, false, "     0.33333333333333331"},
      {7, 10, 1, true, "    7.    "},
      {1e150, 20, 7, false, "      0.1000000E+151"},
  };
  for (const auto& c : cases)
    EXPECT_EQ(reportField(c.value, c.width, c.digits, 1e-9, c.aligned), c.text)
        << c.value << " in " << c.width;
  // Seven digits need 14 columns: a sign, "0.", the digits and four for the exponent.
  EXPECT_FALSE(reportField(1, 13, 7, 1e-9, false)) << "one column short of sign, point and exponent";
}

// A field gives up its leading zero before it overflows, so 0.25 fits three columns as .25. A
// negative value that rounds to zero loses its sign.
TEST(NumberText, FixedFieldsFillWithAsterisksWhenTheyOverflow) {
  EXPECT_EQ(integerField(-42, 6), "   -42");
  EXPECT_EQ(integerField(1000000000, 9), "*********");
  EXPECT_EQ(fixedField(2.346, 8, 2), "    2.35");
  EXPECT_EQ(fixedField(-0.001, 6, 2), "  0.00");
  EXPECT_EQ(fixedField(0.25, 3, 2), ".25");
  EXPECT_EQ(fixedField(1234.5, 6, 2), "******");
  EXPECT_EQ(exponentField(0, 16, 5), "     0.00000E+00");
  EXPECT_EQ(exponentField(3e-6, 16, 5), "     0.30000E-05");
  EXPECT_EQ(exponentField(-12.5, 16, 5), "    -0.12500E+02");
  EXPECT_EQ(generalField(5e-6, 16, 8), "  0.50000000E-05");
  EXPECT_EQ(generalField(200000, 16, 8), "   200000.00    ");
  EXPECT_EQ(generalField(123456, 9, 6), "*********");
  EXPECT_EQ(generalField(-ENDLESS, 16, 8), "       -Infinity");
}

// Four blanks replace each E+00, so the columns behind it keep their places. The lower-case
// exponent stays.
TEST(NumberText, ZeroExponentsVanishFromALine) {
  std::string line = "1.5E+00 1.5E+01 1.5e+00 2E+00";
  blankZeroExponents(line);
  EXPECT_EQ(line, "1.5     1.5E+01 1.5e+00 2    ");
}

TEST(NumberText, FreeTextIsShortWithThreeDigitExponents) {
  EXPECT_EQ(numberText(-0.0), "0");
  EXPECT_EQ(numberText(0.1), "0.1");
  EXPECT_EQ(numberText(8.2), "8.2");
  EXPECT_EQ(numberText(1234567890123456), "1234567890123456");
  EXPECT_EQ(numberText(2e15), "2000000000000000");
  EXPECT_EQ(numberText(1.0 / 3), "0.3333333333333333");
  EXPECT_EQ(numberText(1e20), "1e+020");
  EXPECT_EQ(numberText(-2.5e-300), "-2.5e-300");
  // The field is 24 columns wide and drops the sign.
  EXPECT_EQ(magnitudeField(-3.5), std::string(21, ' ') + "3.5");
  EXPECT_EQ(magnitudeField(123456789012345678.0), "  1.234567890123457e+017");
  EXPECT_EQ(digitsOf(-45), "45");
  EXPECT_EQ(versionText("KARST", {18, 0, 0, 56}, "8 Nov 2019 "), "KARST 18.0.0.56 (8 Nov 2019 )");
}

// Width and precision may have two digits at most, and stars, %n, text conversions and characters
// around the template are refused. The check for a valid template must agree with the formatting,
// which answers a refused one with an empty text.
TEST(NumberText, TemplatesFormatNumbersAndTexts) {
  struct {
    const char* format;
    double value;
    const char* text;
  } const numbers[] = {
      {"%8.3f", 3.14159, "   3.142"},
      {"%-8.2fx", 1, ""},
      {"%-8.2F", 1, "1.00    "},
      {"%12.2e", 1500, "   1.50e+003"},
      {"%08.2f", -2.5, "-0002.50"},
      {"%+G", 1e20, "+1E+020"},
      {"%.0f", -0.0, "0"},
      {"%5.2s", 1, ""},
      {"%123.1f", 1, ""},
      {"%.123f", 1, ""},
      {"%8.3", 1, ""},
      {"8.3f", 1, ""},
      {"%n", 1, ""},
      {"%*f", 1, ""},
  };
  for (const auto& c : numbers) {
    EXPECT_EQ(formatNumber(c.format, c.value), c.text) << c.format;
    EXPECT_EQ(isNumberFormat(c.format, true), *c.text != 0) << c.format;
  }
  // Sign, 309 digits before the point, the point and 99 behind it: the longest results need 410
  // characters.
  EXPECT_EQ(formatNumber("%.99f", -1e308).size(), 1 + 309 + 1 + 99u);
  EXPECT_EQ(formatText("%5s", "ab"), "   ab");
  EXPECT_EQ(formatText("%-5.1S", "ab"), "a    ");
  EXPECT_FALSE(isNumberFormat("%5f", false));
}

}  // namespace
