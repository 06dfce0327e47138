/*
 * Cuts the line buffer into tokens, guided by the grammar: a token is tried only if nextState
 * allows it in the given state. read wraps readNext with trace output; readNext lets findCharacter
 * supply text, then tries the kinds of token in a fixed order. Matching works on a cursor of its
 * own, and bufferPosition moves only when a token fits. Reading over a line marker also changes
 * modelLine, so each look ahead that is given up has to put that back too. The small helpers, from
 * peek to rightSideStartsWith, serve callers that look at single characters.
 */
#include "engine/compiler/token_reader.h"

#include "engine/compiler/compiler.h"
#include "engine/kernel/kernel.h"

namespace karst {
namespace {

constexpr char NO_COMMENTS = ' ';  // the character source has taken them out
constexpr int LONGEST_TEXT = 800;

// A keyword made of letters is not the beginning of a longer name.
bool isWord(Token token) {
  const std::string_view text = infoOf(token).text;
  // A text that begins with '@' or ends in a sign needs no gap before a following name.
  return text.front() != '@' && isNameCharacter(text.back()) && isNameCharacter(text.front());
}

}  // namespace

std::string_view TokenReader::buffer() const {
  return {ks_.reader.buffer, static_cast<std::size_t>(ks_.reader.bufferLength)};
}

TokenReader::Result TokenReader::read(int state, bool numbersOff) {
  constexpr int tokensTraced = 4;
  // Below this level the trace strings aren't even built.
  if (ks_.io.traceLevel < tokensTraced) return readNext(state, numbersOff);
  trace(ks_, tokensTraced, " ENTER GETSYM, MODPTR =" + std::to_string(ks_.reader.textPosition));
  const Result result = readNext(state, numbersOff);
  if (result != Result::Read) {
    trace(ks_, tokensTraced, " EXIT GETSYM, NO VALID SYM");
    return result;
  }
  if (token == Token::Number) trace(ks_, tokensTraced, " BACK FROM TXT2NM - VAL:" + numberText(number));
  if (token == Token::Integer) trace(ks_, tokensTraced, " BACK FROM TXT2INT - IVAL:" + numberText(number));
  if (token == Token::Name) trace(ks_, tokensTraced, " BACK FROM ENKODE - KNAME:" + name);
  trace(ks_, tokensTraced,
        " EXIT GETSYM, SUCCESS: " + std::string(infoOf(token).text) +
            ", MODPTR =" + std::to_string(ks_.reader.textPosition));
  return result;
}

TokenReader::Result TokenReader::readNext(int state, bool numbersOff) {
  token = Token::None;
  bool found;
  includeFault = findCharacter(ks_, found);
  if (includeFault > 0) return Result::IncludeFailed;
  const int start = ks_.reader.bufferPosition;
  // The column counts from 1, bufferPosition from 0.
  column = found ? start + 1 : start;
  if (!found) return Result::EndOfText;
  const int line = ks_.reader.modelLine;

  // Numbers come first, then fixed texts, the longest that fits, then names and free texts.
  const auto tryClass = [&](Token candidate) {
    if (nextState(state, candidate) == 0) return false;
    int cursor = start;
    if (!matches(candidate, cursor)) {
      // The cursor was only a copy, but the failed match may have moved modelLine past a marker.
      ks_.reader.modelLine = line;
      return false;
    }
    token = candidate;
    ks_.reader.bufferPosition = cursor;
    return true;
  };
  // The order matters where a state allows several kinds. A keyword would also pass as a name, so
  // fixed texts come before names. Text accepts nearly everything, quoted strings included, and so
  // comes last. With numbersOff, an Integer can still be read.
  if ((!numbersOff && tryClass(Token::Number)) || tryClass(Token::Integer)) return Result::Read;
  int cursor = start;
  token = matchSpelling(state, cursor);
  if (token != Token::None) {
    ks_.reader.bufferPosition = cursor;
    return Result::Read;
  }
  if (tryClass(Token::Name) || tryClass(Token::Quoted) || tryClass(Token::Text)) return Result::Read;
  ks_.reader.bufferPosition = start;
  return Result::NoMatch;
}

bool TokenReader::matches(Token candidate, int& cursor) {
  switch (candidate) {
    case Token::Number:
      return scanNumber(ks_, buffer(), cursor, number, &numberEnd);
    case Token::Integer: {
      int value;
      if (!scanInteger(buffer(), cursor, value)) return false;
      number = value;
      return true;
    }
    case Token::Name:
      return scanName(ks_, buffer(), cursor, name);
    default:
      return matchText(candidate == Token::Quoted, cursor);
  }
}

bool TokenReader::matchText(bool quotedOnly, int& cursor) {
  const std::string_view all = buffer();
  const char first = nextCharacter(ks_, NO_COMMENTS, all, cursor);
  const bool quoted = first == '\'' || first == '"';
  if (quotedOnly && !quoted) return false;
  // The cursor is already behind the first character. 'ab c' in quotes at place 0 gives begin 1
  // and end 5, and the cursor goes to 6, behind the closing quote. For ab ; without quotes, begin
  // is 0 and end 3; the blank is cut off and the cursor stays at the ';', which is left for the
  // next token.
  const std::size_t begin = quoted ? cursor : cursor - 1;
  const std::size_t end = quoted ? all.find(first, begin) : all.find_first_of(");,", begin);
  if (end == std::string_view::npos || end - begin > LONGEST_TEXT) return false;
  const std::string_view found = all.substr(begin, end - begin);
  if (found.find('\0') != std::string_view::npos) return false;  // it goes on in the next model line
  text = found;
  if (!quoted) text.erase(text.find_last_not_of(' ') + 1);
  cursor = static_cast<int>(quoted ? end + 1 : end);
  return true;
}

// Walks the tree of all token texts along the input and notes the last place where an allowed
// token was complete, so that the longest one wins: '<=' replaces a '<' noted one step before.
// Blanks between the characters don't stop the walk.
Token TokenReader::matchSpelling(int state, int& cursor) {
  const std::string_view all = buffer();
  const int length = static_cast<int>(all.size());
  const int line = ks_.reader.modelLine;
  Token best = Token::None;
  int bestCursor = cursor, bestLine = line;
  TokenSpelling spelling;
  for (int place = cursor;;) {
    const int before = place;
    const char character = nextCharacter(ks_, NO_COMMENTS, all, place);
    const bool blankBefore = place > before + 1;
    // A blank in a token's text stands for the blanks before the next character.
    TokenSpelling withBlank = spelling;
    if (blankBefore && withBlank.step(' ') && nextState(state, withBlank.token()) > 0) {
      best = withBlank.token();
      // The character behind the blanks has been read but isn't part of the token. In "A  B" the
      // place is 4 after the B, so the token ends at 3, where the B is.
      bestCursor = place - 1;
      bestLine = ks_.reader.modelLine;
    }
    if (place > length || !spelling.step(upperCase(character))) break;
    const Token token = spelling.token();
    if (token == Token::None || nextState(state, token) == 0) continue;
    const char next = place < length ? all[place] : ' ';
    // Such a token isn't taken here, but the walk goes on, since a longer text may still fit. End
    // is stricter than other words: only a blank, a marker or the end of the buffer may follow it.
    if (token == Token::End ? next != ' ' && next != '\0' : isWord(token) && isNameCharacter(next)) continue;
    best = token;
    bestCursor = place;
    bestLine = ks_.reader.modelLine;
  }
  cursor = bestCursor;
  ks_.reader.modelLine = best == Token::None ? line : bestLine;
  return best;
}

// The cursor is a copy and modelLine is put back, whereas take moves both.
char TokenReader::peek() {
  int cursor = ks_.reader.bufferPosition;
  const int line = ks_.reader.modelLine;
  const char character = nextCharacter(ks_, NO_COMMENTS, buffer(), cursor);
  ks_.reader.modelLine = line;
  return character;
}

char TokenReader::take() {
  return nextCharacter(ks_, NO_COMMENTS, buffer(), ks_.reader.bufferPosition);
}

bool TokenReader::takeName() {
  return scanName(ks_, buffer(), ks_.reader.bufferPosition, name);
}

bool TokenReader::takeNumber() {
  return scanNumber(ks_, buffer(), ks_.reader.bufferPosition, number);
}

// Looks at the very next character without skipping anything. The end of the buffer and the '\0'
// of a line change count as blanks.
bool TokenReader::atBlank() {
  return ks_.reader.bufferPosition >= ks_.reader.bufferLength ||
         ks_.reader.buffer[ks_.reader.bufferPosition] == ' ' ||
         ks_.reader.buffer[ks_.reader.bufferPosition] == '\0';
}

bool TokenReader::follows(Token expected) {
  int cursor = ks_.reader.bufferPosition;
  const int line = ks_.reader.modelLine;
  bool same = true;
  for (char character : infoOf(expected).text)
    same = same && upperCase(nextCharacter(ks_, NO_COMMENTS, buffer(), cursor)) == character;
  ks_.reader.modelLine = line;
  return same;
}

// For A, B = X it passes over A, the comma and B, stops at the '=' and compares the tokens with
// what begins at X. Another character before the '=' makes the answer false. Position and line are
// put back in either case.
bool TokenReader::rightSideStartsWith(std::initializer_list<Token> tokens) {
  const int cursor = ks_.reader.bufferPosition, line = ks_.reader.modelLine;
  char character;
  do {
    character = take();
  } while (isNameCharacter(character) || character == ',');
  bool found = false;
  if (character == '=')
    for (Token token : tokens) found = found || follows(token);
  ks_.reader.bufferPosition = cursor;
  ks_.reader.modelLine = line;
  return found;
}

}  // namespace karst
