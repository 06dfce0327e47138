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
};

}  // namespace karst
