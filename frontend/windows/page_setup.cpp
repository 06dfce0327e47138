#include "frontend/windows/page_setup.h"

#include <QPageSetupDialog>
#include <QPrinter>

namespace karst {
namespace {

QPageLayout& pages() {
  static QPageLayout pages(QPageSize(QPageSize::A4), QPageLayout::Portrait, QMarginsF(20, 20, 20, 20),
                           QPageLayout::Millimeter);
  return pages;
}

}  // namespace

void setUpPrinter(QPrinter& printer, const QString& title) {
  printer.setPageLayout(pages());
  printer.setDocName(title);
}

void askPageSetup(QWidget* parent) {
  QPrinter printer(QPrinter::HighResolution);
  printer.setPageLayout(pages());
  if (QPageSetupDialog dialog(&printer, parent); dialog.exec() == QDialog::Accepted)
    pages() = printer.pageLayout();
}

}  // namespace karst
