/*
 * Runs the options dialog: builds pages of controls from optionPages(), fills them with the
 * engine's options and sends changes back. Three records are kept apart: inForce_ is what was last
 * read from or sent to the engine and what the controls refer to, applied_ is what Cancel returns
 * to, and memory_.saved stands for the written settings. A change the user makes in a control
 * leads to refresh(), which enables the buttons by comparison. OK and Save both go through apply()
 * first and stop there if a field is wrong.
 */
#include "frontend/windows/options_dialog.h"

#include <QDialogButtonBox>
#include <QFormLayout>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QMessageBox>
#include <QPushButton>
#include <QScreen>
#include <QScrollArea>
#include <QStackedWidget>

#include "engine/kernel/message_numbers.h"
#include "frontend/core/engine_thread.h"
#include "frontend/windows/help_requests.h"
#include "frontend/windows/main_window.h"
#include "frontend/windows/option_control.h"

namespace karst {
namespace {

/// Pages are laid out in sixths, so that one, two or three groups share a row.
constexpr int SIXTHS = 6;

void addField(QFormLayout& form, OptionControl& control) {
  const OptionField& field = control.field();
  HelpRequests::setTopic(*control.widget(), FIRST_OPTION_TOPIC + field.option);
  if (field.label.isEmpty() || field.kind == OptionField::Check)
    form.addRow(control.widget());
  else
    form.addRow(field.label, control.widget());
}

/// False after the engine's message about it.
bool writeConfiguration(EngineThread& engine) {
  if (engine.writeSettings()) return true;
  engine.run([](EngineCalls& calls) {
    const int number = msg::CannotSaveOptions;
    ERRMSH(calls.pool, calls.state, &number);
  });
  return false;
}

}  // namespace

OptionsDialog::OptionsDialog(MainWindow& window, OptionsMemory& memory)
    : QDialog(&window),
      window_(window),
      memory_(memory),
      titles_(new QListWidget),
      stack_(new QStackedWidget) {
  setWindowTitle("Karst Options");
  setWindowModality(Qt::WindowModal);  // which leaves the manual to be used
  window.engine().ask([this](EngineCalls& engine) { inForce_.fill(engine); });
  // Cancel without an Apply thus sends back what the engine had when the dialog opened.
  applied_ = inForce_;

  auto* layout = new QGridLayout(this);
  layout->setHorizontalSpacing(12);
  for (const OptionPage& page : optionPages()) {
    titles_->addItem(page.title);
    stack_->addWidget(makePage(stack_->count()));
  }
  titles_->setSpacing(2);
  titles_->setAccessibleName("Pages");
  titles_->setFixedWidth(titles_->sizeHintForColumn(0) + 24);
  // Connected before the row is set, so that the stack turns to the remembered page too.
  connect(titles_, &QListWidget::currentRowChanged, stack_, &QStackedWidget::setCurrentIndex);
  titles_->setCurrentRow(memory.page);
  layout->addWidget(titles_, 0, 0);
  // On a small screen, or in a large font, the pages can be scrolled.
  auto* const view = new QScrollArea;
  view->setFrameShape(QFrame::NoFrame);
  view->setWidgetResizable(true);
  view->setWidget(stack_);
  layout->addWidget(view, 0, 1);
  layout->addWidget(makeButtonRow(), 1, 0, 1, 2);
  constexpr QSize frame(20, 60);  // around a window
  // Puts the full size of the pages in place of the scroll area's own hint. With hints of 500 x
  // 400 for the dialog, 300 x 300 for the area and 600 x 450 for the stack, that makes 800 x 550,
  // cut down where the screen has less.
  resize((sizeHint() - view->sizeHint() + stack_->sizeHint()).boundedTo(screen()->availableSize() - frame));
  // Comes last, because it ends in refresh(), which needs the buttons from makeButtonRow().
  showValues(inForce_);
}

OptionsDialog::~OptionsDialog() {
  memory_.page = titles_->currentRow();
}

QWidget* OptionsDialog::makePage(int page) {
  Controls& controls = pages_.emplace_back();
  auto* widget = new QWidget;
  HelpRequests::setTopic(*widget, optionPages()[page].helpTopic);
  auto* grid = new QGridLayout(widget);
  grid->setContentsMargins(0, 0, 0, 0);
  const std::vector<OptionGroup>& groups = optionPages()[page].groups;
  int row = 0;
  // Each round fills one row with a group and those after it that are marked to stand beside it.
  // If only the second of three groups is marked, the first two get 3 of the 6 columns each,
  // starting at 0 and 3, and the third gets all 6 in the next row.
  for (std::size_t first = 0; first < groups.size(); ++row) {
    std::size_t next = first + 1;
    while (next < groups.size() && groups[next].isBeside) ++next;
    const int width = SIXTHS / int(next - first);
    for (int column = 0; first < next; ++first, column += width)
      grid->addWidget(makeGroup(groups[first], controls), row, column, 1, width);
  }
  for (int column = 0; column < SIXTHS; ++column) grid->setColumnStretch(column, 1);
  // The empty row below takes the spare height, so the groups stay at the top.
  grid->setRowStretch(row, 1);
  return widget;
}

QWidget* OptionsDialog::makeGroup(const OptionGroup& group, Controls& controls) {
  QWidget* frame = group.title.isEmpty() ? new QWidget : new QGroupBox(group.title);
  auto* columns = new QHBoxLayout(frame);
  // Rounded up: 5 fields in 2 columns give (5 + 2 - 1) / 2 = 3, so the first form takes 3 and the
  // second 2. The column count must not be 0.
  const std::size_t perColumn = (group.fields.size() + group.columns - 1) / group.columns;
  QFormLayout* form = nullptr;
  for (std::size_t i = 0; i < group.fields.size(); ++i) {
    if (i % perColumn == 0) columns->addLayout(form = new QFormLayout, 1);
    auto& control = controls.emplace_back(OptionControl::make(group.fields[i], inForce_));
    connect(control.get(), &OptionControl::changed, this, &OptionsDialog::refresh);
    addField(*form, *control);
  }
  return frame;
}

QWidget* OptionsDialog::makeButtonRow() {
  auto* buttons = new QDialogButtonBox(this);  // else Tab skips most of them
  buttons->addButton("&OK", QDialogButtonBox::AcceptRole);
  buttons->addButton("&Cancel", QDialogButtonBox::RejectRole);
  buttons->addButton("&Help", QDialogButtonBox::HelpRole);
  applyButton_ = buttons->addButton("&Apply", QDialogButtonBox::ApplyRole);
  saveButton_ = buttons->addButton("&Save", QDialogButtonBox::ApplyRole);
  defaultButton_ = buttons->addButton("&Default", QDialogButtonBox::ResetRole);

  connect(buttons, &QDialogButtonBox::accepted, this, &OptionsDialog::accept);
  connect(buttons, &QDialogButtonBox::rejected, this, &OptionsDialog::reject);
  connect(buttons, &QDialogButtonBox::helpRequested, this,
          [this] { window_.showHelp(optionPages()[titles_->currentRow()].helpTopic); });
  connect(applyButton_, &QPushButton::clicked, this, &OptionsDialog::apply);
  connect(saveButton_, &QPushButton::clicked, this, &OptionsDialog::save);
  connect(defaultButton_, &QPushButton::clicked, this, &OptionsDialog::restoreDefaults);
  return buttons;
}

// Takes over the pages in order up to the first with a wrong value, sends the result and then
// complains. With the wrong value on page 1, page 0 comes into force while pages 1 and 2 don't.
// When the engine isn't free, it returns false and changes nothing.
bool OptionsDialog::apply() {
  if (!window_.isEngineFree()) return false;
  // Read afresh, so that options without a control here keep what the engine has now.
  window_.engine().ask([this](EngineCalls& engine) { inForce_.fill(engine); });
  OptionControl* wrong = nullptr;
  int page = 0;
  for (; page < int(pages_.size()); ++page) {
    OptionsRecord withPage = inForce_;
    for (const auto& control : pages_[page]) {
      const std::optional<OptionValue> value = control->value();
      if (!value) wrong = control.get();
      if (!value) break;
      withPage.set(control->field().option, *value);
    }
    if (wrong != nullptr) break;
    inForce_ = withPage;
  }
  window_.engine().ask([this](EngineCalls& engine) { inForce_.sendTo(engine); });
  applied_ = inForce_;
  emit applied(inForce_);
  refresh();
  if (wrong != nullptr) complainAbout(*wrong, page);
  return wrong == nullptr;
}

bool OptionsDialog::save() {
  if (!apply()) return false;
  if (!writeConfiguration(window_.engine())) return false;
  // Only after the write, or Save would be disabled although nothing was stored.
  memory_.saved = inForce_;
  refresh();
  return true;
}

// Puts the defaults into the engine at once and shows them. applied_ stays as it was, so Apply is
// offered where they differ and Cancel can undo this.
void OptionsDialog::restoreDefaults() {
  if (!window_.isEngineFree()) return;
  window_.engine().ask([this](EngineCalls& engine) {
    DEFPARAM(engine.state);
    inForce_.fill(engine);
  });
  showValues(inForce_);
}

void OptionsDialog::accept() {
  if (!apply()) return;
  const QString restart = "You must restart Karst to have\nthe new memory limit take affect.";
  const int memoryLimit = inForce_[opt::MXMEMB].integer;
  const int savedLimit = memory_.saved[opt::MXMEMB].integer;
  // With 32 saved and 64 in the field it asks; No closes the dialog with 64 applied but not
  // written, and Cancel keeps it open with 64 applied. With 64 saved as well but another value in
  // memory_.memoryLimit, only the reminder comes.
  if (memoryLimit != savedLimit) {
    const auto answer = QMessageBox::question(this, windowTitle(),
                                              "You will need to save your\noptions and restart Karst to\n"
                                              "have the new memory limit take\naffect.\n\n"
                                              "Save your options now?",
                                              QMessageBox::Yes | QMessageBox::No | QMessageBox::Cancel);
    if (answer == QMessageBox::Cancel) return;
    if (answer == QMessageBox::Yes) {
      if (!save()) return;
      QMessageBox::information(this, windowTitle(), restart);
    }
  } else if (savedLimit != memory_.memoryLimit) {
    QMessageBox::information(this, windowTitle(), restart);
  }
  QDialog::accept();
}

void OptionsDialog::reject() {
  // Undoes restoreDefaults(), which has changed the engine; what Apply has sent stays.
  window_.engine().ask([this](EngineCalls& engine) { applied_.sendTo(engine); });
  QDialog::reject();
}

void OptionsDialog::showValues(const OptionsRecord& options) {
  for (const Controls& controls : pages_)
    for (const auto& control : controls) {
      // Else each control could set off a refresh() while others still show old values; one
      // follows at the end.
      const QSignalBlocker quiet(control.get());
      control->show(options[control->field().option]);
    }
  refresh();
}

void OptionsDialog::refresh() {
  applyButton_->setEnabled(differsFrom(applied_));
  saveButton_->setEnabled(differsFrom(memory_.saved));
  OptionsRecord defaults = inForce_;
  defaults.restoreDefaults();
  defaultButton_->setEnabled(differsFrom(defaults));

  for (const Controls& controls : pages_)
    for (const auto& control : controls) {
      const auto& need = control->field().need;
      if (!need) continue;
      // The option that is needed must have its control on the same page, as no other page is
      // searched.
      const auto other = std::ranges::find_if(
          controls, [&](const auto& candidate) { return candidate->field().option == need->option; });
      const std::optional<OptionValue> value = (*other)->value();
      control->widget()->setEnabled(value && value->integer >= need->atLeast);
    }
}

// A value that can't be read counts as different, so Apply stays enabled and a click on it can
// point to the field.
bool OptionsDialog::differsFrom(const OptionsRecord& options) const {
  const auto differs = [&](const auto& control) {
    const opt::Opt option = control->field().option;
    const std::optional<OptionValue> value = control->value();
    return !value || isOtherValue(inForce_.kindOf(option), options[option], *value);
  };
  return std::ranges::any_of(pages_,
                             [&](const Controls& page) { return std::ranges::any_of(page, differs); });
}

void OptionsDialog::complainAbout(OptionControl& control, int page) {
  const auto select = [&control] {
    control.widget()->setFocus();
    if (auto* edit = control.widget()->findChild<QLineEdit*>()) edit->selectAll();
  };
  // The page comes first, since a field on a hidden one can't take the focus.
  titles_->setCurrentRow(page);
  select();
  QMessageBox::warning(this, windowTitle(), "The selected field contains an invalid value.");
  select();  // the message had the focus
}

}  // namespace karst
