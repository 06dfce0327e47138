#include "frontend/windows/save_dialog.h"

#include <QFileDialog>
#include <QMessageBox>

namespace karst {

QString askFileToSave(QFileDialog& dialog) {
  dialog.setAcceptMode(QFileDialog::AcceptSave);
  if (dialog.exec() != QDialog::Accepted) return {};
  const QString path = dialog.selectedFiles().value(0), type = dialog.defaultSuffix();
  const QString extension = QFileInfo(path).suffix();
  if (type.isEmpty() || (!extension.isEmpty() && extension[0].isLetter())) return path;
  const QString complete = path + "." + type;
  if (!QFileInfo::exists(complete)) return complete;
  const auto answer = QMessageBox::question(dialog.parentWidget(), dialog.windowTitle(),
                                            complete + " exists already.\n\nReplace it?");
  return answer == QMessageBox::Yes ? complete : QString();
}

}  // namespace karst
