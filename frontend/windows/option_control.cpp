/*
 * Builds the control for one option and translates between what its widget shows and an option
 * value. make() picks the class by the field's kind, show() puts a value in and value() reads it
 * back; a change of the widget emits changed(), also when show() is the cause. Choices are handled
 * by their position in the field's list, numbers as text that the field itself reads and writes.
 * The record is held by reference, so a later change to it affects what value() gives.
 */
#include "frontend/windows/option_control.h"

#include <QAbstractSpinBox>
#include <QButtonGroup>
#include <QCheckBox>
#include <QComboBox>
#include <QLineEdit>
#include <QRadioButton>
#include <QVBoxLayout>

namespace karst {
namespace {

class CheckControl final : public OptionControl {
 public:
  CheckControl(const OptionField& field, const OptionsRecord& inForce)
      : OptionControl(field, inForce), box_(new QCheckBox(field.label)) {
    connect(box_, &QCheckBox::toggled, this, &OptionControl::changed);
  }
  QWidget* widget() const override { return box_; }
  // Any integer but 0 shows as ticked, yet value() gives back just 0 or 1.
  void show(OptionValue value) override { box_->setChecked(value.integer != 0); }
  std::optional<OptionValue> value() const override { return OptionValue{box_->isChecked(), 0}; }

 private:
  QCheckBox* box_;
};

/// A choice among some values. A stored value that is not among them stays until another one is chosen.
class ChoiceControl : public OptionControl {
 public:
  void show(OptionValue value) override {
    const std::vector<OptionChoice>& choices = field().choices;
    // Ends at -1 when no choice matches: with choices 0, 1 and 2, a stored 5 runs past all three.
    int index = int(choices.size()) - 1;
    while (index >= 0 && choices[index].value != value.integer) --index;
    select(index);
  }
  std::optional<OptionValue> value() const override {
    const int index = selected();
    // Without a selection the value in force is handed back, so applying the page doesn't replace
    // a stored value that the choices lack.
    return index < 0 ? inForce()[field().option] : OptionValue{field().choices[index].value, 0};
  }

 protected:
  using OptionControl::OptionControl;
  virtual void select(int index) = 0;
  virtual int selected() const = 0;
};

class ListControl final : public ChoiceControl {
 public:
  ListControl(const OptionField& field, const OptionsRecord& inForce)
      : ChoiceControl(field, inForce), list_(new QComboBox) {
    for (const OptionChoice& choice : field.choices) list_->addItem(choice.text);
    // Connected after the filling, since the first item added becomes the current one and would
    // emit the signal.
    connect(list_, &QComboBox::currentIndexChanged, this, &OptionControl::changed);
  }
  QWidget* widget() const override { return list_; }

 private:
  void select(int index) override { list_->setCurrentIndex(index); }
  int selected() const override { return list_->currentIndex(); }

  QComboBox* list_;
};

class ButtonsControl final : public ChoiceControl {
 public:
  ButtonsControl(const OptionField& field, const OptionsRecord& inForce)
      : ChoiceControl(field, inForce), widget_(new QWidget), buttons_(new QButtonGroup(widget_)) {
    auto* layout = new QVBoxLayout(widget_);
    layout->setContentsMargins(0, 0, 0, 0);
    for (const OptionChoice& choice : field.choices) {
      auto* button = new QRadioButton(choice.text);
      layout->addWidget(button);
      // The count before the addition becomes the id, so ids run 0, 1, 2 like the positions in
      // choices; checkedId() gives -1 when none is checked.
      buttons_->addButton(button, int(buttons_->buttons().size()));
    }
    // Comes for the button that goes off as well as for the one that goes on.
    connect(buttons_, &QButtonGroup::idToggled, this, &OptionControl::changed);
  }
  QWidget* widget() const override { return widget_; }

 private:
  void select(int index) override {
    if (QAbstractButton* button = buttons_->button(index)) button->setChecked(true);
  }
  int selected() const override { return buttons_->checkedId(); }

  QWidget* widget_;
  QButtonGroup* buttons_;
};

/// Takes any text, so that a wrong one can be told and mended; words stand for some of the values.
class NumberEdit final : public QAbstractSpinBox {
 public:
  NumberEdit(const OptionField& field, const OptionsRecord& inForce) : field_(field), inForce_(inForce) {
    if (field.kind != OptionField::SteppedNumber) setButtonSymbols(NoButtons);
    connect(this, &QAbstractSpinBox::editingFinished, this, &NumberEdit::showWord);
  }

  using QAbstractSpinBox::lineEdit;
  std::optional<OptionValue> value() const { return field_.read(text(), inForce_); }

  void stepBy(int steps) override { lineEdit()->setText(field_.stepped(text(), steps, inForce_)); }
  QSize sizeHint() const override {
    const QSize empty = QAbstractSpinBox::sizeHint();
    return {fontMetrics().horizontalAdvance(QStringLiteral("Solver Decides")) + 2 * empty.height(),
            empty.height()};
  }

 protected:
  StepEnabled stepEnabled() const override {
    if (field_.kind != OptionField::SteppedNumber) return StepNone;
    // No direction is blocked at a limit here: stepped() gets the record and decides where a step
    // from the present text leads.
    return StepUpEnabled | StepDownEnabled;
  }

 private:
  // When editing ends, turns a number that has a word into that word, which textOf() gives for
  // such a value. Text that can't be read, or whose value has no word, stays as typed.
  void showWord() {
    const std::optional<OptionValue> value = this->value();
    if (!value) return;
    const QString text = field_.textOf(*value);
    for (const OptionChoice& word : field_.choices)
      if (word.text == text) lineEdit()->setText(text);
  }

  const OptionField& field_;
  const OptionsRecord& inForce_;
};

class NumberControl final : public OptionControl {
 public:
  NumberControl(const OptionField& field, const OptionsRecord& inForce)
      : OptionControl(field, inForce), edit_(new NumberEdit(field, inForce)) {
    // Tells of each keystroke, whereas editingFinished would wait for Enter or for the field to be
    // left.
    connect(edit_->lineEdit(), &QLineEdit::textChanged, this, &OptionControl::changed);
  }
  QWidget* widget() const override { return edit_; }
  void show(OptionValue value) override { edit_->lineEdit()->setText(field().textOf(value)); }
  std::optional<OptionValue> value() const override { return edit_->value(); }

 private:
  NumberEdit* edit_;
};

}  // namespace

std::unique_ptr<OptionControl> OptionControl::make(const OptionField& field, const OptionsRecord& inForce) {
  switch (field.kind) {
    case OptionField::Check:
      return std::make_unique<CheckControl>(field, inForce);
    case OptionField::List:
      return std::make_unique<ListControl>(field, inForce);
    case OptionField::Buttons:
      return std::make_unique<ButtonsControl>(field, inForce);
    default:
      return std::make_unique<NumberControl>(field, inForce);
  }
}

}  // namespace karst
