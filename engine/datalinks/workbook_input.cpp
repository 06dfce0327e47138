#include <algorithm>

#include "engine/datalinks/connections.h"
#include "engine/executor/executor.h"
#include "engine/kernel/kernel.h"
#include "links/spreadsheet/cell_names.h"

// X, Y = @OLE('PLAN.XLSX', 'COST', 'SUPPLY'): numbers for attributes and variables, names for sets.

namespace karst {
namespace {

/// The numbers of a range, and how many cells it has down to the last that is filled.
std::vector<double> readNumbers(SpreadsheetLink& link, const std::string& range, int& cells) {
  std::vector<double> numbers(100);
  int delivered, missing;
  for (;;) {
    const SheetResult result = link.readNumbers(range, numbers, delivered, cells, missing);
    if (result != SheetResult::Done) refuseRange(result, range, RunStatus::CannotReadSource);
    if (missing == 0) break;
    numbers.resize(std::max(cells + 1, 1024));
  }
  numbers.resize(delivered);
  return numbers;
}

/// "COST, no number in B17": among many cells nobody finds it.
std::string withGap(SpreadsheetLink& link, const std::string& object, const std::string& range) {
  const SheetRange gap = link.firstWithoutNumber(range);
  return gap.rows == 0 ? object : object + ", no number in " + cellName({gap.firstRow, gap.firstColumn});
}

/// The names of a range, with those of blank cells.
std::vector<Name> readNames(SpreadsheetLink& link, const std::string& range) {
  std::vector<char> fields(100 * SpreadsheetLink::NAME_WIDTH);
  int delivered;
  SheetResult result;
  while ((result = link.readNames(range, fields, delivered)) == SheetResult::TooSmall)
    fields.resize(delivered * SpreadsheetLink::NAME_WIDTH);
  if (result != SheetResult::Done) refuseRange(result, range, RunStatus::WorkbookLinkFailed);
  fields.resize(delivered * SpreadsheetLink::NAME_WIDTH);
  return validNames(fields);
}

bool isBlank(const Name& name) {
  return trimmed(name).empty();
}

/// Takes rows of blank cells out; a row that is blank in part would shift all that follow.
std::vector<Name> withoutBlankRows(std::vector<Name> names, std::size_t columns) {
  std::vector<Name> kept;
  kept.reserve(names.size());
  for (std::size_t row = 0; row < names.size(); row += columns) {
    const std::span cells = std::span(names).subspan(row, std::min(columns, names.size() - row));
    const auto blanks = static_cast<std::size_t>(std::ranges::count_if(cells, isBlank));
    if (blanks == cells.size()) continue;
    if (blanks > 0) {
      std::string shown;
      for (const Name& name : cells)
        shown.append(shown.empty() ? "" : ", ").append(isBlank(name) ? "(blank)" : trimmed(name));
      throw RunEnd{RunStatus::BadMemberName, {{}, {}, shown, {}}};
    }
    kept.insert(kept.end(), cells.begin(), cells.end());
  }
  return kept;
}

/// The members of a set from one range, or from one for each of its index sets; `cells` as for numbers.
std::vector<Name> readMembers(KSTTYPE& ks, SpreadsheetLink& link, int set,
                              std::span<const std::string> ranges, int& cells) {
  const std::size_t dimension = dimensionOf(ks, set);
  if (ranges.size() == 1) {
    SheetRange place;
    if (link.locate(ranges[0], place) == SheetResult::Done && place.columns > 1 && dimension > 1 &&
        place.columns != static_cast<int>(dimension))
      throw RunEnd{RunStatus::WrongColumnCount, {{0, static_cast<int>(dimension)}, {}, ranges[0], {}}};
    std::vector<Name> names = readNames(link, ranges[0]);
    cells = static_cast<int>(names.size());
    return withoutBlankRows(std::move(names), dimension);
  }
  std::vector<std::vector<Name>> columns;
  for (const std::string& range : ranges) {
    std::vector<Name>& column = columns.emplace_back(readNames(link, range));
    while (!column.empty() && isBlank(column.back())) column.pop_back();
    if (column.size() != columns[0].size()) throw RunEnd{RunStatus::RangeLengthsDiffer};
  }
  std::vector<Name> rows;
  rows.reserve(columns[0].size() * dimension);
  for (std::size_t row = 0; row < columns[0].size(); ++row)
    for (const std::vector<Name>& column : columns) rows.push_back(column[row]);
  cells = static_cast<int>(rows.size());
  return withoutBlankRows(std::move(rows), dimension);
}

/// Whether the statement tells how many members the target's set has, and figures of them come along: a blank
/// cell would shift those behind it.
bool standsBesideOthers(KSTTYPE& ks, const DataTarget& target, std::span<const DataTarget> targets) {
  const auto setOf = [&](const DataTarget& t) {
    return t.kind == DataTarget::Set         ? t.number
           : t.kind == DataTarget::Attribute ? at(ks, ks.sets.attributeOwner, t.number)
                                             : 0;
  };
  const int set = setOf(target);
  if (set == 0) return false;
  if (target.kind == DataTarget::Attribute && isPrimitive(ks, set) && memberCount(ks, set) == 0) return true;
  return std::ranges::any_of(targets,
                             [&](const DataTarget& t) { return t.kind != target.kind && setOf(t) == set; });
}

}  // namespace

bool readWorkbook(KSTTYPE& ks, std::span<const std::string> arguments, std::span<const DataTarget> targets,
                  StoreMode mode) {
  const std::vector<TableItem> items = itemsOf(targets);
  const std::vector<std::string> given = workbookArguments(ks, arguments, items, true);
  SpreadsheetLink& link = openWorkbook(ks, given[0]);
  std::span<const std::string> ranges = std::span(given).subspan(1);
  const bool byColumn = ranges.size() != targets.size();
  std::vector<TargetData> data;
  std::vector<std::string> numberRanges(targets.size());
  try {
    for (std::size_t i = 0; i < targets.size(); ++i) {
      const DataTarget& target = targets[i];
      const bool isSet = target.kind == DataTarget::Set;
      const std::size_t own = byColumn && isSet ? dimensionOf(ks, target.number) : 1;
      TargetData& read = data.emplace_back(TargetData{target});
      int cells;
      if (isSet)
        read.names = readMembers(ks, link, target.number, ranges.first(own), cells);
      else
        read.numbers = readNumbers(link, numberRanges[i] = ranges[0], cells);
      const std::size_t found = read.names.size() + read.numbers.size();
      if (found != static_cast<std::size_t>(cells) && standsBesideOthers(ks, target, targets))
        refuseCount(ks, nameOfItem(ks, items[i]), found, cells);
      ranges = ranges.subspan(own);
    }
    return storeData(ks, data, mode);
  } catch (RunEnd& end) {
    std::string& object = end.arguments.objectText;
    for (std::size_t i = 0; i < targets.size() && end.status == RunStatus::WrongObjectValueCount; ++i)
      if (!numberRanges[i].empty() && nameOfItem(ks, items[i]) == object)
        object = withGap(link, object, numberRanges[i]);
    throw;
  }
}

}  // namespace karst
