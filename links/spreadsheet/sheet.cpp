/*
 * Holds one worksheet as an XML tree and reads and changes its cells in place. The constructor
 * fills in missing row and cell positions, checks that they ascend and indexes the rows by number;
 * eachCell and write rely on that order to stop early and to find the spot for a new node. A
 * written value passes through row, newCell where the cell is missing, and set, which lets
 * dropFormula rescue a shared formula before the cell is emptied. A write that throws midway
 * leaves the tree partly changed, so its caller has to discard the object.
 */
#include "links/spreadsheet/sheet.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <string>

#include "links/spreadsheet/cell_names.h"
#include "links/spreadsheet/formula_text.h"

namespace karst {

namespace {

int columnOf(const pugi::xml_node& cell) {
  const auto place = cellPlace(cell.attribute("r").value());
  if (!place) throw SheetResult::Failed;
  return place->column;
}

// Both ends are inclusive, hence the + 1: rows 2 to 5 are 4 rows. The sheet name stays empty.
SheetRange span(int top, int left, int bottom, int right) {
  return {{}, top, left, bottom - top + 1, right - left + 1};
}

SheetRange boundingRange(const SheetRange& a, const SheetRange& b) {
  return span(std::min(a.firstRow, b.firstRow), std::min(a.firstColumn, b.firstColumn),
              std::max(lastRow(a), lastRow(b)), std::max(lastColumn(a), lastColumn(b)));
}

// The bounding range contains outer, so it keeps outer's size only when inner adds nothing: A1:B2
// and A1:C3 give 3 by 3 again, but C3:D4 and A1:C3 give 4 by 4.
bool within(const SheetRange& inner, const SheetRange& outer) {
  const SheetRange both = boundingRange(inner, outer);
  return both.rows == outer.rows && both.columns == outer.columns;
}

/// Whether a text is UTF-8 of characters that XML allows: any other would make the workbook unreadable.
bool isStorable(const std::string& text) {
  const std::wstring characters = pugi::as_wide(text);  // leaves out what isn't UTF-8
  // Bytes left out on the way to wide characters are missing on the way back, so the comparison
  // finds malformed UTF-8.
  return pugi::as_utf8(characters) == text &&
         std::none_of(characters.begin(), characters.end(), [](wchar_t c) {
           return (c < 0x20 && c != '\t' && c != '\n' && c != '\r') || (c >= 0xD800 && c < 0xE000) ||
                  c == 0xFFFE || c == 0xFFFF;
         });
}

}  // namespace

// document_ is declared before data_, so it is already filled when data_ is looked up through it.
Sheet::Sheet(Document document)
    : document_(std::move(document)), data_(document_->document_element().child("sheetData")) {
  if (!data_) throw SheetResult::Failed;
  int lastRow = 0;
  for (pugi::xml_node row : data_.children("row")) {
    // Rows and cells may leave out where they stand when they follow the one before.
    if (!row.attribute("r")) row.prepend_attribute("r").set_value(lastRow + 1);
    const int number = row.attribute("r").as_int();
    // Strictly ascending numbers also rule out duplicates. The index and the insertions in row
    // depend on this.
    if (number <= lastRow || number > LAST_ROW) throw SheetResult::Failed;
    lastRow = number;
    rows_.emplace_hint(rows_.end(), number, row);
    int lastColumn = 0;
    for (pugi::xml_node cell : row.children("c")) {
      if (!cell.attribute("r")) {
        // In row 3, after a cell in column B, this gives C3.
        cell.prepend_attribute("r").set_value(cellName({number, lastColumn + 1}).c_str());
      }
      const int column = columnOf(cell);
      if (column <= lastColumn) throw SheetResult::Failed;
      lastColumn = column;
      const pugi::xml_node formula = cell.child("f");
      const std::string_view kind = formula.attribute("t").value();
      // The range of an array formula or data table is remembered so that write can refuse to
      // change just a part of it.
      if (kind != "array" && kind != "dataTable") continue;
      if (const auto block = cellRange(formula.attribute("ref").value())) formulaBlocks_.push_back(*block);
    }
  }
}

void Sheet::eachCell(const SheetRange& range, const Visit& visit) const {
  for (auto row = rows_.lower_bound(range.firstRow); row != rows_.end() && row->first <= lastRow(range);
       ++row) {
    for (const pugi::xml_node& cell : row->second.children("c")) {
      const int column = columnOf(cell);
      // Columns ascend within a row, so nothing further right can lie in the range.
      if (column > lastColumn(range)) break;
      if (column >= range.firstColumn) visit(row->first, column, cell);
    }
  }
}

// The range must have at least one column, because the row count is divided by it. The result
// keeps the sheet name, which Workbook::write passes on to the dependencies.
SheetRange Sheet::write(const SheetRange& range, std::span<const SheetValue> values) {
  // Rounded up: 7 values over 3 columns take 3 rows, the last with one value. With 2 values over 3
  // columns, it is 1 row and the width shrinks to 2.
  const int rows = static_cast<int>((values.size() + range.columns - 1) / range.columns);
  const int columns = static_cast<int>(std::min<std::size_t>(range.columns, values.size()));
  const SheetRange written{range.sheet, range.firstRow, range.firstColumn, rows, columns};
  for (const SheetRange& block : formulaBlocks_) {
    // A block that is hit in part stops the write before a cell has changed.
    if (overlap(block, written) && !within(block, written)) throw SheetResult::Failed;
  }
  std::erase_if(formulaBlocks_, [&](const SheetRange& block) { return within(block, written); });
  auto value = values.begin();
  for (int number = written.firstRow; value != values.end(); ++number) {
    pugi::xml_node row = this->row(number);
    pugi::xml_node before;
    pugi::xml_node next = row.child("c");
    for (int column = written.firstColumn; column <= lastColumn(written) && value != values.end(); ++column) {
      // Both handles move rightwards through the row once: before ends as the last cell left of
      // the column, next as the first at or beyond it. A new cell goes between them, which keeps
      // the columns ascending.
      for (; next && columnOf(next) < column; next = next.next_sibling("c")) before = next;
      const bool there = next && columnOf(next) == column;
      const pugi::xml_node cell = there ? next : newCell(row, before, number, column);
      set(cell, *value++);
      before = cell;
      next = cell.next_sibling("c");
    }
  }
  extendDimension(written);
  return written;
}

// Finds the row or inserts it before the next higher one, and enters it in the index so that later
// calls see it.
pugi::xml_node Sheet::row(int number) {
  const auto next = rows_.lower_bound(number);
  if (next != rows_.end() && next->first == number) return next->second;
  pugi::xml_node row =
      next != rows_.end() ? data_.insert_child_before("row", next->second) : data_.append_child("row");
  row.append_attribute("r").set_value(number);
  rows_.emplace_hint(next, number, row);
  return row;
}

// A null before means that no cell stands further left, so the new one goes to the front of the
// row.
pugi::xml_node Sheet::newCell(pugi::xml_node row, pugi::xml_node before, int number, int column) {
  pugi::xml_node cell = before ? row.insert_child_after("c", before) : row.prepend_child("c");
  cell.append_attribute("r").set_value(cellName({number, column}).c_str());
  row.remove_attribute("spans");  // which columns are in use: a hint that need not be there
  pugi::xml_attribute style;
  // A row's own format takes precedence over that of the column.
  if (row.attribute("customFormat").as_bool()) {
    style = row.attribute("s");
  } else {
    for (const pugi::xml_node& columns : document_->document_element().child("cols").children("col")) {
      if (columns.attribute("min").as_int() <= column && column <= columns.attribute("max").as_int()) {
        style = columns.attribute("style");
      }
    }
  }
  if (style) cell.append_attribute("s").set_value(style.value());
  return cell;
}

void Sheet::set(pugi::xml_node cell, const SheetValue& value) {
  // Has to come before the children go, since dropFormula still reads the formula's text.
  if (const pugi::xml_node formula = cell.child("f")) dropFormula(cell, formula);
  cell.remove_children();
  // The style attribute s is not among these, which is how the cell keeps its looks.
  for (const char* ofOldValue : {"t", "cm", "vm"}) cell.remove_attribute(ofOldValue);
  if (const double* number = std::get_if<double>(&value)) {
    if (!std::isfinite(*number)) throw SheetResult::Failed;
    // The shortest digits that read back as the same double fit here; one byte is held back for
    // the closing zero.
    char digits[32];
    *std::to_chars(digits, digits + sizeof digits - 1, *number).ptr = 0;
    cell.append_child("v").text().set(digits);
    return;
  }
  const std::string text(std::get<std::string_view>(value));
  if (!isStorable(text)) throw SheetResult::Failed;
  // The text is stored in the cell itself, so the workbook's table of shared texts needs no
  // change.
  cell.append_attribute("t").set_value("inlineStr");
  pugi::xml_node content = cell.append_child("is").append_child("t");
  content.append_attribute("xml:space").set_value("preserve");
  content.text().set(text.c_str());
}

/// A formula may stand once for many cells. Before the one that has its text goes, the others get texts of
/// their own.
void Sheet::dropFormula(const pugi::xml_node& cell, const pugi::xml_node& formula) {
  formulaReplaced_ = true;
  const std::string shared = formula.attribute("si").value();
  const std::string text = formula.child_value();
  const auto sharing = cellRange(formula.attribute("ref").value());
  // A formula without a group, a text or a range has nothing to pass on to other cells.
  if (shared.empty() || text.empty() || !sharing) return;
  const auto from = cellPlace(cell.attribute("r").value());
  eachCell(*sharing, [&](int row, int column, const pugi::xml_node& other) {
    pugi::xml_node follower = other.child("f");
    if (other == cell || shared != follower.attribute("si").value()) return;
    while (follower.first_attribute()) follower.remove_attribute(follower.first_attribute());
    // The text moves by the distance between the cells: from B2 to B5 that is 3 rows and 0
    // columns.
    follower.text().set(movedFormula(text, row - from->row, column - from->column).c_str());
  });
}

// With an old area of A1:C5, writing D7 makes it A1:D7. An area that can't be parsed is left
// alone.
void Sheet::extendDimension(const SheetRange& written) {
  pugi::xml_attribute area = document_->document_element().child("dimension").attribute("ref");
  const auto old = cellRange(area.value());
  if (!old) return;
  const SheetRange all = boundingRange(*old, written);
  area.set_value(
      (cellName({all.firstRow, all.firstColumn}) + ":" + cellName({lastRow(all), lastColumn(all)})).c_str());
}

}  // namespace karst
