/*
 * Lays out the values of an attribute, or marks for the members of a set, as lines of text handed
 * to a callback. The constructor finds the set behind each place of the layout.
 * ValueTable::write() then measures names and values, splits the combinations of the column places
 * into pages that fit the line, and goes through the row combinations once per page. Rows and
 * columns share members_: moveTo() fills the row places or the column places, and cell() needs
 * both filled. showTable() adds counting and a progress display.
 */
#include "engine/reports/value_table.h"

#include <algorithm>
#include <array>
#include <cstdint>

#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/reports/columns.h"
#include "engine/reports/report_progress.h"

namespace karst {
namespace {

constexpr std::size_t MARGIN = 3, GAP = 2;

class ValueTable {
 public:
  ValueTable(KSTTYPE& ks, const TableLayout& layout, const std::function<void(std::string)>& line)
      : ks_(ks), layout_(layout), line_(line), down_(layout.order.size() - layout.across) {
    for (const int position : layout.order) sets_.push_back(setAt(position));
  }
  TableStatus write();

 private:
  struct Columns {
    std::int64_t first, end;
  };

  // A primitive set is its own index set; for another set, the position counts from 1 after its
  // entry in firstIndexSet.
  int setAt(int position) const {
    return isPrimitive(ks_, layout_.set)
               ? layout_.set
               : at(ks_, ks_.sets.positionSets, at(ks_, ks_.sets.firstIndexSet, layout_.set) + position - 1);
  }
  std::string_view nameOf(std::size_t place, int member) const {
    const int first = at(ks_, ks_.sets.firstMemberName, sets_[place]);
    return nameAt(ks_, ks_.sets.primitiveMembers, first + member - 1);
  }
  std::size_t widestName(std::size_t first, std::size_t end) const;
  std::string valueOf(int member) const;
  std::size_t widestValue() const;
  std::int64_t combinations(std::size_t first, std::size_t end) const;
  void moveTo(std::int64_t combination, std::size_t first, std::size_t end);
  std::string cell();
  void writeHeads(const Columns& page);
  void writeRow(const Columns& page);

  KSTTYPE& ks_;
  // Layout and callback are held by reference and must outlive the table; writeTable() uses it up
  // within one expression.
  const TableLayout& layout_;
  const std::function<void(std::string)>& line_;
  const std::size_t down_;                    ///< so many places name the rows, the others the columns
  std::vector<int> sets_;                     ///< by place
  std::array<int, MAX_DIMENSION> members_{};  ///< by place: where the table is
  std::size_t labelWidth_ = 0, columnWidth_ = 0, labels_ = 0;
};

std::size_t ValueTable::widestName(std::size_t first, std::size_t end) const {
  std::size_t widest = 0;
  for (std::size_t place = first; place < end; ++place)
    for (int member = 1; member <= memberCount(ks_, sets_[place]); ++member)
      widest = std::max(widest, nameOf(place, member).size());
  return widest;
}

std::string ValueTable::valueOf(int member) const {
  constexpr int width = 32;
  const double value = at(ks_, ks_.vars.variableValue, elementSlot(ks_, layout_.set, layout_.place, member));
  const std::string field =
      reportField(value, width, integerOption(ks_, opt::PRECIS), realOption(ks_, opt::CUTOFF), false)
          .value_or(" ");
  // Strips the padding. In a field of blanks alone find_first_not_of gives npos, which min turns
  // into the size, so the text is empty.
  return field.substr(std::min(field.find_first_not_of(' '), field.size()));
}

// Stays 0 for marks: the GAP in the column width leaves room for the X.
std::size_t ValueTable::widestValue() const {
  std::size_t widest = 0;
  if (layout_.place > 0)
    for (int member = 1; member <= memberCount(ks_, layout_.set); ++member)
      widest = std::max(widest, valueOf(member).size());
  return widest;
}

std::int64_t ValueTable::combinations(std::size_t first, std::size_t end) const {
  // Starts at 1, so a table with nothing across still has one column. An empty set gives 0, and a
  // product beyond 64 bits is held at INT64_MAX.
  std::int64_t count = 1;
  for (std::size_t place = first; place < end; ++place)
    if (__builtin_mul_overflow(count, memberCount(ks_, sets_[place]), &count)) return INT64_MAX;
  return count;
}

/// Sets the members of some places to a combination, counted from 0; the last place runs fastest.
void ValueTable::moveTo(std::int64_t combination, std::size_t first, std::size_t end) {
  // Takes digits of mixed base from the right: with sets of 2 and 3 members, combination 4 gives 4
  // % 3 + 1 = 2 in the last place, then 4 / 3 = 1 gives 1 % 2 + 1 = 2 in the first. An empty set
  // would divide by zero here; with no rows or no columns, write() doesn't get this far.
  for (std::size_t place = end; place-- > first;) {
    const int count = memberCount(ks_, sets_[place]);
    members_[place] = static_cast<int>(combination % count) + 1;
    combination /= count;
  }
}

std::string ValueTable::cell() {
  // Turns places back into index positions: with order {2, 1} and members {5, 3} the tuple is (3,
  // 5). A tuple outside the set leaves the cell empty.
  std::array<int, MAX_DIMENSION> tuple;
  for (std::size_t place = 0; place < sets_.size(); ++place)
    tuple[layout_.order[place] - 1] = members_[place];
  const int member = findTuple(ks_, layout_.set, std::span(tuple).first(sets_.size()));
  return member == 0 ? "" : layout_.place == 0 ? "X" : valueOf(member);
}

void ValueTable::writeHeads(const Columns& page) {
  for (std::size_t place = down_; place < sets_.size(); ++place) {
    std::string text(MARGIN + labels_, ' ');
    for (std::int64_t column = page.first; column < page.end; ++column) {
      moveTo(column, down_, sets_.size());
      text += rightJustified(nameOf(place, members_[place]), columnWidth_);
    }
    line_(std::move(text));
  }
}

void ValueTable::writeRow(const Columns& page) {
  std::string text(MARGIN, ' ');
  for (std::size_t place = 0; place < down_; ++place) {
    const std::string_view name = nameOf(place, members_[place]);
    // No gap follows the last label, so the labels fill just the labels_ characters that
    // writeHeads() leaves blank.
    text.append(name).append(labelWidth_ - name.size() + (place + 1 < down_ ? GAP : 0), ' ');
  }
  for (std::int64_t column = page.first; column < page.end; ++column) {
    moveTo(column, down_, sets_.size());
    text += rightJustified(cell(), columnWidth_);
  }
  line_(std::move(text));
}

TableStatus ValueTable::write() {
  const std::size_t dimension = sets_.size(), lineLength = integerOption(ks_, opt::LINLEN);
  labelWidth_ = widestName(0, down_);
  columnWidth_ = std::max(widestName(down_, dimension), widestValue()) + GAP;
  // Two places down with labels of 5 take 2 * 5 + 2 = 12. The max keeps the unsigned difference
  // from wrapping when nothing runs down.
  labels_ = down_ * labelWidth_ + (std::max<std::size_t>(down_, 1) - 1) * GAP;
  // Past this test at least one column fits, without which the page loop would not advance. With
  // 80 characters, labels of 12 and columns of 10, 65 / 10 gives 6 columns a page.
  if (MARGIN + labels_ + columnWidth_ > lineLength) return TableStatus::TooWide;
  const auto fitting = static_cast<std::int64_t>((lineLength - MARGIN - labels_) / columnWidth_);

  const std::int64_t columns = combinations(down_, dimension), rows = combinations(0, down_);
  if (rows == 0) return TableStatus::Written;
  for (Columns page{0, 0}; page.end < columns;) {
    if (page.end > 0) line_("");
    // A page is half open and starts where the last one ended; the final one may be narrower.
    page = {page.end, std::min(page.end + fitting, columns)};
    writeHeads(page);
    for (std::int64_t row = 0; row < rows; ++row) {
      moveTo(row, 0, down_);
      writeRow(page);
    }
  }
  return TableStatus::Written;
}

}  // namespace

TableStatus writeTable(KSTTYPE& ks, const TableLayout& layout, const std::function<void(std::string)>& line) {
  if (layout.order.size() > MAX_DIMENSION) {
    ks.message.number1 = MAX_DIMENSION;
    return TableStatus::TooManyDimensions;
  }
  gatherAddedElements(ks);
  return ValueTable(ks, layout, line).write();
}

TableStatus showTable(KSTTYPE& ks, const TableLayout& layout, int& lines) {
  lines = 0;
  TableStatus status = TableStatus::Written;
  writeStoppable(ks, [&](ReportProgress& progress) {
    status = writeTable(ks, layout, [&](const std::string& text) {
      // Blank lines between pages count too.
      ++lines;
      writeLine(ks, text);
      progress.step();
    });
  });
  return status;
}

}  // namespace karst
