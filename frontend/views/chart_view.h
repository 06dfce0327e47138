#pragma once

#include <QTimer>
#include <QWidget>

#include "frontend/charts/chart_picture.h"

namespace karst {

/// A chart that fills its window. The mark under the mouse tells its value.
class ChartView : public QWidget {
  Q_OBJECT

 public:
  explicit ChartView(const charts::ChartData& data, QWidget* parent = nullptr);

  const charts::Chart& chart() const { return chart_; }
  const charts::ChartPicture& picture() const { return picture_; }  ///< as it was last seen

  /// As large as it is in the window, with so many pixels for each one there.
  QImage image(double sharpness) const;
  /// In the middle of a page, as large as fits with a little room around it.
  void print(QPainter& painter, QSizeF page) const;
  bool savePdf(const QString& file) const;

 signals:
  /// Something can't be drawn.
  void failed(charts::ChartError error);

 protected:
  bool event(QEvent* event) override;
  void paintEvent(QPaintEvent*) override;
  void resizeEvent(QResizeEvent*) override;
  void mouseMoveEvent(QMouseEvent* event) override;

 private:
  void drawAgain();

  charts::Chart chart_;
  charts::ChartPicture picture_;
  QPixmap drawn_;      ///< stretched while a slow chart waits for the window's final size
  bool isOld_ = true;  ///< of another size
  QTimer sizeSettled_;
  bool isSlow_ = false;
};

}  // namespace karst
