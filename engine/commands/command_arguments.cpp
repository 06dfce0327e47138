/*
 * Reads arguments from the command line and moves its cursor. The cursor counts from 1 but the
 * text from 0, hence the differences of one. skipItem leaves it on the next blank, or one behind
 * the end of the line, and the other two start from there.
 */
#include "engine/commands/commands.h"

// Arguments behind the command word. Each scanner steps over the word at the cursor first.

namespace karst {

void skipItem(KSTTYPE& ks) {
  CommandLine& line = ks.line;
  int next = line.cursor + 1;
  while (next <= line.length && line.text[next - 1] != ' ') ++next;
  line.cursor = next;
}

std::string takeRestOfLine(KSTTYPE& ks) {
  skipItem(ks);
  const CommandLine& line = ks.line;
  std::string argument;
  int depth = 0;
  char previous = '\0';
  for (int place = line.cursor + 1; place <= line.length; ++place) {
    const char c = line.text[place - 1];
    if (c == line.commentCharacter) break;
    // Outside parentheses a run of blanks shrinks to one, inside they vanish: a  b (c d) becomes a
    // b (cd).
    if (c != ' ' || (depth == 0 && previous != ' ')) argument += c;
    if (c == '(') ++depth;
    if (c == ')' && depth > 0) --depth;
    previous = c;
  }
  return argument;
}

std::string takeQuotedText(KSTTYPE& ks) {
  CommandLine& line = ks.line;
  const int start = line.cursor;
  skipItem(ks);
  const std::string_view text(line.text, static_cast<std::size_t>(line.length));
  // Counted from 0, the cursor's number is already the character behind the blank.
  const auto opening = static_cast<std::size_t>(line.cursor);
  if (opening < text.size() && (text[opening] == '\'' || text[opening] == '"')) {
    const std::size_t closing = text.find(text[opening], opening + 1);
    if (closing != std::string_view::npos) {
      // The cursor now stands on the closing quote. An empty quoted text returns the same as none,
      // but moves the cursor.
      line.cursor = static_cast<int>(closing) + 1;
      return std::string(text.substr(opening + 1, closing - opening - 1));
    }
  }
  // Without a complete quoted text the cursor returns to the word, so another scanner can try.
  line.cursor = start;
  return {};
}

}  // namespace karst
