/*
 * Keeps a short list of absolute paths in the application's settings, read anew at each call.
 */
#include "frontend/core/recent_files.h"

#include <QFileInfo>
#include <QSettings>

namespace karst {

namespace {

constexpr int MOST_RECENT = 8;
constexpr const char* RECENT = "recentFiles";

}  // namespace

void rememberFile(const QString& path) {
  const QString fullPath = QFileInfo(path).absoluteFilePath();
  QStringList recent = recentFiles();
  // Without this, a file opened again would stand in the list twice.
  recent.removeAll(fullPath);
  recent.prepend(fullPath);
  QSettings().setValue(RECENT, recent.mid(0, MOST_RECENT));
}

QStringList recentFiles() {
  return QSettings().value(RECENT).toStringList();
}

}  // namespace karst
