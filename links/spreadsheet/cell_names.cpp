/*
 * Turns written cell references into numeric ranges and back, with rows and columns counted from
 * 1. cellRange cuts off the sheet, splits the rest at the colon and lets cellPlace read both
 * sides; rangeName goes the other way. Between them a 0 stands for a row or column that the text
 * leaves out, which cellRange widens to the whole sheet.
 */
#include "links/spreadsheet/cell_names.h"

#include <strings.h>

#include <algorithm>

namespace karst {

namespace {

bool isLetter(char c) {
  return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
}
bool isDigit(char c) {
  return c >= '0' && c <= '9';
}
char upper(char c) {
  return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
}

/// The place of the first `wanted` outside of quotes.
std::size_t findOutsideQuotes(std::string_view text, char wanted) {
  bool quoted = false;
  for (std::size_t i = 0; i < text.size(); ++i) {
    // A doubled quote flips the state twice, so in 'It''s!'!A1 only the second exclamation mark is
    // found.
    if (text[i] == '\'') quoted = !quoted;
    if (!quoted && text[i] == wanted) return i;
  }
  return std::string_view::npos;
}

}  // namespace

// The sizes come first: views need not end in a zero byte, and a mere beginning must not match.
bool sameName(std::string_view a, std::string_view b) {
  return a.size() == b.size() && strncasecmp(a.data(), b.data(), a.size()) == 0;
}

std::optional<CellPlace> cellPlace(std::string_view text) {
  CellPlace place;
  std::size_t at = 0;
  const auto skipDollar = [&] { at += at < text.size() && text[at] == '$'; };
  skipDollar();
  const std::size_t letters = at;
  // Letters are digits from 1 to 26: "AB" is 1 * 26 + 2 = 28. Stopping beyond the last column
  // keeps long words from overflowing.
  for (; at < text.size() && isLetter(text[at]) && place.column <= LAST_COLUMN; ++at) {
    place.column = place.column * 26 + upper(text[at]) - 'A' + 1;
  }
  // Without letters the first '$' already belonged to the row, so "$$3" is refused.
  if (at > letters) skipDollar();
  const std::size_t digits = at;
  for (; at < text.size() && isDigit(text[at]) && place.row <= LAST_ROW; ++at) {
    place.row = place.row * 10 + text[at] - '0';
  }
  // Refuses an empty text, a lone "$", "A$" and anything with characters left over.
  const bool named = at == text.size() && at > letters && text[at - 1] != '$';
  // Digits that make 0, as in "A0", are refused, since 0 means that no row was given.
  const bool inside = place.column <= LAST_COLUMN && place.row <= LAST_ROW && (at == digits || place.row > 0);
  if (!named || !inside) return std::nullopt;
  return place;
}

int lastRow(const SheetRange& range) {
  return range.firstRow + range.rows - 1;
}
int lastColumn(const SheetRange& range) {
  return range.firstColumn + range.columns - 1;
}

// Compares places only; the caller must see to it that the sheets are the same. Rows 1 to 3 and 3
// to 5 overlap, 1 to 3 and 4 to 5 don't.
bool overlap(const SheetRange& a, const SheetRange& b) {
  return a.firstRow <= lastRow(b) && b.firstRow <= lastRow(a) && a.firstColumn <= lastColumn(b) &&
         b.firstColumn <= lastColumn(a);
}

// There is no letter for zero, hence the - 1: 52 gives Z (51 % 26 = 25), then 51 / 26 = 1 gives A,
// so "AZ". 0 gives an empty name.
std::string columnName(int column) {
  std::string name;
  for (; column > 0; column = (column - 1) / 26)
    name.insert(name.begin(), static_cast<char>('A' + (column - 1) % 26));
  return name;
}

std::string cellName(CellPlace place) {
  return columnName(place.column) + std::to_string(place.row);
}

// Without a mark the text stays untouched and the result is empty.
std::string cutSheet(std::string_view& text) {
  const std::size_t mark = findOutsideQuotes(text, '!');
  if (mark == std::string_view::npos) return {};
  std::string_view sheet = text.substr(0, mark);
  text.remove_prefix(mark + 1);
  if (sheet.size() < 2 || sheet.front() != '\'' || sheet.back() != '\'') return std::string(sheet);
  std::string name;
  for (std::size_t i = 1; i + 1 < sheet.size(); ++i) {
    name += sheet[i];
    if (sheet[i] == '\'') ++i;  // a quote inside stands twice
  }
  return name;
}

bool isList(std::string_view text) {
  return findOutsideQuotes(text, ',') != std::string_view::npos;
}

std::optional<SheetRange> cellRange(std::string_view text) {
  SheetRange range;
  range.sheet = cutSheet(text);
  const std::size_t colon = text.find(':');
  const auto from = cellPlace(text.substr(0, colon));
  const auto to = colon == std::string_view::npos ? from : cellPlace(text.substr(colon + 1));
  // Both ends must name the same parts: "A1:B" is refused.
  if (!from || !to || (from->row == 0) != (to->row == 0) || (from->column == 0) != (to->column == 0)) {
    return std::nullopt;
  }
  const bool oneCell = from->row > 0 && from->column > 0;
  if (colon == std::string_view::npos && !oneCell) return std::nullopt;  // "B" is a name, "B:B" a column
  // Corners may come in any order: "C3:A1" is the same as "A1:C3".
  const auto [top, bottom] = from->row > 0 ? std::minmax({from->row, to->row}) : std::pair(1, LAST_ROW);
  const auto [left, right] =
      from->column > 0 ? std::minmax({from->column, to->column}) : std::pair(1, LAST_COLUMN);
  range.firstRow = top;
  range.firstColumn = left;
  range.rows = bottom - top + 1;
  range.columns = right - left + 1;
  return range;
}

// Gives an empty text for a range that leaves the sheet. A single cell is written with both ends,
// as in 'Plan'!B3:B3.
std::string SpreadsheetLink::rangeName(const SheetRange& place) {
  if (place.firstRow < 1 || place.firstColumn < 1 || place.rows < 1 || place.columns < 1 ||
      lastRow(place) > LAST_ROW || lastColumn(place) > LAST_COLUMN) {
    return {};
  }
  std::string name = "'";
  for (const char c : place.sheet) name.append(c == '\'' ? 2 : 1, c);
  return name + "'!" + cellName({place.firstRow, place.firstColumn}) + ":" +
         cellName({lastRow(place), lastColumn(place)});
}

}  // namespace karst
