#include "engine/kernel/member_range.h"

#include <gtest/gtest.h>

using karst::MemberRange;

TEST(MemberRange, NamesBetweenTwoEnds) {
  const struct {
    const char *first, *last;
    int count;
    const char* names;  // the first ones
  } cases[] = {
      {"FRI", "MON", 4, "FRI SAT SUN MON"},
      {"MON", "mon", 1, "MON"},
      {"NOV", "FEB", 4, "NOV DEC JAN FEB"},
      {"a", "c", 3, "A B C"},
      {"C", "A", 0, ""},
      {"jan2019", "mar2020", 15, "JAN2019 FEB2019"},
      {"DEC0999", "JAN1000", 2, "DEC0999 JAN1000"},
      {"X3", "X1", 3, "X3 X2 X1"},
      {"X01", "X03", 3, "X1 X2 X3"},
      {"1", "12", 12, "1 2 3"},
      {"A1", "B3", 0, ""},
      {"AB", "CD", 0, ""},
      {"Abc", "ABC", 1, "ABC"},
      {"X1", "X2000000000", 0, ""},
      {"X1", "X99999999999999999999", 0, ""},
  };
  for (const auto& c : cases) {
    const MemberRange range(c.first, c.last);
    EXPECT_EQ(range.count(), c.count) << c.first << ".." << c.last;
    std::string names;
    for (int i = 1; i <= range.count() && names.size() < std::string(c.names).size(); ++i)
      names += (i > 1 ? " " : "") + range.name(i);
    EXPECT_EQ(names, c.names);
  }
}
