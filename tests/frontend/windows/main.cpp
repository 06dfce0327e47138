#include <gtest/gtest.h>

#include <QApplication>

#include "tests/own_folder.h"

int main(int argc, char** argv) {
  qputenv("QT_QPA_PLATFORM", "offscreen");
  qputenv("XDG_CONFIG_HOME", ownFolder().c_str());  // no trace among the user's own settings
  const QApplication application(argc, argv);
  testing::InitGoogleTest(&argc, argv);
  return RUN_ALL_TESTS();
}
