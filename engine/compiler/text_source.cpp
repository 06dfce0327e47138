/*
 * Feeds the line buffer one step per call of readTextCharacter and returns 0 or the number of an
 * include fault. While reader.include holds a file slot, the step comes from that file, otherwise
 * from the stored model text. A reference to a file puts only a blank and sets reader.include, so
 * that its section follows with the next calls; the model text goes on behind the reference once
 * include is 0 again. Both sources share reader.quote, which decides whether blanks, comments and
 * markers count.
 */
#include <algorithm>
#include <cstdio>
#include <filesystem>

#include "engine/compiler/compiler.h"
#include "engine/kernel/kernel.h"

// The characters of the model text, with those of the files that it includes. A file may have several
// sections, ended by '~': each reference @FILE(name) reads the next one.

namespace karst {
namespace {

enum IncludeFault : int { Inadmissible = 1, TooManyOpen = 2, CannotOpen = 3, CannotRead = 4 };

// The room must be there already: putPlainText stops LONGEST_STEP characters before the end of the
// buffer, which leaves space for the next step.
void put(KSTTYPE& ks, char character) {
  ks.reader.buffer[ks.reader.bufferLength++] = character;
}

int fault(KSTTYPE& ks, IncludeFault reason, std::string_view name) {
  setSourceText(ks, name);
  return reason;
}

// Blanks, line ends and comments of an included file become one blank, except in quotes, which end with their
// line.
int readInclude(KSTTYPE& ks) {
  TextReader& reader = ks.reader;
  const int slot = reader.include;
  std::FILE* const stream = ks.objects->streams[slot];
  if (stream == nullptr) {
    reader.include = 0;
    return fault(ks, CannotRead, ks.files.name[slot - 1]);
  }
  int character = std::getc(stream);
  if (character == ks.line.commentCharacter && reader.quote == '\0') {
    while (character != ';' && character != EOF) character = std::getc(stream);
    // The end of a comment counts as a blank, so that the words on both sides of it stay apart. A
    // comment that the file's end cuts off leaves EOF for the branch below.
    if (character == ';') character = ' ';
  }
  if (character == EOF) {
    // EOF stands for a read error as well as for the end. The name is taken from the slot before
    // the slot is closed.
    const bool failed = std::ferror(stream) != 0;
    if (failed) fault(ks, CannotRead, ks.files.name[slot - 1]);
    reader.include = 0;
    reader.quote = '\0';
    closeFileSlot(ks, slot);
    return failed ? CannotRead : 0;
  }
  // This has to come before control characters turn into blanks, or the line end would no longer
  // be seen.
  if (character == '\n') reader.quote = '\0';
  if (static_cast<unsigned char>(character) < ' ') character = ' ';
  if (character == ks.line.fileMarker && reader.quote == '\0') {
    // The stream stays open just behind the marker, so the next reference to this file finds its
    // slot and reads the following section.
    reader.include = 0;
  } else if (character != ' ' || reader.quote != '\0' || reader.buffer[reader.bufferLength - 1] != ' ') {
    if (character == reader.quote)
      reader.quote = '\0';
    else if (reader.quote == '\0' && (character == '\'' || character == '"'))
      reader.quote = static_cast<char>(character);
    put(ks, static_cast<char>(character));
  }
  return 0;
}

// Starts reading the next section of a file.
int openInclude(KSTTYPE& ks, std::string_view name) {
  if (name.empty() || name.size() >= FILE_NAME_LENGTH) return fault(ks, Inadmissible, name);
  std::error_code error;
  // The slots are searched by the full, normalized path, so that a/../b.txt and b.txt share one
  // stream and its position.
  const std::string path = std::filesystem::absolute(name, error).lexically_normal();
  if (error || path.size() >= FILE_NAME_LENGTH) return fault(ks, Inadmissible, name);
  int slot = findFileSlot(ks, path);
  if (slot == 0) {
    if (ks.files.inUse == FILE_SLOTS) return fault(ks, TooManyOpen, path);
    std::FILE* const stream = openStream(path, "r");
    if (stream == nullptr) return fault(ks, CannotOpen, path);
    slot = takeFileSlot(ks, path, stream);
  }
  ks.reader.include = slot;
  // Keeps the section apart from the text before the reference; blanks at the start of the section
  // are then dropped as repeated ones.
  put(ks, ' ');
  return 0;
}

// Follows a reference whose '@' was read last; `isReference` tells whether there is one.
int followReference(KSTTYPE& ks, int textEnd, bool& isReference) {
  const std::string_view text(view(ks, ks.model.text).data(), static_cast<std::size_t>(textEnd));
  // textPosition counts from 1 and stands at the '@', so as an index from 0 it already points
  // behind it. Only this copy moves while the reference is tested; without one, the caller puts
  // the '@' like any other character.
  std::size_t place = ks.reader.textPosition;
  const auto next = [&] {
    place = std::min(text.find_first_not_of(' ', place), text.size());
    return place < text.size() ? text[place++] : '\0';
  };
  isReference =
      std::ranges::all_of(std::string_view("FILE("), [&](char c) { return upperCase(next()) == c; });
  if (!isReference) return 0;
  ++ks.compiler.externalInputs;

  const char first = next();
  const bool quoted = first == '\'' || first == '"';
  // Without a quote, `first` already belongs to the name, so the name begins one character
  // earlier.
  const std::size_t begin = quoted ? place : place - 1;
  const char ends[] = {')', first, '\0'};
  // The cut keeps a missing ')' from searching the whole model text.
  const std::string_view rest = text.substr(begin, FILE_NAME_LENGTH + 1);
  const std::size_t end = rest.find_first_of(quoted ? ends : ")");
  std::string_view name = rest.substr(0, end);
  if (end == std::string_view::npos) return fault(ks, Inadmissible, name);
  place = begin + end + 1;
  if (rest[end] != ')' && next() != ')') return fault(ks, Inadmissible, name);
  if (!quoted) name = name.substr(0, name.find_last_not_of(' ') + 1);
  ks.reader.textPosition = static_cast<int>(place);
  return openInclude(ks, name);
}

/// Copies the characters that need no second look, as long as the line and the buffer allow.
void putPlainText(KSTTYPE& ks, const View<char>& text, int lineEnd) {
  TextReader& reader = ks.reader;
  if (reader.quote != '\0') return;
  const auto isPlain = [comment = ks.line.commentCharacter](char c) {
    return static_cast<unsigned char>(c) > ' ' && c != comment && c != '@' && c != '\'' && c != '"';
  };
  // With 40 characters in the buffer, at most TEXT_BUFFER_SIZE - LONGEST_STEP - 40 are copied. The
  // copy also ends with the line, since the next one needs its marker first.
  const int end =
      std::min(lineEnd, reader.textPosition + TEXT_BUFFER_SIZE - LONGEST_STEP - reader.bufferLength);
  int place = reader.textPosition;
  char* target = reader.buffer + reader.bufferLength;
  while (place < end && isPlain(text[place + 1])) *target++ = text[++place];
  reader.bufferLength += place - reader.textPosition;
  reader.textPosition = place;
}

}  // namespace

int readTextCharacter(KSTTYPE& ks) {
  TextReader& reader = ks.reader;
  if (reader.include > 0) return readInclude(ks);

  const View<int> lineStart = view(ks, ks.model.lineStart);
  const int lines = ks.model.lineCount;
  // The entry behind the last line gives the end of the text, so lineStart has one element more
  // than there are lines.
  const int textEnd = lines > 0 ? lineStart[lines + 1] - 1 : 0;
  const int line = reader.lastLine;
  const auto enterLines = [&](int place) {
    while (reader.lastLine < lines && lineStart[reader.lastLine + 1] <= place) ++reader.lastLine;
  };
  enterLines(reader.textPosition + 1);
  if (reader.lastLine > line) reader.quote = '\0';  // quotes end with their line
  const int before = reader.textPosition;
  char character = nextStoredCharacter(ks, reader.quote, reader.textPosition, textEnd, true);
  while (ks.model.rowSyntax == 1 && character == ks.line.commentCharacter) {
    enterLines(reader.textPosition);
    // In this syntax a comment takes the rest of its line: reading goes on behind the line's last
    // character, and the loop passes over several such lines in a row.
    reader.textPosition = lineStart[reader.lastLine + 1] - 1;
    character = nextStoredCharacter(ks, reader.quote, reader.textPosition, textEnd, true);
  }
  if (reader.textPosition > textEnd) {
    reader.textEnded = 1;
    return 0;
  }
  enterLines(reader.textPosition);
  if (reader.lastLine > line) putMarker(ks, reader.lastLine);
  // Skipped blanks become a single one: if the position goes from 10 to 14, one blank is put
  // before the character.
  if (reader.lastLine > line || reader.textPosition > before + 1) put(ks, ' ');

  if (character == '@' && reader.quote == '\0' && ks.files.includes >= 0) {
    bool isReference;
    const int status = followReference(ks, textEnd, isReference);
    if (isReference) return status;
  }
  put(ks, character);
  putPlainText(ks, view(ks, ks.model.text), lineStart[reader.lastLine + 1] - 1);
  return 0;
}

}  // namespace karst
