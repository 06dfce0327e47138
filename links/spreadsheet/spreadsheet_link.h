#pragma once

#include <cstddef>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace karst {

/// What became of a call to the spreadsheet link.
enum class SheetResult : int {
  Done = 0,
  NoRangeName = 2,
  NoWorkbook = 4,     ///< none is open
  RangeNotFound = 5,  ///< no such name, sheet or cells
  OutOfMemory = 6,
  Discontinuous = 7,  ///< a range of several areas
  TooSmall = 8,       ///< the caller's buffer: ask again with a larger one
  Failed = 9,
  NoRoom = 10,  ///< on the disk
};

/// Where a range lies: rows and columns count from 1.
struct SheetRange {
  std::string sheet;
  int firstRow = 0;
  int firstColumn = 0;
  int rows = 0;
  int columns = 0;
};

/// The numbers of a range, row by row, and where its texts stand.
struct SheetNumbers {
  struct Place {
    int row, column;
    bool operator==(const Place&) const = default;
  };
  SheetRange range;  ///< down to the last row in use
  std::vector<double> values;
  std::vector<Place> places;
  std::vector<Place> texts;
};

/// What goes into a cell.
using SheetValue = std::variant<double, std::string_view>;

struct RangeValues {
  std::string range;
  std::vector<SheetValue> values;
};

/// Reads and writes ranges of workbooks (.xlsx, .xlsm). A range is a name that the workbook defines, or cells
/// as in "A1:C20", "Sheet1!A1", "'My sheet'!A:B"; without a sheet they lie on the one that the workbook shows
/// first. Cells of several columns travel row by row. Dates are their serial numbers, formulas the values
/// that are stored with them.
///
/// A workbook stays loaded until the link goes, and is loaded again when its file has changed meanwhile.
/// Every write saves it at once, atomically. Formulas that depend on what was written have no value then,
/// until a spreadsheet program opens the workbook and computes them.
///
/// Its calls are virtual so that the engine can use a link that lives in a library loaded later
/// (karnxl5.cpp).
class SpreadsheetLink {
 public:
  static constexpr std::size_t NAME_WIDTH = 64;  ///< characters of a name field, blanks at its end

  SpreadsheetLink();
  virtual ~SpreadsheetLink();
  SpreadsheetLink(const SpreadsheetLink&) = delete;
  SpreadsheetLink& operator=(const SpreadsheetLink&) = delete;

  /// Makes this workbook the active one, to which all ranges belong; false when it can't be read.
  virtual bool openWorkbook(const std::string& fileName);

  /// The file name of the active workbook as it was opened; empty when there is none.
  virtual const std::string& activeWorkbook() const;

  virtual SheetResult readNumbers(const std::string& range, SheetNumbers& numbers);

  /// The texts of a range as name fields, down to the last row in use; a blank cell gives a blank name.
  /// TooSmall: `delivered` is the number of names for which room is needed.
  virtual SheetResult readNames(const std::string& range, std::span<char> names, int& delivered);

  /// Writes values into the first cells of a range of `cells` cells. Writes nothing when there are more
  /// values than cells: compare them, the result is Done.
  virtual SheetResult write(const std::string& range, std::span<const SheetValue> values, int& cells);

  /// The same for several ranges in one atomic write. TooSmall: one of them has less cells than values.
  virtual SheetResult write(std::span<const RangeValues> ranges);

  virtual SheetResult countCells(const std::string& range, int& cells);

  virtual SheetResult locate(const std::string& range, SheetRange& place);

  /// The range name of a place, for the calls above; empty when the place lies outside of a sheet.
  static std::string rangeName(const SheetRange& place);

 private:
  struct State;
  std::unique_ptr<State> state_;
};

}  // namespace karst
