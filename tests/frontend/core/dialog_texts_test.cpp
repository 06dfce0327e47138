/*
 * Checks how typed text becomes numbers, name lists and an edited field, and how values are
 * recorded. The tests of typed text call free functions with tables of cases, so the order of the
 * cases doesn't matter. Only the last test has state: its object takes entries between start() and
 * end().
 */
#include <gtest/gtest.h>

#include "frontend/core/number_fields.h"
#include "frontend/core/object_list.h"
#include "frontend/core/recorded_values.h"

namespace karst {
namespace {

TEST(NumberFields, TakeNumbersAndWordsForNone) {
  // An empty optional means that the text is refused. Blanks may stand before a number but not
  // behind it, while the word for none may have both. 2147483648 is one more than an int holds, so
  // only the real field takes it; reals end at 1e200 either way.
  const struct {
    const char* text;
    std::optional<int> integer;
    std::optional<double> real;
  } cases[] = {
      {"", 0, 0},        {" none ", 0, 0},       {"Non", 0, 0},
      {"NONE1", {}, {}}, {"12", 12, 12},         {" -3", -3, -3},
      {"12abc", {}, {}}, {"12 ", {}, {}},        {"2.5", {}, 2.5},
      {"1e3", {}, 1000}, {"-1e200", {}, -1e200}, {"1e201", {}, {}},
      {"nan", {}, {}},   {"inf", {}, {}},        {"2147483648", {}, 2147483648.0},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(readIntegerField(c.text), c.integer) << c.text;
    EXPECT_EQ(readRealField(c.text), c.real) << c.text;
  }
}

TEST(NumberFields, AStoredValueWithMoreDigitsIsTheSame) {
  // A difference of 5e-11 at 1 is ignored, one of 2e-10 is not. The order of the arguments
  // matters: 1e-11 against 0 is the same, 0 against 1e-11 differs.
  EXPECT_FALSE(valuesDiffer(1, 1.00000000005));
  EXPECT_TRUE(valuesDiffer(1, 1.0000000002));
  EXPECT_FALSE(valuesDiffer(1e-11, 0));
  EXPECT_TRUE(valuesDiffer(0, 1e-11));
  EXPECT_TRUE(valuesDiffer(1, -1));
}

TEST(ObjectLists, HaveNamesInGroups) {
  // groupStarts has one entry more than there are groups, the last being the number of names: "A::
  // B" gives {0, 1, 2}, the groups 0 to 1 and 1 to 2. Without a group only the 0 remains.
  const struct {
    const char *typed, *text;
    QStringList names;
    std::vector<int> groupStarts;
  } cases[] = {
      {"", "*", {"*"}, {0, 1}},
      {"X( 1, 2 )   Y", "X(1,2) Y", {"X(1,2)", "Y"}, {0, 2}},
      {"A:: B", "A: B", {"A", "B"}, {0, 1, 2}},
      {"A B : C", "A B : C", {"A", "B", "C"}, {0, 2, 3}},
      {"A) B", "A) B", {"A)", "B"}, {0, 2}},
      {" : ", "", {}, {0}},
  };
  for (const auto& c : cases) {
    const ObjectList list = readObjectList(c.typed);
    EXPECT_EQ(list.text, c.text) << c.typed;
    EXPECT_EQ(list.names, c.names) << c.typed;
    EXPECT_EQ(list.groupStarts, c.groupStarts) << c.typed;
  }
  EXPECT_EQ(readLabels("a: b :c"), QStringList({"a", "b", "c"}));
}

TEST(ObjectLists, TakeAChosenNameWhereTheCaretWas) {
  // The name replaces what lies between start and end, and the caret goes behind the blank that
  // follows it. In "A B" with the caret at 1, a blank is added before Y and the old one is used
  // behind it, so the caret lands at 4.
  const struct {
    const char* text;
    int start, end;
    const char* result;
    int caret;
  } cases[] = {{"", 0, 0, "Y ", 2},
               {"X ", 2, 2, "X Y ", 4},
               {"X", 1, 1, "X Y ", 4},
               {"X", 0, 1, "Y ", 2},
               {"A B", 1, 1, "A Y B", 4}};
  for (const auto& c : cases) {
    int caret = 0;
    EXPECT_EQ(insertName(c.text, c.start, c.end, "Y", caret), c.result) << c.text;
    EXPECT_EQ(caret, c.caret) << c.text;
  }
}

TEST(RecordedValues, KeepNamesAndNumbersInTheirOrder) {
  RecordedValues values;
  // An entry added before start() is dropped, not kept for later.
  values.add("BEFORE", 1, 1);
  EXPECT_EQ(values.count(), 0) << "nobody wants it";
  values.start();
  for (int i = 0; i < 1000; ++i) EXPECT_TRUE(values.add("X" + std::to_string(i), i, -i));
  ASSERT_EQ(values.count(), 1000);
  EXPECT_EQ(values.name(0), "X0");
  EXPECT_EQ(values.name(999), "X999");
  EXPECT_EQ(values.duals()[999], -999);
  values.end();
  EXPECT_EQ(values.count(), 0);
}

}  // namespace
}  // namespace karst
