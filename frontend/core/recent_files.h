#pragma once

#include <QStringList>

namespace karst {

// The files that were opened or saved last, also by earlier runs of the program.

void rememberFile(const QString& path);
QStringList recentFiles();  ///< the last one first

}  // namespace karst
