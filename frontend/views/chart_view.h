#pragma once

#include <QImage>
#include <QWidget>
#include <functional>
#include <memory>

#include "frontend/charts/chart_picture.h"

namespace karst {

/// A chart that fills its window. The mark under the mouse tells its value.
class ChartView : public QWidget {
  Q_OBJECT

 public:
  explicit ChartView(const charts::ChartData& data, QWidget* parent = nullptr);

  const charts::Chart& chart() const { return *chart_; }
  const charts::ChartPicture& picture() const { return drawn_->picture; }  ///< as it was last seen

  struct Drawn {
    QImage image;  ///< null when there is no memory for it
    charts::ChartPicture picture;
  };
  /// Large charts are drawn on another thread, so that no window waits. Then `done` comes later, on this one.
  void draw(QSize size, std::function<void(std::shared_ptr<const Drawn>)> done);

  /// As large as it is in the window, with so many pixels for each one there. Null when there is no memory.
  QImage image(double sharpness) const;
  /// In the middle of a page, as large as fits with a little room around it.
  void print(QPainter& painter, QSizeF page) const;
  bool savePdf(const QString& file) const;  ///< false = the file can't be written
  bool saveSvg(const QString& file) const;

 signals:
  /// There is no memory to draw it.
  void failed();

 protected:
  bool event(QEvent* event) override;
  void paintEvent(QPaintEvent*) override;
  void mouseMoveEvent(QMouseEvent* event) override;

 private:
  bool drawOn(QPaintDevice& device, double scale) const;

  std::shared_ptr<const charts::Chart> chart_;
  std::shared_ptr<const Drawn> drawn_;  ///< stretched until it is drawn in the window's size
  QSize drawnSize_;
  bool isDrawing_ = false;
};

}  // namespace karst
