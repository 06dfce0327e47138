#include <gtest/gtest.h>

#include <array>
#include <string>

#include "tests/engine/test_host.h"

using namespace karst;

namespace {

TEST(NameTables, HashesOfTextsAndIntegers) {
  EXPECT_EQ(TXTHASH("ABC", 67), 30);
  EXPECT_EQ(TXTHASH("ABC", 137), 39);
  EXPECT_EQ(TXTHASH(std::string_view("ABC\0X", 5), 67), 30);
  EXPECT_EQ(INTHASH({}, 101), 1);
  EXPECT_EQ(INTHASH(std::array{-1}, 101), 72);
  EXPECT_EQ(INTHASH(std::array{1, 2}, 101), 96);
}

TEST(NameTables, NamesStayFoundWhileTheTableGrows) {
  test::Engine engine;
  KSTTYPE& ks = engine.ks;
  NameTable table{};
  EXPECT_EQ(NAMFIND(ks, table, "N1"), 0);
  for (int i = 1; i <= 5000; ++i) ASSERT_TRUE(NAMADD(ks, table, "N" + std::to_string(i)));
  for (int i = 1; i <= 5000; ++i) ASSERT_EQ(NAMFIND(ks, table, "N" + std::to_string(i)), i);
  EXPECT_EQ(NAMFIND(ks, table, "n1"), 0);
  EXPECT_EQ(NAMFIND(ks, table, "N"), 0);

  // The same name once more, as member of another set.
  ASSERT_TRUE(NAMADD(ks, table, "N7"));
  EXPECT_EQ(NAMFINDR(ks, table, "N7", 1, 5000), 7);
  EXPECT_EQ(NAMFINDR(ks, table, "N7", 5001, 5001), 5001);
  EXPECT_EQ(NAMFINDR(ks, table, "N8", 5001, 5001), 0);

  const std::string longest(64, 'L');
  ASSERT_TRUE(NAMADD(ks, table, longest + "X"));
  EXPECT_EQ(NAMGET(ks, table, 5002), longest);
  release(ks, table);
  EXPECT_EQ(ks.blocks.free, ks.blocks.total);
}

}  // namespace
