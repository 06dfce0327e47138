/*
 * Runs the engine's work on the models in text windows: solving, listing, exporting and reports. A
 * request becomes a function that chooses or loads the model and then works on it; the engine
 * thread carries it out, and a callback shows the captured output as a report. A record for each
 * window keeps its number in the engine and the text last given to it, which tells whether a
 * solution still fits the window. The members about the running model are set in `start` and
 * cleared in its callback, so they describe one run at a time.
 */
#include "frontend/windows/model_runs.h"

#include <QApplication>
#include <QDir>
#include <QFile>
#include <QFileDialog>
#include <QInputDialog>
#include <algorithm>
#include <functional>
#include <limits>
#include <memory>

#include "frontend/core/engine_output.h"
#include "frontend/core/options_record.h"
#include "frontend/windows/interrupt_question.h"
#include "frontend/windows/look_dialog.h"
#include "frontend/windows/main_window.h"
#include "frontend/windows/open_files.h"
#include "frontend/windows/save_dialog.h"
#include "frontend/windows/text_editor.h"
#include "frontend/windows/text_window.h"
#include "frontend/windows/typing.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

constexpr char GENERATOR_STARTS[] = "Initiating model generator...";

constexpr int ONLY_OUTLINE = 2;  ///< in place of a logical `outline`

// The engine takes its numbers by address, so even the constants need variables. Without a file,
// the name goes with length 0.
void callSolver(EngineCalls& engine, SolverOperation operation, int outline, int scenario,
                const QByteArray& file = {}) {
  const int number = static_cast<int>(operation), none = 0, freshClock = 1;
  SOLVER(engine.pool, engine.state, &number, &none, &none, &outline, &scenario, file.constData(),
         int(file.size()), &freshClock);
}

/// The text as the engine reads it.
std::string modelText(const TextWindow& model) {
  // Objects embedded in the text are placeholder characters that the engine must not see. Line
  // ends become two characters: "a\nb" goes over as four bytes, and the result is UTF-8.
  return model.text().remove(StyledText::OBJECT).replace('\n', "\r\n").toStdString();
}

// The syntax is set first, so that it is in force when the text is read.
void loadText(EngineCalls& engine, const std::string& text, int rowSyntax) {
  const int size = int(text.size());
  engine.setItem(StateItem::RowSyntax, rowSyntax);
  LOADMODEL(engine.pool, engine.state, text.c_str(), size, &size);
}

// Also the starting value when the engine can't be asked. Any other status counts as solved in
// `isSolved`, whatever the outcome was.
constexpr int NOT_SOLVED = 3;

int solutionStatus(EngineCalls& engine) {
  int status = NOT_SOLVED;
  SOLSTATUS(engine.state, &status);
  return status;
}

/// Dry run: generates the model for its names alone.
void dryRun(EngineCalls& engine) {
  // The options and both state items are saved, changed for the quiet run and put back after it.
  // Whoever adds a step that can leave early must restore them there too, or later runs stay
  // silent.
  const int showsStatus = engine.integerItem(StateItem::STAWIN),
            regenerates = engine.integerItem(StateItem::MREGEN);
  const OptionsRecord options(engine);
  OptionsRecord quiet = options;
  quiet.set(opt::TERSEO, {3, 0});
  quiet.sendTo(engine);
  engine.setItem(StateItem::STAWIN, 0);
  engine.setItem(StateItem::MREGEN, 0);
  callSolver(engine, SolverOperation::Generate, ONLY_OUTLINE, 0);
  options.sendTo(engine);
  engine.setItem(StateItem::STAWIN, showsStatus);
  engine.setItem(StateItem::MREGEN, regenerates);
}

}  // namespace

ModelRuns::ModelRuns(MainWindow& main) : QObject(&main), main_(main) {
  using enum CommandId;
  const struct {
    CommandId command;
    SolverOperation operation;
    WindowKind report;
  } listings[] = {
      {GenerateDisplay, SolverOperation::Formulation, WindowKind::GeneratedModel},
      {GenerateOnly, SolverOperation::Generate, WindowKind::PlainText},
      {NonlinearRows, SolverOperation::NonlinearRows, WindowKind::NonlinearRows},
      {DualModel, SolverOperation::Dual, WindowKind::DualModel},
      {ExplicitDeteq, SolverOperation::DeterministicEquivalent, WindowKind::DeterministicEquivalent},
  };
  for (const auto& each : listings)
    main.handle(each.command, [this, each] { list(each.operation, each.report); });
  // The second function gives the menu item its mark while the solver runs.
  main.handle(
      Solve, [this] { solve(); }, [this] { return main_.engine().isSolving(); });
  main.handle(ScenarioModel, [this] { showScenario(); });
  main.handle(ModelStatistics, [this] { showStatistics(); });
  main.handle(Look, [this] { look(); });
  main.handle(ExportMps,
              [this] { exportModel(SolverOperation::WriteMps, "MPS", WindowKind::GeneratedModel); });
  main.handle(ExportMpi, [this] { exportModel(SolverOperation::WriteMpi, "MPI", WindowKind::PlainText); });
  main.handle(Debug, [this] {
    if (TextWindow* model = activeModel())
      runWithStatus(*model, GENERATOR_STARTS, WindowKind::DebugReport, [](EngineCalls& engine) {
        const int none = 0;
        DODEBUG(engine.pool, engine.state, &none, &none, &none);
      });
  });
  main.handle(Range, [this] {
    // `hasSolution` comes before the run because `run` loads a changed text, which would make the
    // old solution invalid.
    if (TextWindow* model = activeModel(); model && hasSolution(*model))
      run(*model, WindowKind::RangeReport, [](EngineCalls& engine) { DORANGE(engine.pool, engine.state); });
  });
  connect(&main, &MainWindow::activeDocumentChanged, this, &ModelRuns::followActiveDocument);
  // From the closing of a running model's window on, the timer asks the engine to stop ten times a
  // second, until the callback in `start` ends it.
  stop_.setInterval(100);
  connect(&stop_, &QTimer::timeout, this, [this] { main_.engine().interrupt(1); });
}

// Null also when the active window is a text that is no model, such as a report, so callers must
// test it.
TextWindow* ModelRuns::activeModel() const {
  auto* active = qobject_cast<TextWindow*>(main_.activeDocument());
  return active && isModel(active->kind()) ? active : nullptr;
}

// The command window counts too, because the model of the commands has a number of its own. Asking
// for the number makes a record for a window that has none yet.
TextWindow* ModelRuns::lastModel() {
  for (DocumentWindow* window : main_.windows()) {
    auto* const model = qobject_cast<TextWindow*>(window);
    const bool hasModel = model && (isModel(model->kind()) || model->kind() == WindowKind::CommandWindow);
    if (hasModel && engineModel(*model).number == main_.engine().lastModel()) return model;
  }
  return nullptr;
}

TextWindow* ModelRuns::runningModel() const {
  return runningModel_;
}

// Three cases: a running model whose window has gone is known by its kept name, one behind the
// active window by its own. When the running model is the active window, or nothing runs, the
// result is empty.
QString ModelRuns::nameOfBackgroundModel() const {
  if (runningModel_ == nullptr) return runningName_;
  return runningModel_ != main_.activeDocument() ? runningModel_->name() : QString();
}

void ModelRuns::goToLine(int line) {
  if (runningModel_) runningModel_->goToLine(line);
  isRowSyntax_ = false;
}

// Just remembers the wish; the callback in `start` applies it to the window when the run ends,
// unless `goToLine` has taken it back.
void ModelRuns::useRowSyntax() {
  isRowSyntax_ = runningModel_ != nullptr;
}

bool ModelRuns::hasSolution(const TextWindow& model) {
  // Static, because the engine gets its address in work that may run after this method has
  // returned.
  static constexpr int notAvailable = 193;
  if (!main_.isEngineFree()) return false;
  // A solution counts only while the text in the window is the one that the engine was given.
  if (isSolved(model) && !isNew(model)) return true;
  main_.engine().run([](EngineCalls& engine) { ERRMSH(engine.pool, engine.state, &notAvailable); });
  return false;
}

bool ModelRuns::isSolved(const TextWindow& model) {
  int status = NOT_SOLVED;
  ask(model, [&](EngineCalls& engine) { status = solutionStatus(engine); });
  return status != NOT_SOLVED;
}

// Compares the texts themselves, not their versions: a change that was typed and undone leaves the
// model as it was. A model that was not given yet is new.
bool ModelRuns::isNew(const TextWindow& model) {
  const std::shared_ptr<const std::string> given = engineModel(model).given;
  return !given || *textOf(model) != *given;
}

// Does not load the text, so the work sees the model as the engine last held it, even if the
// window has changed since.
void ModelRuns::runOnLoadedModel(const TextWindow& model, Work work, std::function<void()> done) {
  main_.engine().run(
      [choose = choosing(model), work = std::move(work)](EngineCalls& engine) {
        choose(engine);
        work(engine);
      },
      std::move(done));
}

// The question is answered before this returns, so it may capture local variables by reference.
// The result is false when the engine could not take it, and the question was then not put.
bool ModelRuns::ask(const TextWindow& model, const Work& question) {
  return main_.engine().ask([&, number = engineModel(model).number](EngineCalls& engine) {
    USEMODEL(engine.pool, engine.state, &number);
    question(engine);
  });
}

void ModelRuns::workOnTemporaryModel(EngineCalls& engine, const Work& work) {
  const int before = MODELINUSE(engine.state);
  USEMODEL(engine.pool, engine.state, &TEMPORARY);
  work(engine);
  // The former model is chosen again before the temporary one is dropped, so that the engine is
  // not left on a model that is gone.
  USEMODEL(engine.pool, engine.state, &before);
  DROPMODEL(engine.pool, engine.state, &TEMPORARY);
}

void ModelRuns::runOnTemporaryModel(Work work, std::function<void()> done) {
  main_.engine().run([work = std::move(work)](EngineCalls& engine) { workOnTemporaryModel(engine, work); },
                     std::move(done));
}

// The window and its text version are noted, so that `followActiveDocument` can tell an edited
// model from one that the commands have already.
void ModelRuns::giveToCommands(TextWindow& model) {
  main_.engine().run(readingModel(model));
  givenModel_ = &model;
  givenVersion_ = model.textVersion();
  continuesOwn_ = false;
}

void ModelRuns::prepareForFile() {
  if (TextWindow* const model = activeModel(); model && !model->isEmpty()) giveToCommands(*model);
  // Activates the command window, where the answers to the file's commands appear.
  for (DocumentWindow* window : main_.windows()) {
    if (window->kind() != WindowKind::CommandWindow) continue;
    // Set before the window is activated, so that `followActiveDocument` finds no change and does
    // not load the model a second time.
    lastActive_ = qobject_cast<TextWindow*>(window);  // the commands have their model
    main_.activate(window);
  }
}

/// Commands typed in the command window work on the model that was active before. When they have begun one of
/// their own, they go on with that until another one becomes active, or is solved there.
void ModelRuns::followActiveDocument() {
  auto* const active = qobject_cast<TextWindow*>(main_.activeDocument());
  if (active && active == lastActive_) return;
  const auto isForCommands = [](const TextWindow* window) {
    return window && window->kind() == WindowKind::CommandWindow;
  };
  // On leaving the command window, keeps in mind whether its commands had begun a model, for the
  // time when the user comes back.
  if (isForCommands(lastActive_)) continuesOwn_ = hasOwnModel();
  if (isForCommands(active) && !main_.engine().waitsForLine()) {
    const bool wasModel = lastActive_ && isModel(lastActive_->kind());
    // New means another window than the one given last, or the same one edited since. After a look
    // at an unchanged model the commands go on with their own; after an edit they get the edited
    // model instead.
    const bool isNew =
        wasModel && (givenModel_ != lastActive_ || givenVersion_ != lastActive_->textVersion());
    if (!isNew && (continuesOwn_ || hasOwnModel()))
      main_.engine().run([](EngineCalls& engine) { USEMODEL(engine.pool, engine.state, &OF_COMMANDS); });
    else if (wasModel)
      giveToCommands(*lastActive_);
  }
  lastActive_ = active;
}

/// Whether the commands work on one that they have begun.
bool ModelRuns::hasOwnModel() {
  // While the engine is busy, the number of its last model has to do, and a model of the commands
  // is then taken to have content. Otherwise a size of 1 still counts as empty, and 2 as begun.
  int number = main_.engine().lastModel(), size = 0;
  const bool isFree = main_.engine().ask([&](EngineCalls& engine) {
    number = MODELINUSE(engine.state);
    GETMODELSIZE(engine.pool, engine.state, &size);
  });
  constexpr int nothing = 1;
  return number == OF_COMMANDS && (!isFree || size > nothing);
}

// Finds the record of a window or makes one. Records hold guarded pointers, which become null with
// their window, so a new window at the same address does not inherit an old record.
ModelRuns::EngineModel& ModelRuns::engineModel(const TextWindow& model) {
  const auto found =
      std::ranges::find(models_, &model, [](const EngineModel& kept) { return kept.window.data(); });
  if (found != models_.end()) return *found;
  // Later, when the window has gone: at the program's end there is no later.
  connect(&model, &QObject::destroyed, this, &ModelRuns::leaveClosedModel, Qt::QueuedConnection);
  // Command windows share one number, so a new one goes on with the model of the former. Other
  // windows get a rising number that is not used again.
  const bool isOfCommands = model.kind() == WindowKind::CommandWindow;
  return models_.emplace_back(&model, isOfCommands ? OF_COMMANDS : ++lastNumber_);
}

/// Stops the run of a model that was closed.
void ModelRuns::leaveClosedModel() {
  // No window but still a name means that the running model was closed, since the callback in
  // `start` clears both.
  if (!runningModel_ && !runningName_.isEmpty()) {
    emit left(true);
    stop_.start();
  }
  dropClosedModels();
}

/// The last one stays until the engine goes on to another: commands may still ask for its solution.
void ModelRuns::dropClosedModels() {
  // When the engine can't be asked, nothing is dropped, and a later call tries again.
  main_.engine().ask([this](EngineCalls& engine) {
    std::erase_if(models_, [&](const EngineModel& kept) {
      if (kept.window) return false;
      if (kept.number == OF_COMMANDS) return true;  // the next command window goes on with it
      if (kept.number == MODELINUSE(engine.state)) return false;
      DROPMODEL(engine.pool, engine.state, &kept.number);
      return true;
    });
  });
}

/// File names count from the model's own folder, those of an unsaved one from where the program was started.
ModelRuns::Work ModelRuns::choosing(const TextWindow& model) {
  dropClosedModels();
  // Number and folder are copied, because the work must not touch the window from the engine's
  // thread.
  return [number = engineModel(model).number, folder = model.folder()](EngineCalls& engine) {
    if (number != OF_COMMANDS) QDir::setCurrent(folder);  // the folder of the worker thread only
    USEMODEL(engine.pool, engine.state, &number);
  };
}

ModelRuns::Work ModelRuns::readingModel(const TextWindow& model) {
  const Work choose = choosing(model);
  const std::shared_ptr<const std::string> text = textOf(model);
  // Must be asked before the next line but one stores the new text as given; after that, the
  // answer would be false. If the text differs, the old solution status is reset once the new text
  // is loaded; the same text keeps it.
  const bool replacesOther = isNew(model);
  engineModel(model).given = text;
  return [=, rowSyntax = model.kind() == WindowKind::RowSyntaxModel](EngineCalls& engine) {
    choose(engine);
    loadText(engine, *text, rowSyntax);
    if (replacesOther) engine.setItem(StateItem::SolutionStatus, NB_STATUS_UNKNOWN);
  };
}

// Converts the text again only when its version has changed. A changed text gets a new string, so
// a run that still holds the former one is not disturbed.
std::shared_ptr<const std::string> ModelRuns::textOf(const TextWindow& model) {
  EngineModel& kept = engineModel(model);
  if (!kept.text || kept.version != model.textVersion())
    kept.text = std::make_shared<const std::string>(modelText(model));
  kept.version = model.textVersion();
  return kept.text;
}

// The user is told here or in `isEngineFree` why nothing can run, so callers just return.
bool ModelRuns::canRun(const TextWindow& model) {
  if (!main_.isEngineFree()) return false;
  if (!model.isEmpty()) return true;
  main_.showError(FrontEndError::NothingToSolve);
  return false;
}

// True means that the run was started, not that it has ended; `done` tells that.
bool ModelRuns::run(TextWindow& model, WindowKind report, Work work, std::function<void()> done) {
  if (!canRun(model)) return false;
  start(model, report, readingModel(model), std::move(work), std::move(done));
  return true;
}

// Makes no check of its own whether the engine is free or the model empty. `read` must choose the
// model before `work` uses it; the output of both goes into one report.
void ModelRuns::start(TextWindow& model, WindowKind report, Work read, Work work,
                      std::function<void()> done) {
  runningModel_ = &model;
  runningName_ = model.name();
  // Lets `eventFilter` see when the window is closed. Qt keeps one entry for the same filter, so
  // repeated runs don't add more.
  model.installEventFilter(this);
  const auto text = std::make_shared<QString>();
  main_.engine().run(
      [text, read = std::move(read), work = std::move(work)](EngineCalls& engine) {
        const EngineOutput::Capture capture(engine.output);
        read(engine);
        work(engine);
        *text = QString::fromStdString(capture.text());
      },
      [this, text, report, name = model.name(), done = std::move(done)] {
        // Read before the pointer is cleared below, which would make each run look like that of a
        // closed window.
        const bool isClosed = runningModel_ == nullptr;
        stop_.stop();
        emit left(false);
        // The flag is cleared even if the window has gone, so that it does not carry over to the
        // next model.
        if (std::exchange(isRowSyntax_, false) && !isClosed) runningModel_->useRowSyntax();
        runningModel_ = nullptr;
        runningName_.clear();
        main_.unlockMessage();
        if (!isClosed) showReport(report, name, *text);
        // Comes last, when nothing about this run is left in the members, so that it can start
        // another one.
        if (done) done();
      });
}

// True swallows the event and keeps the window open. The question is put only for the window whose
// model is being solved; a quiet run in the background lets it close without asking.
bool ModelRuns::eventFilter(QObject* watched, QEvent* event) {
  if (event->type() != QEvent::Close || watched != runningModel_ || isQuiet_ || !main_.engine().isSolving())
    return false;
  if (askToStop(main_, "Stop the solver and close " + runningName_ + "?")) return false;
  event->ignore();
  return true;
}

bool ModelRuns::runWithStatus(TextWindow& model, const QString& message, WindowKind report, Work work,
                              std::function<void()> done) {
  // Tests first whether the run is possible, so that nobody is asked to save data for nothing.
  if (!canRun(model) || !saveDataOf(main_, model)) return false;
  continuesOwn_ = false;
  main_.lockMessage(message);
  emit started(model.name());
  const auto runToItsEnd = [work = std::move(work)](EngineCalls& engine) {
    work(engine);
    QFile::remove("STATUS.CON");  // by this file, in the model's folder, other programs follow a run
  };
  return run(model, report, runToItsEnd, std::move(done));
}

bool ModelRuns::generate(TextWindow& model, Work work, std::function<void()> done) {
  return runWithStatus(
      model, GENERATOR_STARTS, WindowKind::PlainText,
      [withOutline = model.isOutlineShown(), work = std::move(work)](EngineCalls& engine) {
        callSolver(engine, SolverOperation::Generate, withOutline, 0);
        work(engine);
      },
      std::move(done));
}

void ModelRuns::runKeepingSolution(TextWindow& model, WindowKind report, Work work,
                                   std::function<void()> done) {
  // An unchanged text can be loaded in place, as its status is kept, and an unsolved model has
  // nothing to lose. Only a changed text over a solved model goes to the temporary one.
  if (!isNew(model) || !isSolved(model))
    return start(model, report, readingModel(model), std::move(work), std::move(done));
  const auto workOnNewText = [work = std::move(work), text = textOf(model),
                              rowSyntax = model.kind() == WindowKind::RowSyntaxModel](EngineCalls& engine) {
    workOnTemporaryModel(engine, [&](EngineCalls& engine) {
      loadText(engine, *text, rowSyntax);
      work(engine);
    });
  };
  // Chooses the window's model without loading it. That sets the folder for file names and is the
  // model that the engine returns to afterwards, with its solution.
  start(model, report, choosing(model), workOnNewText, std::move(done));
}

void ModelRuns::reportOnObjects(TextWindow& model, Work work, std::function<void()> done) {
  if (!canRun(model)) return;
  const auto workOnGenerated = [work = std::move(work)](EngineCalls& engine) {
    int isSolved = 0;
    TSTOPT(engine.pool, engine.state, &isSolved);
    // The dry run is needed just when the model is neither solved nor generated; otherwise the
    // engine has what the work reads.
    if (!isSolved && NEEDTOGENERATE(engine.pool, engine.state)) dryRun(engine);
    work(engine);
  };
  runKeepingSolution(model, WindowKind::SavedReport, workOnGenerated, std::move(done));
}

void ModelRuns::generateQuietly(TextWindow& model, Work read, std::function<void()> done) {
  const auto look = [read = std::move(read)](EngineCalls& engine) {
    dryRun(engine);
    read(engine);
  };
  runKeepingSolution(model, WindowKind::PlainText, look, [this, done = std::move(done)] {
    // Called without a test, so callers must pass a function here, unlike in the other methods.
    // The quiet mark stays set until it has returned.
    done();
    isQuiet_ = false;
  });
  isQuiet_ = true;
}

// The model counts as waiting until its turn comes. If its window was closed by then, the guarded
// pointer is null and nothing is solved.
void ModelRuns::solveLater(TextWindow& model) {
  waiting_ += &model;
  main_.engine().whenFree([this, next = QPointer(&model)] {
    waiting_.removeOne(next);
    if (next) solve(*next);
  });
}

void ModelRuns::showReport(WindowKind kind, const QString& modelName, const QString& text) {
  // Output of blanks alone opens no window.
  if (QStringView(text).trimmed().isEmpty()) return;
  auto* report = qobject_cast<TextWindow*>(main_.newWindow(kind, MainWindow::Opening::ByItself));
  if (!report) return main_.showError(FrontEndError::NoNewWindow);
  report->setBaseName(modelName);
  report->setText(text);
}

void ModelRuns::solve() {
  TextWindow* const model = activeModel();
  // The second click of a double click on Solve would otherwise meet the run that the first one
  // began. With an interval of 400 ms, a click after 300 ms is dropped, and one after 500 ms goes
  // on to the question below.
  const bool isDoubleClick = model == runningModel_ && lastStart_.isValid() &&
                             !lastStart_.hasExpired(QApplication::doubleClickInterval());
  if (isDoubleClick && main_.engine().isBusy() && !isQuiet_) return;
  if (raiseWaitingQuestion()) return;
  const bool isWaiting = waiting_.contains(model);
  if (main_.engine().isSolving()) {
    // Only another model that has text and is not queued yet can be solved after the present one.
    const bool canFollow = model && model != runningModel_ && !model->isEmpty() && !isWaiting;
    // Asks whether to save the data files that the model reads now, and not when the queued solve starts.
    if (askToInterrupt(main_, nameOfBackgroundModel(), canFollow) && saveDataOf(main_, *model))
      solveLater(*model);
    return;
  }
  lastStart_.start();
  if (!model || isWaiting) return;
  // A background run for the outline isn't the user's, so Solve waits for it instead of being refused.
  if (isQuiet_)
    solveLater(*model);
  else
    solve(*model);
}

void ModelRuns::solve(TextWindow& model) {
  // Outline and scenario are read now, so changes made while the solver runs do not affect it.
  runWithStatus(
      model, "Initiating solver...", WindowKind::SolutionReport,
      [withOutline = model.isOutlineShown(), scenario = model.runChoices.scenario](EngineCalls& engine) {
        callSolver(engine, SolverOperation::Solve, withOutline, scenario);
      });
}

void ModelRuns::list(SolverOperation operation, WindowKind report) {
  TextWindow* model = activeModel();
  if (!model) return;
  runWithStatus(*model, GENERATOR_STARTS, report,
                [operation, withOutline = model->isOutlineShown(), scenario = model->runChoices.scenario](
                    EngineCalls& engine) { callSolver(engine, operation, withOutline, scenario); });
}

void ModelRuns::showScenario() {
  TextWindow* model = activeModel();
  if (!model) return;
  bool isChosen = false;
  const int scenario =
      QInputDialog::getInt(&main_, "Generate Scenario", "Scenario Index:", model->runChoices.scenario, 1,
                           std::numeric_limits<int>::max(), 1, &isChosen);
  if (!isChosen) return;
  // Kept with the window: it is offered as the next default, and Solve and the listings use it
  // too.
  model->runChoices.scenario = scenario;
  list(SolverOperation::Scenario, WindowKind::ScenarioModel);
}

void ModelRuns::exportModel(SolverOperation operation, const QString& format, WindowKind report) {
  TextWindow* model = activeModel();
  // Asked before the file dialog, so that no name is chosen for a run that can't start.
  if (!model || !canRun(*model)) return;
  // "MPS" gives "mps", which serves as the default suffix and in the filter "MPS Files (*.mps)".
  const QString extension = format.toLower();
  QFileDialog dialog(&main_, "Export " + format + " File...", {}, format + " Files (*." + extension + ")");
  dialog.setDefaultSuffix(extension);
  // The engine takes the name as bytes in the encoding of the file system. An empty name means
  // that the dialog was cancelled.
  const QByteArray file = QFile::encodeName(askFileToSave(dialog));
  if (file.isEmpty()) return;
  runWithStatus(*model, GENERATOR_STARTS, report,
                [operation, file](EngineCalls& engine) { callSolver(engine, operation, false, 1, file); });
}

void ModelRuns::showStatistics() {
  TextWindow* model = activeModel();
  if (!model) return;
  run(*model, WindowKind::Statistics, [](EngineCalls& engine) {
    // The status window has nothing to show when the model is generated already.
    const int showsStatus = engine.integerItem(StateItem::STAWIN);
    // Must be asked before the solver call, which generates the model; the former setting is put
    // back afterwards.
    if (!NEEDTOGENERATE(engine.pool, engine.state)) engine.setItem(StateItem::STAWIN, 0);
    callSolver(engine, SolverOperation::Statistics, false, 1);
    engine.setItem(StateItem::STAWIN, showsStatus);
  });
}

void ModelRuns::look() {
  TextWindow* model = activeModel();
  if (!model || !canRun(*model)) return;
  // A reference, so the range accepted in the dialog is kept with the window and offered the next
  // time.
  LineRange& range = model->runChoices.lines;
  LookDialog dialog(main_, range, model->editor().blockCount());
  if (dialog.exec() != QDialog::Accepted) return;
  range = dialog.range();
  const auto list = [range](EngineCalls& engine) {
    const int first = range.isWhole ? 1 : range.first;
    const int last = range.isWhole ? std::numeric_limits<int>::max() : range.last;
    const int no = 0, yes = 1;
    LOOK2(engine.pool, engine.state, &first, &last, &no, "", 0, &no, &no, &yes, &no);
  };
  runKeepingSolution(*model, WindowKind::Formulation, list, {});
}

}  // namespace karst
