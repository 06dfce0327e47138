/*
 * Joins commands, the engine's signals and model runs to the dialogs and windows that serve them.
 * It runs once while the main window is being set up and leaves behind handlers, which do their
 * work later when a command or signal arrives. The handlers keep references to the main window,
 * the status and the status window, so these must live as long as the connections do.
 */
#include "frontend/windows/dialog_commands.h"

#include <QStatusBar>
#include <QToolBar>

#include "frontend/core/engine_thread.h"
#include "frontend/core/solver_status.h"
#include "frontend/windows/chart_window.h"
#include "frontend/windows/command_dialogs.h"
#include "frontend/windows/engine_windows.h"
#include "frontend/windows/found_solutions_window.h"
#include "frontend/windows/main_window.h"
#include "frontend/windows/model_runs.h"
#include "frontend/windows/options_dialog.h"
#include "frontend/windows/solution_reports.h"
#include "frontend/windows/status_window.h"

namespace karst {
namespace {

void showBars(MainWindow& main, const OptionsRecord& options) {
  main.statusBar()->setVisible(options[opt::STABAR].integer != 0);
  // The toolbar must already exist in the main window, since the result of the search is used
  // without a test.
  main.findChild<QToolBar*>()->setVisible(options[opt::TOOLBR].integer != 0);
}

void connectOptions(MainWindow& main, QWidget& statusWindow) {
  // The handler below shares ownership, so this memory outlives the function and every options
  // dialog works on the same record.
  const auto memory = std::make_shared<OptionsMemory>();
  main.engine().ask([&](EngineCalls& engine) { memory->saved.fill(engine); });
  // Noted at set-up, before a dialog can have changed the option.
  memory->memoryLimit = memory->saved[opt::MXMEMB].integer;
  showBars(main, memory->saved);
  main.handle(CommandId::Options, [&main, &statusWindow, memory] {
    OptionsDialog dialog(main, *memory);
    QObject::connect(&dialog, &OptionsDialog::applied, &main, [&](const OptionsRecord& options) {
      showBars(main, options);
      // The option only closes the window here; a value other than 0 does not open it.
      if (options[opt::STAWIN].integer == 0) statusWindow.hide();
    });
    dialog.exec();
  });
}

}  // namespace

void connectDialogs(MainWindow& main, ModelRuns& runs, EngineWindows& engineWindows, SolverStatus& status) {
  auto* const statusWindow = new StatusWindow(main, status);
  // The first function toggles the window, the second tells whether it is visible now, so the
  // state is read from the window and kept nowhere else.
  main.handle(
      CommandId::StatusWindow, [statusWindow] { statusWindow->setVisible(!statusWindow->isVisible()); },
      [statusWindow] { return statusWindow->isVisible(); });
  QObject::connect(&engineWindows, &EngineWindows::statusWindowWanted, statusWindow, &QWidget::setVisible);
  QObject::connect(&engineWindows, &EngineWindows::runBegins, statusWindow, &StatusWindow::showIfRunLasts);
  QObject::connect(&runs, &ModelRuns::started, statusWindow,
                   [&status](const QString& model) { status.setModelName(model); });
  connectOptions(main, *statusWindow);

  auto* const reports = new SolutionReports(main, runs);
  // Every chart gets a window of its own, which is handed over to the main window.
  reports->drawChartsWith([&main](const charts::ChartData& chart, const QString& modelName) {
    main.addWindow(new ChartWindow(main, chart, modelName), MainWindow::Opening::ByItself);
    return true;
  });
  // Charts wanted by the engine go to the same object as those of the user's reports, after it has
  // been told how to draw.
  engineWindows.showChartsWith(*reports);
  auto* const solutions = new FoundSolutionsWindow(main, runs, *reports);
  QObject::connect(&engineWindows, &EngineWindows::solutionsFound, solutions, &QDialog::open);

  main.handle(CommandId::NewAs, [&main] {
    // Cancel gives no kind and ends quietly; the message appears only if a kind was chosen and its
    // window could not be made.
    if (const auto kind = askNewWindowKind(main); kind && !main.newWindow(*kind))
      main.showError(FrontEndError::NoNewWindow);
  });
  main.handle(CommandId::Tile, [&main] {
    if (const auto direction = askTiling(main)) main.tile(*direction);
  });
  main.handle(CommandId::DatabaseUser, [&main] { askDatabaseUser(main); });
  main.handle(CommandId::About, [&main] { showAbout(main); });
}

}  // namespace karst
