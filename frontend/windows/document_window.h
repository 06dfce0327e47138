#pragma once

#include <QWidget>
#include <optional>

#include "frontend/core/command_ids.h"
#include "frontend/core/window_kinds.h"

namespace karst {

/// What the windows inside the main window have in common: texts, pictures, charts, lists.
class DocumentWindow : public QWidget {
  Q_OBJECT

 public:
  struct CaretPlace {
    int line, column;  ///< from 1
  };

  explicit DocumentWindow(WindowKind kind) : kind_(kind) { setAttribute(Qt::WA_DeleteOnClose); }

  WindowKind kind() const { return kind_; }
  void setKind(WindowKind kind) { kind_ = kind; }

  virtual QString tabText() const { return windowTitle(); }  ///< short: many stand side by side

  // What the status bar and the rules of the commands want to know.
  virtual bool isEmpty() const { return true; }
  virtual bool isChanged() const { return false; }
  virtual bool hasSelection() const { return false; }
  virtual bool overwrites() const { return false; }
  virtual bool isOutlineShown() const { return false; }
  virtual std::optional<CaretPlace> caret() const { return {}; }  ///< none while text is selected

  /// Asks about what would be lost; false = the window has to stay.
  virtual bool mayClose() { return true; }

  /// Commands go to the active window first: whether it can carry it out now; none = not its command.
  virtual std::optional<bool> canDo(CommandId) const { return {}; }
  virtual void carryOut(CommandId) {}

 signals:
  /// Something changed that the functions above tell.
  void stateChanged();

 private:
  WindowKind kind_;
};

}  // namespace karst
