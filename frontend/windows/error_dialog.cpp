/*
 * Builds the modal dialog for an error message and returns once it is closed. showErrorMessage()
 * trims the message, then lays out a warning sign, the code, the text in a fixed font, and buttons
 * that explain, copy or interrupt. It uses the main window for help and for the engine's state
 * without a test, so `main` must not be null.
 */
#include "frontend/windows/error_dialog.h"

#include <QApplication>
#include <QClipboard>
#include <QDialog>
#include <QGridLayout>
#include <QLabel>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QRegularExpression>
#include <QStyle>

#include "frontend/core/engine_thread.h"
#include "frontend/windows/dialog_buttons.h"
#include "frontend/windows/fixed_font.h"
#include "frontend/windows/interrupt_question.h"
#include "frontend/windows/main_window.h"
#include "frontend/windows/typing.h"

namespace karst {
namespace {

// A help topic is the error's code plus FIRST_TOPIC, so error 11 leads to 5011; only UNKNOWN_ERROR
// has a topic outside this rule.
constexpr int UNKNOWN_ERROR = 9999, TOPIC_OF_UNKNOWN = 6017, FIRST_TOPIC = 5000;

/// As large as the text needs, up to a size at which it scrolls. Messages point at places in a model's line.
QPlainTextEdit* makeTextField(const QString& text) {
  constexpr int mostColumns = 100, mostLines = 20, margin = 12;
  auto* field = new QPlainTextEdit(text);
  field->setReadOnly(true);
  field->setLineWrapMode(QPlainTextEdit::NoWrap);
  field->setFont(fixedFont());
  const QFontMetrics metrics(field->font());
  const QSize wanted = metrics.size(0, text);
  const QSize most(metrics.averageCharWidth() * mostColumns, metrics.lineSpacing() * mostLines);
  const int scrollBar = field->style()->pixelMetric(QStyle::PM_ScrollBarExtent);
  field->setMinimumWidth(std::min(wanted.width(), most.width()) + 2 * margin);
  // A text of 30 lines gets the height of 20 and scrolls. For a text that is too wide the scroll
  // bar's height is added, or the bar would take room from the last line.
  field->setFixedHeight(std::min(wanted.height(), most.height()) + 2 * margin +
                        (wanted.width() > most.width() ? scrollBar : 0));
  return field;
}

QString textToCopy(int code, const QString& message) {
  const QString line(80, '-');
  // Only the code goes through the format, which pads it to five places; the message is appended,
  // so percent signs in it stay as they are.
  return line + QString::asprintf("\n [Error Code:%5d]\n\n", code) + message + "\n" + line;
}

/// Blanks stay: they put a mark below its place in the line above.
QString withoutEmptyLinesAround(const QString& text) {
  // Here ^ is the start of the whole text, not of a line. Of "\n \n  X\n  ^\n" the two empty lines
  // and the last line break go, while the blanks before X stay.
  static const QRegularExpression around("^([ ]*\n)+|\\s+$");
  // Carriage returns go first, as an empty line that ends in "\r\n" wouldn't match.
  return QString(text).remove('\r').remove(around);
}

}  // namespace

void showErrorMessage(MainWindow* main, int code, const QString& message, const QString& model) {
  const QString text = withoutEmptyLinesAround(message);
  // As a child of the dialog that is open already, this one can be used although the other is
  // modal.
  QWidget* const otherDialog = QApplication::activeModalWidget();
  QDialog dialog(otherDialog ? otherDialog : main);
  dialog.setWindowTitle("KARST Error Message" + (model.isEmpty() ? QString() : " - " + model));
  dialog.setWindowModality(Qt::WindowModal);  // which leaves the manual to be used
  auto* icon = new QLabel;
  const int size = dialog.style()->pixelMetric(QStyle::PM_MessageBoxIconSize);
  icon->setPixmap(dialog.style()->standardIcon(QStyle::SP_MessageBoxWarning).pixmap(size));

  QDialogButtonBox* buttons = makeButtons(dialog, QDialogButtonBox::Ok);
  const auto addButton = [&](const QString& text, auto action) {
    QObject::connect(buttons->addButton(text, QDialogButtonBox::ActionRole), &QPushButton::clicked, &dialog,
                     action);
  };
  addButton("&Explain",
            [&] { main->showHelp(code == UNKNOWN_ERROR ? TOPIC_OF_UNKNOWN : code + FIRST_TOPIC); });
  addButton("&Copy", [&] { QApplication::clipboard()->setText(textToCopy(code, text)); });
  // Offered only during such a calculation, and only while no interrupt has been set.
  if (main->engine().solvesInCalculation() && main->engine().interruptCode() == 0)
    addButton("&Interrupt", [&] {
      // The message closes whatever was answered to the question.
      askToInterrupt(*main);
      dialog.accept();
    });

  auto* layout = new QGridLayout(&dialog);
  layout->setColumnStretch(1, 1);
  layout->addWidget(icon, 0, 0, 2, 1, Qt::AlignTop);
  layout->addWidget(new QLabel(QString("Error Code: %1").arg(code)), 0, 1);
  layout->addWidget(makeTextField(text), 1, 1);
  layout->addWidget(buttons, 2, 0, 1, 2);
  buttons->button(QDialogButtonBox::Ok)->setFocus();
  execWithoutFocus(dialog);
}

}  // namespace karst
