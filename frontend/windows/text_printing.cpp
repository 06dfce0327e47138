#include "frontend/windows/text_printing.h"

#include <QPageSetupDialog>
#include <QPrintDialog>
#include <QPrintPreviewDialog>
#include <QPrinter>

#include "frontend/windows/text_editor.h"

namespace karst {
namespace {

QPageLayout& pages() {
  static QPageLayout pages(QPageSize(QPageSize::A4), QPageLayout::Portrait, QMarginsF(20, 20, 20, 20),
                           QPageLayout::Millimeter);
  return pages;
}

}  // namespace

void printText(TextEditor& editor, const QString& title) {
  QPrinter printer(QPrinter::HighResolution);
  printer.setPageLayout(pages());
  printer.setDocName(title);
  QPrintDialog dialog(&printer, &editor);
  dialog.setOption(QAbstractPrintDialog::PrintSelection, editor.textCursor().hasSelection());
  if (dialog.exec() != QDialog::Accepted) return;
  editor.colourAllLines();
  editor.print(&printer);
}

void previewPages(TextEditor& editor) {
  QPrinter printer(QPrinter::HighResolution);
  printer.setPageLayout(pages());
  QPrintPreviewDialog dialog(&printer, &editor);
  QObject::connect(&dialog, &QPrintPreviewDialog::paintRequested, &editor, &QPlainTextEdit::print);
  editor.colourAllLines();
  dialog.exec();
}

void setUpPages(QWidget* parent) {
  QPrinter printer(QPrinter::HighResolution);
  printer.setPageLayout(pages());
  if (QPageSetupDialog dialog(&printer, parent); dialog.exec() == QDialog::Accepted)
    pages() = printer.pageLayout();
}

}  // namespace karst
