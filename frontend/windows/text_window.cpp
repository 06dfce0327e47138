/*
 * Ties an editor to a file: reads and writes it, keeps title, kind and outline in step, and asks
 * before changes are lost. Reading and saving set path_, baseName_ and the noted file time
 * together; that time tells later whether someone else has written the file. The kind decides
 * about outline, title and questions, so changeKind() runs after the name is known. Changes to the
 * text arrive as signals from the editor, whose document also holds the changed state.
 */
#include "frontend/windows/text_window.h"

#include <QApplication>
#include <QCheckBox>
#include <QCloseEvent>
#include <QDir>
#include <QFileDialog>
#include <QFileInfo>
#include <QMessageBox>
#include <QPointer>
#include <QPushButton>
#include <QSplitter>
#include <QTextBlock>
#include <QVBoxLayout>
#include <utility>

#include "frontend/core/editor_options.h"
#include "frontend/core/recent_files.h"
#include "frontend/windows/command_window.h"
#include "frontend/windows/find_bar.h"
#include "frontend/windows/main_window.h"
#include "frontend/windows/open_files.h"
#include "frontend/windows/save_dialog.h"
#include "frontend/windows/text_editor.h"

namespace karst {
namespace {

// Shared by all text windows; while it is empty, addOutline() gives them none.
TextWindow::MakeOutline makeOutline;

bool hasOutline(WindowKind kind) {
  return kind == WindowKind::NativeModel || kind == WindowKind::TextModel;
}

/// Reports and the command window close without a question.
bool asksToSave(WindowKind kind) {
  return isModel(kind) || kind == WindowKind::PlainText || kind == WindowKind::Data ||
         kind == WindowKind::CommandScript;
}

/// "Karst3" for the third window.
QString nameOfNewWindow(const MainWindow& main) {
  const auto isTaken = [&](const QString& name) {
    for (const DocumentWindow* window : main.windows())
      if (const auto* text = qobject_cast<const TextWindow*>(window); text && text->baseName() == name)
        return true;
    return false;
  };
  // Ends because the open windows hold a limited number of names: with two open and one called
  // "Karst3", it gives "Karst4".
  for (qsizetype number = main.windows().size() + 1;; ++number)
    if (const QString name = "Karst" + QString::number(number); !isTaken(name)) return name;
}

/// The folder that tells a file from another one of the same name; empty when both lie in one.
QString folderBeside(const QString& path, const QString& other) {
  // "/p/one/run/m.txt" beside "/p/two/run/m.txt" gives "one": the file names go first, then the
  // equal folders "run". With one and the same folder nothing is left.
  QStringList folders = path.split('/'), others = other.split('/');
  do {
    folders.removeLast();
    others.removeLast();
  } while (!folders.isEmpty() && !others.isEmpty() && folders.last() == others.last());
  return folders.isEmpty() ? QString() : folders.last();
}

/// Before fonts and colours are lost.
bool acceptsPlainText(QWidget* parent) {
  // Static, so the answer holds for every window until the program ends. Cancel leaves it alone,
  // even with the box ticked.
  static bool isAsked = true;
  if (!isAsked) return true;
  QMessageBox warning(QMessageBox::Warning, "Text Format Warning",
                      "Saving a document in ASCII text format will result in the loss of any special "
                      "formatting and external links!",
                      QMessageBox::Cancel, parent);
  const QPushButton* accept = warning.addButton("&Save As Text", QMessageBox::AcceptRole);
  auto* never = new QCheckBox("&Don't display this message again this session");
  warning.setCheckBox(never);
  warning.exec();
  if (warning.clickedButton() != accept) return false;
  isAsked = !never->isChecked();
  return true;
}

}  // namespace

TextWindow::TextWindow(MainWindow& main, WindowKind kind)
    : DocumentWindow(kind), main_(main), columns_(new QSplitter(this)), editor_(new TextEditor) {
  findBar_ = new FindBar(*editor_, this);
  columns_->addWidget(editor_);
  columns_->setChildrenCollapsible(false);
  auto* layout = new QVBoxLayout(this);
  layout->setContentsMargins(0, 0, 0, 0);
  layout->setSpacing(0);
  layout->addWidget(columns_);
  layout->addWidget(findBar_);
  setFocusProxy(editor_);
  editor_->setAccessibleName("Text");

  editor_->installEventFilter(this);
  editor_->setContextMenuPolicy(Qt::CustomContextMenu);
  connect(editor_, &QWidget::customContextMenuRequested, this, &TextWindow::showContextMenu);
  connect(editor_, &TextEditor::cursorPositionChanged, this, &TextWindow::stateChanged);
  connect(editor_, &TextEditor::selectionChanged, this, &TextWindow::stateChanged);
  connect(editor_, &TextEditor::overwriteModeChanged, this, &TextWindow::stateChanged);
  connect(editor_, &TextEditor::modificationChanged, this, [this](bool changed) {
    // The window's flag makes Qt show the star in the title; kinds that close without a question
    // don't get it.
    setWindowModified(changed && asksToSave(this->kind()));
    emit stateChanged();
  });
  colourCheck_.setSingleShot(true);
  connect(&colourCheck_, &QTimer::timeout, this, &TextWindow::updateColours);
  connect(editor_->document(), &QTextDocument::contentsChanged, this, [this] {
    // A timer of 0 runs once when control is back in the event loop, however many changes came
    // before.
    colourCheck_.start(0);
    ++textVersion_;
  });

  addOutline();
  setBaseName(nameOfNewWindow(main));
  connect(&main, &MainWindow::activeDocumentChanged, this,
          &TextWindow::updateTitle);  // one of the same name may come
  updateColours();
}

/// Also later, when a report or a text of another kind is saved as a model.
void TextWindow::addOutline() {
  // Does nothing once there is an outline, so each change of kind can call it.
  if (outline_ != nullptr || !makeOutline || !hasOutline(kind())) return;
  outline_ = makeOutline(*this);
  outline_->hide();
  columns_->addWidget(outline_);
  // Shares rather than pixels: the outline gets about a fifth of the width once it is shown.
  columns_->setSizes({800, 200});
}

void TextWindow::setBaseName(const QString& name) {
  baseName_ = name;
  updateTitle();
}

QString TextWindow::folder() const {
  return path_.isEmpty() ? QDir::currentPath() : QFileInfo(path_).absolutePath();
}

// A folder is added when another window of the same kind and name has its file elsewhere, as in
// "model (old)". A text without a file keeps its bare name.
QString TextWindow::name() const {
  for (const DocumentWindow* window : main_.windows()) {
    const auto* const other = qobject_cast<const TextWindow*>(window);
    const bool isLike = other && other != this && other->kind() == kind() && other->baseName_ == baseName_;
    if (!isLike || path_.isEmpty() || other->path_.isEmpty()) continue;
    if (const QString folder = folderBeside(path_, other->path_); !folder.isEmpty())
      return baseName_ + " (" + folder + ")";
  }
  return baseName_;
}

// Either part may be missing: caption and name give "caption - name", one alone stands by itself.
// Qt replaces "[*]" by a star or by nothing.
void TextWindow::updateTitle() {
  const QString caption = captionOf(kind()), name = this->name();
  const bool namesFile = kind() != WindowKind::CommandWindow && !name.isEmpty();
  const QString title = !namesFile ? caption : caption.isEmpty() ? name : caption + " - " + name;
  setWindowTitle(title + "[*]");
}

QString TextWindow::tabText() const {
  const QString name = this->name();
  return isModel(kind()) && !name.isEmpty() ? name + "[*]" : windowTitle();
}

// The kind is set first, because the steps after it ask kind().
void TextWindow::changeKind(WindowKind kind) {
  setKind(kind);
  addOutline();
  if (!hasOutline(kind)) showOutline(false);
  updateTitle();
  updateColours();
}

QString TextWindow::text() const {
  // A long text may still be coming in, and callers would get just its beginning.
  editor_->completeText();
  return editor_->toPlainText();
}

void TextWindow::setText(const QString& text) {
  // Off while the text comes in; the change starts the check that calls updateColours().
  editor_->showColours(false);
  editor_->setLongText(text);
}

void TextWindow::setChanged(bool changed) {
  editor_->document()->setModified(changed);
}

void TextWindow::goToLine(int line) {
  editor_->goToLine(line);
}

void TextWindow::useRowSyntax() {
  changeKind(WindowKind::RowSyntaxModel);
}

bool TextWindow::load(const QString& path) {
  QString reason;
  const std::optional<LoadedText> loaded = loadText(path, reason);
  // Up to here nothing has changed, so a failed read leaves the window as it was.
  if (!loaded) {
    main_.showError(FrontEndError::FileNotOpened, path + "\n\n" + reason);
    return false;
  }
  editor_->showColours(false);
  editor_->setStyledText(loaded->text);
  encoding_ = loaded->encoding;
  path_ = path;
  baseName_ = QFileInfo(path).completeBaseName();
  noteFileTime();
  isJustLoaded_ = true;
  // Comes last, as the title is made from the name set above.
  changeKind(kindOfFile(path));
  return true;
}

/// Asks before something is lost; the default button keeps it.
bool TextWindow::isSure(const QString& question) {
  // Closing the box with Escape counts as No.
  return QMessageBox::question(this, "Karst", question, QMessageBox::Yes | QMessageBox::No,
                               QMessageBox::No) == QMessageBox::Yes;
}

void TextWindow::noteFileTime() {
  fileTime_ = QFileInfo(path_).lastModified();
}

bool TextWindow::isFileNewer() const {
  const QFileInfo file(path_);
  // Any other time counts, an older one too, as when a backup is put back. A file that is gone
  // doesn't.
  return !path_.isEmpty() && file.exists() && file.lastModified() != fileTime_;
}

void TextWindow::followFile() {
  if (isChanged() || !isFileNewer()) return;
  const int line = editor_->textCursor().blockNumber() + 1;
  if (load(QString(path_))) goToLine(std::min(line, editor_->blockCount()));
}

// False means that reading failed. A user who declines gets true, as does a window without changes
// whose file is as it was.
bool TextWindow::readAgain() {
  const bool isNewer = isFileNewer();
  if (!isChanged()) return !isNewer || load(QString(path_));
  const QString what =
      isNewer ? " has been written by others since it was read here, and this window has changes of its own."
              : " is open already, and has changes that are not saved.";
  return !isSure(path_ + what + "\n\nRead the file again and lose these changes?") || load(QString(path_));
}

/// Two windows of one file would overwrite each other's changes.
bool TextWindow::mayReplace(const TextWindow& other) {
  return !other.isChanged() || !asksToSave(other.kind()) ||
         isSure(other.path() +
                " is open in another window, with changes that are not saved.\n\nReplace it and lose them?");
}

bool TextWindow::save() {
  if (path_.isEmpty()) return saveAs();
  if (isFileNewer() && !isSure(path_ + " has been written by others since it was read here.\n\nReplace it?"))
    return false;
  return write(path_);
}

bool TextWindow::saveAs() {
  const QString proposed = path_.isEmpty() ? baseName_ : path_;
  QFileDialog dialog(this, "File Save As ...", proposed, dialogFilter(filterToSave(kind())));
  const auto completeNames = [&dialog](const QString& type) {
    // From "Text (*.txt)" the part behind "*." is "txt)", and without the bracket "txt".
    dialog.setDefaultSuffix(type.section("*.", 1).remove(')'));
  };
  // The signal tells of later choices, not of the first one.
  completeNames(dialog.selectedNameFilter());
  connect(&dialog, &QFileDialog::filterSelected, &dialog, completeNames);
  const QString path = askFileToSave(dialog);
  if (path.isEmpty()) return false;
  // Turns null if that window is deleted while a question is open, so it is tested again after
  // writing.
  const QPointer replaced = windowOfFile(main_, path, this);
  if (replaced && !mayReplace(*replaced)) return false;
  const bool losesFonts = kind() == WindowKind::NativeModel && kindOfFile(path) != kind();
  if ((losesFonts && !acceptsPlainText(this)) || !write(path)) return false;
  if (replaced) {
    // Marked as unchanged, it closes without offering to save over the file just written.
    replaced->setChanged(false);
    replaced->parentWidget()->close();
  }
  if (kind() != WindowKind::CommandWindow) changeKind(kindOfFile(path));
  return true;
}

bool TextWindow::write(const QString& path) {
  QApplication::setOverrideCursor(Qt::WaitCursor);
  main_.lockMessage("Saving document...");
  const WindowKind form = kindOfFile(path);
  const StyledText text =
      form == WindowKind::NativeModel ? editor_->styledText() : StyledText{this->text(), {}, {}};
  QString reason;
  const bool isSaved = saveText(path, form, text, encoding_, reason);
  // Message and cursor are put back before an error is shown, which would otherwise wait for an
  // answer under a busy cursor.
  main_.unlockMessage();
  QApplication::restoreOverrideCursor();
  if (!isSaved) {
    main_.showError(FrontEndError::FileNotSaved, reason);
    return false;
  }
  path_ = path;
  baseName_ = QFileInfo(path).completeBaseName();
  // Otherwise isFileNewer() would take this very write for someone else's.
  noteFileTime();
  rememberFile(path);
  updateTitle();
  setChanged(false);
  return true;
}

bool TextWindow::mayClose() {
  if (!isChanged() || !asksToSave(kind())) return true;
  main_.activate(this);  // shows the window that the question is about
  const QString name = path_.isEmpty() ? windowTitle().remove("[*]") : path_;
  const auto answer = QMessageBox::question(this, "Karst", "Save changes to " + name + "?",
                                            QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel);
  // Yes closes the window only if the text was saved; a failed or cancelled save keeps it open, as
  // Cancel does.
  return answer == QMessageBox::No || (answer == QMessageBox::Yes && save());
}

void TextWindow::closeEvent(QCloseEvent* event) {
  event->setAccepted(mayClose());
}

void TextWindow::makeOutlinesWith(MakeOutline make) {
  // A window that exists already can get its outline at its next addOutline().
  makeOutline = std::move(make);
}

void TextWindow::showOutline(bool on) {
  // isHidden() tells what was set here; isVisible() would be false as well while the window around
  // it isn't shown.
  if (!outline_ || outline_->isHidden() == !on) return;
  outline_->setVisible(on);
  if (!on) editor_->setFocus();
  emit stateChanged();
}

bool TextWindow::isEmpty() const {
  return editor_->document()->isEmpty();
}

bool TextWindow::isChanged() const {
  return editor_->document()->isModified();
}

bool TextWindow::hasSelection() const {
  return editor_->textCursor().hasSelection();
}

bool TextWindow::overwrites() const {
  return editor_->overwriteMode();
}

bool TextWindow::isOutlineShown() const {
  return outline_ && !outline_->isHidden();
}

std::optional<DocumentWindow::CaretPlace> TextWindow::caret() const {
  const QTextCursor caret = editor_->textCursor();
  if (caret.hasSelection()) return {};
  return CaretPlace{caret.blockNumber() + 1, caret.positionInBlock() + 1};
}

void connectTextWindows(MainWindow& main) {
  using enum WindowKind;
  for (const WindowKind kind :
       {PlainText, NativeModel, SavedReport, SolutionReport, GeneratedModel, RangeReport, ExportSummary,
        Formulation, Data, CommandScript, TextModel, Statistics, DebugReport, RowSyntaxModel, DualModel,
        DeterministicEquivalent, ScenarioModel, NonlinearRows})
    main.makeWith(kind, [&main, kind] { return new TextWindow(main, kind); });
  // The namespace is needed, since "using enum" makes the bare name a window kind.
  main.makeWith(CommandWindow, [&main] { return new karst::CommandWindow(main); });
}

}  // namespace karst
