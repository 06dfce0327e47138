/*
 * Carries out the commands of the File menu that bring files in, and the log. Paths from dialogs,
 * the list of recent files and drops come together in open(), which sends solver files to
 * importModel() and gives others a text window of their own, or the one that already shows them.
 * An import runs in two steps: the engine loads the file into a temporary model and writes it out
 * as text, then a new window takes that text. In both ways a single blank window gives up its
 * place, but only after the new window exists.
 */
#include "frontend/windows/file_commands.h"

#include <QApplication>
#include <QDropEvent>
#include <QFileDialog>
#include <QMenu>
#include <QMimeData>

#include "frontend/core/engine_thread.h"
#include "frontend/core/log_file.h"
#include "frontend/core/options_record.h"
#include "frontend/core/recent_files.h"
#include "frontend/windows/log_file_dialog.h"
#include "frontend/windows/main_window.h"
#include "frontend/windows/model_runs.h"
#include "frontend/windows/open_files.h"
#include "frontend/windows/text_window.h"

namespace karst {

namespace {

// None has to stay 0, because open() tests the value as a condition; the other numbers go to
// LOADMPFILE as they are.
enum SolverFile { None = 0, Mps = 1, Mpi = 2, Lp = 3 };

// Capitals don't matter: "Plan.MPS" gives Mps.
SolverFile solverFileOf(const QString& path) {
  const QString extension = QFileInfo(path).suffix().toLower();
  return extension == "mps" ? Mps : extension == "mpi" ? Mpi : extension == "lp" ? Lp : None;
}

// Pairs of a name and a pattern. chooseCommands() picks entries by their place, counted from 0, so
// scripts have to stay at 3 and all files at 5.
constexpr const char* COMMAND_FILES =
    "Karst Models (*.kr4)|*.kr4|Karst Text Models (*.kst)|*.kst|Karst Data (*.kdt)|*.kdt|Karst Script "
    "(*.ktf)|*.ktf|Karst Report (*.krp)|*.krp|All Files (*.*)|*.*||";

// Links to places that aren't local files are left out, so a drop of nothing else counts as empty.
QList<QString> droppedFiles(const QMimeData& data) {
  QList<QString> files;
  for (const QUrl& url : data.urls())
    if (url.isLocalFile()) files += url.toLocalFile();
  return files;
}

}  // namespace

FileCommands::FileCommands(MainWindow& main, ModelRuns& runs)
    : QObject(&main), main_(main), runs_(runs), recent_(new QMenu("Recent &Files", &main)) {
  using enum CommandId;
  main.handle(New, [this] { newModel(); });
  main.handle(Open, [this] { chooseToOpen(); });
  main.handle(TakeCommands, [this] { chooseCommands("Take Commands..."); });
  main.handle(ImportNimba, [this] { chooseCommands("Import NIMBA File..."); });
  main.handle(ImportMps, [this] { chooseMpsFile(); });
  main.handle(
      LogOutput, [this] { toggleLog(); }, [this] { return main_.engine().log().isOpen(); });

  // Both are inserted before Exit, so the menu ends with the recent files, a separator and Exit.
  main.menu("File")->insertMenu(main.action(Exit), recent_);
  main.menu("File")->insertSeparator(main.action(Exit));
  connect(recent_, &QMenu::aboutToShow, this, &FileCommands::showRecent);
  // Installed on the application, the filter sees drops on widgets in whatever window they are.
  qApp->installEventFilter(this);
  // Results that a model has written, and texts that other programs have, are seen as they are now.
  const auto followFile = [this] {
    if (auto* const active = qobject_cast<TextWindow*>(main_.activeDocument())) active->followFile();
  };
  connect(&main, &MainWindow::activeDocumentChanged, this, followFile);
  connect(qApp, &QApplication::applicationStateChanged, this, followFile);
}

// --- opening

bool FileCommands::open(const QString& path) {
  // For these files true means only that the import was started; whether it succeeds shows later.
  // The columns are taken as fixed, since nobody was asked.
  if (const SolverFile type = solverFileOf(path)) {
    if (!main_.isEngineFree()) return false;
    importModel(path, type, true);
    return true;
  }
  const QString fullPath = QFileInfo(path).absoluteFilePath();
  // A file that is open already gets no second window; the one it has is activated and reads it
  // again.
  if (TextWindow* const window = windowOfFile(main_, fullPath)) {
    main_.activate(window);
    return window->readAgain();
  }
  // Looked up before the new window is added, because a window counts as blank only while it is
  // the only one.
  TextWindow* const blank = blankModel();
  main_.lockMessage("Reading document...");
  // Loaded before the main window knows of it: if that fails, the unique_ptr deletes the window
  // and the blank one stays.
  auto window = std::make_unique<TextWindow>(main_, kindOfFile(path));
  const bool isLoaded = window->load(fullPath);
  if (isLoaded) {
    main_.addWindow(window.release());
    if (blank != nullptr) blank->parentWidget()->close();
    rememberFile(fullPath);
  }
  main_.unlockMessage();
  return isLoaded;
}

/// The empty, unused window: a file may take its place.
TextWindow* FileCommands::blankModel() const {
  const QList<DocumentWindow*> windows = main_.windows();
  auto* const window = windows.size() == 1 ? qobject_cast<TextWindow*>(windows[0]) : nullptr;
  const bool isBlank =
      window != nullptr && window->path().isEmpty() && isModel(window->kind()) && window->text().isEmpty();
  return isBlank ? window : nullptr;
}

WindowKind FileCommands::newModelKind() {
  using enum WindowKind;
  constexpr WindowKind kinds[] = {TextModel, NativeModel, RowSyntaxModel};
  main_.engine().ask([&](EngineCalls& engine) {
    // Options outside 0 to 2 take the nearest kind: 7 gives RowSyntaxModel, -1 gives TextModel.
    newModelKind_ = kinds[std::clamp(OptionsRecord(engine)[opt::FILFMT].integer, 0, 2)];
  });
  return newModelKind_;
}

void FileCommands::newModel() {
  if (main_.newWindow(newModelKind()) == nullptr) main_.showError(FrontEndError::NoNewWindow);
}

void FileCommands::chooseToOpen() {
  const QStringList filters =
      QStringList{"All Models (*.kr4 *.kst *.ntx)"} + dialogFilter(filterToOpen(newModelKind())).split(";;");
  QString chosen = filters.value(lastFilter_);
  const QString path = QFileDialog::getOpenFileName(&main_, "File Open...", {}, filters.join(";;"), &chosen);
  if (path.isEmpty()) return;
  // Remembered only when a file was chosen, so a cancelled dialog doesn't change the next one's
  // filter.
  lastFilter_ = int(filters.indexOf(chosen));
  open(path);
}

bool FileCommands::eventFilter(QObject* watched, QEvent* event) {
  const QEvent::Type type = event->type();
  if (type != QEvent::DragEnter && type != QEvent::DragMove && type != QEvent::Drop) return false;
  // Events of all three types derive from QDropEvent, so the cast holds for each.
  auto* const drop = static_cast<QDropEvent*>(event);
  const QList<QString> files = droppedFiles(*drop->mimeData());
  // Other drops, such as plain text, go on to the widget. Objects that aren't widgets are passed
  // over, as the event reaches the application's filter for the native window first and would be
  // handled twice.
  if (files.isEmpty() || !watched->isWidgetType()) return false;
  // Entering and moving have to be accepted too, or no drop would follow.
  drop->acceptProposedAction();
  if (type == QEvent::Drop)
    for (const QString& file : files) open(file);
  return true;
}

// --- recent files

void FileCommands::showRecent() {
  recent_->clear();
  int number = 0;
  for (const QString& path : recentFiles()) {
    // The number becomes the access key, and an & in the path is doubled so that it doesn't become
    // one: "R&D.kst" in third place reads "&3 R&&D.kst".
    const QString name = "&" + QString::number(++number) + " " + QString(path).replace('&', "&&");
    recent_->addAction(name, this, [this, path] { open(path); });
  }
  if (number == 0) recent_->addAction("(none)")->setEnabled(false);
}

// --- commands and models for the engine

void FileCommands::chooseCommands(const QString& title) {
  constexpr int scripts = 3, allFiles = 5;
  const QStringList filters = dialogFilter(COMMAND_FILES).split(";;");
  // The title decides the filter, so a new wording that doesn't begin with "Take" would offer all
  // files first.
  QString chosen = filters[title.startsWith("Take") ? scripts : allFiles];
  const QString path = QFileDialog::getOpenFileName(&main_, title, {}, filters.join(";;"), &chosen);
  if (!path.isEmpty()) takeCommands(path);
}

void FileCommands::takeCommands(const QString& path) {
  runs_.prepareForFile();
  main_.engine().takeCommands(QFileInfo(path).absoluteFilePath());  // the model may have another folder
}

void FileCommands::chooseMpsFile() {
  const QString fixed = "MPS Files, fixed columns (*.mps)", free = "MPS Files, free format (*.mps)";
  // Static, so the next import starts with the format chosen last; the dialog writes its choice
  // back here.
  static QString chosen = fixed;
  const QString path =
      QFileDialog::getOpenFileName(&main_, "Import MPS File...", {}, fixed + ";;" + free, &chosen);
  if (!path.isEmpty()) importModel(path, Mps, chosen == fixed);
}

void FileCommands::importModel(const QString& path, int type, bool hasFixedColumns) {
  struct Import {
    int status = 0;
    std::string text;
  };
  // Shared by the two steps below: the first fills it with the engine, the second reads it, both
  // after this function may have returned.
  const auto import = std::make_shared<Import>();
  runs_.runOnTemporaryModel(
      [=, name = path.toStdString()](EngineCalls& engine) {
        const int format = hasFixedColumns;
        LOADMPFILE(engine.pool, engine.state, name.c_str(), int(name.size()), &type, &format,
                   &import->status);
        if (import->status != 0) return;  // the engine told why
        int size = 0;
        GETMODELSIZE(engine.pool, engine.state, &size);
        import->text.resize(std::size_t(size));
        GETMODEL(engine.pool, engine.state, import->text.data(), size);
        import->text.resize(import->text.find('\0'));
      },
      [=, this] {
        // Nothing is opened after a failed load, and the blank window stays.
        if (import->status != 0) return;
        TextWindow* const blank = blankModel();
        auto* const window = qobject_cast<TextWindow*>(main_.newWindow(WindowKind::NativeModel));
        if (window == nullptr) return main_.showError(FrontEndError::NoNewWindow);
        if (blank != nullptr) blank->parentWidget()->close();
        window->setText(QString::fromStdString(import->text).remove('\r'));
        window->setBaseName(QFileInfo(path).completeBaseName());
        // The text isn't saved as a model anywhere yet, so the window counts as changed from the
        // start.
        window->setChanged(true);
        rememberFile(path);
      });
}

void FileCommands::toggleLog() {
  LogFile& log = main_.engine().log();
  // An open log is closed without a question; only opening one asks for a file, and cancelling
  // that changes nothing.
  if (log.isOpen()) return log.close();
  const std::optional<LogChoice> choice = chooseLogFile(&main_);
  if (!choice) return;
  const auto start = choice->appends ? LogFile::Start::Append : LogFile::Start::Empty;
  if (!log.open(choice->path, start, choice->windowToo)) main_.showError(FrontEndError::LogNotOpened);
}

}  // namespace karst
