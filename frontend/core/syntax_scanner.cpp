/*
 * Splits a line of model text into code, comments and quoted text, and finds the keywords in the
 * code. visitPieces() does the splitting for colouring, for blanking and for the question whether
 * a comment goes on, so the three always agree. No state is kept between lines: callers pass the
 * result of endsInComment() for one line as beginsInComment of the next.
 */
#include "frontend/core/syntax_scanner.h"

#include <algorithm>
#include <array>
#include <string_view>

namespace karst {
namespace {

/// "@SUM" of "@SUM(", "DATA" of "DATA:"; empty for a symbol.
constexpr std::string_view wordOf(std::string_view token) {
  // Tokens must not be empty, as the first character is read unchecked.
  const auto isLetter = [](char c) { return c >= 'A' && c <= 'Z'; };
  if (token[0] != '@' && !isLetter(token[0])) return {};
  const auto end = std::find_if(token.begin() + 1, token.end(),
                                [&](char c) { return !isLetter(c) && (c < '0' || c > '9'); });
  return token.substr(0, end - token.begin());
}

/// The words of the modelling language that are shown in colour, in the order of their characters.
constexpr std::array KEYWORDS = [] {
  std::array words{
      std::string_view("@FILE"),  // read before the text becomes tokens
#define TOKEN(identifier, number, text, ...) wordOf(text),
#include "engine/compiler/tokens.def"
#undef TOKEN
  };
  // The binary search in isKeyword() needs this order. Symbols left empty words, which sort to the
  // front.
  std::ranges::sort(words);
  return words;
}();

// Sizes the buffer in isKeyword() at compile time.
constexpr std::size_t LONGEST_KEYWORD = std::ranges::max(KEYWORDS, {}, &std::string_view::size).size();

bool continuesWord(QChar character) {
  const char16_t c = character.unicode();
  return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_';
}

enum class Piece { Code, Comment, Quoted };

/// Calls `piece(kind, start, end)` for the pieces of a line from left to right; returns whether the last one
/// is a comment without an end.
template <class Visit>
bool visitPieces(QStringView line, bool beginsInComment, Visit&& piece) {
  qsizetype position = 0;
  if (beginsInComment) {
    // 0 stands for "no semicolon", so an empty line within a comment leaves the comment open.
    const qsizetype end = line.indexOf(u';') + 1;
    piece(Piece::Comment, 0, end == 0 ? line.size() : end);
    if (end == 0) return true;
    position = end;
  }
  qsizetype codeStart = position;
  while (position < line.size()) {
    const char16_t c = line[position].unicode();
    if (c != u'!' && c != u'\'' && c != u'"') {
      ++position;
      continue;
    }
    if (position > codeStart) piece(Piece::Code, codeStart, position);
    // "X = 1; ! note; Y" gives code from 0 to 7, a comment from 7 to 14 and code from 14 to 16. A
    // quotation mark in a comment or a "!" in quoted text is skipped with its piece.
    const qsizetype last = line.indexOf(c == u'!' ? u';' : QChar(c), position + 1);
    const qsizetype end = last < 0 ? line.size() : last + 1;
    piece(c == u'!' ? Piece::Comment : Piece::Quoted, position, end);
    if (c == u'!' && last < 0) return true;
    position = codeStart = end;
  }
  if (position > codeStart) piece(Piece::Code, codeStart, position);
  return false;
}

void findKeywords(QStringView line, qsizetype start, qsizetype end, std::vector<SyntaxRange>& ranges) {
  while (start < end) {
    if (!continuesWord(line[start]) && line[start] != u'@') {
      ++start;
      continue;
    }
    // Takes the longest word, so "DATA_1" is looked up whole and isn't coloured as DATA. An "@"
    // can only begin a word.
    qsizetype wordEnd = start + 1;
    while (wordEnd < end && continuesWord(line[wordEnd])) ++wordEnd;
    if (isKeyword(line.sliced(start, wordEnd - start)))
      ranges.push_back({int(start), int(wordEnd - start), SyntaxPart::Keyword});
    start = wordEnd;
  }
}

}  // namespace

bool isKeyword(QStringView word) {
  // The length check keeps the copy below within its buffer; the empty word would match the
  // entries that symbols left.
  if (word.isEmpty() || std::size_t(word.size()) > LONGEST_KEYWORD) return false;
  char upper[LONGEST_KEYWORD];
  // What has no Latin-1 form becomes a zero byte, which no keyword contains.
  std::ranges::transform(word, upper, [](QChar c) { return c.toUpper().toLatin1(); });
  return std::ranges::binary_search(KEYWORDS, std::string_view(upper, word.size()));
}

std::vector<SyntaxRange> scanLine(QStringView line, bool beginsInComment) {
  std::vector<SyntaxRange> ranges;
  visitPieces(line, beginsInComment, [&](Piece kind, qsizetype start, qsizetype end) {
    if (kind == Piece::Code) findKeywords(line, start, end, ranges);
    if (kind == Piece::Comment) ranges.push_back({int(start), int(end - start), SyntaxPart::Comment});
  });
  return ranges;
}

bool endsInComment(QStringView line, bool beginsInComment) {
  return visitPieces(line, beginsInComment, [](Piece, qsizetype, qsizetype) {});
}

void blankOutNonCode(QString& line, bool beginsInComment) {
  // The pieces are views of this copy, while the fill changes `line`. Its length stays, so
  // positions still fit.
  const QString original = line;
  visitPieces(original, beginsInComment, [&](Piece kind, qsizetype start, qsizetype end) {
    if (kind != Piece::Code) std::fill(line.begin() + start, line.begin() + end, u' ');
  });
}

}  // namespace karst
