// links WORKBOOK ROWS: times the links to workbooks and databases; links.py makes the data and runs it.
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <vector>

#include "links/odbc/odbc_link.h"
#include "links/spreadsheet/spreadsheet_link.h"

namespace {

// Runs the work once and prints its time. A failure is only marked, so the later measurements
// still run.
template <class Work>
void time(const char* what, const Work& work) {
  const auto start = std::chrono::steady_clock::now();
  const bool done = work();
  const std::chrono::duration<double> seconds = std::chrono::steady_clock::now() - start;
  std::printf("%-28s %6.3f s%s\n", what, seconds.count(), done ? "" : "  FAILED");
}

}  // namespace

int main(int, char** arguments) {
  using namespace karst;
  const std::size_t rows = std::strtoul(arguments[2], nullptr, 10);
  std::vector<double> numbers(rows);
  // One block with NAME_WIDTH characters for each row.
  std::vector<char> names(rows * SpreadsheetLink::NAME_WIDTH);
  int delivered = 0, needed = 0;
  // Reads `delivered` when it is called, so it has to come after the read that sets it.
  const auto complete = [&] { return delivered == static_cast<int>(rows); };

  SpreadsheetLink workbook;
  SheetNumbers found;
  // This time includes opening the workbook, which the next two measurements then use.
  time("workbook, read numbers", [&] {
    return workbook.openWorkbook(arguments[1]) && workbook.readNumbers("B:B", found) == SheetResult::Done &&
           found.values.size() == rows;
  });
  time("workbook, read names",
       [&] { return workbook.readNames("A:A", names, delivered) == SheetResult::Done && complete(); });
  // Converted outside the timed part, so that only the write is measured.
  const std::vector<SheetValue> values(numbers.begin(), numbers.end());
  time("workbook, write numbers", [&] { return workbook.write("C:C", values, needed) == SheetResult::Done; });

  std::string error;
  OdbcLink database;
  // Emptied so that the size checked below can only come from the database.
  names.clear();
  numbers.clear();
  time("database, read both", [&] {
    return database.connect("data", "", "", error) &&
           database.read("data", {"name"}, {"value"}, names, numbers, error) && numbers.size() == rows;
  });
  time("database, write numbers",
       [&] { return database.write("data", {"value"}, values, false, needed, error); });
  // All database calls share this text; it is printed after the times.
  if (!error.empty()) std::printf("%s\n", error.c_str());
}
