// Cells as people write them: "B3", "Sheet1!$A$1:$C$20", "'My sheet'!A:B".
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "links/spreadsheet/spreadsheet_link.h"

namespace karst {

constexpr int LAST_ROW = 1'048'576;
constexpr int LAST_COLUMN = 16'384;

/// Row and column from 1; 0 where a name has only the other: "B", "3".
struct CellPlace {
  int row = 0;
  int column = 0;
};

/// Reads a cell, column or row, with or without '$'. Nothing when the text is none within a sheet.
std::optional<CellPlace> cellPlace(std::string_view text);

int lastRow(const SheetRange& range);
int lastColumn(const SheetRange& range);

/// Whether two ranges of one sheet share cells.
bool overlap(const SheetRange& a, const SheetRange& b);

std::string columnName(int column);
std::string cellName(CellPlace place);

/// The sheet, without its quotes, that stands before the '!' of a text, which keeps the rest.
std::string cutSheet(std::string_view& text);

/// One area on a sheet; its sheet is empty when the text names none.
std::optional<SheetRange> cellRange(std::string_view text);

/// Whether a text lists several areas: "A1:A3,C1:C3".
bool isList(std::string_view text);

bool sameName(std::string_view a, std::string_view b);  ///< without regard to case

}  // namespace karst
