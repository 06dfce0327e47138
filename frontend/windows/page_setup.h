#pragma once

#include <functional>

class QPrinter;
class QString;
class QWidget;

namespace karst {

/// Gives a printer the name of what it prints, and the paper and margins of all that the program prints.
void setUpPrinter(QPrinter& printer, const QString& title);

/// Shows the pages that `paint` draws, large enough to be read.
void showPages(QPrinter& printer, QWidget& parent, const std::function<void(QPrinter&)>& paint);

void askPageSetup(QWidget* parent);  ///< for those pages

}  // namespace karst
