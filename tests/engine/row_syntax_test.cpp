/*
 * Compares two notations for models: a text in row syntax must compile to the same words as its
 * counterpart in the modelling language. compile() passes the text through the test host's
 * answers, prepares the workspace again and runs the compiler chosen by `rows`; words() then
 * copies the result out of `ks`. The copy has to be taken before the next compile(), which starts
 * the instruction list anew. Faulty texts are checked by message number.
 */
#include <gtest/gtest.h>

#include "engine/compiler/compiler.h"
#include "engine/compiler/instruction_list.h"
#include "tests/engine/test_host.h"

using namespace karst;

namespace {

class RowSyntax : public testing::Test {
 protected:
  test::Engine engine;
  KSTTYPE& ks = engine.ks;

  /// Compiles a text, whose lines are separated by '\n'; 0 or the number of the message.
  int compile(const std::string& text, bool rows) {
    test::host.answers = {};
    for (std::size_t begin = 0, end; begin < text.size(); begin = end + 1) {
      // Without a further '\n' the line reaches to the end of the text; a '\n' at the very end
      // adds no empty line.
      end = std::min(text.find('\n', begin), text.size());
      test::host.answers.push_back(text.substr(begin, end - begin));
    }
    ks.line.cursor = 1;
    std::string password;
    readModelText(ks, {.syntax = rows}, password);
    prepareWorkspace(ks);
    startReading(ks);
    CompileUnit unit{.state = rows ? ROW_SYNTAX_START : grammar::TextStart, .namedMembers = {}};
    for (bool found = true; found;) {
      // A message's number is the status plus 10, so status 1 is message 11; -1 means that reading
      // on failed.
      if (const int status = rows ? compileRowSyntax(ks, unit) : compileStatement(ks, unit))
        return status + 10;
      if (findCharacter(ks, found) != 0) return -1;
    }
    return 0;
  }

  /// The compiled words without the marks of lines.
  std::vector<int> words() {
    std::vector<int> words;
    const std::span<const int> list(view(ks, ks.code.words).data(), ks.code.words.count);
    for (const Instruction& i : Instructions(list, 1, ks.code.words.count)) {
      // The two notations spread over different numbers of lines, so their marks would differ.
      if (i.op == Op::LINEMARK) continue;
      words.push_back(static_cast<int>(i.op));
      words.insert(words.end(), i.operands.begin(), i.operands.end());
    }
    return words;
  }
};

// Two minus signs make a plus, a term with 0 vanishes unless it is the row's only one, a number
// before ')' names no row, and GIN 2 takes the first two variables.
TEST_F(RowSyntax, MeansTheSameAsTheModellingLanguage) {
  const struct {
    const char *rows, *language;
  } cases[] = {
      {"MAX 20X + 30Y ST X<50 Y >= 60 X+2 Y=120 END", "MAX=20*X+30*Y; X<50; Y>=60; X+2*Y=120;"},
      {"title Diet\nMINIMIZE X - - 3Y\nS.T.\nEND\n", "MIN = X + 3*Y;"},
      {"X + 0Y > -5", "X > -5;"},
      {"0X <= 5", "0 <= 5;"},
      {"2) X + X = 1\nCAP) Y = 1", "X + X = 1; [CAP] Y = 1;"},
      {"MAX X+Y ST END INTEGERS Y FREE X", "MAX = X+Y; @BIN(Y); @FREE(X);"},
      {"MAX X+Y ST END END GIN 2", "MAX = X+Y; @GIN(X); @GIN(Y);"},
  };
  for (const auto& c : cases) {
    ASSERT_EQ(compile(c.language, false), 0) << c.language;
    const std::vector<int> expected = words();
    ASSERT_EQ(compile(c.rows, true), 0) << c.rows;
    EXPECT_EQ(words(), expected) << c.rows;
  }
}

// INT Y fails as the model has no Y, and GIN 2 as it has only one variable.
TEST_F(RowSyntax, MistakesHaveTheirMessages) {
  const struct {
    const char* text;
    int message;
  } cases[] = {
      {"MAX 3X >= 4", 22},
      {"MAX 3X ST X + Y", 11},          // unfinished
      {"MAX STOCK + 2X ST X < 1", 11},  // ST begins the rows, which have no second one
      {"2.5) X < 1", 11},
      {"X234567890123456789012345678901234567890123456789012345678901234X < 1", 291},
      {"A) X < 1 A) X < 2", 37},
      {"MAX X ST END INT Y", 11},
      {"MAX X ST END GIN 2", 11},
      {"MAX X ST END SUB 10", 11},
      {"MAX X ST END INT X 5", 11},
  };
  for (const auto& c : cases) EXPECT_EQ(compile(c.text, true), c.message) << c.text;
}

}  // namespace
