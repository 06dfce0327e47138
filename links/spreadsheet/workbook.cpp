/*
 * Finds ranges in a workbook, reads their cells and writes values back into the package. The
 * constructor follows the package's relations to the workbook part and lists its sheets; the
 * sheets themselves, the shared texts and the formula dependencies are loaded when first needed
 * and then kept. Callers turn a name into a range with find, and the other methods count on its
 * result naming an existing sheet. A write changes the trees in memory, removes stored results
 * that depend on the cells, hands the altered parts to the package and saves last.
 */
#include "links/spreadsheet/workbook.h"

#include <algorithm>
#include <charconv>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstring>

#include "links/spreadsheet/cell_names.h"
#include "links/spreadsheet/formula_text.h"

namespace karst {

namespace {

// The result points into the given list and holds as long as that list is unchanged; it is null
// when no relation has the type.
const std::string* partOfType(const std::vector<Relation>& relations, std::string_view type) {
  const auto found =
      std::find_if(relations.begin(), relations.end(), [&](const Relation& r) { return r.type == type; });
  return found == relations.end() ? nullptr : &found->part;
}

/// A text that may be cut into runs of different looks.
std::string plainText(const pugi::xml_node& node) {
  std::string text = node.child("t").child_value();
  for (const pugi::xml_node& run : node.children("r")) text += run.child("t").child_value();
  return text;
}

// The whole text must be a finite number: "12" passes, while "12x", "1e999" and "inf" give
// nothing.
std::optional<double> asNumber(std::string_view text) {
  double number = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc() || end != text.data() + text.size() || !std::isfinite(number)) return std::nullopt;
  return number;
}

/// The serial number of "2026-12-31" or "2026-12-31T18:00:00": days since the end of 1899.
std::optional<double> serialNumber(const char* date) {
  int year = 0, month = 0, day = 0, hour = 0, minute = 0, length = 0;
  double second = 0;
  // The time is optional, so three fields suffice. length stays 0 unless the colon before the
  // seconds was reached.
  if (std::sscanf(date, "%d-%d-%dT%d:%d:%n", &year, &month, &day, &hour, &minute, &length) < 3)
    return std::nullopt;
  if (length > 0) std::from_chars(date + length, date + std::strlen(date), second);
  using namespace std::chrono;
  const sys_days when = std::chrono::year(year) / month / day;
  const sys_days start = std::chrono::year(1899) / 12 / 30;
  // "1900-03-01" gives 61, and "2026-12-31T18:00:00" gives 46387.75.
  return (when - start).count() + (hour * 3600 + minute * 60 + second) / 86400;
}

}  // namespace

Workbook::Workbook(const std::string& path) : package_(path) {
  const std::vector<Relation> top = package_.relations("");
  const std::string* part = partOfType(top, "officeDocument");
  if (part == nullptr) throw SheetResult::Failed;
  part_ = *part;
  book_ = package_.read(part_);
  relations_ = package_.relations(part_);
  for (const pugi::xml_node& node : book_->document_element().child("sheets").children("sheet")) {
    const auto isId = [](const pugi::xml_attribute& a) {
      // The prefix before the colon is chosen by the document, so the attribute is recognised by
      // its ending.
      return std::string_view(a.name()).ends_with(":id");
    };
    const std::string id = node.find_attribute(isId).value();
    const auto relation =
        std::find_if(relations_.begin(), relations_.end(), [&](const Relation& r) { return r.id == id; });
    if (relation == relations_.end()) throw SheetResult::Failed;
    // Each sheet gets an entry, even one without cells, so that positions in the list agree with
    // the indexes used by activeTab and localSheetId.
    sheets_.push_back(
        {node.attribute("name").value(), relation->part, relation->type == "worksheet", std::nullopt});
  }
  // findSheet subtracts 1 from the number of sheets and needs at least one.
  if (sheets_.empty()) throw SheetResult::Failed;
}

Workbook::SheetEntry* Workbook::findSheet(std::string_view name) {
  if (name.empty()) {
    const auto shown =
        book_->document_element().child("bookViews").child("workbookView").attribute("activeTab").as_uint();
    // An index past the end selects the last sheet; a missing one reads as 0, the first.
    return &sheets_[std::min<std::size_t>(shown, sheets_.size() - 1)];
  }
  const auto found = std::find_if(sheets_.begin(), sheets_.end(),
                                  [&](const SheetEntry& sheet) { return sameName(sheet.name, name); });
  return found == sheets_.end() ? nullptr : &*found;
}

/// What a defined name stands for, either on one sheet or in the whole workbook.
std::optional<std::string> Workbook::definition(std::string_view name, const SheetEntry& sheet,
                                                bool ofSheet) const {
  for (const pugi::xml_node& node : book_->document_element().child("definedNames").children("definedName")) {
    if (!sameName(node.attribute("name").value(), name)) continue;
    const pugi::xml_attribute owner = node.attribute("localSheetId");
    // localSheetId is the sheet's position in the list, found here by pointer distance. The sheet
    // must therefore be an element of sheets_, not a copy.
    if (ofSheet ? owner && owner.as_llong() == &sheet - sheets_.data() : !owner) return node.child_value();
  }
  return std::nullopt;
}

// A name is looked up on its sheet, then in the whole workbook, and is otherwise taken as cells.
// The definition may lead to another sheet: "Sheet1!Total" defined as "Data!B2:B9" gives 8 rows
// and 1 column on Data. Names without a sheet belong to here, or to the sheet shown first when
// that is empty too.
SheetRange Workbook::find(const std::string& name, const std::string& here) {
  const auto sheetOr = [&](const std::string& named) { return findSheet(named.empty() ? here : named); };
  std::string_view inSheet = name;
  const SheetEntry* sheet = sheetOr(cutSheet(inSheet));
  if (sheet == nullptr) throw SheetResult::RangeNotFound;
  std::optional<std::string> cells = definition(inSheet, *sheet, true);
  if (!cells) cells = definition(inSheet, *sheet, false);
  if (!cells) cells = name;
  if (isList(*cells)) throw SheetResult::Discontinuous;
  std::optional<SheetRange> range = cellRange(*cells);
  if (range) sheet = sheetOr(range->sheet);
  if (!range || sheet == nullptr) throw SheetResult::RangeNotFound;
  // Takes the workbook's own spelling, so that one sheet has one name in the results.
  range->sheet = sheet->name;
  return *range;
}

Sheet& Workbook::sheet(const SheetRange& range) {
  SheetEntry& entry = *findSheet(range.sheet);
  // A sheet without cells, such as a chart, throws here when the Sheet is built.
  if (!entry.sheet) entry.sheet.emplace(package_.read(entry.part));
  return *entry.sheet;
}

SheetRange Workbook::usedPart(SheetRange range) {
  int rows = 0;
  sheet(range).eachCell(range, [&](int row, int, const pugi::xml_node& cell) {
    // A cell that has a style but no content doesn't count. For A2:A100 with the last content in
    // A7, 6 rows remain; with none at all, 0. The columns stay as they were.
    if (cell.first_child()) rows = row - range.firstRow + 1;
  });
  range.rows = rows;
  return range;
}

void Workbook::read(const SheetRange& range, const Visit& visit) {
  sheet(range).eachCell(range, [&](int row, int column, const pugi::xml_node& cell) {
    const CellContent inside = content(cell);
    if (inside.kind != CellContent::Kind::Blank) visit(row, column, inside);
  });
}

const std::string& Workbook::sharedText(std::size_t number) {
  if (!sharedTexts_) {
    sharedTexts_.emplace();
    if (const std::string* part = partOfType(relations_, "sharedStrings")) {
      const Document texts = package_.read(*part);
      for (const pugi::xml_node& text : texts->document_element().children("si")) {
        sharedTexts_->push_back(plainText(text));
      }
    }
  }
  // A workbook without a part for shared texts has an empty list, so any number fails.
  if (number >= sharedTexts_->size()) throw SheetResult::Failed;
  return (*sharedTexts_)[number];
}

// The order of the tests matters: inline texts have no v element, and an empty value must be
// sorted out before it is parsed as a number.
CellContent Workbook::content(const pugi::xml_node& cell) {
  using enum CellContent::Kind;
  const std::string_view type = cell.attribute("t").as_string("n");
  const char* value = cell.child("v").child_value();
  const auto text = [](std::string text) {
    // A text of nothing but white space counts as blank, on which SpreadsheetLink::readNames
    // relies.
    const bool blank = text.find_first_not_of(" \t\r\n") == std::string::npos;
    return CellContent{blank ? Blank : Text, 0, std::move(text)};
  };
  if (type == "inlineStr") return text(plainText(cell.child("is")));
  if (type == "str") return text(value);
  if (*value == 0) return {cell.child("f") ? Error : Blank, 0, {}};  // a formula without a computed value
  if (type == "e") return {Error, 0, value};
  if (type == "b") return {Number, *value == '1' ? 1.0 : 0.0, *value == '1' ? "TRUE" : "FALSE"};
  const std::optional<double> number = type == "d" ? serialNumber(value) : asNumber(value);
  if (!number) throw SheetResult::Failed;
  // The value of such a cell is the index of its text in the shared list.
  if (type == "s") return text(sharedText(static_cast<std::size_t>(*number)));
  char digits[32];
  // The text is rounded to 15 significant digits, the number isn't: 0.30000000000000004 reads
  // "0.3".
  const auto end = std::to_chars(digits, digits + sizeof digits, *number, std::chars_format::general, 15).ptr;
  return {Number, *number, std::string(digits, end)};
}

void Workbook::write(std::span<const Change> changes) {
  std::set<std::string> changed;
  bool formulaReplaced = false;
  for (const Change& change : changes) {
    Sheet& cells = sheet(change.range);
    const SheetRange written = cells.write(change.range, change.values);
    // Cells on other sheets may depend on the written ones, so the names of their sheets join the
    // set.
    changed.merge(dependencies().dropStoredValues(written));
    changed.insert(change.range.sheet);
    formulaReplaced |= cells.formulaReplaced();
  }
  for (const std::string& name : changed) {
    const SheetEntry* entry = findSheet(name);
    // The sheet is loaded by now: written ones by the loop above, dependent ones when dependencies
    // went through the workbook.
    package_.replace(entry->part, entry->sheet->document());
  }
  recalculateWhenOpened();
  // The list of formulas in the order of their computation must not name a cell that has none.
  const auto order = std::find_if(relations_.begin(), relations_.end(),
                                  [](const Relation& r) { return r.type == "calcChain"; });
  if (formulaReplaced && order != relations_.end()) {
    package_.remove(order->part, part_);
    // Erased here as well, or the next write would try to remove the part again.
    relations_.erase(order);
  }
  package_.save();
}

// Built once, from the formulas of all sheets that have cells, and kept for later writes.
const FormulaDependencies& Workbook::dependencies() {
  if (dependencies_) return *dependencies_;
  dependencies_.emplace();
  for (const SheetEntry& entry : sheets_) {
    if (!entry.hasCells) continue;
    const SheetRange all{entry.name, 1, 1, LAST_ROW, LAST_COLUMN};
    std::map<std::string, std::pair<CellPlace, std::string>>
        shared;  // formulas that stand once for many cells
    sheet(all).eachCell(all, [&](int row, int column, const pugi::xml_node& cell) {
      const pugi::xml_node formula = cell.child("f");
      if (!formula) return;
      std::string text = formula.child_value();
      if (const std::string group = formula.attribute("si").value(); !group.empty()) {
        // The first cell met in a group supplies the text and its own place; try_emplace leaves
        // that entry alone for the others. With the first in C2, the formula in C4 is the text
        // moved by 2 rows. The map starts empty for each sheet, since group numbers count within
        // one sheet.
        const auto& [first, original] = shared.try_emplace(group, CellPlace{row, column}, text).first->second;
        text = movedFormula(original, row - first.row, column - first.column);
      }
      std::optional<std::vector<SheetRange>> reads;
      if (const auto operands = formulaOperands(text)) {
        try {
          reads.emplace();
          // Operands without a sheet belong to the sheet of the formula, not to the one shown
          // first.
          for (const std::string& operand : *operands) reads->push_back(find(operand, entry.name));
        } catch (SheetResult) {  // a name for something else than cells
          // One operand that can't be found discards the list, so that an incomplete one isn't
          // taken for the whole.
          reads.reset();
        }
      }
      dependencies_->add({entry.name, row, column, 1, 1}, cell, std::move(reads));
    });
  }
  return *dependencies_;
}

void Workbook::recalculateWhenOpened() {
  pugi::xml_node root = book_->document_element();
  pugi::xml_node settings = root.child("calcPr");
  if (!settings) {
    // Programs insist on the order of these elements.
    pugi::xml_node before = root.child("sheets");
    // The last name present wins, so these must stay in document order: with definedNames there,
    // calcPr follows it, and with none of them it follows sheets.
    for (const char* name : {"functionGroups", "externalReferences", "definedNames"}) {
      if (const pugi::xml_node there = root.child(name)) before = there;
    }
    settings = root.insert_child_after("calcPr", before);
  }
  // With the flag already set, the workbook part needs no replacement.
  if (settings.attribute("fullCalcOnLoad").as_bool()) return;
  settings.remove_attribute("fullCalcOnLoad");
  settings.append_attribute("fullCalcOnLoad").set_value("1");
  package_.replace(part_, *book_);
}

}  // namespace karst
