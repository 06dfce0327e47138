#include "engine/datalinks/connections.h"
#include "engine/executor/executor.h"
#include "engine/kernel/kernel.h"

// Which ranges of a workbook the objects of an @OLE statement mean.

namespace karst {
namespace {

/// Deals the columns of one range out to the objects, from the left.
std::vector<std::string> dealtOut(KSTTYPE& ks, const std::string& workbook, const std::string& range,
                                  std::span<const TableItem> items) {
  SheetRange place;
  const SheetResult result = openWorkbook(ks, workbook).locate(range, place);
  if (result != SheetResult::Done) refuseRange(result, range, RunStatus::WorkbookLinkFailed);
  std::vector<std::string> ranges;
  int needed = 0;
  for (const TableItem& item : items) {
    const int columns = static_cast<int>(columnNames(ks, item).size());
    ranges.push_back(SpreadsheetLink::rangeName(
        {place.sheet, place.firstRow, place.firstColumn + needed, place.rows, columns}));
    needed += columns;
  }
  if (needed != place.columns) throw RunEnd{RunStatus::WrongColumnCount, {{0, needed}, {}, range, {}}};
  return ranges;
}

}  // namespace

std::vector<std::string> workbookArguments(KSTTYPE& ks, std::span<const std::string> given,
                                           std::span<const TableItem> items, bool input) {
  std::vector<std::string> result = {
      given.empty() || given[0].empty() ? connections(ks).workbooks.activeWorkbook() : given[0]};
  if (result[0].empty()) throw RunEnd{RunStatus::NoDefaultWorkbook};
  std::vector<std::string> columns;
  for (const TableItem& item : items)
    for (std::string& name : columnNames(ks, item)) columns.push_back(std::move(name));

  const std::size_t ranges = given.empty() ? 0 : given.size() - 1;
  if (ranges == 1 && items.size() > 1) {
    // Members that don't stand at the left could be taken for values.
    for (std::size_t i = 1; input && i < items.size(); ++i)
      if (items[i].kind == ITEM_SET && !isPrimitive(ks, items[i].object))
        throw RunEnd{RunStatus::BadOleArguments};
    for (std::string& range : dealtOut(ks, result[0], given[1], items)) result.push_back(std::move(range));
    return result;
  }
  const bool byColumn = ranges == columns.size() && ranges != items.size();
  if (ranges != 0 && ranges != items.size() && !byColumn) {
    if (input) throw RunEnd{RunStatus::BadOleArguments};
    throw RunEnd{RunStatus::WrongRangeCount,
                 {{static_cast<int>(ranges), static_cast<int>(items.size())}, {}, {}, {}}};
  }
  for (std::size_t i = 0; i < (byColumn ? columns.size() : items.size()); ++i) {
    if (i < ranges && !given[i + 1].empty()) {
      result.push_back(given[i + 1]);
      continue;
    }
    if (!byColumn && items[i].kind == ITEM_INDEX) throw RunEnd{RunStatus::DefaultIndexTargets};
    result.push_back(byColumn ? columns[i] : nameOfItem(ks, items[i]));
  }
  return result;
}

}  // namespace karst
