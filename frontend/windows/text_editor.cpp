/*
 * Fills, edits and colours a text in an editor that must stay quick with long ones. Long texts
 * come in through addText() in pieces, driven by a timer. A change reaches followChange(), which
 * reports the lines from there on as changed and may start a pause; once that is over,
 * paintEvent() colours the lines in view just before they are drawn. These colours lie in the line
 * layouts, outside the text and its undo steps, so printedText() has to write them into a copy.
 */
#include "frontend/windows/text_editor.h"

#include <QKeyEvent>
#include <QMimeData>
#include <QTextBlock>
#include <QTextDocumentFragment>
#include <algorithm>
#include <utility>

#include "frontend/core/bracket_pairs.h"
#include "frontend/core/model_lines.h"
#include "frontend/core/syntax_scanner.h"
#include "frontend/windows/styled_document.h"

namespace karst {
namespace {

/// Pairs that are further apart aren't looked for at each step of the caret.
constexpr int BRACKET_LINES = 2000;

/// So many characters come into a long text within a few hundredths of a second.
constexpr qsizetype PIECE = 200000;

QColor colourOf(SyntaxPart part, bool onDark) {
  if (part == SyntaxPart::Comment) return onDark ? QColor(110, 200, 110) : QColor(0, 175, 0);
  return onDark ? QColor(120, 170, 255) : QColor(0, 0, 255);
}

}  // namespace

// Reads straight from the document, with line numbers from 0, and keeps no copy. The document
// belongs to the base class, so it outlives this reference.
class TextEditor::Lines : public ModelLines {
 public:
  explicit Lines(const QTextDocument& document) : document_(document) {}
  int lineCount() const override { return document_.blockCount(); }
  QString line(int number) const override { return document_.findBlockByNumber(number).text(); }
  int startOfLine(int number) const override { return document_.findBlockByNumber(number).position(); }
  int lineAt(int position) const override { return document_.findBlock(position).blockNumber(); }

 private:
  const QTextDocument& document_;
};

TextEditor::TextEditor(QWidget* parent)
    : QPlainTextEdit(parent), lines_(std::make_unique<Lines>(*document())) {
  QFont font(WINDOW_FONT);
  font.setPointSizeF(WINDOW_HALF_POINTS / 2.0);
  font.setStyleHint(QFont::Monospace);
  font.setFixedPitch(true);
  document()->setDefaultFont(font);
  setFont(font);
  setLineWrapMode(NoWrap);
  // With a rounded width, a tab after the fourth letter could be less than a pixel wide.
  setTabStopDistance(4 * QFontMetricsF(this->font()).horizontalAdvance(' '));
  setFrameShape(NoFrame);
  document()->setDocumentMargin(6);
  // The margin is no change of the text, nor one to take back.
  document()->clearUndoRedoStacks();
  document()->setModified(false);

  connect(&nextPiece_, &QTimer::timeout, this, [this] { addText(PIECE); });
  typingPause_.setSingleShot(true);
  connect(&typingPause_, &QTimer::timeout, viewport(), qOverload<>(&QWidget::update));
  connect(document(), &QTextDocument::contentsChange, this, &TextEditor::followChange);
  connect(this, &QPlainTextEdit::cursorPositionChanged, this, &TextEditor::updateBrackets);
}

// Stands here because unique_ptr can delete Lines only where that class is complete.
TextEditor::~TextEditor() = default;

void TextEditor::setStyledText(const StyledText& text) {
  // Pieces of an earlier long text would otherwise be added to the new one.
  nextPiece_.stop();
  longText_.clear();
  if (text.runs.empty() && text.objects.empty()) {
    setPlainText(text.text);
  } else {
    clear();
    QTextCursor cursor(document());
    insertStyledText(cursor, text);
  }
  document()->clearUndoRedoStacks();
  document()->setModified(false);
  // Filling in the text may have started the pause, which would hold its colours back.
  typingPause_.stop();
  moveCursor(QTextCursor::Start);
}

void TextEditor::setLongText(const QString& text) {
  setStyledText({});
  longText_ = text;
  textInPlace_ = 0;
  addText(PIECE);
  // The first piece went in where the caret stood and pushed it to the end.
  moveCursor(QTextCursor::Start);
  // A text that fitted into the first piece has been cleared by now and needs no timer.
  if (!longText_.isEmpty()) nextPiece_.start(0);
}

void TextEditor::completeText() {
  if (!longText_.isEmpty()) addText(longText_.size());
}

// A piece ends behind a line break: with breaks at 150000 and 200040, the first one takes 200041
// characters. Without a further break it takes the rest, which is how completeText() gets
// everything. The undo steps go, so that a piece can't be taken back, and the changed state is put
// back as it was.
void TextEditor::addText(qsizetype most) {
  const qsizetype lineEnd = longText_.indexOf('\n', textInPlace_ + most);
  const qsizetype end = lineEnd < 0 ? longText_.size() : lineEnd + 1;
  const bool isChanged = document()->isModified();
  QTextCursor last(document());
  last.movePosition(QTextCursor::End);
  last.insertText(longText_.sliced(textInPlace_, end - textInPlace_));
  document()->clearUndoRedoStacks();
  document()->setModified(isChanged);
  textInPlace_ = end;
  if (end < longText_.size()) return;
  nextPiece_.stop();
  longText_.clear();
}

StyledText TextEditor::styledText() const {
  return styledTextOf(*document());
}

// The function must not be empty, as insertFromMimeData() calls it without a test.
void TextEditor::pasteWith(std::function<void(const QString&)> insert) {
  insertPasted_ = std::move(insert);
}

void TextEditor::goToLine(int line) {
  // In a text of 20 lines, 0 leads to the first and 99 to the last.
  const QTextBlock block = document()->findBlockByNumber(std::clamp(line, 1, blockCount()) - 1);
  setTextCursor(QTextCursor(block));
  centerCursor();
}

void TextEditor::showColours(bool on, int delay) {
  // With a delay of 0, followChange() starts no pause and the next paint colours at once.
  typingPause_.setInterval(delay * 1000);
  if (std::exchange(showsColours_, on) != on) viewport()->update();
}

void TextEditor::showBrackets(bool on) {
  showsBrackets_ = on;
  updateBrackets();
}

bool TextEditor::selectMatchingBracket() {
  QTextCursor cursor = textCursor();
  const std::optional<int> found = matchingBracket(*lines_, cursor.selectionStart(), cursor.selectionEnd());
  if (!found) return false;
  cursor.setPosition(*found);
  cursor.setPosition(*found + 1, QTextCursor::KeepAnchor);
  setTextCursor(cursor);
  return true;
}

// The copy has the same positions as the editor's document, whose lines are scanned here, so the
// ranges fit both. Colours are those for a light ground whatever the desktop has, and are merged
// to keep the fonts. A fragment doesn't carry the default font, so a selection gets it separately.
std::unique_ptr<QTextDocument> TextEditor::printedText(bool selectionOnly) {
  std::unique_ptr<QTextDocument> text(document()->clone());
  QTextCursor piece(text.get());
  piece.beginEditBlock();
  for (QTextBlock line = document()->begin(); line.isValid(); line = line.next()) {
    for (const QTextLayout::FormatRange& range : coloursOf(line, false)) {
      piece.setPosition(line.position() + range.start);
      piece.setPosition(line.position() + range.start + range.length, QTextCursor::KeepAnchor);
      piece.mergeCharFormat(range.format);
    }
  }
  piece.endEditBlock();
  if (!selectionOnly) return text;
  piece.setPosition(textCursor().selectionStart());
  piece.setPosition(textCursor().selectionEnd(), QTextCursor::KeepAnchor);
  auto selection = std::make_unique<QTextDocument>();
  selection->setDefaultFont(text->defaultFont());
  QTextCursor(selection.get()).insertFragment(piece.selection());
  return selection;
}

/// Long texts go without their fonts, which would take seconds.
QMimeData* TextEditor::createMimeDataFromSelection() const {
  constexpr int longText = 1'000'000;
  const int start = textCursor().selectionStart(), length = textCursor().selectionEnd() - start;
  if (length < longText) return QPlainTextEdit::createMimeDataFromSelection();
  // Positions in the document are indices into its plain text. The caller owns the result.
  auto* const data = new QMimeData;
  data->setText(document()->toPlainText().sliced(start, length));
  return data;
}

void TextEditor::insertFromMimeData(const QMimeData* source) {
  if (!source->hasText()) return;
  insertPasted_(source->text());
  ensureCursorVisible();
}

void TextEditor::keyPressEvent(QKeyEvent* event) {
  if (event->key() == Qt::Key_Insert && event->modifiers() == Qt::NoModifier) {
    setOverwriteMode(!overwriteMode());
    emit overwriteModeChanged();
    return;
  }
  // With a letter that no menu has, Alt would write it.
  if (event->modifiers() == Qt::AltModifier && !event->text().isEmpty()) return event->ignore();
  // The rest must be in place before an edit, because addText() throws the undo steps away; and
  // End has to reach the real end.
  if (!event->text().isEmpty() || event->key() == Qt::Key_End) completeText();
  // A line break is one step back, on an empty line as well, and so is a letter that replaces another.
  QTextCursor step(document());
  const bool isOneStep = event->matches(QKeySequence::InsertParagraphSeparator) ||
                         (overwriteMode() && !event->text().isEmpty() && event->text().front().isPrint());
  // An edit block belongs to the document, so it also gathers what the base class does with a
  // cursor of its own.
  if (isOneStep) step.beginEditBlock();
  QPlainTextEdit::keyPressEvent(event);
  if (isOneStep) step.endEditBlock();
}

void TextEditor::paintEvent(QPaintEvent* event) {
  if (!typingPause_.isActive()) {
    QTextBlock line = firstVisibleBlock();
    qreal top = blockBoundingGeometry(line).translated(contentOffset()).top();
    for (; line.isValid() && top < viewport()->height(); line = line.next()) {
      colourLine(line);
      top += blockBoundingRect(line).height();
    }
  }
  QPlainTextEdit::paintEvent(event);
}

void TextEditor::followChange(int position, int removed, int added) {
  const QTextBlock line = document()->findBlock(position);
  lines_->changedFrom(line.blockNumber());
  if (!showsColours_ || typingPause_.interval() == 0) return;
  typingPause_.start();
  // Until the line is highlighted again, its colours move by the length of the edit.
  QList<QTextLayout::FormatRange> colours = line.layout()->formats();
  // With an edit at column 4, two letters added move a range from 10 to 12; eight removed would
  // bring it to 2, so it stops at 4. A range from 2 to 8 spans the edit, and one letter more makes
  // its length 7 instead of 6.
  for (QTextLayout::FormatRange& range : colours) {
    if (range.start >= position - line.position())
      range.start = std::max(position - line.position(), range.start + added - removed);
    else if (range.start + range.length > position - line.position())
      range.length = std::max(0, range.length + added - removed);
  }
  line.layout()->setFormats(colours);
}

QList<QTextLayout::FormatRange> TextEditor::coloursOf(const QTextBlock& line, bool onDark) {
  QList<QTextLayout::FormatRange> colours;
  if (!showsColours_) return colours;
  // A line can begin inside a comment that was opened further up, which its own text doesn't show.
  for (const SyntaxRange& range : scanLine(line.text(), lines_->beginsInComment(line.blockNumber()))) {
    QTextCharFormat format;
    format.setForeground(colourOf(range.part, onDark));
    colours.append({range.start, range.length, format});
  }
  return colours;
}

void TextEditor::colourLine(const QTextBlock& line) {
  const auto colours = coloursOf(line, palette().base().color().lightness() < 128);
  // Marking a line dirty asks for another paint, which comes back here; without this test painting
  // would never end.
  if (colours == line.layout()->formats()) return;
  line.layout()->setFormats(colours);
  document()->markContentsDirty(line.position(), line.length());
}

void TextEditor::updateBrackets() {
  QList<QTextEdit::ExtraSelection> shown;
  const QTextCursor caret = textCursor();
  if (showsBrackets_ && !caret.hasSelection()) {
    if (const auto pair = bracketsAtCaret(*lines_, caret.position(), BRACKET_LINES)) {
      for (const int position : {pair->open, pair->close}) {
        QTextEdit::ExtraSelection bracket;
        bracket.cursor = caret;
        bracket.cursor.setPosition(position);
        bracket.cursor.setPosition(position + 1, QTextCursor::KeepAnchor);
        bracket.format.setForeground(Qt::red);
        shown.append(bracket);
      }
    }
  }
  // With nothing shown before or now, a step of the caret leaves the selections alone.
  if (!shown.isEmpty() || !extraSelections().isEmpty()) setExtraSelections(shown);
}

}  // namespace karst
