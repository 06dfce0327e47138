// A workbook that is loaded: its names, its sheets and what their cells hold.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "links/spreadsheet/formula_dependencies.h"
#include "links/spreadsheet/package.h"
#include "links/spreadsheet/sheet.h"
#include "links/spreadsheet/spreadsheet_link.h"

namespace karst {

struct CellContent {
  enum class Kind { Blank, Number, Text, Error };
  Kind kind = Kind::Blank;
  double number = 0;
  std::string text;  ///< of numbers too
};

class Workbook {
 public:
  /// Throws SheetResult::Failed when the file is no workbook.
  explicit Workbook(const std::string& path);

  /// Whether another program has written the file meanwhile.
  bool changed() const { return package_.changed(); }

  /// Where a name or a range of cells lies: on the sheet `here`, or else the one that is shown first, unless
  /// it says. Throws when it lies nowhere, or in several places.
  SheetRange find(const std::string& name, const std::string& here = {});

  /// Cuts a range after the last of its rows in which something stands.
  SheetRange usedPart(SheetRange range);

  /// Visits the cells of a range that hold something, row by row.
  using Visit = std::function<void(int row, int column, const CellContent& content)>;
  void read(const SheetRange& range, const Visit& visit);

  struct Change {
    SheetRange range;
    std::span<const SheetValue> values;  ///< for its first cells
  };
  /// Writes values and saves the workbook. After a failure this object no longer agrees with the file.
  void write(std::span<const Change> changes);

 private:
  struct SheetEntry {
    std::string name;
    std::string part;
    bool hasCells = true;        ///< a chart may fill a sheet
    std::optional<Sheet> sheet;  ///< loaded when first needed
  };

  SheetEntry* findSheet(std::string_view name);
  std::optional<std::string> definition(std::string_view name, const SheetEntry& sheet, bool ofSheet) const;
  Sheet& sheet(const SheetRange& range);
  const std::string& sharedText(std::size_t number);
  CellContent content(const pugi::xml_node& cell);
  const FormulaDependencies& dependencies();
  void recalculateWhenOpened();

  Package package_;
  std::string part_;  ///< the one that lists the sheets
  Document book_;
  std::vector<Relation> relations_;
  std::vector<SheetEntry> sheets_;
  std::optional<std::vector<std::string>> sharedTexts_;
  std::optional<FormulaDependencies> dependencies_;
};

}  // namespace karst
