/*
 * Supplies characters from two sources, the line buffer and the stored model text, and can pass
 * over blanks and comments on the way. startReading() resets the reader, after which
 * refillLineBuffer() keeps enough unread text ahead in the buffer. Markers met there update the
 * current model line, so the scanners know where they are without counting lines.
 */
#include <algorithm>
#include <cstring>

#include "engine/compiler/compiler.h"
#include "engine/kernel/kernel.h"

// From the text of a model to the characters that the scanners see. The line buffer holds a marker before
// each new model line: NUL, the line's number in 4 bytes, NUL.

namespace karst {
namespace {

constexpr int UNREAD_LIMIT = 809;  // a text item of full width and what may follow it

// Steps over the marker whose first NUL is at `cursor`; false when the text ends inside it.
bool passMarker(KSTTYPE& ks, std::string_view text, int& cursor) {
  if (cursor + MARKER_SIZE - 1 > static_cast<int>(text.size())) {
    cursor = static_cast<int>(text.size());
    return false;
  }
  std::memcpy(&ks.reader.modelLine, text.data() + cursor, 4);
  cursor += MARKER_SIZE - 1;
  return true;
}

int clamped(int cursor, std::string_view text) {
  return std::clamp(cursor, 0, static_cast<int>(text.size()));
}

}  // namespace

// On entry the cursor is the number of characters already consumed, afterwards the position of the
// one returned, counted from 1. At the end of the text it is length + 1 and the answer is a blank,
// which can't be mistaken for a character found.
char nextCharacter(KSTTYPE& ks, char comment, std::string_view text, int& cursor) {
  const int length = static_cast<int>(text.size());
  cursor = clamped(cursor, text);
  while (++cursor <= length) {
    const char character = text[cursor - 1];
    if (character == ' ') continue;
    if (character == comment) {
      while (++cursor <= length && text[cursor - 1] != ';') {
        if (text[cursor - 1] == '\0') passMarker(ks, text, cursor);
      }
      if (cursor > length) break;
    } else if (character == '\0') {
      passMarker(ks, text, cursor);
    } else {
      return character;
    }
  }
  cursor = length + 1;
  return ' ';
}

// On true the cursor stands on the blank. Blanks inside a comment don't count.
bool skipToBlank(KSTTYPE& ks, char comment, std::string_view text, int& cursor) {
  const int length = static_cast<int>(text.size());
  cursor = clamped(cursor, text);
  while (++cursor <= length) {
    const char character = text[cursor - 1];
    if (character == ' ') return true;
    if (character == '\0') {
      passMarker(ks, text, cursor);
    } else if (character == comment) {
      while (++cursor <= length && text[cursor - 1] != ';') {
      }
    }
  }
  return false;
}

// Positions count from 1 and `last` is included, so a scan starts with the cursor at 0 and ends at
// last + 1. The caller keeps `quote` between calls, since a comment character inside quotes is
// ordinary text.
char nextStoredCharacter(KSTTYPE& ks, char& quote, int& cursor, int last, bool keepBlanks) {
  const View<char> text = view(ks, ks.model.text);
  while (++cursor <= last) {
    const char character = text[cursor];
    if (character == ' ') {
      if (keepBlanks) return ' ';
    } else if (character == ks.line.commentCharacter && quote == '\0' && ks.model.rowSyntax != 1) {
      while (++cursor <= last && text[cursor] != ';') {
      }
      if (cursor > last) break;
    } else {
      if (quote == character)
        quote = '\0';
      else if (quote == '\0' && (character == '\'' || character == '"'))
        quote = character;
      return character;
    }
  }
  return ' ';
}

void startReading(KSTTYPE& ks) {
  TextReader& reader = ks.reader;
  reader.bufferPosition = reader.bufferLength = reader.textPosition = 0;
  reader.modelLine = 1;
  reader.textEnded = reader.lastLine = reader.include = 0;
  reader.quote = '\0';
  reader.truncatedNumbers = 0;
  ks.compiler.lastLineMarked = 0;
}

void putMarker(KSTTYPE& ks, int line) {
  char* const place = ks.reader.buffer + ks.reader.bufferLength;
  place[0] = place[5] = '\0';
  std::memcpy(place + 1, &line, 4);
  ks.reader.bufferLength += MARKER_SIZE;
}

int fillLineBuffer(KSTTYPE& ks) {
  TextReader& reader = ks.reader;
  const int unread = std::max(reader.bufferLength - reader.bufferPosition, 0);
  // The unread text must move before the marker is written over the start of the buffer. The
  // marker repeats the current line, as the one that announced it may be gone with the text
  // already read.
  std::memmove(reader.buffer + MARKER_SIZE, reader.buffer + reader.bufferPosition, unread);
  reader.bufferPosition = reader.bufferLength = 0;
  putMarker(ks, reader.modelLine);
  reader.bufferLength += unread;
  while (!reader.textEnded && reader.bufferLength <= TEXT_BUFFER_SIZE - LONGEST_STEP)
    if (const int status = readTextCharacter(ks); status > 0) return status;
  return 0;
}

int findCharacter(KSTTYPE& ks, bool& found) {
  TextReader& reader = ks.reader;
  for (;;) {
    if (const int status = refillLineBuffer(ks); status > 0) return status;
    const std::string_view buffer(reader.buffer, static_cast<std::size_t>(reader.bufferLength));
    // A blank as comment character turns comments off, because blanks are skipped before that
    // comparison. The step back then leaves the character unread.
    found = nextCharacter(ks, ' ', buffer, reader.bufferPosition) != ' ';
    --reader.bufferPosition;
    if (found || reader.textEnded) return 0;
  }
}

int refillLineBuffer(KSTTYPE& ks) {
  const TextReader& reader = ks.reader;
  return reader.textEnded || reader.bufferLength - reader.bufferPosition > UNREAD_LIMIT ? 0
                                                                                        : fillLineBuffer(ks);
}

}  // namespace karst
