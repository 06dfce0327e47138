/*
 * Lets tests run the engine without a screen. RunningEngine starts it with a QuietWindows, which
 * records texts and questions and gives fixed answers at once, so the engine doesn't wait for a
 * person. The texts are guarded by a mutex, because the engine's thread writes them while the test
 * reads.
 */
#pragma once

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QElapsedTimer>
#include <QThread>
#include <mutex>

#include "frontend/core/engine_thread.h"
#include "frontend/core/solver_status.h"
#include "frontend/core/window_calls.h"

namespace karst {

/// Stands in for the windows: keeps what the engine shows and answers its questions.
class QuietWindows : public WindowCalls {
 public:
  // Returns a copy made under the lock, so the caller can use it while the engine goes on writing.
  QString commandWindow() const {
    const std::lock_guard lock(mutex_);
    return text_;
  }
  QStringList asked() const {
    const std::lock_guard lock(mutex_);
    return asked_;
  }
  std::atomic<int> ends = 0;
  std::atomic<int> goneToLine = 0;
  // Not atomic: set it before the call that leads to pause().
  bool interruptsPause = false;

  void writeToCommandWindow(const QString& text, WithoutWindow) override {
    const std::lock_guard lock(mutex_);
    text_ += text;
  }
  // The text behind the last line break, which includes the prompt. The lock is taken in
  // commandWindow(), so it must not be held here.
  QString lastCommandLine() override { return commandWindow().section('\n', -1); }

  // The comma first records the question, then yields the answer.
  std::optional<QString> askText(const QString& prompt) override { return note(prompt), QString("7"); }
  std::optional<double> askNumber(const QString& name, bool) override { return note(name), 4.5; }
  bool pause(const QString& text) override { return note(text), interruptsPause; }
  bool warn(const QString& text) override { return note(text), false; }
  bool confirm(const QString& text) override { return note(text), true; }
  void notice(const QString& text) override { note(text); }
  void waitForMore() override { note("more"); }
  // The code stands directly before the message, with no blank between them.
  void showError(int code, const QString& message) override { note(QString::number(code) + message); }
  // Leaves no entry in asked(), unlike the questions above.
  QString chooseFile(bool) override { return "chosen.ktf"; }
  bool useRowSyntax() override { return note("row syntax"), true; }

  void openModel(const QString& text) override { note(text); }
  void goToLine(int line) override { goneToLine = line; }
  void startProgress(int, const QString&) override {}
  void stepProgress(int) override {}
  void endProgress() override {}
  void lockMessage(const QString&) override {}
  void unlockMessage(const QString&) override {}
  void showStatusBar(bool) override {}
  void showStatusWindow(bool) override {}
  void watchRun() override {}
  void engineStateChanged() override {}
  void outlineChanged() override {}
  void showFoundSolutions() override {}
  void engineEnded() override { ++ends; }

 private:
  // Takes the lock itself; the mutex isn't recursive, so a caller must not hold it.
  void note(const QString& question) {
    const std::lock_guard lock(mutex_);
    asked_ += question;
  }

  mutable std::mutex mutex_;
  QString text_;
  QStringList asked_;
};

/// The engine on its thread, without any window.
class RunningEngine : public testing::Test {
 protected:
  // Memory and solver have to be there before the thread starts. A constructor can't use ASSERT,
  // which returns from its function, hence EXPECT.
  RunningEngine() {
    EXPECT_TRUE(engine.takeMemory());
    engine.createSolver();
    engine.start();
  }

  /// Lets the windows' thread live until this holds; false = it takes too long.
  template <class Condition>
  static bool comesTrue(Condition condition) {
    QElapsedTimer time;
    // Handles waiting events before each look at the condition, then sleeps a millisecond; gives
    // up after 20 seconds.
    for (time.start(); time.elapsed() < 20000; QThread::msleep(1)) {
      QCoreApplication::processEvents();
      if (condition()) return true;
    }
    return false;
  }
  void finish() {
    // A failure leaves only this function; the calling test goes on.
    ASSERT_TRUE(comesTrue([&] { return !engine.isBusy(); }));
  }
  void type(const QString& command) {
    // Writes the line as a person's typing would, before the engine can add its answer.
    windows.writeToCommandWindow(command + "\n", {});
    engine.typeCommand(command);
    finish();
  }

  QuietWindows windows;
  SolverStatus status;
  // Declared last, so that it is destroyed before the windows and the status it was given.
  EngineThread engine{windows, status};
};

}  // namespace karst
