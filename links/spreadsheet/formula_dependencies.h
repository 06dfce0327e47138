#pragma once

#include <optional>
#include <pugixml.hpp>
#include <set>
#include <string>
#include <vector>

#include "links/spreadsheet/spreadsheet_link.h"

namespace karst {

/// Knows which formulas of a workbook read which cells, and so whose stored values are no longer true after a
/// change.
class FormulaDependencies {
 public:
  /// `cell` is the formula's own place; `reads` is nothing when it may read any cell.
  void add(const SheetRange& cell, const pugi::xml_node& node, std::optional<std::vector<SheetRange>> reads);

  /// Takes the stored values of all formulas that depend on a range, so that every program computes them
  /// anew. Returns the sheets that have such formulas.
  std::set<std::string> dropStoredValues(const SheetRange& changed) const;

 private:
  struct Formula {
    SheetRange cell;
    pugi::xml_node node;
    std::optional<std::vector<SheetRange>> reads;
  };
  std::vector<Formula> formulas_;
};

}  // namespace karst
