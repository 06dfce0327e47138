#pragma once

#include "frontend/charts/chart.h"
#include "frontend/windows/document_window.h"

namespace karst {

class ChartView;
class MainWindow;

/// A chart that a model has drawn, or that the user has asked for.
class ChartWindow : public DocumentWindow {
  Q_OBJECT

 public:
  ChartWindow(MainWindow& main, const charts::ChartData& chart, const QString& modelName);

  ChartView& view() { return *view_; }

  QString tabText() const override;
  bool isEmpty() const override { return false; }
  std::optional<bool> canDo(CommandId id) const override;
  void carryOut(CommandId id) override;

 protected:
  void contextMenuEvent(QContextMenuEvent* event) override;

 private:
  void makeIcon();
  void tell(charts::ChartError error);  ///< only the first one
  void copy();
  void print();
  void preview();
  void savePicture();

  MainWindow& main_;
  ChartView* view_;
  bool hasTold_ = false;
};

}  // namespace karst
