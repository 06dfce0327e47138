/*
 * Works on formula text word by word, without parsing expressions. movedFormula shifts the
 * references for a copy elsewhere and passes the rest through; formulaOperands collects what a
 * formula reads, or gives nothing if the text alone can't tell. Both rely on isWordCharacter to
 * find words and on endOfFixedPart to step over quoted and bracketed parts.
 */
#include "links/spreadsheet/formula_text.h"

#include <cctype>

#include "links/spreadsheet/cell_names.h"

namespace karst {

namespace {

/// Whether a character belongs to a word: a reference, a name, a function or a number.
bool isWordCharacter(char c) {
  // Bytes from 0x80 on keep names in UTF-8 whole, and '$' keeps "$A$1" one word.
  return std::isalnum(static_cast<unsigned char>(c)) || static_cast<unsigned char>(c) >= 0x80 ||
         std::string_view("$_.\\?").find(c) != std::string_view::npos;
}

/// The end of a part that stays as it is: a text, a quoted sheet name, or the column names of a table.
std::size_t endOfFixedPart(std::string_view formula, std::size_t at) {
  const char first = formula[at];
  // Brackets nest, as in Table[[A]:[B]], so the part ends where the depth returns to 0. An
  // unclosed one runs to the end of the formula.
  if (first == '[') {
    int depth = 0;
    for (; at < formula.size(); ++at) {
      depth += (formula[at] == '[') - (formula[at] == ']');
      if (depth == 0) return at + 1;
    }
    return at;
  }
  // A doubled quote inside needs no care: "a""b" is taken as two fixed parts in a row.
  const std::size_t end = formula.find(first, at + 1);
  return end == std::string_view::npos ? formula.size() : end + 1;
}

std::string movedReference(std::string_view word, CellPlace place, int rows, int columns) {
  const bool fixedColumn = place.column > 0 && word.front() == '$';
  // With a column present the search begins at 1, as a '$' in front fixes the column and not the
  // row. "B$3" moved by 2 rows and 1 column becomes "C$3".
  const bool fixedRow = place.row > 0 && word.find('$', place.column > 0 ? 1 : 0) != std::string_view::npos;
  if (place.column > 0 && !fixedColumn) place.column += columns;
  if (place.row > 0 && !fixedRow) place.row += rows;
  if (place.row < 0 || place.row > LAST_ROW || place.column < 0 || place.column > LAST_COLUMN) return "#REF!";
  std::string moved;
  if (place.column > 0) moved += (fixedColumn ? "$" : "") + columnName(place.column);
  if (place.row > 0) moved += (fixedRow ? "$" : "") + std::to_string(place.row);
  return moved;
}

}  // namespace

std::string movedFormula(std::string_view formula, int rows, int columns) {
  std::string moved;
  for (std::size_t at = 0; at < formula.size();) {
    std::size_t end = at + 1;
    if (formula[at] == '"' || formula[at] == '\'' || formula[at] == '[') {
      end = endOfFixedPart(formula, at);
    } else if (isWordCharacter(formula[at])) {
      while (end < formula.size() && isWordCharacter(formula[end])) ++end;
      const std::string_view word = formula.substr(at, end - at);
      const char before = at > 0 ? formula[at - 1] : ' ';
      const char after = end < formula.size() ? formula[end] : ' ';
      const auto place = cellPlace(word);
      // "A" and "1" are a column and a row only beside a colon.
      const bool whole = place && place->row > 0 && place->column > 0;
      // LOG10 would pass for a cell in column 8509, so a word before '(' is left alone, and so is
      // Q1 in Q1!A1, where it names a sheet. The ends of a range are moved one by one.
      if (place && after != '(' && after != '!' && (whole || before == ':' || after == ':')) {
        moved += movedReference(word, *place, rows, columns);
        at = end;
        continue;
      }
    }
    moved += formula.substr(at, end - at);
    at = end;
  }
  return moved;
}

// Operands come in the order of the text, and one that occurs twice is listed twice.
std::optional<std::vector<std::string>> formulaOperands(std::string_view formula) {
  // Takes a sheet and both ends of a range along, so 'My sheet'!A1:B2 is one operand.
  const auto endOfOperand = [&](std::size_t at) {
    while (at < formula.size() && (isWordCharacter(formula[at]) ||
                                   std::string_view("'!:").find(formula[at]) != std::string_view::npos)) {
      at = formula[at] == '\'' ? endOfFixedPart(formula, at) : at + 1;
    }
    return at;
  };
  std::vector<std::string> operands;
  for (std::size_t at = 0; at < formula.size();) {
    if (formula[at] == '"') {
      at = endOfFixedPart(formula, at);
      continue;
    }
    if (formula[at] == '[') {  // another workbook, "[1]Sheet1!A1", or columns of a table
      // A bracket right after a word selects columns of a table, whose cells the text doesn't
      // tell.
      if (at > 0 && isWordCharacter(formula[at - 1])) return std::nullopt;
      at = endOfOperand(endOfFixedPart(formula, at));
      continue;
    }
    const std::size_t end = endOfOperand(at);
    const std::string_view word = formula.substr(at, end - at);
    const bool isFunction = end < formula.size() && formula[end] == '(';
    // OFFSET and INDIRECT choose their cells only when computed, and so does a function that forms
    // the end of a range, as in A1:INDEX(...).
    if (isFunction && (sameName(word, "OFFSET") || sameName(word, "INDIRECT") ||
                       word.find(':') != std::string_view::npos)) {
      return std::nullopt;
    }
    // "12" is a number, but "1:3" stands for rows and is kept.
    const bool isNumber = !word.empty() && std::isdigit(static_cast<unsigned char>(word[0])) != 0 &&
                          word.find(':') == std::string_view::npos;
    const bool isConstant = isNumber || sameName(word, "TRUE") || sameName(word, "FALSE");
    // A quoted sheet such as '[1]My sheet'!A1 doesn't start with a bracket; the one inside shows
    // that it is in another workbook.
    if (!word.empty() && !isFunction && !isConstant && word.find('[') == std::string_view::npos)
      operands.emplace_back(word);
    // An empty word means an operator, a blank or a parenthesis; without the step of 1 the loop
    // would stand still.
    at = word.empty() ? at + 1 : end;
  }
  return operands;
}

}  // namespace karst
