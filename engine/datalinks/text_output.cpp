/*
 * Turns the values of an output statement into text and writes it to a file or, when the name is
 * empty, to the output unit. writeTextFile builds the whole text first, from the pieces or through
 * linesOf, so that an error there leaves the file as it was. TextOutputFile then takes the text in
 * the order constructor, write, finish. When a write fails, drop takes it back: appended text is
 * cut off again, and a replacement is not committed.
 */
#include "engine/datalinks/text_output.h"

#include <unistd.h>

#include <utility>

#include "engine/executor/executor.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/reports/object_lines.h"

namespace karst {
TextOutputFile::TextOutputFile(KSTTYPE& ks, const std::string& name, bool append)
    : name_(name), append_(append) {
  // What the model reads from it next begins anew.
  const int slot = findFileSlot(ks, name);
  if (slot != 0 && ks.objects->dataFiles[slot] != nullptr) closeFileSlot(ks, slot);
  if (!append) replacement_.emplace(name);
  stream_ = openStream(append ? name : replacement_->path(), append ? "a" : "w");
  if (stream_ == nullptr) throw RunEnd{RunStatus::CannotOpenFile, {{}, {}, {}, name}};
  // In append mode the position before the first write isn't sure to be the end, and ftell must
  // give the old size to which drop cuts the file back.
  if (append) std::fseek(stream_, 0, SEEK_END);
  oldSize_ = std::ftell(stream_);
}

void TextOutputFile::drop() {
  if (stream_ == nullptr) return;
  // Flushed before the cut, or fclose would still write buffered text behind it.
  std::fflush(stream_);
  if (append_ && oldSize_ >= 0 && ftruncate(fileno(stream_), oldSize_) != 0) oldSize_ = -1;
  std::fclose(std::exchange(stream_, nullptr));
}

void TextOutputFile::fail() {
  drop();
  throw RunEnd{RunStatus::CannotWriteFile, {{}, {}, {}, name_}};
}

void TextOutputFile::write(std::string_view text) {
  if (std::fwrite(text.data(), 1, text.size(), stream_) != text.size()) fail();
}

void TextOutputFile::finish() {
  if (stream_ == nullptr) return;  // it has failed before
  if (std::fflush(stream_) != 0) fail();
  const bool closed = std::fclose(std::exchange(stream_, nullptr)) == 0;
  // The replacement is committed only after fclose has succeeded, since a write error may show up
  // as late as that.
  if (!closed || (replacement_ && !replacement_->commit())) fail();
}

std::string linesOf(KSTTYPE& ks, const OutputValues& values) {
  std::string lines;
  const auto add = [&](std::string_view line) {
    // Trailing blanks go. For a line of blanks find_last_not_of gives npos, and npos + 1 is 0, so
    // only the line break stays.
    lines.append(line.substr(0, line.find_last_not_of(' ') + 1)) += '\n';
  };
  if (values.table) {
    const TableStatus status = writeTable(ks, *values.table, add);
    if (status == TableStatus::TooManyDimensions) throw RunEnd{RunStatus::TableDimensionTooLarge};
    if (status == TableStatus::TooWide) throw RunEnd{RunStatus::ReportTooWide};
    return lines;
  }
  if (!values.figure) {
    writeObjectLines(ks, tableOf(ks, values.items, values.indices), {}, add);
    return lines;
  }
  const double value = solveFigure(ks, *values.figure);
  if (*values.figure == SolveFigure::Status || *values.figure == SolveFigure::Iterations)
    add(' ' + integerField(static_cast<std::int64_t>(value), integerOption(ks, opt::PRECIS) + 8));
  else
    writeObjectLines(ks, {1, {{{value}}}}, {}, add);
  return lines;
}

void writeTextFile(KSTTYPE& ks, const std::string& name, bool append, const OutputValues& values) {
  std::string text;
  if (values.items.empty() && !values.figure && !values.table)
    for (const auto& piece : values.pieces)
      text += std::holds_alternative<double>(piece) ? numberText(std::get<double>(piece))
                                                    : std::get<std::string>(piece);
  else
    text = linesOf(ks, values);
  if (name.empty()) {
    writePiece(ks, ks.io.outputUnit, text);
    return showOutput();
  }
  TextOutputFile file(ks, name, append);
  file.write(text);
  file.finish();
}

}  // namespace karst
