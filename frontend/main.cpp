#include <QApplication>
#include <cstdio>
#include <cstdlib>

#include "frontend/windows/application.h"
#include "frontend/windows/main_window.h"
#include "hosts/large_heap.h"

namespace {

QtMessageHandler usualMessages;

/// The toolkit ends a program that finds no display, with the advice to install it anew.
void explainMissingDisplay(QtMsgType type, const QMessageLogContext& context, const QString& text) {
  static bool isMissing = false;
  isMissing |= text.contains("could not connect to display");
  if (!isMissing) return usualMessages(type, context, text);
  if (type != QtFatalMsg) return;
  std::fputs(
      "KARST finds no display for its windows. Start it on a desktop, or over \"ssh -X\"; "
      "in a terminal, ./karst solves the same models.\n",
      stderr);
  std::_Exit(EXIT_FAILURE);
}

}  // namespace

int main(int argc, char** argv) {
  keepLargeHeap();
  usualMessages = qInstallMessageHandler(explainMissingDisplay);
  QApplication toolkit(argc, argv);
  qInstallMessageHandler(usualMessages);
  QApplication::setOrganizationName("Karst");
  QApplication::setApplicationName("KARST 18.0");
  karst::Application program;
  if (!program.start(QApplication::arguments().mid(1))) return 1;
  // Windows beside the main one, as that of the manual, don't keep the program alive.
  QObject::connect(&program.mainWindow(), &karst::MainWindow::closing, &toolkit, &QApplication::quit,
                   Qt::QueuedConnection);
  return QApplication::exec();
}
