/*
 * Checks how names and number tuples are hashed, stored and found again, and how texts from
 * outside are turned into names. A name table starts empty and numbers its names from 1 in the
 * order of adding; a search returns that number, or 0 if the name is absent.
 */
#include <gtest/gtest.h>

#include <array>
#include <string>
#include <vector>

#include "tests/engine/test_host.h"

using namespace karst;

namespace {

TEST(NameTables, HashesOfTexts) {
  EXPECT_EQ(hashText("ABC", 67), 30);
  EXPECT_EQ(hashText("ABC", 137), 39);
  // The zero byte ends the text, so the X behind it does not change the hash.
  EXPECT_EQ(hashText(std::string_view("ABC\0X", 5), 67), 30);
}

// Similar tuples, such as routes from stores to customers for each product, are hashed without long probing.
TEST(NameTables, TuplesLieScattered) {
  // The 2000 * 24 * 15 = 720000 tuples fill about 45% of these slots.
  constexpr int size = 1600021;
  std::vector<bool> taken(size + 1);
  int tuples = 0, passed = 0;
  for (int customer = 1; customer <= 2000; ++customer)
    for (int store = 1; store <= 24; ++store)
      for (int product = 1; product <= 15; ++product, ++tuples) {
        int slot = hashIntegers(std::array{store, customer, product}, size);
        ASSERT_TRUE(slot >= 1 && slot <= size);
        // Walks on to a free slot and wraps from the last one to 1, as slots count from 1. The
        // limit keeps a badly scattering hash from making the test run very long.
        for (; taken[slot] && passed < 10 * tuples; ++passed) slot = slot < size ? slot + 1 : 1;
        taken[slot] = true;
      }
  EXPECT_LT(passed, tuples);
}

TEST(NameTables, NamesStayFoundWhileTheTableGrows) {
  test::Engine engine;
  KSTTYPE& ks = engine.ks;
  NameTable table{};
  EXPECT_EQ(findName(ks, table, "N1"), 0);
  for (int i = 1; i <= 5000; ++i) ASSERT_TRUE(addName(ks, table, "N" + std::to_string(i)));
  for (int i = 1; i <= 5000; ++i) ASSERT_EQ(findName(ks, table, "N" + std::to_string(i)), i);
  EXPECT_EQ(findName(ks, table, "n1"), 0);
  EXPECT_EQ(findName(ks, table, "N"), 0);

  // The same name once more, as member of another set.
  ASSERT_TRUE(addName(ks, table, "N7"));
  // Equal names keep separate numbers, and the range decides which of them is found.
  EXPECT_EQ(findNameBetween(ks, table, "N7", 1, 5000), 7);
  EXPECT_EQ(findNameBetween(ks, table, "N7", 5001, 5001), 5001);
  EXPECT_EQ(findNameBetween(ks, table, "N8", 5001, 5001), 0);

  const std::string longest(64, 'L');
  ASSERT_TRUE(addName(ks, table, longest + "X"));
  EXPECT_EQ(nameAt(ks, table, 5002), longest);
  release(ks, table);
  EXPECT_EQ(ks.blocks.free, ks.blocks.total);
}

// Dropping outer blanks does not count as a change; new capitals, underscores and prefixes do.
TEST(NameTables, TextsFromOutsideBecomeNames) {
  const struct {
    std::string text;
    bool prefixDigit;
    const char* name;
    bool changed;
  } cases[] = {
      {"abc-1", false, "ABC_1", true}, {"  ABC  ", false, "ABC", false},       {"1ST", true, "_1ST", true},
      {"1ST", false, "1ST", false},    {" New York", false, "NEW_YORK", true}, {"", true, "", false},
  };
  for (const auto& c : cases) {
    std::string name = c.text;
    EXPECT_EQ(makeValidName(name, c.prefixDigit), c.changed) << c.text;
    EXPECT_EQ(name, c.name);
  }
  // The text already has 64 characters, so the underscore in front pushes out the last X.
  std::string full = "1" + std::string(63, 'X');
  EXPECT_TRUE(makeValidName(full, true));
  EXPECT_EQ(full, "_1" + std::string(62, 'X'));
}

}  // namespace
