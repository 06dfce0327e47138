/*
 * Checks keyword and comment colouring and the pairing of parentheses on short texts. Lines holds
 * such a text and supplies lines and positions to the code under test. The colour tests turn
 * scanned ranges into a picture of letters that can be compared as a string; the bracket tests
 * compare positions in the whole text, with -1 for no bracket.
 */
#include <gtest/gtest.h>

#include <QStringList>

#include "frontend/core/bracket_pairs.h"
#include "frontend/core/syntax_scanner.h"

namespace karst {
namespace {

// Positions count each line break as one character. Starts are added up anew at each call, which
// is fast enough for texts of a few lines.
class Lines : public ModelLines {
 public:
  explicit Lines(const QString& text) : lines_(text.split('\n')) {}
  int lineCount() const override { return int(lines_.size()); }
  QString line(int number) const override { return lines_[number]; }
  int startOfLine(int number) const override {
    int start = 0;
    for (int i = 0; i < number; ++i) start += int(lines_[i].size()) + 1;
    return start;
  }
  int lineAt(int position) const override {
    int line = 0;
    while (line + 1 < lineCount() && startOfLine(line + 1) <= position) ++line;
    return line;
  }
  void replaceLine(int number, const QString& text) {
    lines_[number] = text;
    // Comes after the new text is in place, so that what is known about comments further down is
    // worked out from it.
    changedFrom(number);
  }

 private:
  QStringList lines_;
};

/// The text with K under each letter of a keyword and C under each letter of a comment.
std::string colours(Lines& text) {
  std::string result;
  for (int i = 0; i < text.lineCount(); ++i) {
    std::string line(text.line(i).size(), '.');
    // beginsInComment() carries an open comment over from the lines above, as scanLine() sees one
    // line only.
    for (const SyntaxRange& range : scanLine(text.line(i), text.beginsInComment(i)))
      line.replace(range.start, range.length, range.length, range.part == SyntaxPart::Comment ? 'C' : 'K');
    result += (i > 0 ? "\n" : "") + line;
  }
  return result;
}

TEST(ModelSyntax, ColoursKeywordsAndComments) {
  // A keyword must end where its word ends, so @SUMX has no colour. Quotes hide keywords and
  // exclamation marks, but an open quote ends with its line; a comment goes on up to its
  // semicolon.
  const struct {
    const char* text;
    const char* colours;
  } cases[] = {
      {"@for(S: X=1); !a; sets", "KKKK..........CCC.KKKK"},
      {"@SUMX x@sum ENDSETS 12",
       "......"
       ".KKKK.KKKKKKK..."},
      {"!no end\n@FOR\nhere; @FOR", "CCCCCCC\nCCCC\nCCCCC.KKKK"},
      {"'! MAX' MAX \"MIN\nMIN\"!", "........KKK.....\nKKK.."},
      {"@NULLSET(S); @file 1..", "KKKKKKKK.....KKKKK...."},
      {"", ""},
  };
  for (const auto& each : cases) {
    Lines text(each.text);
    std::string expected = each.colours;
    EXPECT_EQ(colours(text), expected) << each.text;
  }
}

TEST(ModelSyntax, CommentsFollowChangesFurtherUp) {
  Lines text("X\nMAX\nMIN;\nMAX");
  EXPECT_EQ(colours(text), ".\nKKK\nKKK.\nKKK");
  // The new comment swallows the next lines up to the semicolon in the third; the last line keeps
  // its colour.
  text.replaceLine(0, "!");
  EXPECT_EQ(colours(text), "C\nCCC\nCCCC\nKKK");
  text.replaceLine(0, "X");
  EXPECT_EQ(colours(text), ".\nKKK\nKKK.\nKKK");
}

TEST(Brackets, PairAtTheCaret) {
  // The bracket left of the caret counts: at 2 in "f((a)+b)" it is the one at 1, not the one at 2.
  // Brackets in comments and quotes pair with nothing.
  const struct {
    const char* text;
    int caret, open, close;
  } cases[] = {
      {"f((a)+b)", 2, 1, 7},         {"f((a)+b)", 3, 2, 4},   {"f((a)+b)", 8, 1, 7},
      {"f((a)+b)", 1, -1, -1},       {"f((a)+b)", 0, -1, -1}, {"(\n!);\n')'\n)", 1, 0, 10},
      {"(\n!);\n')'\n)", 11, 0, 10}, {"!(a);", 2, -1, -1},    {"((a)", 1, -1, -1},
  };
  for (const auto& each : cases) {
    Lines text(each.text);
    const auto pair = bracketsAtCaret(text, each.caret, 2).value_or(BracketPair{-1, -1});
    EXPECT_EQ(pair.open, each.open) << each.text << " at " << each.caret;
    EXPECT_EQ(pair.close, each.close) << each.text << " at " << each.caret;
  }
}

TEST(Brackets, MatchParenthesisSelectsThePartnerOrTheNearest) {
  // start and end bound the selection. If it is a bracket, its partner is the result; with a bare
  // caret it is the nearest bracket that has a partner.
  const struct {
    const char* text;
    int start, end, selected;
  } cases[] = {
      {"f((a)+b)", 1, 2, 7},                         // the partner of a selected one
      {"f((a)+b)", 7, 8, 1}, {"f((a)+b)", 0, 0, 1},  // the nearest
      {"( a )", 2, 2, 4},                            // equally near: the later
      {"(   \nb", 6, 6, 0},  {"((a)", 0, 1, -1},     // has no partner
      {"!(;\n", 1, 2, -1},   {"", 0, 0, -1},
  };
  for (const auto& each : cases) {
    Lines text(each.text);
    EXPECT_EQ(matchingBracket(text, each.start, each.end).value_or(-1), each.selected)
        << each.text << " from " << each.start;
  }
}

}  // namespace
}  // namespace karst
