#include "engine/solver/code_text.h"

#include <gtest/gtest.h>

namespace {

using karst::ScalarCode;

constexpr int X = 0, Y = 1, Z = 2;
constexpr int word(ScalarCode code) {
  return static_cast<int>(code);
}
constexpr int column = word(ScalarCode::PUSHVAR), number = word(ScalarCode::PUSHNUM),
              plus = word(ScalarCode::PLUS), minus = word(ScalarCode::MINUS),
              times = word(ScalarCode::MULTIPLY), power = word(ScalarCode::POWER);

karst::CodeText textOf(const std::vector<int>& words, std::string_view relation = "") {
  static const std::vector<double> numbers = {2, -5};
  return karst::codeAsText({words, numbers, relation},
                           [](ScalarCode, int index) { return std::string(1, "XYZ"[index]); });
}

// Rows that another program wrote hold no trace of parentheses.
TEST(CodeText, ParenthesesKeepTheMeaningOfForeignRows) {
  const struct {
    std::vector<int> words;
    const char* text;
  } cases[] = {
      {{column, X, number, 0, plus, column, Y, minus}, " ( X + 2) - Y"},
      {{column, X, column, Y, column, Z, plus, minus}, " X - ( Y + Z)"},
      {{column, X, column, Y, column, Z, minus, plus}, " X + Y - Z"},
      {{number, 1, column, X, power}, " ( -5) ^ X"},
      {{column, X, word(ScalarCode::NEGATE), number, 0, power}, " ( - ( X)) ^ 2"},
      {{column, X, column, Y, word(ScalarCode::GTHAN), word(ScalarCode::NOT), column, Z, times},
       " #NOT# ( X #GT# Y) * Z"},
      {{column, X, column, Y, column, Z, word(ScalarCode::SUM), 3}, " ( ( X) + ( Y) + ( Z))"},
      {{column, X, column, Y, word(ScalarCode::AVG), 2}, " ( X + Y) / 2"},
      {{column, X, column, Y, number, 0, column, Z, word(ScalarCode::SUMPROD), 2, 2}, " X * 2 + Y * Z"},
  };
  for (const auto& [words, text] : cases) EXPECT_EQ(textOf(words).text, text);
}

TEST(CodeText, RelationStandsWhereTheModelHadIt) {
  const std::vector<int> words = {column, X, number, 0, plus, number, 1, minus};
  EXPECT_EQ(textOf(words, " <=").text, " ( X + 2) - -5 <= 0");
  std::vector<int> marked = {word(ScalarCode::MARKER), static_cast<int>(karst::ScalarMarker::RowStart)};
  marked.insert(marked.end(), words.begin(), words.end());
  EXPECT_EQ(textOf(marked, " <=").text, " X + 2 <= -5");
}

TEST(CodeText, NamesTheOperationWithoutText) {
  const karst::CodeText text = textOf({column, X, word(ScalarCode::PERCENT)});
  EXPECT_EQ(text.text, "");
  EXPECT_EQ(text.unknownCode, word(ScalarCode::PERCENT));
  EXPECT_NE(textOf({column, X, plus}).unknownCode, 0) << "an operand is missing";
}

}  // namespace
