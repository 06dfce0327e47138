#pragma once

#include <memory>
#include <span>
#include <string>
#include <vector>

#include "engine/datalinks/datalinks.h"
#include "engine/kernel/run_status.h"
#include "links/odbc/odbc_link.h"
#include "links/spreadsheet/spreadsheet_link.h"

// What workbooks and databases share: connections that last from statement to statement, and the names under
// which objects travel.

namespace karst {

/// A link exists from its first use on.
struct DataConnections {
  std::unique_ptr<SpreadsheetLink> workbooks;
  std::unique_ptr<OdbcLink> database;
  std::string source;  ///< with which the database link is connected; empty: with none
};

/// The file name of the workbook that was opened last; empty when there is none.
std::string activeWorkbook(KSTTYPE& ks);
/// The link with this workbook open. Throws RunEnd, as all that follow.
SpreadsheetLink& openWorkbook(KSTTYPE& ks, const std::string& fileName);
[[noreturn]] void refuseRange(SheetResult result, const std::string& range, RunStatus otherwise);
/// The link, connected with this source under the user's name.
OdbcLink& openDatabase(KSTTYPE& ks, const std::string& source);

std::vector<TableItem> itemsOf(std::span<const DataTarget> targets);
/// Traces the arguments of a link.
void traceArguments(KSTTYPE& ks, int level, const std::string& title, std::span<const std::string> arguments);
/// A name for each column that an object fills: those of its index sets for a derived set, else its own.
std::vector<std::string> columnNames(KSTTYPE& ks, const TableItem& item);

/// What goes into cells and columns, row by row. It refers to the texts of its source.
using CellValues = std::vector<std::variant<double, std::string_view>>;
CellValues cellValues(const ObjectTable& table);
CellValues cellValues(std::span<const std::variant<double, std::string>> pieces);

/// The names in fields as the links to workbooks and databases give them, made valid.
std::vector<Name> validNames(std::span<const char> fields);

}  // namespace karst
