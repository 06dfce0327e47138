#pragma once

#include <QElapsedTimer>
#include <QObject>
#include <QPointer>
#include <functional>
#include <optional>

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
  TextWindow* lastModel() const;   ///< of the last run; null when it was closed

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

  /// Whether the engine's solution can be that of this model. False after a message.
  bool hasSolution(const TextWindow& model);

  /// Opens a report, unless it is empty.
  void showReport(WindowKind kind, const QString& modelName, const QString& text);

  /// The engine gets another model than that of a window.
  void forgetModel();

 signals:
  void started(const QString& modelName);  ///< a run whose progress the status window shows

 private:
  void solve();
  bool runWithStatus(TextWindow& model, const QString& message, WindowKind report, Work work,
                     std::function<void()> done = {});
  void list(SolverOperation operation, WindowKind report);
  void exportModel(SolverOperation operation, const QString& format, WindowKind report);
  void showStatistics();
  void showScenario();
  void look();
  bool canRun(const TextWindow& model);
  Work readingModel(const TextWindow& model);
  void followTopWindow();

  MainWindow& main_;
  QPointer<TextWindow> lastModel_;
  QPointer<TextWindow> runningModel_;
  bool isRowSyntax_ = false;  ///< as the user has said during this run
  QPointer<TextWindow> lastTop_;
  QElapsedTimer lastStart_;                 ///< of a solve
  bool takesCommands_ = false;              ///< the command window is on top
  QPointer<const TextWindow> loadedModel_;  ///< whose text the engine has
  int loadedVersion_ = 0;                   ///< of that text
  const void* generatedModel_ = nullptr;    ///< the window whose model was generated last, if it was one's
  std::optional<int> replacedVersion_;      ///< of the text on top when a file gave the engine another model
};

}  // namespace karst
