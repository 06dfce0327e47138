#include "frontend/windows/name_list_box.h"

#include <QLineEdit>
#include <QListView>

#include "frontend/core/object_list.h"

namespace karst {
namespace {

/// Models have names by the hundred thousand: nothing may look at all of them.
void fill(QComboBox& box, const QStringList& names) {
  box.setEditable(true);
  box.setInsertPolicy(QComboBox::NoInsert);
  box.setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
  box.setMinimumContentsLength(24);
  auto* view = new QListView;
  view->setUniformItemSizes(true);
  box.setView(view);
  box.addItems(names);
  box.setCurrentIndex(-1);
}

}  // namespace

NameListBox::NameListBox(const QStringList& names) {
  fill(*this, names);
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

QComboBox* makeNameBox(const QStringList& names) {
  auto* box = new QComboBox;
  fill(*box, names);
  return box;
}

}  // namespace karst
