#include "engine/datalinks/text_output.h"

#include <unistd.h>

#include <cmath>
#include <utility>

#include "engine/executor/executor.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"

namespace karst {
namespace {

/// The same number of columns for every figure; blanks stand where an exponent would.
std::string numberCell(KSTTYPE& ks, double value, int width) {
  if (std::abs(value) >= ks.run.infinity) {
    const std::string text = value > 0 ? "+INFINITY" : "-INFINITY";
    return std::string(std::max<int>(width - static_cast<int>(text.size()), 0), ' ') + text;
  }
  return reportField(value, width, integerOption(ks, opt::PRECIS), realOption(ks, opt::CUTOFF), true)
      .value_or("");
}

std::size_t widthOf(const TableColumn& column) {
  std::size_t width = 0;
  for (const std::string& text : column.texts) width = std::max(width, text.size());
  return width;
}

void endLine(std::string& lines) {
  lines.erase(lines.find_last_not_of(' ') + 1);
  lines += '\n';
}

/// A number as a report shows it, without the blanks around it.
std::string reportedNumber(KSTTYPE& ks, double value) {
  constexpr int width = 32;
  std::string text = numberCell(ks, value, width);
  text.erase(text.find_last_not_of(' ') + 1);
  return text.substr(text.find_first_not_of(' '));
}

}  // namespace

TextOutputFile::TextOutputFile(KSTTYPE& ks, const std::string& name, bool append)
    : name_(name), append_(append) {
  // What the model reads from it next begins anew.
  const int slot = findFileSlot(ks, name);
  if (slot != 0 && ks.objects->dataFiles[slot] != nullptr) closeFileSlot(ks, slot);
  if (!append) replacement_.emplace(name);
  stream_ = openStream(append ? name : replacement_->path(), append ? "a" : "w");
  if (stream_ == nullptr) throw RunEnd{RunStatus::CannotOpenFile, {{}, {}, {}, name}};
  if (append) std::fseek(stream_, 0, SEEK_END);
  oldSize_ = std::ftell(stream_);
}

TextOutputFile::~TextOutputFile() {
  if (stream_ == nullptr) return;
  std::fflush(stream_);
  if (append_ && oldSize_ >= 0 && ftruncate(fileno(stream_), oldSize_) != 0) oldSize_ = -1;
  std::fclose(stream_);
}

void TextOutputFile::fail() {
  throw RunEnd{RunStatus::CannotWriteFile, {{}, {}, {}, name_}};
}

void TextOutputFile::write(std::string_view text) {
  if (std::fwrite(text.data(), 1, text.size(), stream_) != text.size()) fail();
}

void TextOutputFile::finish() {
  if (std::fflush(stream_) != 0) fail();
  const bool closed = std::fclose(std::exchange(stream_, nullptr)) == 0;
  if (!closed || (replacement_ && !replacement_->putInPlace())) fail();
}

std::string linesOf(KSTTYPE& ks, const OutputValues& values) {
  const int numberWidth = integerOption(ks, opt::PRECIS) + 8;
  const std::size_t pageWidth = integerOption(ks, opt::LINLEN);
  std::string lines;
  if (values.figure) {
    const double value = solveFigure(ks, *values.figure);
    const bool whole = *values.figure == SolveFigure::Status || *values.figure == SolveFigure::Iterations;
    lines = ' ' + (whole ? integerField(static_cast<std::int64_t>(value), numberWidth)
                         : numberCell(ks, value, numberWidth));
    endLine(lines);
    return lines;
  }

  const ObjectTable table = tableOf(ks, values.items, values.indices);
  std::vector<std::size_t> widths;
  for (const TableColumn& column : table.columns)
    widths.push_back(column.isText ? widthOf(column) : numberWidth);
  for (int row = 0; row < table.rows; ++row) {
    std::size_t lineStart = lines.size();
    for (std::size_t i = 0; i < widths.size(); ++i) {
      const TableColumn& column = table.columns[i];
      const std::size_t used = lines.size() - lineStart;
      if (used > 0 && used + 1 + widths[i] > pageWidth) {
        endLine(lines);
        lineStart = lines.size();
      }
      lines += ' ';
      if (column.isText)
        lines.append(column.texts[row]).append(widths[i] - column.texts[row].size(), ' ');
      else
        lines += numberCell(ks, column.numbers[row], numberWidth);
    }
    endLine(lines);
  }
  return lines;
}

void writeTextFile(KSTTYPE& ks, const std::string& name, bool append, const OutputValues& values) {
  std::string text;
  if (values.items.empty() && !values.figure)
    for (const auto& piece : values.pieces)
      text += std::holds_alternative<double>(piece) ? reportedNumber(ks, std::get<double>(piece))
                                                    : std::get<std::string>(piece);
  else
    text = linesOf(ks, values);
  if (name.empty()) {
    WRLINEP(ks, ks.io.outputUnit, text, false);
    return PRINTB();
  }
  TextOutputFile file(ks, name, append);
  file.write(text);
  file.finish();
}

}  // namespace karst
