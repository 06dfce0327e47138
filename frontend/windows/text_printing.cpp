/*
 * Draws a text page by page onto a printer, for paper and for the preview alike. The document
 * comes from printedText() and is a copy, so paint() may change its wrapping, margin and page size
 * without touching the editor. The printer has to be set up before, as paint() takes paper size
 * and page range from it.
 */
#include "frontend/windows/text_printing.h"

#include <QAbstractTextDocumentLayout>
#include <QPainter>
#include <QPrintDialog>
#include <QPrinter>
#include <QProgressDialog>

#include "frontend/windows/page_setup.h"
#include "frontend/windows/text_editor.h"

namespace karst {
namespace {

/// Long lines go on in the next one; below the text stand its title and the number of the page. Whoever stops
/// it gets the pages so far.
void paint(QTextDocument& text, QPrinter& printer, const QString& title, QWidget& parent) {
  QProgressDialog progress("Laying out the pages of " + title + "...", "&Stop", 0, 0, &parent);
  progress.setWindowTitle("Print");
  progress.setWindowModality(Qt::WindowModal);
  progress.setMinimumDuration(500);
  QPainter painter(&printer);
  const QFont footerFont("Sans Serif", 8);
  painter.setFont(footerFont);
  const QRectF paper(QPointF(), printer.pageRect(QPrinter::DevicePixel).size());
  // The footer gets two and a half lines: with lines of 100 dots, a page of 6000 leaves 5750 for
  // the text.
  const int bodyHeight = int(paper.height() - 2.5 * painter.fontMetrics().height());

  QTextOption wrapped = text.defaultTextOption();
  wrapped.setWrapMode(QTextOption::WrapAnywhere);
  text.setDefaultTextOption(wrapped);
  text.documentLayout()->setPaintDevice(&printer);
  text.setDocumentMargin(0);
  text.setPageSize(QSizeF(paper.width(), bodyHeight));

  // Without a chosen range both ends are 0, which gives the whole text; 3 to 9 in a text of 5
  // pages gives 3 to 5.
  const int first = std::max(printer.fromPage(), 1);
  const int last = printer.toPage() > 0 ? std::min(printer.toPage(), text.pageCount()) : text.pageCount();
  progress.setRange(first - 1, last);
  for (int page = first; page <= last && !progress.wasCanceled(); ++page) {
    if (page > first) printer.newPage();
    painter.drawText(paper, Qt::AlignBottom | Qt::AlignLeft, title);
    painter.drawText(paper, Qt::AlignBottom | Qt::AlignRight, QString::number(page));
    painter.save();
    // With a height of 5750, page 3 moves up by 11500. The footer was drawn before, unmoved and
    // unclipped.
    painter.translate(0, -(page - 1) * bodyHeight);
    QAbstractTextDocumentLayout::PaintContext shown;
    // A line that only touches it is drawn, too: the first one of the next page.
    shown.clip = QRectF(0, (page - 1) * bodyHeight, paper.width(), bodyHeight - 1);
    // The desktop's own text colour may be light and vanish on paper.
    shown.palette.setColor(QPalette::Text, Qt::black);
    painter.setClipRect(shown.clip);
    text.documentLayout()->draw(&painter, shown);
    painter.restore();
    // For a modal dialog this also handles events, so Stop gets noticed here.
    progress.setValue(page);
  }
}

}  // namespace

void printText(TextEditor& editor, const QString& title) {
  QPrinter printer(QPrinter::HighResolution);
  setUpPrinter(printer, title);
  QPrintDialog dialog(&printer, &editor);
  dialog.setOption(QAbstractPrintDialog::PrintSelection, editor.textCursor().hasSelection());
  if (dialog.exec() == QDialog::Accepted)
    paint(*editor.printedText(printer.printRange() == QPrinter::Selection), printer, title, editor);
}

void previewPages(TextEditor& editor, const QString& title) {
  QPrinter printer(QPrinter::HighResolution);
  setUpPrinter(printer, title);
  const std::unique_ptr<QTextDocument> text = editor.printedText(false);
  // A call of paint() sets up the layout anew, so one text serves for repeated calls.
  showPages(printer, editor, [&](QPrinter& target) { paint(*text, target, title, editor); });
}

}  // namespace karst
