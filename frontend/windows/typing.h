#pragma once

#include <QElapsedTimer>
#include <QObject>

class QDialog;

namespace karst {

/// Knows whether somebody is writing in one of the main window's windows. What opens by itself then leaves
/// the keys where they are.
class Typing : public QObject {
  Q_OBJECT

 public:
  static Typing& instance();

  bool isGoingOn() const;
  void end() { lastKey_.invalidate(); }  ///< who has finished a command waits for its answer

 protected:
  bool eventFilter(QObject* watched, QEvent* event) override;

 private:
  Typing();
  QElapsedTimer lastKey_;
};

/// exec() for a dialog that nobody has called for: it waits at the side while somebody writes.
int awaitAnswer(QDialog& dialog);

/// Gives the keys to the dialog that waits at the side; false = there is none.
bool bringQuestionForward();

}  // namespace karst
