#include "frontend/windows/engine_prompts.h"

#include <QInputDialog>
#include <QMessageBox>

namespace karst {

std::optional<QString> askText(QWidget* parent, const QString& prompt) {
  bool answered = false;
  const QString answer = QInputDialog::getText(parent, "Karst", prompt, QLineEdit::Normal, {}, &answered);
  return answered ? std::optional(answer) : std::nullopt;
}

std::optional<double> askNumber(QWidget* parent, const QString& name, bool startingValue) {
  const QString prompt =
      startingValue ? "Please input an initial value for:" : "Please input a value for:";
  bool answered = false;
  const double value = QInputDialog::getDouble(parent, "Karst Runtime Input", prompt + "\n" + name, 0, -1e300,
                                               1e300, 6, &answered);
  return answered ? std::optional(value) : std::nullopt;
}

bool showPause(QWidget* parent, const QString& text) {
  QMessageBox box(QMessageBox::NoIcon, "Karst Pause", text, QMessageBox::NoButton, parent);
  box.addButton("&Resume", QMessageBox::AcceptRole);
  const auto* interrupt = box.addButton("&Interrupt", QMessageBox::RejectRole);
  box.exec();
  return box.clickedButton() == interrupt;
}

bool showWarning(QWidget* parent, const QString& text) {
  return QMessageBox::warning(parent, "Karst Warning", text, QMessageBox::Ok | QMessageBox::Cancel) ==
         QMessageBox::Ok;
}

void showMore(QWidget* parent) {
  QMessageBox box(QMessageBox::NoIcon, "Karst", "", QMessageBox::NoButton, parent);
  box.addButton("...&More...", QMessageBox::AcceptRole);
  box.exec();
}

void showErrorMessage(QWidget* parent, int code, const QString& message) {
  QMessageBox::warning(parent, "KARST Error Message",
                       "[Error Code: " + QString::number(code) + "]\n\n" + message);
}

}  // namespace karst
