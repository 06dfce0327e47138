#pragma once

#include <QDialogButtonBox>

class QDialog;

namespace karst {

class MainWindow;

/// The buttons at a dialog's end. OK and Cancel close it; Help, and F1, open the manual at the topic.
QDialogButtonBox* makeButtons(QDialog& dialog, QDialogButtonBox::StandardButtons buttons);
QDialogButtonBox* makeButtons(QDialog& dialog, QDialogButtonBox::StandardButtons buttons, MainWindow& main,
                              int helpTopic);

}  // namespace karst
