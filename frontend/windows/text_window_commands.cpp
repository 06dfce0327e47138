// What the commands of the menus do in a window with a text.

#include <QApplication>
#include <QClipboard>
#include <QInputDialog>
#include <QMenu>
#include <QMimeData>
#include <QTextDocument>
#include <algorithm>

#include "frontend/core/engine_thread.h"
#include "frontend/windows/find_bar.h"
#include "frontend/windows/font_dialog.h"
#include "frontend/windows/go_to_line_dialog.h"
#include "frontend/windows/main_window.h"
#include "frontend/windows/page_setup.h"
#include "frontend/windows/styled_document.h"
#include "frontend/windows/text_editor.h"
#include "frontend/windows/text_printing.h"
#include "frontend/windows/text_window.h"

namespace karst {

// An empty result means that this class has no say about the command, which differs from false,
// the answer for a command that can't be carried out now.
std::optional<bool> TextWindow::canDo(CommandId id) const {
  using enum CommandId;
  constexpr CommandId ofText[] = {Undo, Redo, Cut, Copy, Paste, PasteSpecial, SelectAll, SelectFont};
  if (outline_ != nullptr && outline_->hasFocus() && std::ranges::find(ofText, id) != std::end(ofText))
    return false;  // what is marked in the text isn't meant
  switch (id) {
    case Undo:
      return editor_->document()->isUndoAvailable();
    case Redo:
      return editor_->document()->isRedoAvailable();
    case Cut:
    case Copy:
    case SelectFont:
      return hasSelection();
    case Paste:
      return editor_->canPaste();
    case PasteSpecial:
      return kind() == WindowKind::NativeModel && editor_->canPaste();
    case SelectAll:
    case Find:
    case FindNext:
    case Replace:
    case GoToLine:
    case MatchParenthesis:
    case Print:
    case PrintPreview:
      return !isEmpty();
    case Save:
    case SaveAs:
    case PrintSetup:
      return true;
    case Browser:
      return outline_ != nullptr;
    default:
      return {};
  }
}

void TextWindow::carryOut(CommandId id) {
  using enum CommandId;
  // Comes before every command, so that undoing, copying, saving and the others work on the text
  // as this call leaves it.
  editor_->completeText();
  switch (id) {
    case Undo:
      return editor_->undo();
    case Redo:
      return editor_->redo();
    case Cut:
      return editor_->cut();
    case Copy:
      return editor_->copy();
    case Paste:
      return editor_->paste();
    case PasteSpecial:
      return pasteSpecial();
    case SelectAll:
      return editor_->selectAll();
    case Find:
      return findBar_->open(FindBar::Task::Find);
    case Replace:
      return findBar_->open(FindBar::Task::Replace);
    case FindNext:
      return findBar_->findNext();
    case GoToLine: {
      GoToLineDialog dialog(main_, editor_->textCursor().blockNumber() + 1, editor_->blockCount());
      if (dialog.exec() == QDialog::Accepted) goToLine(dialog.line());
      return;
    }
    case MatchParenthesis:
      if (!editor_->selectMatchingBracket()) main_.showError(FrontEndError::NoMatchingParenthesis);
      return;
    case SelectFont:
      return selectFont();
    case Save:
      // The result isn't needed here, since save() has told the user about a failure itself.
      save();
      return;
    case SaveAs:
      saveAs();
      return;
    case Print:
      // Qt keeps "[*]" in a title as the place for its mark of changes. It is removed from a copy,
      // so the window's own title stays as it is.
      return printText(*editor_, windowTitle().remove("[*]"));
    case PrintPreview:
      return previewPages(*editor_, windowTitle().remove("[*]"));
    case PrintSetup:
      return askPageSetup(this);
    case Browser:
      return showOutline(!isOutlineShown());
    default:
      return;
  }
}

void TextWindow::showContextMenu(const QPoint& place) {
  using enum CommandId;
  QMenu menu(this);
  for (const CommandId id : {Cut, Copy, Paste, SelectAll, Undo, Solve, Close, CloseAllExceptThis}) {
    // Makes four groups: Cut to Paste, Select All with Undo, Solve, and the two that close
    // windows.
    if (id == SelectAll || id == Solve || id == Close) menu.addSeparator();
    // The actions still belong to their owner: the menu only borrows them, and can go at the end
    // of this method without deleting them.
    if (QAction* action = main_.action(id)) menu.addAction(action);
  }
  // The place has to be relative to the viewport, not to the whole editor or this window.
  menu.exec(editor_->viewport()->mapToGlobal(place));
}

void TextWindow::selectFont() {
  FontDialog dialog(editor_->textCursor().charFormat(), editor_->document()->defaultFont(), this);
  // textCursor() gives a copy, yet formatting its selection changes the document. Without a
  // selection only the copy would change, which is why canDo() asks for one.
  if (dialog.exec() == QDialog::Accepted) editor_->textCursor().setCharFormat(dialog.format());
}

void TextWindow::pasteSpecial() {
  const QMimeData* clipboard = QApplication::clipboard()->mimeData();
  // With no HTML on the clipboard there is nothing to choose between, so it pastes without asking.
  if (!clipboard->hasHtml()) return editor_->paste();
  const QString withFonts = "Text with its fonts", plain = "Plain text";
  bool isChosen = false;
  const QString form =
      QInputDialog::getItem(this, "Paste Special", "Insert as:", {withFonts, plain}, 0, false, &isChosen);
  // A cancelled getItem() still returns the preselected entry, here the text with fonts; only
  // isChosen tells the two cases apart.
  if (!isChosen) return;
  if (form == plain) return editor_->paste();
  // The HTML is first read into a document of its own, and only what styledTextOf() takes from
  // that reaches the editor.
  QTextDocument copied;
  copied.setHtml(clipboard->html());
  QTextCursor cursor = editor_->textCursor();
  insertStyledText(cursor, styledTextOf(copied));
}

}  // namespace karst
