/*
 * Sends objects, one figure of the solve or loose pieces to ranges of a workbook. writeWorkbook
 * picks one of these three cases, pairs each range with its values through WorkbookOutput::add and
 * calls write once at the end. No values go over before that: write first compares the size of
 * each range with its values, then passes them all to the link in a single call and reports a
 * summary. The workbook's name must outlive the WorkbookOutput, which holds only a reference to
 * it.
 */
#include <algorithm>

#include "engine/datalinks/connections.h"
#include "engine/datalinks/export_summary.h"
#include "engine/executor/executor.h"
#include "engine/kernel/kernel.h"

// @OLE('PLAN.XLSX', 'SHIP') = X: objects, a figure of the solve, or what @WRITE functions give.

namespace karst {
namespace {

// The values lie row by row, so a column is made of every value that stands `columns` places after
// the last: of 6 values in 2 columns, column 1 gets those at 1, 3 and 5. With one column all
// values come back.
CellValues columnOf(const CellValues& rows, std::size_t column, std::size_t columns) {
  CellValues values;
  values.reserve(rows.size() / columns);
  for (std::size_t i = column; i < rows.size(); i += columns) values.push_back(rows[i]);
  return values;
}

class WorkbookOutput {
 public:
  WorkbookOutput(KSTTYPE& ks, const std::string& workbook)
      : name_(workbook), link_(openWorkbook(ks, workbook)) {}

  void add(const std::string& range, CellValues values, std::size_t columns = 1) {
    // The summary keeps the range as it was given, even if fitOneCells later enlarges the one in
    // writes_.
    summary_.parts.push_back(range);
    writes_.push_back({range, std::move(values)});
    if (columns > 1) checkColumns(range, static_cast<int>(columns));
  }
  void fitOneCells(int columns);
  void write(KSTTYPE& ks);

 private:
  void checkColumns(const std::string& range, int columns);
  int cellsOf(const std::string& range) {
    int cells;
    const SheetResult result = link_.countCells(range, cells);
    if (result != SheetResult::Done) refuseRange(result, range, RunStatus::WorkbookLinkFailed);
    return cells;
  }

  const std::string& name_;
  SpreadsheetLink& link_;
  std::vector<RangeValues> writes_;
  ExportSummary summary_;
};

/// The columns of a set's names would be mixed up in a range of another width.
void WorkbookOutput::checkColumns(const std::string& range, int columns) {
  SheetRange place;
  // A range that can't be located passes here and is left to cellsOf in write.
  if (link_.locate(range, place) == SheetResult::Done && place.columns != columns)
    throw RunEnd{RunStatus::WrongColumnCount, {{0, columns}, {}, range, {}}};
}

/// A range of one cell becomes as large as its values need.
void WorkbookOutput::fitOneCells(int columns) {
  for (RangeValues& part : writes_) {
    const int count = static_cast<int>(part.values.size());
    SheetRange place;
    if (count <= 1 || cellsOf(part.range) != 1 || link_.locate(part.range, place) != SheetResult::Done)
      continue;
    place.columns = columns;
    // Rounded up to whole rows: 6 values in 3 columns give (6 + 2) / 3 = 2 rows, 7 values would
    // give 3.
    place.rows = (count + columns - 1) / columns;
    const std::string larger = SpreadsheetLink::rangeName(place);
    if (larger.empty()) throw RunEnd{RunStatus::DynamicRangeTooLarge, {{}, {}, part.range, {}}};
    part.range = larger;
  }
}

void WorkbookOutput::write(KSTTYPE& ks) {
  int values = 0, mismatches = 0;
  for (const RangeValues& part : writes_) {
    const int cells = cellsOf(part.range), needed = static_cast<int>(part.values.size());
    // All ranges are checked before link_.write, so one that is too small stops the output before
    // any value goes over. A larger one is let through and counted as a mismatch.
    if (cells < needed) throw RunEnd{RunStatus::WorkbookRangeTooSmall, {{cells, needed}, {}, part.range, {}}};
    values += needed;
    mismatches += cells != needed;
  }
  const SheetResult result = link_.write(writes_);
  if (result != SheetResult::Done) refuseRange(result, name_, RunStatus::WorkbookLinkFailed);
  summary_.destination = {{"Transfer Method:", "OLE BASED"}, {"Workbook:", name_}};
  summary_.partsCaption = "Ranges Specified:";
  summary_.counts = {{"Ranges Found:", static_cast<int>(writes_.size())},
                     {"Range Size Mismatches:", mismatches},
                     {"Values Transferred:", values}};
  writeExportSummary(ks, summary_);
}

}  // namespace

void writeWorkbook(KSTTYPE& ks, std::span<const std::string> arguments, const OutputValues& values,
                   bool fitsOneCell) {
  if (!values.items.empty()) {
    const std::vector<std::string> given = workbookArguments(ks, arguments, values.items, false);
    WorkbookOutput output(ks, given[0]);
    // After the workbook comes a range for each object or for each column. A set of pairs and an
    // attribute fill 3 columns: 2 ranges mean one for each object, 3 mean one for each column.
    const bool byColumn = given.size() != values.items.size() + 1;
    std::vector<ObjectTable> tables;  // whose texts are written
    // Reserved in full so that no later emplace_back moves a table while its texts are still to be
    // written.
    tables.reserve(values.items.size());
    std::size_t next = 1;
    for (const TableItem& item : values.items) {
      const ObjectTable& table = tables.emplace_back(tableOf(ks, {&item, 1}, values.indices));
      const std::size_t columns = table.columns.size();
      if (!byColumn) output.add(given[next++], cellValues(table), columns);
      for (std::size_t i = 0; byColumn && i < columns; ++i)
        output.add(given[next++], columnOf(cellValues(table), i, columns));
    }
    return output.write(ks);
  }

  const std::string workbook = arguments.empty() || arguments[0].empty() ? activeWorkbook(ks) : arguments[0];
  if (workbook.empty()) throw RunEnd{RunStatus::NoDefaultWorkbook};
  WorkbookOutput output(ks, workbook);
  if (values.figure) {
    if (arguments.size() > 2) throw RunEnd{RunStatus::BadOleArguments};
    output.add(arguments.size() < 2 ? "KARST_STATUS" : arguments[1], {solveFigure(ks, *values.figure)});
    return output.write(ks);
  }

  // One range takes all pieces as they come, several take a column each.
  const std::size_t ranges = arguments.empty() ? 0 : arguments.size() - 1;
  const std::size_t columns = values.pieces.empty() ? ranges : values.columns;
  const bool fits = ranges >= 1 && columns >= 1 && (ranges == 1 || ranges == columns);
  // The test of fits comes first because it is false for 0 columns, by which the remainder can't
  // be taken. Pieces in 3 columns may go to 1 range or to 3, but not to 2.
  if (!fits || values.pieces.size() % columns != 0)
    throw RunEnd{RunStatus::WrongRangeCount,
                 {{static_cast<int>(ranges), static_cast<int>(columns)}, {}, {}, {}}};
  const CellValues cells = cellValues(values.pieces);
  for (std::size_t i = 0; i < ranges; ++i) output.add(arguments[i + 1], columnOf(cells, i, ranges));
  // A single range has to hold all columns side by side, while each of several holds just one.
  if (fitsOneCell) output.fitOneCells(ranges == 1 ? static_cast<int>(columns) : 1);
  output.write(ks);
}

}  // namespace karst
