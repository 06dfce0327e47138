/*
 * Offers names in an editable combo box and, in the box for several names, splices a chosen one
 * into the text. Choosing an item overwrites the whole edit field, so showPopup() stores text and
 * selection first and the activation handler builds the new text from those.
 */
#include "frontend/windows/name_list_box.h"

#include <QLineEdit>
#include <QListView>
#include <QStringListModel>

#include "frontend/core/object_list.h"

namespace karst {

// Models have names by the hundred thousand: nothing may look at all of them.
NameBox::NameBox(const QStringList& names) {
  setEditable(true);
  setInsertPolicy(QComboBox::NoInsert);
  setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
  setMinimumContentsLength(24);
  auto* view = new QListView;
  // One measured row serves for all, however many names there are.
  view->setUniformItemSizes(true);
  setView(view);
  setNames(names);
}

void NameBox::setNames(const QStringList& names) {
  setModel(new QStringListModel(names, this));
  // Setting a model can select its first name; the field shall begin empty.
  setCurrentIndex(-1);
}

NameListBox::NameListBox(const QStringList& names) : NameBox(names) {
  setCompleter(nullptr);
  connect(this, &QComboBox::textActivated, this, [this](const QString& name) {
    int end = 0;
    setEditText(insertName(selection_.text, selection_.start, selection_.end, name, end));
    lineEdit()->setCursorPosition(end);
  });
}

void NameListBox::showPopup() {
  const QLineEdit& edit = *lineEdit();
  selection_ = {edit.text(), edit.cursorPosition(), edit.cursorPosition()};
  if (edit.hasSelectedText()) {
    selection_.start = edit.selectionStart();
    selection_.end = edit.selectionEnd();
  }
  QComboBox::showPopup();
}

}  // namespace karst
