// The cells of one sheet.
#pragma once

#include <functional>
#include <map>
#include <span>
#include <vector>

#include "links/spreadsheet/package.h"
#include "links/spreadsheet/spreadsheet_link.h"

namespace karst {

class Sheet {
 public:
  /// Throws SheetResult::Failed when the document has no cells, as that of a chart.
  explicit Sheet(Document document);

  const pugi::xml_document& document() const { return *document_; }

  using Visit = std::function<void(int row, int column, const pugi::xml_node& cell)>;

  /// Visits the cells of a range that the document has, row by row.
  void eachCell(const SheetRange& range, const Visit& visit) const;

  /// Puts values into the first cells of a range, row by row, and returns the part that they fill. Cells keep
  /// their looks; new ones look like their row or column.
  SheetRange write(const SheetRange& range, std::span<const SheetValue> values);

  /// Whether a value has taken the place of a formula.
  bool formulaReplaced() const { return formulaReplaced_; }

 private:
  pugi::xml_node row(int number);
  pugi::xml_node newCell(pugi::xml_node row, pugi::xml_node before, int number, int column);
  void set(pugi::xml_node cell, const SheetValue& value);
  void dropFormula(const pugi::xml_node& cell, const pugi::xml_node& formula);
  void extendDimension(const SheetRange& written);

  Document document_;
  pugi::xml_node data_;
  std::map<int, pugi::xml_node> rows_;
  std::vector<SheetRange> formulaBlocks_;  ///< cells that one formula fills together
  bool formulaReplaced_ = false;
};

}  // namespace karst
