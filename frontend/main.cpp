#include <QApplication>

#include "frontend/windows/application.h"
#include "frontend/windows/main_window.h"
#include "hosts/large_heap.h"

int main(int argc, char** argv) {
  keepLargeHeap();
  QApplication toolkit(argc, argv);
  QApplication::setOrganizationName("Karst");
  QApplication::setApplicationName("KARST 18.0");
  karst::Application program;
  if (!program.start(QApplication::arguments().mid(1))) return 1;
  // Windows beside the main one, as that of the manual, don't keep the program alive.
  QObject::connect(&program.mainWindow(), &karst::MainWindow::closing, &toolkit, &QApplication::quit,
                   Qt::QueuedConnection);
  return QApplication::exec();
}
