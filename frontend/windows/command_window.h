#pragma once

#include "frontend/windows/text_window.h"

namespace karst {

/// Where commands to the engine are typed and its answers appear.
class CommandWindow : public TextWindow {
  Q_OBJECT

 public:
  explicit CommandWindow(MainWindow& main);

  /// Long output loses its first lines, as the options WNLINE and WNTRIM say.
  void append(const QString& text);
  QString lastLine() const;

 signals:
  void commandTyped(const QString& line);

 protected:
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  void trim();
  void enterLine();
  void enterText(const QString& text);
};

}  // namespace karst
