#pragma once

#include "frontend/core/model_outline.h"
#include "frontend/windows/document_window.h"

namespace karst {

/// An object of a model as a table.
class GridWindow : public DocumentWindow {
  Q_OBJECT

 public:
  GridWindow(Grid grid, const QString& objectName);

  bool isEmpty() const override { return false; }
  bool hasSelection() const override;
  std::optional<bool> canDo(CommandId id) const override;
  void carryOut(CommandId id) override;

 private:
  void copy() const;          ///< the marked rows, as a spreadsheet takes them
  void widenColumns() const;  ///< to what is in sight: of a long grid only the first rows were measured

  class Table;
  Table* table_;
};

}  // namespace karst
