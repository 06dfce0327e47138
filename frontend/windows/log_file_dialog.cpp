/*
 * Asks for a log file in Qt's own save dialog, extended by two check boxes, and remembers a
 * confirmed choice for the next call.
 */
#include "frontend/windows/log_file_dialog.h"

#include <QCheckBox>
#include <QFileDialog>
#include <QGridLayout>

namespace karst {

std::optional<LogChoice> chooseLogFile(QWidget* parent) {
  // Lives as long as the program; a cancelled dialog leaves it unchanged.
  static LogChoice last{{}, false, false};
  QFileDialog dialog(parent, "Log Output...");
  dialog.setAcceptMode(QFileDialog::AcceptSave);
  dialog.setOption(QFileDialog::DontUseNativeDialog);  // has no room for boxes
  auto* echo = new QCheckBox("&Echo to screen");
  auto* append = new QCheckBox("&Append output");
  echo->setChecked(last.windowToo);
  append->setChecked(last.appends);
  // An appended file keeps what it has.
  QObject::connect(append, &QCheckBox::toggled, &dialog,
                   [&dialog](bool on) { dialog.setOption(QFileDialog::DontConfirmOverwrite, on); });
  // The connection reports later changes only, so the starting state of the box has to be applied
  // here.
  dialog.setOption(QFileDialog::DontConfirmOverwrite, last.appends);
  // Qt's own file dialog lays out its widgets in a grid; the boxes go into new rows below them.
  auto* layout = qobject_cast<QGridLayout*>(dialog.layout());
  const int row = layout->rowCount();
  layout->addWidget(echo, row, 1);
  layout->addWidget(append, row + 1, 1);
  if (dialog.exec() != QDialog::Accepted) return {};
  last = {dialog.selectedFiles().value(0), append->isChecked(), echo->isChecked()};
  return last;
}

}  // namespace karst
