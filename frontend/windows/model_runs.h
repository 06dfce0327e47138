#pragma once

#include <QElapsedTimer>
#include <QObject>
#include <QPointer>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "engine/solver/solver_operation.h"
#include "frontend/core/engine_thread.h"
#include "frontend/core/window_kinds.h"

namespace karst {

class MainWindow;
class TextWindow;

/// Has the engine work on the models in the windows and shows what it reports.
class ModelRuns : public QObject {
  Q_OBJECT

 public:
  using Work = EngineThread::Work;

  explicit ModelRuns(MainWindow& main);

  TextWindow* modelOnTop() const;  ///< null when another kind of window is there
  TextWindow* lastModel() const;   ///< that the engine has run, or has for commands; null when it was closed
  QString modelBehind() const;     ///< the name of the one that runs, unless it is on top

  // What the engine finds out about the text of the run that is under way.
  void goToLine(int line);  ///< with an error
  void useRowSyntax();      ///< the window keeps to it once the text has compiled so

  /// Has the engine read the model, unless it has it already, and then carries out `work`. What that writes
  /// opens as a report, then comes `done`. False, after a message, when the engine is busy or the model
  /// empty.
  bool run(TextWindow& model, WindowKind report, Work work, std::function<void()> done = {});

  /// Generates the model, as the status window shows, before the same.
  bool generate(TextWindow& model, Work work, std::function<void()> done);

  /// For the model's outline: nothing shows that it runs, and nothing is reported.
  void generateQuietly(TextWindow& model);

  /// Whether the model has been solved. False after a message.
  bool hasSolution(const TextWindow& model);

  /// For work on what the engine has of the model: the text isn't looked at.
  void goOn(const TextWindow& model, Work work, std::function<void()> done = {});
  bool ask(const TextWindow& model, const Work& question);  ///< see EngineThread::ask

  /// For a model of no window: when the work is done, the engine forgets it and has the one of before.
  void runApart(Work work, std::function<void()> done);

  /// Opens a report, unless it is empty.
  void showReport(WindowKind kind, const QString& modelName, const QString& text);

  /// A file of commands works on the model on top, and may put another one in its place.
  void prepareForFile();

 signals:
  void started(const QString& modelName);  ///< a run whose progress the status window shows

 private:
  void solve();
  void solve(TextWindow& model);
  void endQuietRun();
  bool runWithStatus(TextWindow& model, const QString& message, WindowKind report, Work work,
                     std::function<void()> done = {});
  void list(SolverOperation operation, WindowKind report);
  void exportModel(SolverOperation operation, const QString& format, WindowKind report);
  void showStatistics();
  void showScenario();
  void look();
  bool canRun(const TextWindow& model);
  /// What the engine has of a window's model.
  struct Kept {
    QPointer<const TextWindow> window;
    int number;                  ///< by which the engine knows it
    std::optional<int> version;  ///< of the text that it has; none: commands may have changed it
    std::shared_ptr<std::size_t> fingerprint;  ///< of the same; belongs to the engine's thread
  };
  Kept& keptModel(const TextWindow& model);
  Work choosing(const TextWindow& model);
  Work readingModel(const TextWindow& model);
  void dropClosedModels();
  void giveToCommands(TextWindow& model);
  void forgetText();
  void followTopWindow();

  MainWindow& main_;
  QPointer<TextWindow> lastModel_;
  QPointer<TextWindow> runningModel_;
  QString runningName_;              ///< also when its window has been closed
  QPointer<TextWindow> solvedNext_;  ///< as soon as the quiet run has ended
  bool isQuiet_ = false;             ///< the engine works for an outline
  bool isRowSyntax_ = false;         ///< as the user has said during this run
  QPointer<TextWindow> lastTop_;
  QElapsedTimer lastStart_;     ///< of a solve
  bool takesCommands_ = false;  ///< the command window is on top
  std::vector<Kept> models_;
  int lastNumber_ = 0, numberInWork_ = 0;  ///< the engine begins with a model of its own
  std::optional<int> replacedVersion_;     ///< of the text on top when a file gave the engine another model
};

}  // namespace karst
