/*
 * Shows a matrix picture and changes which part of it is in view, by zooming, scrolling or
 * dragging a rectangle. Each such change edits the spans in picture_ and ends in layOutAgain(),
 * which drops the old layout and pixmap, computes the layout and sets the scroll bars to match.
 * The next paint event fills the pixmap again and later ones reuse it. Mouse positions are
 * understood through layout_, so they count only while there is one.
 */
#include "frontend/views/matrix_view.h"

#include <QCoreApplication>
#include <QFontDatabase>
#include <QMouseEvent>
#include <QSignalBlocker>

namespace karst {

namespace {

constexpr int BAR_SIZE = 12;

QFont nameFont() {
  QFont font = QFontDatabase::systemFont(QFontDatabase::FixedFont);
  font.setPixelSize(12);
  return font;
}

}  // namespace

MatrixView::MatrixView(QWidget* parent)
    : QWidget(parent), vertical_(Qt::Vertical, this), horizontal_(Qt::Horizontal, this) {
  vertical_.hide();
  horizontal_.hide();
  connect(&vertical_, &QScrollBar::valueChanged, this, [this](int first) { scroll(picture_.rows, first); });
  connect(&horizontal_, &QScrollBar::valueChanged, this,
          [this](int first) { scroll(picture_.columns, first); });
}

void MatrixView::show(MatrixData matrix) {
  picture_.matrix = std::move(matrix);
  // An arrangement holds indices of the matrix it was made for and would not fit another one.
  picture_.arrangement.reset();
  showAll();
}

void MatrixView::arrange(std::optional<MatrixArrangement> arrangement) {
  picture_.arrangement = std::move(arrangement);
  layOutAgain();
}

void MatrixView::showAll() {
  picture_.rows = VisibleSpan::whole(int(picture_.matrix.rowNames.size()));
  picture_.columns = VisibleSpan::whole(int(picture_.matrix.columnNames.size()));
  layOutAgain();
}

bool MatrixView::canZoom(bool in, QPoint at) const {
  if (!layout_ || !layout_->matrix.contains(at)) return false;
  return in ? picture_.rows.count() > 1 || picture_.columns.count() > 1 : !isWhole();
}

void MatrixView::zoom(bool in, QPoint at) {
  if (!canZoom(in, at)) return;
  // A reference into layout_, so both spans must be changed before layOutAgain() discards it.
  const QRect& matrix = layout_->matrix;
  picture_.rows.zoom(in, at.y() - matrix.top(), matrix.height());
  picture_.columns.zoom(in, at.x() - matrix.left(), matrix.width());
  layOutAgain();
}

void MatrixView::toggleRowNames() {
  picture_.showsRowNames = !picture_.showsRowNames;
  layOutAgain();
}

void MatrixView::toggleColumnNames() {
  picture_.showsColumnNames = !picture_.showsColumnNames;
  layOutAgain();
}

void MatrixView::toggleScrollBars() {
  showsScrollBars_ = !showsScrollBars_;
  layOutAgain();
}

void MatrixView::print(QPainter& painter, QRect page) const {
  // Keeps the window's layout and enlarges or shrinks it as a whole, by the smaller of the two
  // ratios.
  const double scale = std::min(double(page.width()) / width(), double(page.height()) / height());
  painter.scale(scale, scale);
  if (layout_) draw(picture_, *layout_, painter);
}

void MatrixView::scroll(VisibleSpan& span, int first) {
  span.move(first - span.first);
  layOutAgain();
}

void MatrixView::placeScrollBar(QScrollBar& bar, const VisibleSpan& span, QRect place, int step) {
  // Without this, setting the range or value would emit valueChanged, and scroll() would start
  // another layout in the middle of this one.
  const QSignalBlocker quiet(bar);
  bar.setGeometry(place);
  // The value is the first place in view. With 20 of 100 shown it ends at 81, where the last 20
  // are in view.
  bar.setRange(1, span.total - span.count() + 1);
  bar.setSingleStep(step);
  // About a quarter of what is shown, in whole steps: 1000 places at 4 per pixel give (1000 / 4 /
  // 4 + 1) * 4 = 252.
  bar.setPageStep((span.count() / step / 4 + 1) * step);
  bar.setValue(span.first);
}

void MatrixView::layOutAgain() {
  layout_.reset();
  drawn_ = {};
  const bool hasMatrix = picture_.rows.total > 0 && picture_.columns.total > 0;
  // The bars are decided on before the layout, as they take space from it.
  vertical_.setVisible(hasMatrix && showsScrollBars_ && !picture_.rows.isWhole());
  horizontal_.setVisible(hasMatrix && showsScrollBars_ && !picture_.columns.isWhole());
  if (hasMatrix) {
    // isHidden() tells what was asked for above, whereas isVisible() would be false for both bars
    // as long as the window itself isn't shown.
    const QRect space =
        rect().adjusted(0, 0, vertical_.isHidden() ? 0 : -BAR_SIZE, horizontal_.isHidden() ? 0 : -BAR_SIZE);
    layout_ = layOut(picture_, space, nameFont());
  }
  if (layout_) {
    const QRect& matrix = layout_->matrix;
    // Done for hidden bars too, since wheelEvent scrolls through them even when the user has
    // turned them off.
    placeScrollBar(vertical_, picture_.rows,
                   {matrix.right() + 4, matrix.top() - 1, BAR_SIZE, matrix.height() + 2},
                   layout_->rowsPerPixel);
    placeScrollBar(horizontal_, picture_.columns,
                   {matrix.left() - 1, matrix.bottom() + 4, matrix.width() + 2, BAR_SIZE},
                   layout_->columnsPerPixel);
  }
  update();
}

void MatrixView::resizeEvent(QResizeEvent*) {
  layOutAgain();
}

void MatrixView::paintEvent(QPaintEvent*) {
  QPainter painter(this);
  if (!layout_) {
    if (picture_.rows.total > 0) painter.drawText(rect(), Qt::AlignCenter, tr("Window too small!"));
    return;
  }
  // The matrix is drawn once for each layout. While a rectangle is dragged, only the pixmap is
  // copied and the rectangle painted over it.
  if (drawn_.isNull()) {
    drawn_ = QPixmap(size() * devicePixelRatio());
    drawn_.setDevicePixelRatio(devicePixelRatio());
    QPainter picture(&drawn_);
    draw(picture_, *layout_, picture);
  }
  painter.drawPixmap(0, 0, drawn_);
  if (!isDragging_) return;
  QColor light = palette().highlight().color();
  painter.setPen(light);
  light.setAlpha(40);
  painter.setBrush(light);
  painter.drawRect(picked_.normalized());
}

void MatrixView::mousePressEvent(QMouseEvent* event) {
  const QPoint place = event->position().toPoint();
  if (event->button() != Qt::LeftButton || !layout_ || !layout_->matrix.contains(place)) return;
  isDragging_ = true;
  picked_ = {place, place};
}

void MatrixView::mouseMoveEvent(QMouseEvent* event) {
  if (!isDragging_) return;
  const QPoint place = event->position().toPoint();
  const QRect& matrix = layout_->matrix;
  // right() and bottom() of a QRect are its last pixels. One more lets a drag reach the full width
  // and height, which pick() takes as 1.
  picked_.setBottomRight({std::clamp(place.x(), matrix.left(), matrix.right() + 1),
                          std::clamp(place.y(), matrix.top(), matrix.bottom() + 1)});
  update();
}

void MatrixView::mouseReleaseEvent(QMouseEvent* event) {
  // Clears the flag and tests it in one step, so a release without a press on the matrix does
  // nothing.
  if (event->button() != Qt::LeftButton || !std::exchange(isDragging_, false)) return;
  const QRect& matrix = layout_->matrix;
  const QRect part = picked_.normalized().translated(-matrix.topLeft());
  constexpr int hesitation = 4;  // a click that slips a little picks nothing
  // One long side is enough, so a flat drag along a row picks columns and narrows the rows to
  // those it touches.
  if (part.width() > hesitation || part.height() > hesitation) {
    picture_.columns.pick(double(part.left()) / matrix.width(), double(part.right()) / matrix.width());
    picture_.rows.pick(double(part.top()) / matrix.height(), double(part.bottom()) / matrix.height());
  }
  // Needed after a mere click as well, to wipe the small rectangle from the window.
  layOutAgain();
}

void MatrixView::wheelEvent(QWheelEvent* event) {
  if (event->modifiers().testFlag(Qt::ControlModifier))
    zoom(event->angleDelta().y() > 0, event->position().toPoint());
  else
    QCoreApplication::sendEvent(event->angleDelta().x() != 0 ? &horizontal_ : &vertical_, event);
}

}  // namespace karst
