#pragma once

#include <QObject>
#include <QPointer>
#include <atomic>
#include <functional>
#include <mutex>

#include "frontend/core/progress_scale.h"
#include "frontend/core/window_calls.h"
#include "frontend/windows/engine_charts.h"
#include "frontend/windows/main_window.h"

namespace karst {

class CommandWindow;

/// Shows in the main window what the engine tells and asks. Its calls come from the worker thread.
class EngineWindows : public QObject, public WindowCalls {
  Q_OBJECT

 public:
  void setMainWindow(MainWindow* window);
  void beSilent(bool on) { isSilent_ = on; }  ///< the run's window was closed
  /// The charts of the model's statements open with those of its solutions.
  void showChartsWith(SolutionReports& reports) { charts_.showWith(reports); }

  /// Tells which model runs while another one is active.
  void nameBackgroundModelWith(std::function<QString()> name) { nameBackgroundModel_ = std::move(name); }

  /// Opens the command window, or activates it; false when there is no room for it.
  bool openCommandWindow();

  void writeToCommandWindow(const QString& text, WithoutWindow what) override;
  QString lastCommandLine() override;

  std::optional<QString> askText(const QString& prompt) override;
  std::optional<double> askNumber(const QString& name, bool startingValue) override;
  bool pause(const QString& text) override;
  bool warn(const QString& text) override;
  bool confirm(const QString& question) override;
  void notice(const QString& text) override;
  void waitForMore() override;
  void showError(int code, const QString& message) override;
  QString chooseFile(bool toSave) override;
  bool useRowSyntax() override;

  void openModel(const QString& text) override;
  void goToLine(int line) override;
  void startProgress(int total, const QString& caption) override;
  void stepProgress(int position) override;
  void endProgress() override;
  void lockMessage(const QString& text) override;
  void unlockMessage(const QString& text) override;
  void showStatusBar(bool on) override;
  void showStatusWindow(bool on) override;
  void watchRun() override;
  void engineStateChanged() override;
  void outlineChanged() override;
  void showFoundSolutions() override;
  void engineEnded() override;
  ChartHost* charts() override { return &charts_; }

 signals:
  void errorFound(int line);  ///< of the model's text
  void rowSyntaxChosen();     ///< by the user, for the model that is compiled
  void statusWindowWanted(bool on);
  void runBegins();
  void outlineIsNew();
  void solutionsFound();  ///< several, to choose from
  void quitWanted();      ///< by a command

 private:
  /// Runs it on the GUI thread: at once when this is it, else as soon as possible.
  template <class Action>
  void post(Action action);
  /// The same, and waits for its answer.
  template <class Question>
  auto ask(Question question);

  void showWaitingText();
  CommandWindow* commandWindow() const;
  CommandWindow* newCommandWindow(MainWindow::Opening opening);

  QPointer<MainWindow> main_;
  bool isSilent_ = false;
  std::function<QString()> nameBackgroundModel_;
  EngineCharts charts_;
  ProgressScale progress_;
  std::atomic<bool> isStateOld_ = false;
  std::mutex textMutex_;
  QString waitingText_;  ///< written, but not yet shown
  bool opensWindow_ = false;
};

}  // namespace karst
