/*
 * A text window in which Enter sends the caret's line as a command and the engine's output is
 * added at the end. Typed and pasted lines take the same path through enterLine(), which emits
 * commandTyped(). Output comes in through append(), which keeps the text short by dropping its
 * oldest lines.
 */
#include "frontend/windows/command_window.h"

#include <QKeyEvent>
#include <QScrollBar>
#include <QTextBlock>

#include "frontend/core/editor_options.h"
#include "frontend/windows/main_window.h"
#include "frontend/windows/text_editor.h"
#include "frontend/windows/typing.h"

namespace karst {

CommandWindow::CommandWindow(MainWindow& main) : TextWindow(main, WindowKind::CommandWindow) {
  setBaseName("Command");
  editor().pasteWith([this](const QString& text) { enterText(text); });
}

void CommandWindow::append(const QString& text) {
  QTextDocument& document = *editor().document();
  const EditorOptions& options = editorOptions(main().engine());
  // The extra line makes sure that trim() still sees too many lines after the cut. With limits of
  // 500 and 300, the last 501 lines are inserted, which exceeds 500, and 300 remain; with only 500
  // inserted into an empty window, nothing would be trimmed.
  const int mostNeeded = std::max(options.mostCommandLines, options.keptCommandLines) + 1;
  // New text scrolls into view only if the caret is at the end: the user may be reading further up.
  const bool followsText = editor().textCursor().atEnd();
  QTextCursor end(&document);
  end.movePosition(QTextCursor::End);
  end.insertText(text.section('\n', -mostNeeded));  // to lay out lines that go at once takes seconds
  trim();
  // Undo must not take back the engine's output or restore trimmed lines.
  document.clearUndoRedoStacks();
  if (followsText) editor().moveCursor(QTextCursor::End);
  setChanged(false);
}

void CommandWindow::trim() {
  const EditorOptions& options = editorOptions(main().engine());
  QTextDocument& document = *editor().document();
  if (document.blockCount() <= options.mostCommandLines) return;
  const int first = std::max(0, document.blockCount() - options.keptCommandLines);
  QTextCursor dropped(&document);
  dropped.setPosition(document.findBlockByNumber(first).position(), QTextCursor::KeepAnchor);
  dropped.removeSelectedText();
}

QString CommandWindow::lastLine() const {
  return editor().document()->lastBlock().text();
}

void CommandWindow::enterLine() {
  // Read before the caret moves. Enter anywhere in an earlier line sends that whole line again,
  // and the break goes to the end of the text instead of splitting it.
  const QString line = editor().textCursor().block().text();
  editor().moveCursor(QTextCursor::End);
  editor().insertPlainText("\n");
  Typing::instance().end();
  emit commandTyped(line);
}

/// Each whole line in it is a command.
void CommandWindow::enterText(const QString& text) {
  const QStringList lines = QString(text).remove('\r').split('\n');
  // Only lines followed by a break are sent: after "a\nb" is pasted, "a" has been sent and "b"
  // waits at the caret to be completed.
  for (qsizetype i = 0; i < lines.size(); ++i) {
    editor().insertPlainText(lines[i]);
    if (i + 1 < lines.size()) enterLine();
  }
}

bool CommandWindow::eventFilter(QObject* watched, QEvent* event) {
  if (watched == &editor() && event->type() == QEvent::KeyPress) {
    const int key = static_cast<QKeyEvent*>(event)->key();
    if (key == Qt::Key_Return || key == Qt::Key_Enter) {
      enterLine();
      // The key stops here, or the editor would insert a second line break.
      return true;
    }
  }
  return TextWindow::eventFilter(watched, event);
}

}  // namespace karst
