#pragma once

#include <QScrollBar>
#include <QWidget>

#include "frontend/views/matrix_picture.h"

namespace karst {

/// The picture of a matrix in a window. A rectangle drawn with the mouse becomes all that is in view.
class MatrixView : public QWidget {
  Q_OBJECT

 public:
  explicit MatrixView(QWidget* parent);

  const MatrixPicture& picture() const { return picture_; }
  void show(MatrixData matrix);  ///< all of it, in its own order
  void arrange(std::optional<MatrixArrangement> arrangement);

  bool isWhole() const { return picture_.rows.isWhole() && picture_.columns.isWhole(); }
  void showAll();
  bool canZoom(bool in, QPoint at) const;
  void zoom(bool in, QPoint at);

  bool showsScrollBars() const { return showsScrollBars_; }
  void toggleRowNames();
  void toggleColumnNames();
  void toggleScrollBars();

  /// Draws it as large as fits.
  void print(QPainter& painter, QRect page) const;

 protected:
  void paintEvent(QPaintEvent*) override;
  void resizeEvent(QResizeEvent*) override;
  void mousePressEvent(QMouseEvent* event) override;
  void mouseMoveEvent(QMouseEvent* event) override;
  void mouseReleaseEvent(QMouseEvent* event) override;
  void wheelEvent(QWheelEvent* event) override;

 private:
  void layOutAgain();
  void placeScrollBar(QScrollBar& bar, const VisibleSpan& span, QRect place, int step);
  void scroll(VisibleSpan& span, int first);

  MatrixPicture picture_;
  std::optional<MatrixLayout> layout_;  ///< none = nothing to show, or too small for it
  QPixmap drawn_;                       ///< empty = to be drawn again
  QScrollBar vertical_, horizontal_;
  bool showsScrollBars_ = true;
  bool isDragging_ = false;
  QRect picked_;  ///< with the mouse
};

}  // namespace karst
