#pragma once

#include <QString>

namespace karst {

/// Logs how far the program's start got, to find out why one failed: with a file "karst.trc" in the program's
/// folder, "karst.log" there gets the number of each step that was done.
class StartUpLog {
 public:
  explicit StartUpLog(const QString& folder);
  void done(int step);

 private:
  QString path_;  ///< empty = no log is wanted
};

}  // namespace karst
