#pragma once

#include <QString>
#include <QStringView>
#include <optional>

namespace karst {

class ChartHost;

/// What the engine asks of the windows. The worker thread calls; an implementation posts to the GUI thread
/// and waits there only for answers.
class WindowCalls {
 public:
  virtual ~WindowCalls() = default;

  // Text.
  enum class WithoutWindow { OpenIt, DropText };
  virtual void writeToCommandWindow(const QString& text, WithoutWindow what) = 0;
  virtual QString lastCommandLine() = 0;  ///< of the command window; empty when there is none

  // Questions: they return when the user has answered.
  virtual std::optional<QString> askText(const QString& prompt) = 0;
  virtual std::optional<double> askNumber(const QString& name, bool startingValue) = 0;
  virtual bool pause(const QString& text) = 0;        ///< true = interrupt
  virtual bool warn(const QString& text) = 0;         ///< true = stop the run
  virtual bool confirm(const QString& question) = 0;  ///< yes or no
  virtual void notice(const QString& text) = 0;
  virtual void waitForMore() = 0;  ///< a page of output is full
  virtual void showError(int code, const QString& message) = 0;
  virtual QString chooseFile(bool toSave) = 0;  ///< empty = none
  virtual bool useRowSyntax() = 0;              ///< the model looks as if written row by row: compile it so?

  // The main window.
  virtual void openModel(const QString& text) = 0;  ///< in a window of its own
  virtual void goToLine(int line) = 0;
  virtual void startProgress(int total, const QString& caption) = 0;
  virtual void stepProgress(int position) = 0;
  virtual void endProgress() = 0;
  virtual void lockMessage(const QString& text) = 0;  ///< in the status bar, until it is unlocked
  virtual void unlockMessage(const QString& text) = 0;
  virtual void showStatusBar(bool on) = 0;
  virtual void showStatusWindow(bool on) = 0;
  virtual void watchRun() = 0;            ///< shows the status window if the run that begins takes long
  virtual void engineStateChanged() = 0;  ///< it became busy, free, or began or ended a solve
  virtual void outlineChanged() = 0;
  virtual void showFoundSolutions() = 0;  ///< the K best ones, to choose from
  virtual void engineEnded() = 0;         ///< it was told to QUIT

  /// Draws the model's charts; none = they fail.
  virtual ChartHost* charts() { return nullptr; }
};

/// The progress of a run. The worker thread calls very often: keep them and show them from a timer.
class RunStatus {
 public:
  virtual ~RunStatus() = default;

  virtual void runStarted() = 0;
  virtual void runEnded() = 0;
  virtual void waitForUser(bool on) = 0;  ///< an answer, whose time isn't the run's
  /// Codes 1 to 8 are counters and the model's class, below 1024 controls of the status window; a negative
  /// code is shown at once.
  virtual void figure(int code, int value) = 0;
  virtual void semidefiniteRows(int count) = 0;                         ///< of the generated model
  virtual void progress(const int* integers, const double* reals) = 0;  ///< the records of NWATSUPC
  virtual void clear(bool countersToo) = 0;
  virtual void memory(int freeWords, int totalWords) = 0;
  virtual void clearModelName() = 0;
  virtual void restartClock() = 0;
  virtual void state(int state) = 0;
  virtual void interruptible(bool on) = 0;            ///< whether the Interrupt button answers
  virtual void counters(int (&counts)[7]) const = 0;  ///< what codes 1 to 7 brought
};

}  // namespace karst
