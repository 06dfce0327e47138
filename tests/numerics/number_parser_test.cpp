/*
 * Checks how parseLeadingNumber reads the number at the start of a text: its value, the characters
 * it takes and what kind of end it meets.
 */
#include "numerics/number_parser.h"

#include <gtest/gtest.h>

using namespace karst;

namespace {

TEST(NumberParser, EndWhereTheirItemEnds) {
  using enum NumberEnd;
  // An exponent mark without digits is not taken, so "2e" has length 1. Without a number, value
  // and length are 0.
  const struct {
    const char* text;
    double value;
    std::size_t length;
    NumberEnd end;
  } cases[] = {
      {"12.5E+2 x", 1250, 7, Item},  {"- .5,x", -0.5, 4, Item}, {"5.;", 5, 2, Item},
      {"5~!note", 5, 1, Item},       {"5;6", 5, 1, Other},      {"2e", 2, 1, Other},
      {"1D2", 1, 1, Other},          {"5-", 5, 1, Other},       {"1..5", 1, 2, Other},
      {"--5", 0, 0, Other},          {".", 0, 0, Other},        {"-12.500-112.500", -12.5, 7, Column},
      {"2024-01-31", 2024, 4, Sign}, {"0.1+101", 0.1, 3, Sign}, {"-1e999", -LARGEST_NUMBER, 6, Item},
      {"1e-999", 0, 6, Item},
  };
  for (const auto& c : cases) {
    const ParsedNumber parsed = parseLeadingNumber(c.text);
    EXPECT_EQ(parsed.value, c.value) << c.text;
    EXPECT_EQ(parsed.length, c.length) << c.text;
    EXPECT_EQ(parsed.end, c.end) << c.text;
  }
  // With false, the exponent stays unread and only the 3 is taken.
  EXPECT_EQ(parseLeadingNumber("3E5", false).length, 1) << "in the row syntax";
}

}  // namespace
