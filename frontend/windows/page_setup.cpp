/*
 * Keeps the one page layout that the program prints with, and runs the preview and page setup
 * dialogs around it. setUpPrinter() copies the layout to a printer, and an accepted askPageSetup()
 * replaces it for printers set up later.
 */
#include "frontend/windows/page_setup.h"

#include <QPageSetupDialog>
#include <QPrintPreviewDialog>
#include <QPrintPreviewWidget>
#include <QPrinter>
#include <QScreen>

namespace karst {
namespace {

// Returned by reference so that askPageSetup() can assign to it. The layout lasts until the
// program ends and then starts again from these values.
QPageLayout& pages() {
  static QPageLayout pages(QPageSize(QPageSize::A4), QPageLayout::Portrait, QMarginsF(20, 20, 20, 20),
                           QPageLayout::Millimeter);
  return pages;
}

}  // namespace

void setUpPrinter(QPrinter& printer, const QString& title) {
  printer.setPageLayout(pages());
  printer.setDocName(QString(title).replace('/', '-'));  // a PDF file is called like that
}

void showPages(QPrinter& printer, QWidget& parent, const std::function<void(QPrinter&)>& paint) {
  QPrintPreviewDialog dialog(&printer, &parent);
  // The preview asks for its pages again whenever its settings change, so `paint` must be able to
  // run more than once. Holding it by reference is enough, as exec() returns only after the dialog
  // is closed.
  QObject::connect(&dialog, &QPrintPreviewDialog::paintRequested, &parent,
                   [&paint](QPrinter* target) { paint(*target); });
  dialog.resize(parent.screen()->availableSize() * 0.9);
  if (auto* const pages = dialog.findChild<QPrintPreviewWidget*>()) pages->fitToWidth();
  dialog.exec();
}

void askPageSetup(QWidget* parent) {
  QPrinter printer(QPrinter::HighResolution);
  printer.setPageLayout(pages());
  if (QPageSetupDialog dialog(&printer, parent); dialog.exec() == QDialog::Accepted)
    pages() = printer.pageLayout();
}

}  // namespace karst
