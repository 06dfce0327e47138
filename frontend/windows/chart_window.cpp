#include "frontend/windows/chart_window.h"

#include <QApplication>
#include <QClipboard>
#include <QContextMenuEvent>
#include <QFileDialog>
#include <QMenu>
#include <QMessageBox>
#include <QPrintDialog>
#include <QPrintPreviewDialog>
#include <QPrinter>
#include <QVBoxLayout>
#include <new>

#include "frontend/views/chart_view.h"
#include "frontend/windows/main_window.h"
#include "frontend/windows/page_setup.h"

namespace karst {

using charts::ChartError;

namespace {

/// The chart itself, without its texts: what the tabs of several charts differ in.
QIcon iconOf(const charts::Chart& chart) {
  constexpr QSize size(320, 320), iconSize(32, 32);
  QImage drawn(size, QImage::Format_RGB32);
  drawn.fill(Qt::white);
  QPainter painter(&drawn);
  const QRect plot = drawChart(chart, painter, size).plot.toAlignedRect();
  painter.end();
  if (plot.isEmpty()) return {};
  return QPixmap::fromImage(
      drawn.copy(plot).scaled(iconSize, Qt::IgnoreAspectRatio, Qt::SmoothTransformation));
}

}  // namespace

ChartWindow::ChartWindow(MainWindow& main, const charts::ChartData& chart, const QString& modelName)
    : DocumentWindow(WindowKind::Chart), main_(main), view_(new ChartView(chart, this)) {
  setWindowTitle(modelName.isEmpty() ? captionOf(kind()) : captionOf(kind()) + " - " + modelName);
  setWindowIcon(iconOf(view_->chart()));
  auto* layout = new QVBoxLayout(this);
  layout->setContentsMargins(0, 0, 0, 0);
  layout->addWidget(view_);
  connect(view_, &ChartView::failed, this, &ChartWindow::tell);
  if (const std::optional<ChartError> error = view_->chart().error) tell(*error);
}

void ChartWindow::tell(ChartError error) {
  if (std::exchange(hasTold_, true)) return;
  auto* message = new QMessageBox(QMessageBox::NoIcon, "Karst", textOf(error), QMessageBox::Ok, &main_);
  message->setAttribute(Qt::WA_DeleteOnClose);
  message->open();
}

std::optional<bool> ChartWindow::canDo(CommandId id) const {
  using enum CommandId;
  switch (id) {
    case Copy:
    case Print:
    case PrintPreview:
    case PrintSetup:
      return true;
    case Save:
    case SaveAs:
      return false;  // it is no document; its picture can be saved
    default:
      return {};
  }
}

void ChartWindow::carryOut(CommandId id) {
  using enum CommandId;
  if (id == Copy) copy();
  if (id == Print) print();
  if (id == PrintPreview) preview();
  if (id == PrintSetup) askPageSetup(this);
}

void ChartWindow::copy() {
  try {
    QApplication::clipboard()->setImage(view_->image(devicePixelRatio()));
  } catch (const std::bad_alloc&) {
    tell(ChartError::OutOfMemory);
  }
}

void ChartWindow::print() {
  QPrinter printer(QPrinter::HighResolution);
  setUpPrinter(printer, windowTitle());
  if (QPrintDialog dialog(&printer, this); dialog.exec() != QDialog::Accepted) return;
  QPainter painter(&printer);
  view_->print(painter, printer.pageRect(QPrinter::DevicePixel).size());
}

void ChartWindow::preview() {
  QPrinter printer(QPrinter::HighResolution);
  setUpPrinter(printer, windowTitle());
  QPrintPreviewDialog dialog(&printer, this);
  connect(&dialog, &QPrintPreviewDialog::paintRequested, this, [this](QPrinter* target) {
    QPainter painter(target);
    view_->print(painter, target->pageRect(QPrinter::DevicePixel).size());
  });
  dialog.exec();
}

void ChartWindow::savePicture() {
  QFileDialog dialog(this, "Save Picture", {}, "PNG Pictures (*.png);;PDF Files (*.pdf)");
  dialog.setAcceptMode(QFileDialog::AcceptSave);
  const auto addExtension = [&] {
    dialog.setDefaultSuffix(dialog.selectedNameFilter().contains("pdf") ? "pdf" : "png");
  };
  addExtension();
  connect(&dialog, &QFileDialog::filterSelected, this, addExtension);
  if (dialog.exec() != QDialog::Accepted) return;
  const QString file = dialog.selectedFiles().value(0);
  constexpr double forSlides = 2;
  try {
    const bool isPdf = file.endsWith(".pdf", Qt::CaseInsensitive);
    if (!(isPdf ? view_->savePdf(file) : view_->image(forSlides).save(file, "PNG")))
      main_.showError(FrontEndError::FileNotSaved);
  } catch (const std::bad_alloc&) {
    tell(ChartError::OutOfMemory);
  }
}

void ChartWindow::contextMenuEvent(QContextMenuEvent* event) {
  using enum CommandId;
  QMenu menu;
  menu.addAction(main_.action(Copy));
  menu.addAction("Save Picture As...", this, &ChartWindow::savePicture);
  menu.addSeparator();
  for (const CommandId command : {PrintPreview, Print}) menu.addAction(main_.action(command));
  menu.addSeparator();
  for (const CommandId command : {Close, CloseAllExceptThis}) menu.addAction(main_.action(command));
  menu.exec(event->globalPos());
}

}  // namespace karst
