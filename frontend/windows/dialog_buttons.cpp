/*
 * Makes the row of buttons for a dialog and joins it to the dialog's closing. The longer form
 * builds on the shorter one and adds what a dialog with a manual topic needs.
 */
#include "frontend/windows/dialog_buttons.h"

#include <QDialog>

#include "frontend/windows/help_requests.h"
#include "frontend/windows/main_window.h"

namespace karst {

QDialogButtonBox* makeButtons(QDialog& dialog, QDialogButtonBox::StandardButtons buttons) {
  auto* box = new QDialogButtonBox(buttons, &dialog);  // else Tab skips most of them
  QObject::connect(box, &QDialogButtonBox::accepted, &dialog, &QDialog::accept);
  QObject::connect(box, &QDialogButtonBox::rejected, &dialog, &QDialog::reject);
  return box;
}

QDialogButtonBox* makeButtons(QDialog& dialog, QDialogButtonBox::StandardButtons buttons, MainWindow& main,
                              int helpTopic) {
  // Help is added here, so callers name only their other buttons.
  QDialogButtonBox* box = makeButtons(dialog, buttons | QDialogButtonBox::Help);
  // The dialog is the context of the connection, which therefore ends with it; the main window
  // must outlive the dialog.
  QObject::connect(box, &QDialogButtonBox::helpRequested, &dialog,
                   [&main, helpTopic] { main.showHelp(helpTopic); });
  HelpRequests::setTopic(dialog, helpTopic);
  dialog.setWindowModality(Qt::WindowModal);  // which leaves the manual to be used
  return box;
}

}  // namespace karst
