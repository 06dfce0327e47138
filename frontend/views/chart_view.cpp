/*
 * Draws a prepared chart into an image, which the widget shows stretched until one of the right
 * size is ready. A paint event that finds another size starts draw(), and its callback swaps in
 * the new image together with the picture in which the mouse looks up its marks. Printing and
 * saving don't use that image but draw the chart anew. The chart is shared as a constant, since a
 * pool thread may be reading it at the same time.
 */
#include "frontend/views/chart_view.h"

#include <QFutureWatcher>
#include <QMouseEvent>
#include <QPdfWriter>
#include <QPromise>
#include <QSvgGenerator>
#include <QThreadPool>
#include <QToolTip>
#include <new>

namespace karst {

namespace {

constexpr int PIXELS_PER_INCH = 96;

/// Drawn before anybody could notice.
bool isQuick(const charts::Chart& chart) {
  constexpr std::size_t many = 2000;
  std::size_t points = 0;
  for (const charts::Series& series : chart.series) points += series.y.size() + series.arcs.size();
  return points < many && chart.type != charts::ChartType::Surface;
}

// The painter works in the view's units, and the device pixel ratio enlarges them: 400 by 300 at a
// sharpness of 2 fills 800 by 600 pixels. Too little memory, whether it shows as a null image or
// as bad_alloc, ends in a Drawn with a null image.
ChartView::Drawn drawnAs(const charts::Chart& chart, QSize size, double sharpness) try {
  ChartView::Drawn drawn{QImage(size * sharpness, QImage::Format_RGB32), {}};
  if (drawn.image.isNull()) return drawn;
  drawn.image.setDevicePixelRatio(sharpness);
  drawn.image.fill(Qt::white);
  QPainter painter(&drawn.image);
  drawn.picture = drawChart(chart, painter, size);
  return drawn;
} catch (const std::bad_alloc&) {
  return {};
}

}  // namespace

ChartView::ChartView(const charts::ChartData& data, QWidget* parent)
    : QWidget(parent),
      chart_(std::make_shared<charts::Chart>(prepareChart(data))),
      drawn_(std::make_shared<Drawn>()) {
  setMouseTracking(true);
}

void ChartView::draw(QSize size, std::function<void(std::shared_ptr<const Drawn>)> done) {
  const double sharpness = devicePixelRatio();
  if (isQuick(*chart_)) return done(std::make_shared<Drawn>(drawnAs(*chart_, size, sharpness)));
  using Result = std::shared_ptr<const Drawn>;
  const auto promise = std::make_shared<QPromise<Result>>();
  promise->start();
  auto* watcher = new QFutureWatcher<Result>(this);
  // The connection and the watcher belong to this view, so `done` isn't called once the view is
  // gone. The job holds its own share of the chart and can still finish.
  connect(watcher, &QFutureWatcherBase::finished, this, [watcher, done = std::move(done)] {
    watcher->deleteLater();
    done(watcher->result());
  });
  watcher->setFuture(promise->future());
  QThreadPool::globalInstance()->start([promise, chart = chart_, size, sharpness] {
    promise->addResult(std::make_shared<Drawn>(drawnAs(*chart, size, sharpness)));
    promise->finish();
  });
}

void ChartView::paintEvent(QPaintEvent*) {
  // One drawing runs at a time. It keeps the size it started with, so if the window has changed
  // since, the update() below leads to another one. A failed drawing sets drawnSize_ too, or each
  // repaint would try it again.
  if (drawnSize_ != size() && !isDrawing_) {
    isDrawing_ = true;
    draw(size(), [this, size = size()](std::shared_ptr<const Drawn> drawn) {
      isDrawing_ = false;
      drawn_ = std::move(drawn);
      drawnSize_ = size;
      if (drawn_->image.isNull()) emit failed();
      update();
    });
  }
  QPainter painter(this);
  painter.fillRect(rect(), Qt::white);
  painter.setRenderHint(QPainter::SmoothPixmapTransform);
  painter.drawImage(rect(), drawn_->image);
}

bool ChartView::event(QEvent* event) {
  if (event->type() == QEvent::Leave) QToolTip::hideText();
  return QWidget::event(event);
}

void ChartView::mouseMoveEvent(QMouseEvent* event) {
  const charts::Mark* mark = drawn_->picture.markAt(event->position());
  const QString text = mark == nullptr ? QString() : tooltipOf(*chart_, *mark);
  if (text.isEmpty()) return QToolTip::hideText();
  // Names of the model are no markup.
  QToolTip::showText(event->globalPosition().toPoint(), "<nobr>" + text.toHtmlEscaped() + "</nobr>", this);
}

QImage ChartView::image(double sharpness) const {
  return drawnAs(*chart_, size(), sharpness).image;
}

void ChartView::print(QPainter& painter, QSizeF page) const {
  constexpr double share = 0.9;
  // The smaller ratio decides, so that both sides fit. A view of 500 by 500 on a page of 1000 by
  // 800 gets 0.9 * 1.6 = 1.44, is 720 wide and high, and starts at (140, 40).
  const double scale = share * std::min(page.width() / width(), page.height() / height());
  painter.save();
  painter.translate((page.width() - width() * scale) / 2, (page.height() - height() * scale) / 2);
  painter.scale(scale, scale);
  drawChart(*chart_, painter, size());
  painter.restore();
}

bool ChartView::savePdf(const QString& file) const {
  constexpr int sharpness = 10;
  QPdfWriter writer(file);
  writer.setTitle(chart_->title);
  // The page measures the view's size at 96 units per inch, while the device has ten times as
  // many. drawOn must therefore scale by the same `sharpness` for the chart to fill the page.
  writer.setResolution(PIXELS_PER_INCH * sharpness);
  writer.setPageSize(QPageSize(QSizeF(size()) / PIXELS_PER_INCH, QPageSize::Inch));
  writer.setPageMargins({});
  return drawOn(writer, sharpness);
}

bool ChartView::saveSvg(const QString& file) const {
  QSvgGenerator writer;
  writer.setFileName(file);
  writer.setTitle(chart_->title.toHtmlEscaped());
  writer.setResolution(PIXELS_PER_INCH);
  writer.setSize(size());
  writer.setViewBox(rect());
  return drawOn(writer, 1);
}

bool ChartView::drawOn(QPaintDevice& device, double scale) const {
  QPainter painter;
  if (!painter.begin(&device)) return false;
  painter.scale(scale, scale);
  drawChart(*chart_, painter, size());
  return painter.end();
}

}  // namespace karst
