/*
 * Carries the engine's calls from its worker thread to the widgets on the GUI thread. Calls that
 * need no answer go through post(), which doesn't hold up the worker; questions go through ask(),
 * which makes it wait. Written text takes a third way: it gathers in waitingText_ under textMutex_
 * until showWaitingText() moves it to the command window. What concerns other parts of the program
 * leaves as signals, emitted on the GUI thread. The main window may be missing, so main_ is tested
 * where an action runs, not where it is posted.
 */
#include "frontend/windows/engine_windows.h"

#include <QFileDialog>
#include <QStatusBar>
#include <QThread>

#include "frontend/core/engine_thread.h"
#include "frontend/windows/command_window.h"
#include "frontend/windows/engine_prompts.h"
#include "frontend/windows/error_dialog.h"
#include "frontend/windows/main_window.h"

namespace karst {

// The action may run after the caller has returned, so it has to capture its values by copy.
template <class Action>
void EngineWindows::post(Action action) {
  if (QThread::currentThread() == thread())
    action();
  else
    QMetaObject::invokeMethod(this, std::move(action), Qt::QueuedConnection);
}

/// Without a main window, or for a run whose window was closed, the engine's questions get an empty answer.
template <class Question>
auto EngineWindows::ask(Question question) {
  // The empty answer is a value-initialised result: none for an optional, an empty text, or false,
  // which for pause() means resume and for warn() the same as OK. A new yes-or-no question needs a
  // sense in which false suits a run that nobody answers.
  const auto answerNow = [&] { return main_ == nullptr || isSilent_ ? decltype(question())() : question(); };
  // A blocking call queued to one's own thread would never return, so the GUI thread asks
  // directly.
  if (QThread::currentThread() == thread()) return answerNow();
  // The worker waits until the answer is stored, which is why questions may capture its local
  // variables by reference.
  decltype(question()) answer;
  QMetaObject::invokeMethod(this, answerNow, Qt::BlockingQueuedConnection, &answer);
  return answer;
}

void EngineWindows::setMainWindow(MainWindow* window) {
  main_ = window;
}

// --- text

CommandWindow* EngineWindows::commandWindow() const {
  if (main_ == nullptr) return nullptr;
  for (DocumentWindow* window : main_->windows())
    if (auto* commands = qobject_cast<CommandWindow*>(window)) return commands;
  return nullptr;
}

// Null when there is no main window or it didn't make another one. Lines typed in the new window
// go straight to the engine.
CommandWindow* EngineWindows::newCommandWindow(MainWindow::Opening opening) {
  if (main_ == nullptr) return nullptr;
  auto* const window = qobject_cast<CommandWindow*>(main_->newWindow(WindowKind::CommandWindow, opening));
  if (window == nullptr) return nullptr;
  connect(window, &CommandWindow::commandTyped, this,
          [this](const QString& line) { main_->engine().typeCommand(line); });
  return window;
}

bool EngineWindows::openCommandWindow() {
  showWaitingText();  // a prompt from the time without a window would come after the new one
  if (CommandWindow* const window = commandWindow()) {
    main_->activate(window);
    return true;
  }
  CommandWindow* const window = newCommandWindow(MainWindow::Opening::Wanted);
  // Only a window made here gets the prompt; one that exists, even if the waiting text has just
  // opened it, is only activated.
  if (window != nullptr) window->append(": ");
  return window != nullptr;
}

void EngineWindows::writeToCommandWindow(const QString& text, WithoutWindow what) {
  const std::lock_guard lock(textMutex_);
  // Text comes in many small pieces, so it is gathered and shown when the GUI thread is free.
  const bool isAwaited = !waitingText_.isEmpty();
  waitingText_ += text;
  // One piece that wants a window is enough for all that is waiting.
  opensWindow_ |= what == WithoutWindow::OpenIt;
  // Only the first piece since the last showing queues a call: three pieces written before the GUI
  // thread is free make one. It has to be queued even on the GUI thread, because showWaitingText()
  // locks textMutex_, which is still held here; post() would run it at once and deadlock.
  if (!isAwaited) QMetaObject::invokeMethod(this, &EngineWindows::showWaitingText, Qt::QueuedConnection);
}

void EngineWindows::showWaitingText() {
  QString text;
  bool opens = false;
  {
    // Text and flag are taken together, and the lock is given up before the window is touched, so
    // the worker can write on meanwhile.
    const std::lock_guard lock(textMutex_);
    text = std::exchange(waitingText_, {});
    opens = std::exchange(opensWindow_, false);
  }
  if (text.isEmpty()) return;
  CommandWindow* window = commandWindow();
  if (window == nullptr && opens) window = newCommandWindow(MainWindow::Opening::ByItself);
  // Text that finds no window and didn't ask for one is dropped.
  if (window == nullptr) return;
  window->append(text);
  if (opens) main_->showNewsOf(*window);
}

QString EngineWindows::lastCommandLine() {
  return ask([this] {
    // The line asked for may still be among the waiting text.
    showWaitingText();
    const CommandWindow* const window = commandWindow();
    return window == nullptr ? QString() : window->lastLine();
  });
}

// --- questions

std::optional<QString> EngineWindows::askText(const QString& prompt) {
  return ask([&] { return karst::askText(main_, prompt); });
}

std::optional<double> EngineWindows::askNumber(const QString& name, bool startingValue) {
  return ask([&] { return karst::askNumber(main_, name, startingValue); });
}

bool EngineWindows::pause(const QString& text) {
  return ask([&] { return showPause(main_, text); });
}

bool EngineWindows::warn(const QString& text) {
  // showWarning() tells whether OK was pressed; here true means that it was not.
  return ask([&] { return !showWarning(main_, text); });
}

bool EngineWindows::confirm(const QString& question) {
  return ask([&] { return karst::confirm(main_, question); });
}

void EngineWindows::notice(const QString& text) {
  // ask() needs a value to bring back, so calls without an answer return true, which is ignored.
  ask([&] {
    showNotice(main_, text);
    return true;
  });
}

void EngineWindows::waitForMore() {
  ask([&] {
    showMore(main_);
    return true;
  });
}

void EngineWindows::showError(int code, const QString& message) {
  ask([&] {
    // Calling an empty std::function would throw, so without one the dialog gets no model's name.
    showErrorMessage(main_, code, message, nameBackgroundModel_ ? nameBackgroundModel_() : QString());
    return true;
  });
}

QString EngineWindows::chooseFile(bool toSave) {
  // Cancelling gives an empty text.
  return ask([&] {
    QString type = "Karst Script (*.ktf)";
    const QString types =
        "Karst Models (*.kr4);;Karst Text Models (*.kst);;Karst Data (*.kdt);;Karst Script (*.ktf);;"
        "Karst Report (*.krp);;All Files (*)";
    return toSave ? QFileDialog::getSaveFileName(main_, "File Save As ...", {}, types, &type)
                  : QFileDialog::getOpenFileName(main_, "File Open ...", {}, types, &type);
  });
}

bool EngineWindows::useRowSyntax() {
  const QString question =
      "The model appears to be using classic Nimba syntax (as opposed to default Karst syntax). Do you wish "
      "to "
      "process it using the classic NIMBA compiler?";
  return ask([&] {
    if (!karst::confirm(main_, question)) return false;
    // Emitted before the worker gets its answer, so receivers connected directly on the GUI thread
    // know of the choice before the engine goes on.
    emit rowSyntaxChosen();
    return true;
  });
}

// --- the main window

void EngineWindows::openModel(const QString& text) {
  post([this, text] {
    auto* const window =
        main_ == nullptr ? nullptr : qobject_cast<TextWindow*>(main_->newWindow(WindowKind::NativeModel));
    if (window != nullptr) window->setText(text);
  });
}

void EngineWindows::goToLine(int line) {
  post([this, line] { emit errorFound(line); });
}

void EngineWindows::startProgress(int total, const QString& caption) {
  // progress_ is used on the calling thread, outside post(): stepProgress() asks it first, so that
  // positions that move nothing cost no call to the GUI thread.
  progress_ = ProgressScale(total);
  post([this, total, caption] {
    if (main_) main_->startProgress(total, caption);
  });
}

void EngineWindows::stepProgress(int position) {
  if (!progress_.moves(position)) return;
  post([this, position] {
    if (main_) main_->stepProgress(position);
  });
}

void EngineWindows::endProgress() {
  post([this] {
    if (main_) main_->endProgress();
  });
}

void EngineWindows::lockMessage(const QString& text) {
  post([this, text] {
    if (main_) main_->lockMessage(text);
  });
}

void EngineWindows::unlockMessage(const QString& text) {
  post([this, text] {
    if (main_) main_->unlockMessage(text);
  });
}

void EngineWindows::showStatusBar(bool on) {
  post([this, on] {
    if (main_) main_->statusBar()->setVisible(on);
  });
}

void EngineWindows::showStatusWindow(bool on) {
  post([this, on] { emit statusWindowWanted(on); });
}

void EngineWindows::watchRun() {
  post([this] { emit runBegins(); });
}

void EngineWindows::engineStateChanged() {
  // A queued update covers the changes that come before it runs: ten in a row post one.
  if (isStateOld_.exchange(true)) return;
  post([this] {
    // Cleared before the update, so that a change during it queues another one and isn't lost.
    isStateOld_ = false;
    if (main_) main_->updateCommands();
  });
}

void EngineWindows::outlineChanged() {
  post([this] { emit outlineIsNew(); });
}

void EngineWindows::showFoundSolutions() {
  post([this] { emit solutionsFound(); });
}

void EngineWindows::engineEnded() {
  post([this] { emit quitWanted(); });
}

}  // namespace karst
