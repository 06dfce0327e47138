/*
 * Checks how codeAsText turns the postfix code of a row into a formula that people can read. The
 * tests write the code as a list of integers, with operands before their operation, and compare
 * the text: where parentheses are needed, where the relation stands, and what is reported for code
 * that has no text.
 */
#include "engine/solver/code_text.h"

#include <gtest/gtest.h>

namespace {

using karst::ScalarCode;

constexpr int X = 0, Y = 1, Z = 2;
constexpr int word(ScalarCode code) {
  return static_cast<int>(code);
}
constexpr int COLUMN = word(ScalarCode::PUSHVAR), NUMBER = word(ScalarCode::PUSHNUM),
              PLUS = word(ScalarCode::PLUS), MINUS = word(ScalarCode::MINUS),
              TIMES = word(ScalarCode::MULTIPLY), POWER = word(ScalarCode::POWER);

// The word after COLUMN picks a letter of XYZ, the word after NUMBER a constant: 0 stands for 2
// and 1 for -5.
karst::CodeText textOf(const std::vector<int>& words, std::string_view relation = "") {
  static const std::vector<double> numbers = {2, -5};
  return karst::codeAsText({words, numbers, relation},
                           [](ScalarCode, int index) { return std::string(1, "XYZ"[index]); });
}

// Rows that another program wrote hold no trace of parentheses.
TEST(CodeText, ParenthesesKeepTheMeaningOfForeignRows) {
  // X - (Y + Z) needs its parentheses, X + (Y - Z) does not. SUM and AVG are followed by the
  // number of operands. SUMPROD 2, 2 takes two lists of two, X Y and 2 Z, and multiplies them
  // pairwise.
  const struct {
    std::vector<int> words;
    const char* text;
  } cases[] = {
      {{COLUMN, X, NUMBER, 0, PLUS, COLUMN, Y, MINUS}, " ( X + 2) - Y"},
      {{COLUMN, X, COLUMN, Y, COLUMN, Z, PLUS, MINUS}, " X - ( Y + Z)"},
      {{COLUMN, X, COLUMN, Y, COLUMN, Z, MINUS, PLUS}, " X + Y - Z"},
      {{NUMBER, 1, COLUMN, X, POWER}, " ( -5) ^ X"},
      {{COLUMN, X, word(ScalarCode::NEGATE), NUMBER, 0, POWER}, " ( - ( X)) ^ 2"},
      {{COLUMN, X, COLUMN, Y, word(ScalarCode::GTHAN), word(ScalarCode::NOT), COLUMN, Z, TIMES},
       " #NOT# ( X #GT# Y) * Z"},
      {{COLUMN, X, COLUMN, Y, COLUMN, Z, word(ScalarCode::SUM), 3}, " ( ( X) + ( Y) + ( Z))"},
      {{COLUMN, X, COLUMN, Y, word(ScalarCode::AVG), 2}, " ( X + Y) / 2"},
      {{COLUMN, X, COLUMN, Y, NUMBER, 0, COLUMN, Z, word(ScalarCode::SUMPROD), 2, 2}, " X * 2 + Y * Z"},
  };
  for (const auto& [words, text] : cases) EXPECT_EQ(textOf(words).text, text);
}

TEST(CodeText, RelationStandsWhereTheModelHadIt) {
  const std::vector<int> words = {COLUMN, X, NUMBER, 0, PLUS, NUMBER, 1, MINUS};
  // Without a marker the whole code stands on the left and is compared with 0. With the marker for
  // the start of a row, the last MINUS gives way to the relation, and -5 becomes the right side.
  EXPECT_EQ(textOf(words, " <=").text, " ( X + 2) - -5 <= 0");
  std::vector<int> marked = {word(ScalarCode::MARKER), static_cast<int>(karst::ScalarMarker::RowStart)};
  marked.insert(marked.end(), words.begin(), words.end());
  EXPECT_EQ(textOf(marked, " <=").text, " X + 2 <= -5");
}

TEST(CodeText, NamesTheOperationWithoutText) {
  const karst::CodeText text = textOf({COLUMN, X, word(ScalarCode::PERCENT)});
  EXPECT_EQ(text.text, "");
  EXPECT_EQ(text.unknownCode, word(ScalarCode::PERCENT));
  // PLUS finds just one operand, which must be reported as well.
  EXPECT_NE(textOf({COLUMN, X, PLUS}).unknownCode, 0) << "an operand is missing";
}

}  // namespace
