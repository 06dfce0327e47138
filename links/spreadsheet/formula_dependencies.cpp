/*
 * Finds the formulas that a changed range reaches, directly or through other formulas, and strips
 * their stored results from the XML. Each formula dropped joins the set of changed cells, and the
 * passes go on until one drops nothing.
 */
#include "links/spreadsheet/formula_dependencies.h"

#include <algorithm>
#include <map>

#include "links/spreadsheet/cell_names.h"

namespace karst {

namespace {

/// One range and any number of single cells.
class ChangedCells {
 public:
  explicit ChangedCells(const SheetRange& range) : range_(range) {}

  // Takes only the first row and column, so the range must be a single cell.
  void add(const SheetRange& cell) { cells_[cell.sheet][cell.firstColumn].insert(cell.firstRow); }

  bool overlap(const SheetRange& area) const {
    if (area.sheet == range_.sheet && karst::overlap(area, range_)) return true;
    const auto sheet = cells_.find(area.sheet);
    if (sheet == cells_.end()) return false;
    for (auto column = sheet->second.lower_bound(area.firstColumn);
         column != sheet->second.end() && column->first <= lastColumn(area); ++column) {
      // The first changed row from the area's top on decides: if it lies below the bottom, this
      // column has none inside.
      const auto row = column->second.lower_bound(area.firstRow);
      if (row != column->second.end() && *row <= lastRow(area)) return true;
    }
    return false;
  }

 private:
  // A reference, so the range must outlive this object.
  const SheetRange& range_;
  std::map<std::string, std::map<int, std::set<int>>> cells_;  ///< sheet, column, rows
};

}  // namespace

void FormulaDependencies::add(const SheetRange& cell, const pugi::xml_node& node,
                              std::optional<std::vector<SheetRange>> reads) {
  formulas_.push_back({cell, node, std::move(reads)});
}

std::set<std::string> FormulaDependencies::dropStoredValues(const SheetRange& changed) const {
  ChangedCells cells(changed);
  std::set<std::string> sheets;
  std::vector<bool> dropped(formulas_.size());
  // Formulas mostly read cells above them, or else below: one way or the other a pass follows long chains.
  bool downwards = true;
  // This ends because a formula is dropped at most once.
  for (bool more = true; more; downwards = !downwards) {
    more = false;
    for (std::size_t step = 0; step < formulas_.size(); ++step) {
      const std::size_t i = downwards ? step : formulas_.size() - 1 - step;
      const Formula& formula = formulas_[i];
      const auto isChanged = [&](const SheetRange& area) { return cells.overlap(area); };
      if (dropped[i] || !formula.node.child("f")) continue;  // a value may have taken its place
      // A formula without known reads is dropped whatever changed.
      if (formula.reads && std::none_of(formula.reads->begin(), formula.reads->end(), isChanged)) continue;
      // The node is a handle, so changes to this copy reach the document.
      pugi::xml_node node = formula.node;
      node.remove_child("v");
      // The attribute tells the type of the stored value and goes with it.
      node.remove_attribute("t");
      dropped[i] = more = true;
      cells.add(formula.cell);
      sheets.insert(formula.cell.sheet);
    }
  }
  return sheets;
}

}  // namespace karst
