#include "frontend/core/start_up_log.h"

#include <QFile>

namespace karst {

StartUpLog::StartUpLog(const QString& folder) {
  if (!QFile::exists(folder + "karst.trc")) return;
  path_ = folder + "karst.log";
  QFile(path_).open(QIODevice::WriteOnly | QIODevice::Truncate);
}

void StartUpLog::done(int step) {
  // Closed after each step: a crash loses none.
  QFile file(path_);
  if (!path_.isEmpty() && file.open(QIODevice::WriteOnly | QIODevice::Append))
    file.write(QByteArray::number(step) + '\n');
}

}  // namespace karst
