#pragma once

#include <QPointer>

#include "frontend/core/matrix_data.h"
#include "frontend/windows/document_window.h"

namespace karst {

class MainWindow;
class MatrixView;
class ModelRuns;
class TextWindow;

/// A picture of a model's matrix: a mark for each coefficient.
class MatrixWindow : public DocumentWindow {
  Q_OBJECT

 public:
  MatrixWindow(MainWindow& main, ModelRuns& runs, const TextWindow& model, MatrixData matrix);

  MatrixView& view() { return *view_; }
  void arrange(MatrixOrder order, std::optional<MatrixArrangement> arrangement);

  bool isEmpty() const override { return false; }
  std::optional<bool> canDo(CommandId id) const override;
  void carryOut(CommandId id) override;

 protected:
  void contextMenuEvent(QContextMenuEvent* event) override;

 private:
  void choose(MatrixOrder order);
  void print();

  MainWindow& main_;
  ModelRuns& runs_;
  QPointer<const TextWindow> model_;
  QString modelName_;
  MatrixView* view_;
  MatrixOrder order_ = MatrixOrder::Own;
  int wantedBlocks_ = 4;
};

/// Answers the commands that draw the active model.
void connectMatrixPictures(MainWindow& main, ModelRuns& runs);

}  // namespace karst
