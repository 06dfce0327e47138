/*
 * Sends lines, pieces of lines and blank lines to an output unit through the host, or text
 * straight to a file's stream. The line functions meet in writeLineTo, which counts the empty
 * lines in a row; writeToFile leaves that count alone.
 */
#include <algorithm>
#include <cstdio>

#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"

namespace karst {

void writeLineTo(KSTTYPE& ks, int unit, std::string_view text) {
  hostWriteLine(ks, unit, text, true);
  ks.io.emptyLines = text.empty() ? ks.io.emptyLines + 1 : 0;
}

void writePiece(KSTTYPE& ks, int unit, std::string_view text) {
  hostWriteLine(ks, unit, text, false);
  // With -1, the empty text that ends this unfinished line brings the count to 0, so it isn't
  // taken for a blank line.
  ks.io.emptyLines = -1;
}

void writeBlankLines(KSTTYPE& ks, int unit, int n) {
  for (; n > 0; --n) writeLineTo(ks, unit, "");
}

void writeLine(KSTTYPE& ks, std::string_view text) {
  writeLineTo(ks, ks.io.outputUnit, text);
}

void writeWholeLine(KSTTYPE& ks, std::string_view text) {
  if (ks.io.outputUnit == ks.io.standardOutputUnit) return writeLine(ks, text);
  writeToFile(ks, ks.io.outputUnit, text, true);
}

void trace(KSTTYPE& ks, int level, std::string_view text) {
  if (ks.io.traceLevel < level) return;
  writeLine(ks, text);
  showOutput();
}

void writeBlank(KSTTYPE& ks) {
  writeLineTo(ks, ks.io.outputUnit, "");
}

std::string_view fitToLine(KSTTYPE& ks, std::string_view text) {
  // The cut moves left until a letter begins there, so that no letter of several bytes is split.
  // Trailing blanks go last; text of blanks alone becomes empty.
  std::size_t room = std::min<std::size_t>(text.size(), integerOption(ks, opt::LINLEN));
  while (room > 0 && room < text.size() && !beginsLetter(text[room])) --room;
  text = text.substr(0, room);
  return text.substr(0, text.find_last_not_of(' ') + 1);
}

void writeToFile(KSTTYPE& ks, int unit, std::string_view text, bool newline) {
  std::FILE* stream = ks.objects->streams[unit];
  if (stream == nullptr) return;
  // The stream's error flag stays set, so only its earlier state tells a new failure from an old
  // one.
  const bool failedBefore = std::ferror(stream) != 0;
  std::fwrite(text.data(), 1, text.size(), stream);
  if (newline) std::putc('\n', stream);
  // Shown once for each file, since the message may go to the very file that fails.
  if (std::ferror(stream) != 0 && !failedBefore) showMessage(ks, msg::CannotWriteFile);
}

}  // namespace karst
