/*
 * Writes results into the rows of a database table. Objects have missing arguments filled in by
 * databaseArguments, while a solve figure or the pieces of @WRITE need theirs complete. Both ways
 * end in writeTable, which sends the cells row by row, reports the export and then checks that the
 * table had enough rows.
 */
#include "engine/datalinks/connections.h"
#include "engine/datalinks/export_summary.h"
#include "engine/executor/executor.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"

// @ODBC('PLANNING', 'PLANTS', 'SHIPPED') = X: a member of the objects' set in each row of the table.

namespace karst {
namespace {

// Needs at least one column behind source and table, since it divides by their number: 12 values
// in 3 columns need 4 rows.
void writeTable(KSTTYPE& ks, std::span<const std::string> given, const CellValues& values) {
  const std::vector<std::string> columns(given.begin() + 2, given.end());
  const int needed = static_cast<int>(values.size() / columns.size());
  int rows = 0;
  std::string error;
  if (!openDatabase(ks, given[0])
           .write(given[1], columns, values, integerOption(ks, opt::FILOUT) == 1, rows, error))
    throw RunEnd{RunStatus::DatabaseServerError, {{}, {}, error, {}}};
  if (needed > 0)
    writeExportSummary(ks, {{{"Transfer Method:", "ODBC BASED"},
                             {"ODBC Data Source:", given[0]},
                             {"Data Table Name:", given[1]}},
                            "Columns Specified:",
                            columns,
                            {{"KARST Column Length:", needed}, {"Database Column Length:", rows}}});
  // Comes after the summary, so that shows both lengths even when the table is too small, as with
  // 4 rows needed and 3 there.
  if (rows < needed) throw RunEnd{RunStatus::TableTooSmall, {{rows, needed}, {}, given[1], {}}};
}

}  // namespace

void writeDatabase(KSTTYPE& ks, std::span<const std::string> arguments, const OutputValues& values) {
  if (!values.items.empty()) {
    const std::vector<std::string> given = databaseArguments(ks, arguments, values.items);
    // Kept in a variable because the cells refer to its texts until they are written.
    const ObjectTable table = tableOf(ks, values.items, values.indices);
    return writeTable(ks, given, cellValues(table));
  }
  // The test keeps the unsigned subtraction from wrapping around with fewer than two arguments.
  const std::size_t columns = arguments.size() < 2 ? 0 : arguments.size() - 2;
  // A figure needs exactly one column. Pieces must fill whole rows: 6 in 3 columns make two, 7 are
  // refused. No pieces at all are accepted with any column and write no row.
  const bool fits = values.figure ? columns == 1
                    : values.pieces.empty()
                        ? columns > 0
                        : static_cast<int>(columns) == values.columns && values.pieces.size() % columns == 0;
  if (!fits) throw RunEnd{RunStatus::BadOdbcArguments};
  if (values.figure) return writeTable(ks, arguments, CellValues{solveFigure(ks, *values.figure)});
  writeTable(ks, arguments, cellValues(values.pieces));
}

}  // namespace karst
