/*
 * Searches an editor's text and replaces matches, from a strip of fields and buttons. A search
 * starts at the editor's own cursor and leaves its match selected there, so that the selection is
 * what links one step to the next: the following search goes on from it, and a single replacement
 * acts on it. The fields and check boxes are read afresh each time. Replacing everything goes
 * through the document with separate cursors instead and forms one step for undo.
 */
#include "frontend/windows/find_bar.h"

#include <QCheckBox>
#include <QGridLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QToolButton>

#include "frontend/windows/text_editor.h"

namespace karst {

FindBar::FindBar(TextEditor& editor, QWidget* parent)
    : QWidget(parent),
      editor_(editor),
      wanted_(new QLineEdit),
      replacement_(new QLineEdit),
      matchCase_(new QCheckBox("Match &case")),
      wholeWords_(new QCheckBox("&Whole words")),
      outcome_(new QLabel),
      replaceRow_(new QWidget) {
  const auto button = [this](const QString& text, auto action) {
    auto* button = new QPushButton(text);
    // Inside a dialog, an auto-default button could take the Return that is meant for the fields.
    button->setAutoDefault(false);
    connect(button, &QPushButton::clicked, this, action);
    return button;
  };
  auto* closeButton = new QToolButton;
  closeButton->setText("\u2715");
  closeButton->setAutoRaise(true);
  closeButton->setToolTip("Close (Esc)");
  connect(closeButton, &QToolButton::clicked, this, &FindBar::close);

  wanted_->setPlaceholderText("Find");
  wanted_->setClearButtonEnabled(true);
  replacement_->setPlaceholderText("Replace with");
  auto* layout = new QGridLayout(this);
  layout->setContentsMargins(8, 6, 8, 6);
  // The fields share their rows with few others, so that texts side by side leave them room.
  layout->addWidget(wanted_, 0, 0);
  layout->addWidget(button("&Next", &FindBar::findNext), 0, 1);
  layout->addWidget(button("&Previous", [this] { find(QTextDocument::FindBackward); }), 0, 2);
  layout->addWidget(closeButton, 0, 3);
  layout->addWidget(replacement_, 1, 0);
  auto* replaceButtons = new QHBoxLayout(replaceRow_);
  replaceButtons->setContentsMargins(0, 0, 0, 0);
  replaceButtons->addWidget(button("&Replace", &FindBar::replace));
  replaceButtons->addWidget(button("Replace &All", &FindBar::replaceAll));
  layout->addWidget(replaceRow_, 1, 1, 1, 3);
  auto* choices = new QHBoxLayout;
  choices->addWidget(matchCase_);
  choices->addWidget(wholeWords_);
  choices->addWidget(outcome_, 1);
  layout->addLayout(choices, 2, 0, 1, 4);
  setTabOrder(wanted_, replacement_);
  layout->setColumnStretch(0, 1);

  connect(wanted_, &QLineEdit::returnPressed, this, &FindBar::findNext);
  connect(replacement_, &QLineEdit::returnPressed, this, &FindBar::replace);
  // textEdited comes from typing only, not from setText(), so open() clears the outcome itself.
  connect(wanted_, &QLineEdit::textEdited, this, [this] { outcome_->clear(); });
  setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Fixed);
  hide();
}

void FindBar::open(Task task) {
  const QString selected = editor_.textCursor().selectedText();
  // selectedText() has a paragraph separator where a line ends. A selection over several lines is
  // therefore not taken over, and the last wanted text stays.
  if (!selected.isEmpty() && !selected.contains(QChar::ParagraphSeparator)) wanted_->setText(selected);
  replacement_->setVisible(task == Task::Replace);
  replaceRow_->setVisible(task == Task::Replace);
  outcome_->clear();
  show();
  wanted_->setFocus();
  wanted_->selectAll();
}

void FindBar::close() {
  hide();
  editor_.setFocus();
}

void FindBar::keyPressEvent(QKeyEvent* event) {
  if (event->key() == Qt::Key_Escape) return close();
  QWidget::keyPressEvent(event);
}

void FindBar::findNext() {
  // With nothing to look for, the bar opens and asks for it.
  if (wanted_->text().isEmpty()) return open(Task::Find);
  find({});
}

QTextDocument::FindFlags FindBar::options() const {
  QTextDocument::FindFlags flags;
  flags.setFlag(QTextDocument::FindCaseSensitively, matchCase_->isChecked());
  flags.setFlag(QTextDocument::FindWholeWords, wholeWords_->isChecked());
  return flags;
}

// A search from a cursor with a selection begins behind it, or before it when going backward, so a
// match isn't found twice in a row. In "ab ab" with the first "ab" selected, the next search for
// "ab" selects the second; one more finds nothing up to the end, starts over and selects the first
// again.
void FindBar::find(QTextDocument::FindFlags direction) {
  const QTextDocument::FindFlags flags = options() | direction;
  const QTextDocument& text = *editor_.document();
  QTextCursor found = text.find(wanted_->text(), editor_.textCursor(), flags);
  outcome_->clear();
  if (found.isNull()) {
    QTextCursor farEnd = editor_.textCursor();
    // Moving without keeping the anchor also drops the selection, so the second search covers the
    // text from its very end or start.
    farEnd.movePosition(direction & QTextDocument::FindBackward ? QTextCursor::End : QTextCursor::Start);
    found = text.find(wanted_->text(), farEnd, flags);
    outcome_->setText(found.isNull() ? "Not found" : "Went on from the other end");
  }
  // If nothing is found, the editor keeps its cursor and selection.
  if (!found.isNull()) editor_.setTextCursor(found);
}

void FindBar::replace() {
  QTextCursor selected = editor_.textCursor();
  const Qt::CaseSensitivity sensitivity = matchCase_->isChecked() ? Qt::CaseSensitive : Qt::CaseInsensitive;
  // Only a selection that equals the wanted text is replaced. The first press may thus merely find
  // a match, and the next one replaces it and goes on behind the new text.
  if (selected.hasSelection() && selected.selectedText().compare(wanted_->text(), sensitivity) == 0)
    selected.insertText(replacement_->text());
  findNext();
}

void FindBar::replaceAll() {
  if (wanted_->text().isEmpty()) return;
  int count = 0;
  QTextCursor edit(editor_.document());
  // One edit block lets a single undo take back all replacements.
  edit.beginEditBlock();
  QTextCursor found(editor_.document());
  // After each insertion the cursor stands behind the new text, which is not searched again.
  // Replacing "a" with "aa" in "aba" therefore ends with "aabaa" and a count of 2, instead of
  // going on forever.
  while (!(found = editor_.document()->find(wanted_->text(), found, options())).isNull()) {
    found.insertText(replacement_->text());
    ++count;
  }
  edit.endEditBlock();
  outcome_->setText(count == 1 ? "1 replaced" : QString::number(count) + " replaced");
}

}  // namespace karst
