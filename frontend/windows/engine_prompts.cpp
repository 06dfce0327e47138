/*
 * Builds the modal dialogs in which the engine asks for an answer or waits for a person. Each
 * function makes its dialog on the stack, runs it with execWithoutFocus() and, where there is an
 * answer, turns the dialog's result into it. Questions for text and numbers share Question; the
 * pause and the full page share Halt, which remembers its place. Since they use widgets, the
 * functions belong on the GUI thread.
 */
#include "frontend/windows/engine_prompts.h"

#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QPushButton>
#include <QVBoxLayout>

#include "frontend/core/number_fields.h"
#include "frontend/windows/dialog_buttons.h"
#include "frontend/windows/typing.h"

namespace karst {
namespace {

constexpr int LONGEST_ANSWER = 199;

/// A text and a field for the answer.
class Question : public QDialog {
 public:
  Question(QWidget* parent, const QString& title, const QString& text)
      : QDialog(parent), answer_(new QLineEdit) {
    setWindowTitle(title);
    auto* label = new QLabel(text);
    label->setTextFormat(Qt::PlainText);
    answer_->setMinimumWidth(fontMetrics().averageCharWidth() * 40);
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(label);
    layout->addWidget(answer_);
    layout->addWidget(makeButtons(*this, QDialogButtonBox::Ok | QDialogButtonBox::Cancel));
  }

  QLineEdit& answer() const { return *answer_; }

 private:
  QLineEdit* answer_;
};

// Can be accepted only with a number: otherwise accept() warns, selects the text and leaves the
// dialog open. So value() may be called only after the dialog was accepted, when value_ is sure to
// be set.
class NumberQuestion final : public Question {
 public:
  using Question::Question;

  void accept() override {
    value_ = readRealField(answer().text());
    // A result from readRealField() isn't enough: an empty field and a text that stands for none
    // are turned down as well.
    if (value_ && !isNoneText(answer().text()) && !answer().text().isEmpty()) return QDialog::accept();
    QMessageBox::warning(this, windowTitle(), "Please enter a number.");
    answer().setFocus();
    answer().selectAll();
  }
  double value() const { return *value_; }

 private:
  std::optional<double> value_;
};

/// Appears again where it was when one of its buttons was pressed last.
class Halt final : public QDialog {
 public:
  Halt(QWidget* parent, const QString& title, QByteArray& place) : QDialog(parent), place_(place) {
    setWindowTitle(title);
    restoreGeometry(place);
  }

  // Buttons, Escape and closing the window all come through here; the place is saved before
  // QDialog::done() hides the dialog.
  void done(int result) override {
    place_ = saveGeometry();
    QDialog::done(result);
  }

 private:
  // Belongs to the caller and has to outlive the dialog. It is empty the first time, which leaves
  // the dialog at its usual place.
  QByteArray& place_;
};

}  // namespace

// An accepted empty field is still an answer, an empty text; only cancelling gives none.
std::optional<QString> askText(QWidget* parent, const QString& prompt) {
  Question question(parent, "Karst", prompt);
  question.answer().setMaxLength(LONGEST_ANSWER);
  if (execWithoutFocus(question) != QDialog::Accepted) return {};
  return question.answer().text();
}

std::optional<double> askNumber(QWidget* parent, const QString& name, bool startingValue) {
  const QString prompt = startingValue ? "Please input an initial value for:" : "Please input a value for:";
  NumberQuestion question(parent, "Karst Runtime Input", prompt + "\n" + name);
  // The zero is selected, so typing replaces it and pressing OK at once answers with it.
  question.answer().setText("0");
  question.answer().selectAll();
  if (execWithoutFocus(question) != QDialog::Accepted) return {};
  return question.value();
}

bool showPause(QWidget* parent, const QString& text) {
  // showMore() has one of its own, so the two dialogs keep their places apart.
  static QByteArray place;
  Halt halt(parent, "Karst Pause", place);
  auto* label = new QLabel(text);
  label->setTextFormat(Qt::PlainText);
  label->setWordWrap(true);
  label->setMinimumWidth(halt.fontMetrics().averageCharWidth() * 50);
  QDialogButtonBox* buttons = makeButtons(halt, {});
  buttons->addButton("&Resume", QDialogButtonBox::AcceptRole)->setDefault(true);
  buttons->addButton("&Interrupt", QDialogButtonBox::RejectRole);
  auto* layout = new QVBoxLayout(&halt);
  layout->addWidget(label);
  layout->addWidget(buttons);
  // Escape and closing the window reject the dialog too, so they interrupt just as the button
  // does.
  return execWithoutFocus(halt) != QDialog::Accepted;
}

bool showWarning(QWidget* parent, const QString& text) {
  QMessageBox box(QMessageBox::Warning, "Karst Warning", text, QMessageBox::Ok | QMessageBox::Cancel, parent);
  // Signs such as < in the text could otherwise be taken for markup.
  box.setTextFormat(Qt::PlainText);
  return execWithoutFocus(box) == QMessageBox::Ok;
}

bool confirm(QWidget* parent, const QString& question) {
  QMessageBox box(QMessageBox::Question, "Karst", question, QMessageBox::Yes | QMessageBox::No, parent);
  return execWithoutFocus(box) == QMessageBox::Yes;
}

void showNotice(QWidget* parent, const QString& text) {
  QMessageBox box(QMessageBox::Information, "Karst", text, QMessageBox::Ok, parent);
  execWithoutFocus(box);
}

// The result isn't looked at: however the dialog is closed, the engine goes on.
void showMore(QWidget* parent) {
  static QByteArray place;
  Halt halt(parent, "Karst", place);
  auto* more = new QPushButton("...&More...");
  QObject::connect(more, &QPushButton::clicked, &halt, &QDialog::accept);
  (new QVBoxLayout(&halt))->addWidget(more);
  execWithoutFocus(halt);
}

}  // namespace karst
