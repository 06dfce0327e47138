#include "frontend/views/chart_view.h"

#include <QElapsedTimer>
#include <QMouseEvent>
#include <QPdfWriter>
#include <QToolTip>
#include <new>

namespace karst {

ChartView::ChartView(const charts::ChartData& data, QWidget* parent)
    : QWidget(parent), chart_(prepareChart(data)) {
  setMouseTracking(true);
  sizeSettled_.setSingleShot(true);
  connect(&sizeSettled_, &QTimer::timeout, this, qOverload<>(&QWidget::update));
}

void ChartView::drawAgain() {
  isOld_ = false;
  if (size().isEmpty()) return;
  QElapsedTimer time;
  time.start();
  try {
    drawn_ = QPixmap(size() * devicePixelRatio());
    drawn_.setDevicePixelRatio(devicePixelRatio());
    drawn_.fill(Qt::white);
    QPainter painter(&drawn_);
    picture_ = drawChart(chart_, painter, size());
  } catch (const std::bad_alloc&) {
    picture_ = {};
    emit failed(charts::ChartError::OutOfMemory);
  }
  constexpr int noticeable = 40;  // milliseconds
  isSlow_ = time.elapsed() > noticeable;
}

void ChartView::resizeEvent(QResizeEvent*) {
  constexpr int pause = 120;  // milliseconds
  isOld_ = true;
  if (isSlow_) sizeSettled_.start(pause);
}

void ChartView::paintEvent(QPaintEvent*) {
  if (isOld_ && !sizeSettled_.isActive()) drawAgain();
  QPainter painter(this);
  painter.setRenderHint(QPainter::SmoothPixmapTransform);
  painter.drawPixmap(rect(), drawn_);
}

bool ChartView::event(QEvent* event) {
  if (event->type() == QEvent::Leave) QToolTip::hideText();
  return QWidget::event(event);
}

void ChartView::mouseMoveEvent(QMouseEvent* event) {
  const charts::Mark* mark = picture_.markAt(event->position());
  const QString text = mark == nullptr ? QString() : hoverText(chart_, *mark);
  if (text.isEmpty()) return QToolTip::hideText();
  // Names of the model are no markup.
  QToolTip::showText(event->globalPosition().toPoint(), "<nobr>" + text.toHtmlEscaped() + "</nobr>", this);
}

QImage ChartView::image(double sharpness) const {
  QImage image(size() * sharpness, QImage::Format_RGB32);
  if (image.isNull()) throw std::bad_alloc();
  image.setDevicePixelRatio(sharpness);
  image.fill(Qt::white);
  QPainter painter(&image);
  drawChart(chart_, painter, size());
  return image;
}

void ChartView::print(QPainter& painter, QSizeF page) const {
  constexpr double share = 0.9;
  const double scale = share * std::min(page.width() / width(), page.height() / height());
  painter.save();
  painter.translate((page.width() - width() * scale) / 2, (page.height() - height() * scale) / 2);
  painter.scale(scale, scale);
  drawChart(chart_, painter, size());
  painter.restore();
}

bool ChartView::savePdf(const QString& file) const {
  constexpr int pixelsPerInch = 96, sharpness = 10;
  QPdfWriter writer(file);
  writer.setResolution(pixelsPerInch * sharpness);
  writer.setPageSize(QPageSize(QSizeF(size()) / pixelsPerInch, QPageSize::Inch));
  writer.setPageMargins({});
  QPainter painter;
  if (!painter.begin(&writer)) return false;
  painter.scale(sharpness, sharpness);
  drawChart(chart_, painter, size());
  return painter.end();
}

}  // namespace karst
