/*
 * Notes when text was last typed in a main window and lets that decide how a dialog appears. A
 * filter on the application restarts a clock at such keys. execWithoutFocus() asks the clock, then
 * either runs the dialog as usual or shows it without focus and waits in a local event loop.
 * Meanwhile raiseWaitingQuestion() can bring it forward.
 */
#include "frontend/windows/typing.h"

#include <QApplication>
#include <QDialog>
#include <QEventLoop>
#include <QKeyEvent>
#include <QMainWindow>
#include <QPointer>
#include <utility>

namespace karst {

Typing::Typing() : QObject(qApp) {
  qApp->installEventFilter(this);
}

Typing& Typing::instance() {
  static QPointer<Typing> typing;
  if (typing == nullptr) typing = new Typing;
  return *typing;
}

bool Typing::isGoingOn() const {
  constexpr int pause = 2000;
  return lastKey_.isValid() && !lastKey_.hasExpired(pause);
}

bool Typing::eventFilter(QObject* watched, QEvent* event) {
  if (event->type() != QEvent::KeyPress || !watched->isWidgetType()) return false;
  const auto* const key = static_cast<QKeyEvent*>(event);
  const bool isCommand = key->modifiers().testAnyFlags(Qt::ControlModifier | Qt::AltModifier);
  const QWidget* const window = static_cast<QWidget*>(watched)->window();
  // Shortcuts such as Ctrl+S and keys pressed in separate dialogs don't count as typing.
  if (!key->text().isEmpty() && !isCommand && qobject_cast<const QMainWindow*>(window) != nullptr)
    lastKey_.start();
  return false;
}

namespace {

QPointer<QDialog> waitingQuestion;

}  // namespace

bool raiseWaitingQuestion() {
  if (!waitingQuestion) return false;
  waitingQuestion->raise();
  waitingQuestion->activateWindow();
  return true;
}

int execWithoutFocus(QDialog& dialog) {
  if (!Typing::instance().isGoingOn()) return dialog.exec();
  // A second question can open from within the first one's loop; the first is put back once the
  // second is answered.
  const QPointer before = std::exchange(waitingQuestion, &dialog);
  dialog.setAttribute(Qt::WA_ShowWithoutActivating);
  dialog.setWindowModality(Qt::NonModal);
  QEventLoop untilAnswered;
  QObject::connect(&dialog, &QDialog::finished, &untilAnswered, &QEventLoop::quit);
  dialog.show();
  if (const QWidget* const main = dialog.parentWidget()) {
    constexpr int margin = 24;
    const QRect frame = main->window()->geometry();
    // With a right edge at 1279 and a dialog 400 wide, x becomes 1279 - 400 - 24 = 855.
    dialog.move(frame.right() - dialog.width() - margin, frame.bottom() - dialog.height() - 2 * margin);
  }
  untilAnswered.exec();
  waitingQuestion = before;
  return dialog.result();
}

}  // namespace karst
