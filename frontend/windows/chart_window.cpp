/*
 * Shows one chart in a document window and lets the user copy, print, preview or save it. The view
 * does all the drawing; this code picks size, sharpness and target, and turns failures into
 * messages. The main window's commands arrive through canDo() and carryOut(), while saving a
 * picture is reached from the context menu alone. Errors of the chart itself share one flag, so
 * the first is told and later ones are not.
 */
#include "frontend/windows/chart_window.h"

#include <QApplication>
#include <QClipboard>
#include <QContextMenuEvent>
#include <QFileDialog>
#include <QMenu>
#include <QMessageBox>
#include <QPrintDialog>
#include <QPrinter>
#include <QVBoxLayout>

#include "frontend/views/chart_view.h"
#include "frontend/windows/main_window.h"
#include "frontend/windows/page_setup.h"
#include "frontend/windows/save_dialog.h"

namespace karst {

using charts::ChartError;

ChartWindow::ChartWindow(MainWindow& main, const charts::ChartData& chart, const QString& modelName)
    : DocumentWindow(WindowKind::Chart), main_(main), view_(new ChartView(chart, this)) {
  setWindowTitle(modelName.isEmpty() ? captionOf(kind()) : captionOf(kind()) + " - " + modelName);
  auto* layout = new QVBoxLayout(this);
  layout->setContentsMargins(0, 0, 0, 0);
  layout->addWidget(view_);
  connect(view_, &ChartView::failed, this, [this] { tell(ChartError::OutOfMemory); });
  // The view was made before its signal was connected, so an error found while making it is read
  // from the chart here.
  if (const std::optional<ChartError> error = view_->chart().error) tell(*error);
  makeIcon();
}

// Line breaks and runs of spaces in the title become single spaces. A title of 41 characters is
// cut to 40, loses a space at the cut and gets three dots, so the text has at most 43 characters.
QString ChartWindow::tabText() const {
  constexpr int longest = 40;
  const QString title = view_->chart().title.simplified();
  if (title.isEmpty()) return windowTitle();
  return title.size() <= longest ? title : title.left(longest).trimmed() + "...";
}

/// The chart without its texts: it tells the tabs of several charts apart, too.
void ChartWindow::makeIcon() {
  view_->draw({320, 320}, [this](std::shared_ptr<const ChartView::Drawn> drawn) {
    // The plot's rectangle is in logical units, the image in pixels: at a ratio of 2, a plot at
    // (10, 20) sized 200 by 100 is cut out at (20, 40) with 400 by 200 pixels.
    const QRectF& plot = drawn->picture.plot;
    const double sharpness = drawn->image.devicePixelRatio();
    // Without a plot area the icon stays as it was; copy() would take a null rectangle to mean the
    // whole image.
    if (plot.isEmpty()) return;
    const QImage chart =
        drawn->image.copy(QRectF(plot.topLeft() * sharpness, plot.size() * sharpness).toRect());
    setWindowIcon(
        QPixmap::fromImage(chart.scaled({32, 32}, Qt::IgnoreAspectRatio, Qt::SmoothTransformation)));
  });
}

void ChartWindow::tell(ChartError error) {
  // The flag is set and tested in one step and never reset, so it holds for the window's whole
  // life, whichever error comes next.
  if (std::exchange(hasTold_, true)) return;
  // open() returns at once, so the message must live on the heap; the attribute deletes it when
  // the user closes it.
  auto* message = new QMessageBox(QMessageBox::NoIcon, "Karst", textOf(error), QMessageBox::Ok, &main_);
  message->setAttribute(Qt::WA_DeleteOnClose);
  message->open();
}

// True and false settle the matter for this window; an empty result leaves the command undecided
// here. Each command allowed here needs its branch in carryOut().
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
  const QImage image = view_->image(devicePixelRatio());
  if (image.isNull()) return tell(ChartError::OutOfMemory);
  QApplication::clipboard()->setImage(image);
}

void ChartWindow::print() {
  QPrinter printer(QPrinter::HighResolution);
  setUpPrinter(printer, tabText());
  // Cancel leaves before a painter exists, so nothing reaches the printer.
  if (QPrintDialog dialog(&printer, this); dialog.exec() != QDialog::Accepted) return;
  QPainter painter(&printer);
  view_->print(painter, printer.pageRect(QPrinter::DevicePixel).size());
}

void ChartWindow::preview() {
  QPrinter printer(QPrinter::HighResolution);
  setUpPrinter(printer, tabText());
  // The page size is taken from the printer handed in, at the time of drawing, so the chart fits
  // the page that this printer has then.
  showPages(printer, *this, [this](QPrinter& target) {
    QPainter painter(&target);
    view_->print(painter, target.pageRect(QPrinter::DevicePixel).size());
  });
}

void ChartWindow::savePicture() {
  QFileDialog dialog(this, "Save Picture", {},
                     "PNG Pictures (*.png);;SVG Drawings (*.svg);;PDF Files (*.pdf)");
  dialog.setDefaultSuffix("png");
  // The default suffix follows the chosen type: "SVG Drawings (*.svg)" gives "svg)" after the star
  // and dot, and without its last character "svg".
  connect(&dialog, &QFileDialog::filterSelected, &dialog,
          [&](const QString& type) { dialog.setDefaultSuffix(type.section("*.", 1).chopped(1)); });
  const QString file = askFileToSave(dialog);
  if (file.isEmpty()) return;
  const auto isA = [&](const char* extension) { return file.endsWith(extension, Qt::CaseInsensitive); };
  constexpr double forSlides = 2;
  // The ending of the name decides the format, not the chosen filter; any ending but .pdf and .svg
  // is written as PNG. A null image can't be saved, so lack of memory also ends in the message
  // below.
  const bool isSaved = isA(".pdf")   ? view_->savePdf(file)
                       : isA(".svg") ? view_->saveSvg(file)
                                     : view_->image(forSlides).save(file, "PNG");
  if (!isSaved) main_.showError(FrontEndError::FileNotSaved);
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
