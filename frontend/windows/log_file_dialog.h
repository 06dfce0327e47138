#pragma once

#include <QString>
#include <optional>

class QWidget;

namespace karst {

struct LogChoice {
  QString path;
  bool appends;
  bool windowToo;  ///< the command window goes on to show what is written
};

/// Its boxes are as they were confirmed the last time.
std::optional<LogChoice> chooseLogFile(QWidget* parent);

}  // namespace karst
