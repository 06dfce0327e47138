#pragma once

class QPrinter;
class QString;
class QWidget;

namespace karst {

/// Gives a printer the name of what it prints, and the paper and margins of all that the program prints.
void setUpPrinter(QPrinter& printer, const QString& title);

void askPageSetup(QWidget* parent);  ///< for those pages

}  // namespace karst
