#include "engine/reports/object_lines.h"

#include <algorithm>
#include <cmath>

#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"

namespace karst {
namespace {

/// Puts cells side by side, each after a blank, and begins a new line when the page is full.
class WrappedLine {
 public:
  WrappedLine(std::size_t pageWidth, const std::function<void(const std::string&)>& line)
      : pageWidth_(pageWidth), line_(line) {}
  void add(std::string_view text, std::size_t width, bool toTheRight) {
    if (!text_.empty() && text_.size() + 1 + width > pageWidth_) end();
    const std::size_t blanks = width - std::min(width, text.size());
    text_ += ' ';
    if (toTheRight) text_.append(blanks, ' ');
    text_ += text;
    if (!toTheRight) text_.append(blanks, ' ');
  }
  void end() {
    line_(text_);
    text_.clear();
    ++lines_;
  }
  int lines() const { return lines_; }

 private:
  const std::size_t pageWidth_;
  const std::function<void(const std::string&)>& line_;
  std::string text_;
  int lines_ = 0;
};

std::string numberCell(KSTTYPE& ks, double value, int width) {
  if (std::abs(value) >= ks.run.infinity) return value > 0 ? "+INFINITY" : "-INFINITY";
  return reportField(value, width, integerOption(ks, opt::PRECIS), realOption(ks, opt::CUTOFF), false)
      .value_or("");
}

std::vector<std::size_t> columnWidths(KSTTYPE& ks, const ObjectTable& table,
                                      std::span<const ColumnHead> heads) {
  std::vector<std::size_t> widths;
  for (const TableColumn& column : table.columns) {
    std::size_t& width = widths.emplace_back(column.isText ? 0 : integerOption(ks, opt::PRECIS) + 8);
    for (const std::string& text : column.texts) width = std::max(width, text.size());
  }
  // A head that is wider than its columns widens the last one.
  std::size_t first = 0;
  for (const ColumnHead& head : heads) {
    std::size_t used = head.columns - 1;  // blanks between them
    for (int i = 0; i < head.columns; ++i) used += widths[first + i];
    first += head.columns;
    if (used < head.text.size()) widths[first - 1] += head.text.size() - used;
  }
  return widths;
}

}  // namespace

int writeObjectLines(KSTTYPE& ks, const ObjectTable& table, std::span<const ColumnHead> heads,
                     const std::function<void(const std::string&)>& line) {
  const std::size_t pageWidth = integerOption(ks, opt::LINLEN);
  const std::vector<std::size_t> widths = columnWidths(ks, table, heads);
  WrappedLine headLine(pageWidth, line);
  std::size_t first = 0;
  for (const ColumnHead& head : heads) {
    std::size_t width = head.columns - 1;
    for (int i = 0; i < head.columns; ++i) width += widths[first + i];
    headLine.add(head.text, width, first > 0);
    first += head.columns;
  }
  if (!heads.empty()) headLine.end();

  WrappedLine row(pageWidth, line);
  for (int r = 0; r < table.rows; ++r) {
    for (std::size_t c = 0; c < widths.size(); ++c) {
      const TableColumn& column = table.columns[c];
      const auto width = static_cast<int>(widths[c]);
      row.add(column.isText ? column.texts[r] : numberCell(ks, column.numbers[r], width), width,
              !column.isText);
    }
    row.end();
  }
  return headLine.lines();
}

}  // namespace karst
