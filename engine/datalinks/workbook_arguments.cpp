#include <algorithm>

#include "engine/datalinks/connections.h"
#include "engine/executor/executor.h"
#include "engine/kernel/kernel.h"

// Which ranges of a workbook the objects of an @OLE statement mean.

namespace karst {
namespace {

/// Deals the columns of one range out to the objects, from the left.
std::vector<std::string> dealtOut(KSTTYPE& ks, const std::string& workbook, const std::string& range,
                                  std::span<const TableItem> items, bool input) {
  // Members that don't stand at the left could be taken for values.
  for (std::size_t i = 1; input && i < items.size(); ++i)
    if (items[i].kind == ITEM_SET && !isPrimitive(ks, items[i].object))
      throw RunEnd{RunStatus::BadOleArguments};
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

/// A range for each object, or for each column that they fill. Those left out are called like the object.
std::vector<std::string> completed(KSTTYPE& ks, std::span<const std::string> ranges,
                                   std::span<const TableItem> items, bool input) {
  std::vector<std::string> names;
  for (const TableItem& item : items) names.push_back(nameOfItem(ks, item));
  if (!ranges.empty() && ranges.size() != items.size()) {
    names.clear();
    for (const TableItem& item : items)
      names.insert(names.end(), columnNames(ks, item).size(), nameOfItem(ks, item));
    if (ranges.size() != names.size()) {
      if (input) throw RunEnd{RunStatus::BadOleArguments};
      throw RunEnd{RunStatus::WrongRangeCount,
                   {{static_cast<int>(ranges.size()), static_cast<int>(items.size())}, {}, {}, {}}};
    }
  }
  for (std::size_t i = 0; i < names.size(); ++i) {
    if (i < ranges.size() && !ranges[i].empty()) names[i] = ranges[i];
    if (names[i].empty()) throw RunEnd{RunStatus::DefaultIndexTargets};  // an index has no name of its own
  }
  return names;
}

}  // namespace

std::vector<std::string> workbookArguments(KSTTYPE& ks, std::span<const std::string> given,
                                           std::span<const TableItem> items, bool input) {
  std::vector<std::string> result = {given.empty() || given[0].empty() ? activeWorkbook(ks) : given[0]};
  if (result[0].empty()) throw RunEnd{RunStatus::NoDefaultWorkbook};
  const std::span<const std::string> ranges = given.subspan(std::min<std::size_t>(given.size(), 1));
  const bool shared = ranges.size() == 1 && items.size() > 1;
  for (std::string& range :
       shared ? dealtOut(ks, result[0], ranges[0], items, input) : completed(ks, ranges, items, input))
    result.push_back(std::move(range));
  traceArguments(ks, 2, " LEAVING SSARGS, NTXTLIT = ", result);
  return result;
}

}  // namespace karst
