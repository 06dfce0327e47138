#pragma once

#include <QElapsedTimer>
#include <QObject>
#include <QPointer>
#include <QTimer>
#include <functional>
#include <memory>
#include <string>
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

  TextWindow* activeModel() const;  ///< null when another kind of window is there
  /// That the engine has run; the command window stands for a model that commands have begun. Null when it
  /// was closed.
  TextWindow* lastModel();
  TextWindow* runningModel() const;       ///< null when commands have started the run
  QString nameOfBackgroundModel() const;  ///< the name of the one that runs, unless it is active

  // What the engine finds out about the text of the run that is under way.
  void goToLine(int line);  ///< with an error
  void useRowSyntax();      ///< the window keeps to it once the text has compiled so

  /// Has the engine read the model, unless it has it already, and then carries out `work`. What that writes
  /// opens as a report, then comes `done`. False, after a message, when the engine is busy or the model
  /// empty.
  bool run(TextWindow& model, WindowKind report, Work work, std::function<void()> done = {});

  /// Generates the model, as the status window shows, before the same.
  bool generate(TextWindow& model, Work work, std::function<void()> done);

  /// For the model's outline, which `read` takes: nothing shows that it runs, and nothing is reported. The
  /// solution of an earlier text stays.
  void generateQuietly(TextWindow& model, Work read, std::function<void()> done);
  bool isQuiet() const { return isQuiet_; }

  /// For its objects, which are those of the text as it is now. The solution of an earlier one stays here,
  /// too.
  void reportOnObjects(TextWindow& model, Work work, std::function<void()> done);

  /// Whether the model has been solved as it is. False after a message.
  bool hasSolution(const TextWindow& model);

  /// For work on what the engine has of the model: the text isn't looked at.
  void runOnLoadedModel(const TextWindow& model, Work work, std::function<void()> done = {});
  bool ask(const TextWindow& model, const Work& question);  ///< see EngineThread::ask

  /// For a model of no window: when the work is done, the engine forgets it and has the one of before.
  void runOnTemporaryModel(Work work, std::function<void()> done);

  /// Opens a report, unless it is empty.
  void showReport(WindowKind kind, const QString& modelName, const QString& text);

  /// A file of commands works on the active model, and may put another one in its place.
  void prepareForFile();

 signals:
  void started(const QString& modelName);  ///< a run whose progress the status window shows
  void left(bool on);  ///< the model that runs has been closed; off when that run has ended

 private:
  void solve();
  void solve(TextWindow& model);
  void solveLater(TextWindow& model);
  bool runWithStatus(TextWindow& model, const QString& message, WindowKind report, Work work,
                     std::function<void()> done = {});
  void list(SolverOperation operation, WindowKind report);
  void exportModel(SolverOperation operation, const QString& format, WindowKind report);
  void showStatistics();
  void showScenario();
  void look();
  bool canRun(const TextWindow& model);
  void runKeepingSolution(TextWindow& model, WindowKind report, Work work, std::function<void()> done);
  void start(TextWindow& model, WindowKind report, Work read, Work work, std::function<void()> done);
  bool eventFilter(QObject* watched, QEvent* event) override;

  // The numbers of the engine's models. It begins with the one that belongs to commands.
  static constexpr int OF_COMMANDS = 0, TEMPORARY = 1;
  int lastNumber_ = TEMPORARY;
  struct EngineModel {
    QPointer<const TextWindow> window;
    int number;
    std::shared_ptr<const std::string> text = {};
    int version = -1;                               ///< of the window's text when that was made
    std::shared_ptr<const std::string> given = {};  ///< what the engine has
  };
  std::vector<EngineModel> models_;
  EngineModel& engineModel(const TextWindow& model);
  std::shared_ptr<const std::string> textOf(const TextWindow& model);
  bool isSolved(const TextWindow& model);  ///< with the text that it was given
  bool isNew(const TextWindow& model);     ///< its text isn't that one any more
  Work choosing(const TextWindow& model);
  Work readingModel(const TextWindow& model);
  void leaveClosedModel();
  void dropClosedModels();
  static void workOnTemporaryModel(EngineCalls& engine, const Work& work);
  void giveToCommands(TextWindow& model);
  bool hasOwnModel();
  void followActiveDocument();

  MainWindow& main_;
  QPointer<TextWindow> runningModel_;
  QString runningName_;                  ///< also when its window has been closed
  QList<QPointer<TextWindow>> waiting_;  ///< to be solved as soon as the engine is free
  bool isQuiet_ = false;                 ///< the engine works for an outline
  bool isRowSyntax_ = false;             ///< as the user has said during this run
  QPointer<TextWindow> lastActive_;
  QElapsedTimer lastStart_;  ///< of a solve
  QTimer stop_;              ///< runs until the work for a closed window has ended
  // What commands got last.
  QPointer<TextWindow> givenModel_;
  int givenVersion_ = -1;
  bool continuesOwn_ = false;  ///< they had begun a model of their own when the command window was left
};

}  // namespace karst
