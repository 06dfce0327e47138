#include <algorithm>

#include "engine/datalinks/cell_places.h"
#include "engine/datalinks/connections.h"
#include "engine/executor/executor.h"
#include "engine/kernel/kernel.h"

// X, Y = @OLE('PLAN.XLSX', 'COST', 'SUPPLY'): numbers for attributes and variables, names for sets.

namespace karst {
namespace {

SheetNumbers readNumbers(SpreadsheetLink& link, const std::string& range) {
  SheetNumbers numbers;
  const SheetResult result = link.readNumbers(range, numbers);
  if (result != SheetResult::Done) refuseRange(result, range, RunStatus::CannotReadSource);
  return numbers;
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

/// Takes rows of blank cells out; a row that is blank in part would shift all that follow. `lines` gets those
/// that stay.
std::vector<Name> withoutBlankRows(std::vector<Name> names, std::size_t columns, std::vector<int>& lines) {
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
    lines.push_back(static_cast<int>(row / columns));
  }
  return kept;
}

/// The members of a set from one range, or from one for each of its index sets. `cells` is the size of the
/// ranges, down to the last row in use.
std::vector<Name> readMembers(KSTTYPE& ks, SpreadsheetLink& link, int set,
                              std::span<const std::string> ranges, int& cells) {
  const std::size_t dimension = dimensionOf(ks, set);
  SheetRange place;
  const bool located = link.locate(ranges[0], place) == SheetResult::Done;
  MemberCells places{link.activeWorkbook() + place.sheet, place.rows == 1 && place.columns > 1, {}};
  const auto kept = [&](std::vector<Name> names) {
    cells = static_cast<int>(names.size());
    names = withoutBlankRows(std::move(names), dimension, places.lines);
    for (int& line : places.lines) line += places.inRow ? place.firstColumn : place.firstRow;
    keepPlaces(ks, set, std::move(places));
    return names;
  };
  if (ranges.size() == 1) {
    if (located && place.columns > 1 && dimension > 1 && place.columns != static_cast<int>(dimension))
      throw RunEnd{RunStatus::WrongColumnCount, {{0, static_cast<int>(dimension)}, {}, ranges[0], {}}};
    return kept(readNames(link, ranges[0]));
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
  return kept(std::move(rows));
}

/// Whether the statement tells how many members the target's set has, and also reads numbers for them: a
/// blank cell would shift those behind it.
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

/// How many members an attribute will have; 0 when the count of its numbers tells.
int membersFor(KSTTYPE& ks, int attribute, std::span<const TargetData> data) {
  const int set = at(ks, ks.sets.attributeOwner, attribute);
  for (const TargetData& d : data)
    if (d.target.kind == DataTarget::Set && d.target.number == set)
      return static_cast<int>(d.names.size()) / dimensionOf(ks, set);
  if (!isPrimitive(ks, set)) needSet(ks, set);
  return memberCount(ks, set);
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
  std::vector<SheetNumbers> numbers(targets.size());
  try {
    for (std::size_t i = 0; i < targets.size(); ++i) {
      const DataTarget& target = targets[i];
      const bool isSet = target.kind == DataTarget::Set;
      const std::size_t own = byColumn && isSet ? dimensionOf(ks, target.number) : 1;
      TargetData& read = data.emplace_back(TargetData{target});
      int cells;
      if (isSet) {
        read.names = readMembers(ks, link, target.number, ranges.first(own), cells);
      } else {
        numbers[i] = readNumbers(link, ranges[0]);
        cells = numbers[i].range.rows * numbers[i].range.columns;
      }
      const std::size_t found = read.names.size() + numbers[i].values.size();
      if (found != static_cast<std::size_t>(cells) && standsBesideOthers(ks, target, targets))
        refuseCount(ks, nameOfItem(ks, items[i]), found, cells);
      ranges = ranges.subspan(own);
    }
    for (std::size_t i = 0; i < targets.size(); ++i) {
      if (targets[i].kind == DataTarget::Attribute)
        checkPlaces(ks, targets[i].number, membersFor(ks, targets[i].number, data), link.activeWorkbook(),
                    numbers[i]);
      data[i].numbers = numbers[i].values;
    }
    return storeData(ks, data, mode);
  } catch (RunEnd& end) {
    // Adds the cell without a number to the message, since it is hard to find among many.
    std::string& object = end.arguments.objectText;
    for (std::size_t i = 0; i < targets.size() && end.status == RunStatus::WrongObjectValueCount; ++i)
      if (numbers[i].range.rows > 0 && nameOfItem(ks, items[i]) == object)
        if (const std::string gap = firstWithoutNumber(numbers[i]); !gap.empty())
          object += ", no number in " + gap;
    throw;
  }
}

}  // namespace karst
