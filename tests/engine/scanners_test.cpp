/*
 * Tests the functions that read numbers, integers, names and single characters from a text at a
 * cursor. The cursor is passed by reference and moves behind what was read, so calls can follow
 * one another. How a text is read also depends on modes in `ks`, and some functions leave counts
 * or the current line there.
 */
#include <gtest/gtest.h>

#include <string>

#include "engine/compiler/compiler.h"
#include "tests/engine/test_host.h"

using namespace karst;

namespace {

class Scanners : public testing::Test {
 protected:
  test::Engine engine;
  KSTTYPE& ks = engine.ks;
};

TEST_F(Scanners, Numbers) {
  // A failed scan gives 0 and leaves the cursor alone. "2E+" yields 2 and stops before the E; in
  // row syntax "3E5" does so too, leaving E5 to be read as a name.
  const struct {
    const char* text;
    double value;
    int cursor;
    int rowSyntax = 0;
  } cases[] = {
      {"  20X", 20, 4},    {"-5", 0, 0},    {"1.5e2", 150, 5}, {"12.", 12, 3},   {".5", 0.5, 2},
      {".", 0, 0},         {"1..5", 0, 0},  {"1.2.3", 0, 0},   {"2E+", 2, 1},    {"0.1e-5)", 1e-6, 6},
      {"1E400", 1e307, 5}, {"0E400", 0, 5}, {"1E-400", 0, 6},  {"3E5", 3, 1, 1}, {"", 0, 0},
  };
  for (const auto& c : cases) {
    ks.model.rowSyntax = c.rowSyntax;
    int cursor = 0;
    double value;
    EXPECT_EQ(scanNumber(ks, c.text, cursor, value), c.cursor > 0) << c.text;
    EXPECT_EQ(value, c.value) << c.text;
    EXPECT_EQ(cursor, c.cursor) << c.text;
  }
  // Only 1E400, cut to 1e307, counts; 0E400 and 1E-400 simply become 0.
  EXPECT_EQ(ks.reader.truncatedNumbers, 1);
}

// Digits are taken while the value stays within 2147483640, so 2147483641 stops after nine digits
// and leaves the last 1 unread.
TEST_F(Scanners, Integers) {
  const struct {
    const char* text;
    int value, cursor;
  } cases[] = {{"2147483640", 2147483640, 10}, {"2147483641", 214748364, 9}, {" 12a", 12, 3}, {"a", 0, 0}};
  for (const auto& c : cases) {
    int cursor = 0, value;
    EXPECT_EQ(scanInteger(c.text, cursor, value), c.cursor > 0) << c.text;
    EXPECT_EQ(value, c.value) << c.text;
    EXPECT_EQ(cursor, c.cursor) << c.text;
  }
}

TEST_F(Scanners, Names) {
  std::string name;
  int cursor = 0;
  EXPECT_TRUE(scanName(ks, "  x_1+y", cursor, name));
  EXPECT_EQ(name, "X_1");
  EXPECT_EQ(cursor, 5);
  EXPECT_FALSE(scanName(ks, "  x_1+y", cursor, name));

  cursor = 0;
  EXPECT_FALSE(scanName(ks, "2B", cursor, name));
  // Only names of members may begin with a digit.
  ks.run.scansMemberNames = true;
  EXPECT_TRUE(scanName(ks, "2B", cursor, name));
  EXPECT_EQ(name, "2B");

  cursor = 0;
  EXPECT_TRUE(scanName(ks, std::string(70, 'a'), cursor, name));
  EXPECT_EQ(cursor, 70);  // too long for a name, but not two of them
}

// The marker's six characters set the line to 7 and are passed over like the comment. At the end
// of the text the result is a space.
TEST_F(Scanners, CharactersPassLineMarkersAndComments) {
  const std::string text = "  ! a note;x" + std::string("\0\7\0\0\0\0", 6) + " y";
  int cursor = 0;
  EXPECT_EQ(nextCharacter(ks, '!', text, cursor), 'x');
  EXPECT_EQ(nextCharacter(ks, '!', text, cursor), 'y');
  EXPECT_EQ(ks.reader.modelLine, 7);
  EXPECT_EQ(nextCharacter(ks, '!', text, cursor), ' ');
}

}  // namespace
