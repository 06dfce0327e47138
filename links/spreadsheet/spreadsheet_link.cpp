/*
 * Carries out calls on ranges of the active workbook and reports their outcome as a SheetResult.
 * Each call takes a file lock first and then asks State for the workbook, which loads it when it
 * is new or its file has changed; holding the lock keeps that check and the work on the same file
 * contents. Inner code reports problems by throwing, and resultOf turns them into results at this
 * border. Loaded workbooks are shared by the calls, so a write that fails after it has begun must
 * drop its copy.
 */
#include "links/spreadsheet/spreadsheet_link.h"

#include <algorithm>
#include <climits>
#include <filesystem>
#include <map>
#include <new>

#include "links/files/file_lock.h"
#include "links/spreadsheet/cell_names.h"
#include "links/spreadsheet/workbook.h"

namespace karst {

struct SpreadsheetLink::State {
  std::string active;                                          ///< file name as given
  std::map<std::string, std::unique_ptr<Workbook>> workbooks;  ///< by absolute path

  // Normalising the absolute path lets "a/../b.xlsx" and "b.xlsx" share one entry. An unknown file
  // gets an empty pointer, which workbook fills.
  std::unique_ptr<Workbook>& loaded(const std::string& fileName) {
    return workbooks[std::filesystem::absolute(fileName).lexically_normal().string()];
  }

  Workbook& workbook(const std::string& fileName) {
    std::unique_ptr<Workbook>& book = loaded(fileName);
    // When loading throws, the assignment doesn't happen, so the next call tries again. A reload
    // destroys the old object and with it the references to it.
    if (book == nullptr || book->changed()) book = std::make_unique<Workbook>(fileName);
    return *book;
  }

  Workbook& workbook() {
    if (active.empty()) throw SheetResult::NoWorkbook;
    return workbook(active);
  }
};

namespace {

int cellCount(const SheetRange& range) {
  // The product is formed in 64 bits: 1048576 rows of 16384 columns are 17179869184 cells,
  // reported as INT_MAX.
  return static_cast<int>(std::min<long long>(static_cast<long long>(range.rows) * range.columns, INT_MAX));
}

/// Runs a call and turns whatever stops it into its result.
template <class Call>
SheetResult resultOf(const Call& call) {
  try {
    call();
    return SheetResult::Done;
  } catch (SheetResult stopped) {
    // Results are thrown as plain enum values, so they need a handler of their own. bad_alloc has
    // to stand before its base class std::exception.
    return stopped;
  } catch (const std::bad_alloc&) {
    return SheetResult::OutOfMemory;
  } catch (const std::exception&) {
    return SheetResult::Failed;
  }
}

/// The same for one that reads this file.
template <class Call>
SheetResult resultOfReading(const std::string& fileName, const Call& call) {
  return resultOf([&] {
    // Taken inside resultOf, so that an exception from the lock becomes a result too.
    const FileLock lock(fileName, FileLock::Use::Read);
    call();
  });
}

}  // namespace

SpreadsheetLink::SpreadsheetLink() : state_(std::make_unique<State>()) {}
SpreadsheetLink::~SpreadsheetLink() = default;

bool SpreadsheetLink::openWorkbook(const std::string& fileName) {
  return resultOfReading(fileName, [&] {
           // Loading comes first: when it throws, the workbook that was active stays so.
           state_->workbook(fileName);
           state_->active = fileName;
         }) == SheetResult::Done;
}

const std::string& SpreadsheetLink::activeWorkbook() const {
  return state_->active;
}

SheetResult SpreadsheetLink::readNumbers(const std::string& range, SheetNumbers& numbers) {
  numbers = {};
  return resultOfReading(state_->active, [&] {
    Workbook& workbook = state_->workbook();
    numbers.range = workbook.usedPart(workbook.find(range));
    workbook.read(numbers.range, [&](int row, int column, const CellContent& cell) {
      // Blank cells don't arrive here, and errors count among the texts. The cells 1.5, "x",
      // blank, 4 give two values with two places, and one text.
      const bool isNumber = cell.kind == CellContent::Kind::Number;
      (isNumber ? numbers.places : numbers.texts).push_back({row, column});
      if (isNumber) numbers.values.push_back(cell.number);
    });
  });
}

SheetResult SpreadsheetLink::readNames(const std::string& range, std::span<char> names, int& delivered) {
  delivered = 0;
  return resultOfReading(state_->active, [&] {
    Workbook& workbook = state_->workbook();
    const SheetRange used = workbook.usedPart(workbook.find(range));
    delivered = cellCount(used);
    // Checked before the buffer is touched; delivered already holds the number that the caller
    // needs.
    if (static_cast<std::size_t>(delivered) > names.size() / NAME_WIDTH) throw SheetResult::TooSmall;
    std::fill_n(names.begin(), delivered * NAME_WIDTH, ' ');
    workbook.read(used, [&](int row, int column, const CellContent& cell) {
      if (cell.kind == CellContent::Kind::Error) throw SheetResult::Failed;
      // In a range from A2 with 3 columns, cell B3 has place 1 * 3 + 1 = 4, so its name starts at
      // character 256.
      const std::size_t place =
          static_cast<std::size_t>(row - used.firstRow) * used.columns + (column - used.firstColumn);
      // The search finds something, because Workbook::read leaves out texts of blanks alone. Names
      // beyond NAME_WIDTH bytes are cut.
      const std::string_view name =
          std::string_view(cell.text).substr(cell.text.find_first_not_of(" \t\r\n"));
      std::copy_n(name.begin(), std::min(name.size(), NAME_WIDTH), names.begin() + place * NAME_WIDTH);
    });
  });
}

SheetResult SpreadsheetLink::write(const std::string& range, std::span<const SheetValue> values, int& cells) {
  const SheetResult found = countCells(range, cells);
  if (found != SheetResult::Done || values.size() > static_cast<std::size_t>(cells)) return found;
  const RangeValues change{range, {values.begin(), values.end()}};
  // Looks the range up again under the change lock, so a range that has shrunk since the count
  // gives TooSmall.
  return write({&change, 1});
}

SheetResult SpreadsheetLink::write(std::span<const RangeValues> ranges) {
  bool begun = false;
  const SheetResult result = resultOf([&] {
    const FileLock lock(state_->active, FileLock::Use::Change);
    Workbook& workbook = state_->workbook();
    std::vector<Workbook::Change> changes;
    for (const RangeValues& part : ranges) {
      const SheetRange place = workbook.find(part.range);
      if (part.values.size() > static_cast<std::size_t>(cellCount(place))) throw SheetResult::TooSmall;
      if (!part.values.empty()) changes.push_back({place, part.values});
    }
    if (changes.empty()) return;
    // All ranges are found and large enough by now. Errors before this point have not altered the
    // loaded workbook.
    begun = true;
    workbook.write(changes);
  });
  // The copy in memory may hold part of the changes. Without it, the next call reads the file
  // anew.
  if (begun && result != SheetResult::Done) state_->loaded(state_->active).reset();
  return result;
}

SheetResult SpreadsheetLink::countCells(const std::string& range, int& cells) {
  cells = 0;
  return resultOfReading(state_->active, [&] { cells = cellCount(state_->workbook().find(range)); });
}

SheetResult SpreadsheetLink::locate(const std::string& range, SheetRange& place) {
  // When the range isn't found, place keeps its old value.
  return resultOfReading(state_->active, [&] { place = state_->workbook().find(range); });
}

}  // namespace karst
