#include "frontend/windows/save_dialog.h"

#include <QFileDialog>
#include <QMessageBox>

namespace karst {

QString askFileToSave(QFileDialog& dialog) {
  dialog.setAcceptMode(QFileDialog::AcceptSave);
  // What is marked in the list may change while the question about an existing file is open.
  QString path;
  QObject::connect(&dialog, &QFileDialog::fileSelected, &dialog,
                   [&path](const QString& file) { path = file; });
  if (dialog.exec() != QDialog::Accepted) return {};
  const QString type = dialog.defaultSuffix();
  const QString extension = QFileInfo(path).suffix();
  if (type.isEmpty() || (!extension.isEmpty() && extension[0].isLetter())) return path;
  const QString complete = path + "." + type;
  if (!QFileInfo::exists(complete)) return complete;
  const auto answer = QMessageBox::question(dialog.parentWidget(), dialog.windowTitle(),
                                            complete + " exists already.\n\nReplace it?");
  return answer == QMessageBox::Yes ? complete : QString();
}

}  // namespace karst
