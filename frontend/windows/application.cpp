/*
 * Brings the program up stage by stage: companion libraries, engine, settings, memory, windows,
 * solver, files from the command line, and last the engine's start. Each stage depends on the ones
 * before it, so the order in start() matters. Numbered steps go to the start-up log as the stages
 * pass; a missing library, engine record or memory ends the start with a message and false. The
 * status, the engine's windows and the engine live as members that the main window and its helpers
 * are joined to.
 */
#include "frontend/windows/application.h"

#include <dlfcn.h>

#include <QApplication>
#include <QDir>
#include <QFile>
#include <QMessageBox>

#include "frontend/core/log_file.h"
#include "frontend/core/options_record.h"
#include "frontend/core/start_options.h"
#include "frontend/core/start_up_log.h"
#include "frontend/windows/dialog_commands.h"
#include "frontend/windows/file_commands.h"
#include "frontend/windows/function_menu.h"
#include "frontend/windows/main_window.h"
#include "frontend/windows/manual_window.h"
#include "frontend/windows/matrix_window.h"
#include "frontend/windows/model_runs.h"
#include "frontend/windows/outline_pane.h"
#include "frontend/windows/splash_screen.h"
#include "frontend/windows/tab_style.h"
#include "frontend/windows/text_window.h"
#include "frontend/windows/window_commands.h"

namespace karst {

namespace {

// The value itself appears in the message, so a failure of Memory reads "(6)".
enum class StartFailure { EngineRecord = 1, Memory = 6 };

// The result is false in every case, so start() can show the message and leave in one statement.
bool tell(StartFailure failure) {
  QMessageBox::critical(
      nullptr, "Karst",
      QString("Unable to initialize the Karst application (%1). Please contact NIMBA Systems "
              "technical support.")
          .arg(int(failure)));
  return false;
}

/// Libraries that the engine loads only when a model needs them: a missing one is told now.
bool hasCompanions(const QString& folder) {
  // The folder must end in a slash, which start() adds, because path and name are simply joined.
  for (const char* name : {"karnr1.so"}) {
    const QString path = folder + name;
    // RTLD_NOW resolves the library's functions at once, so one that lacks something it needs
    // itself fails here and not in the middle of a run.
    void* const library = dlopen(QFile::encodeName(path).constData(), RTLD_NOW | RTLD_LOCAL);
    if (library != nullptr) continue;  // stays loaded until the program ends
    QMessageBox::critical(nullptr, "Karst", "Unable to load: " + path);
    return false;
  }
  return true;
}

}  // namespace

Application::Application() = default;

// The main window goes first, while the engine it was built on still exists; windows_ lets go of
// it before that, so it never holds a pointer to a destroyed window.
Application::~Application() {
  windows_.setMainWindow(nullptr);
  main_.reset();
}

bool Application::start(const QStringList& words) {
  const QString folder = QCoreApplication::applicationDirPath() + '/';
  const QString workingFolder = QDir::currentPath() + '/';
  StartUpLog log(folder);
  // Support knows these numbers, so they never change.
  const auto done = [&](std::initializer_list<int> steps) {
    for (const int step : steps) log.done(step);
  };
  done({100});
  // The result is kept until step 142 is logged, so the log shows that the check ended even when
  // it failed. The memory stage does the same with 180.
  const bool isComplete = hasCompanions(folder);
  done({142});
  if (!isComplete) return false;

  done({250});
  try {
    // windows_ and status_ are declared before engine_, so they are destroyed after it and can be
    // used by it to the end.
    engine_ = std::make_unique<EngineThread>(windows_, status_);
  } catch (const std::bad_alloc&) {
    return tell(StartFailure::EngineRecord);
  }
  done({120, 175, 120, 150});
  engine_->readSettings(folder, workingFolder);
  done({160, 170});
  const bool hasMemory = engine_->takeMemory();
  done({180});
  if (!hasMemory) return tell(StartFailure::Memory);
  done({207, 260, 270, 280, 290, 300, 310, 320, 330, 340, 348, 344, 350, 360, 370});

  makeWindows();
  done({380, 390, 400, 402, 420, 430, 440, 442});
  // The option is read through the engine, and the splash needs the main window, so this can't
  // come before makeWindows().
  engine_->ask([&](EngineCalls& engine) {
    if (OptionsRecord(engine)[opt::SPLASH].integer != 0) showSplash(*main_);
  });
  main_->showMaximized();
  done({540});
  engine_->createSolver();
  done({542, 490});
  openFiles(words);
  done({500, 520, 550, 580});
  engine_->start();
  done({600});
  return true;
}

// Needs engine_, and sets main_ and files_, which openFiles() uses. The main window comes before
// all the helpers, since each is joined to it.
void Application::makeWindows() {
  QApplication::setStyle(new TabStyle);
  QApplication::setWindowIcon(drawProgramIcon());
  main_ = std::make_unique<MainWindow>(*engine_);
  windows_.setMainWindow(main_.get());
  auto* const runs = new ModelRuns(*main_);
  QObject::connect(&windows_, &EngineWindows::errorFound, runs, &ModelRuns::goToLine);
  QObject::connect(&windows_, &EngineWindows::rowSyntaxChosen, runs, &ModelRuns::useRowSyntax);
  QObject::connect(runs, &ModelRuns::left, &windows_, &EngineWindows::beSilent);
  windows_.nameBackgroundModelWith([runs] { return runs->nameOfBackgroundModel(); });
  files_ = new FileCommands(*main_, *runs);
  connectOutlines(*main_, *runs, windows_);
  connectTextWindows(*main_);
  connectWindowCommands(*main_, windows_);
  connectDialogs(*main_, *runs, windows_, status_);
  connectMatrixPictures(*main_, *runs);
  connectManual(*main_);
  addFunctionMenu(*main_);
  QObject::connect(&windows_, &EngineWindows::quitWanted, main_.get(), &QWidget::close);
}

void Application::openFiles(const QStringList& words) {
  const StartOptions options(words);
  for (const QString& file : options.files) files_->open(file);
  // Without a log option nothing is opened; a log that can't be opened gives a message, but the
  // start goes on.
  if (options.log && !engine_->log().open(*options.log, LogFile::Start::Empty, false))
    main_->showError(FrontEndError::LogNotOpened);
  // The last file handed over is the first one read.
  if (options.commands) files_->takeCommands(*options.commands);
  // The name has no folder, so it is looked for in the current one. Handed over after the commands
  // from the command line, it is read before them.
  const QString atEachStart = "AUTOKR.DAT";
  if (QFile::exists(atEachStart)) files_->takeCommands(atEachStart);
  // An empty model appears only if nothing was asked for and no window is open: a log option alone
  // is enough to prevent it.
  if (options.files.isEmpty() && !options.log && !options.commands && main_->windows().isEmpty())
    files_->newModel();
}

}  // namespace karst
