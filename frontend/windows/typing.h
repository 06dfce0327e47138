#pragma once

#include <QElapsedTimer>
#include <QObject>

class QDialog;

namespace karst {

/// Knows whether the user is typing in one of the main window's windows. What opens by itself doesn't take
/// the keyboard focus then.
class Typing : public QObject {
  Q_OBJECT

 public:
  static Typing& instance();

  bool isGoingOn() const;
  void end() { lastKey_.invalidate(); }  ///< the user has finished a command and waits for its answer

 protected:
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  Typing();
  QElapsedTimer lastKey_;
};

/// exec() for a dialog that opens by itself: while the user types, it waits without the focus.
int execWithoutFocus(QDialog& dialog);

/// Gives the focus to the dialog that waits for it; false = there is none.
bool raiseWaitingQuestion();

}  // namespace karst
