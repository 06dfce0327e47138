#include <QApplication>

#include "frontend/windows/application.h"

int main(int argc, char** argv) {
  QApplication toolkit(argc, argv);
  QApplication::setOrganizationName("Karst");
  QApplication::setApplicationName("KARST 18.0");
  karst::Application program;
  return program.start(QApplication::arguments().mid(1)) ? QApplication::exec() : 1;
}
