/*
 * Shows the figures of the solver, with a button to interrupt it. Two timers drive the window:
 * timer_ runs while it is shown and lets showNews() fetch new figures, and delay_ runs while the
 * engine works and lets countWork() open the window if the run lasts. makeGroup() makes the labels
 * and notes in fields_ which function fills each, so showNews() can treat them all alike.
 * openedItself_ marks a window that came up by itself and may go away when the run ends.
 */
#include "frontend/windows/status_window.h"

#include <QApplication>
#include <QFormLayout>
#include <QGroupBox>
#include <QLabel>
#include <QPushButton>
#include <QSpinBox>
#include <utility>

#include "frontend/core/engine_thread.h"
#include "frontend/windows/dialog_buttons.h"
#include "frontend/windows/help_requests.h"
#include "frontend/windows/interrupt_question.h"
#include "frontend/windows/main_window.h"

namespace karst {
namespace {

constexpr int HELP_TOPIC = 3133;
constexpr int MOST_SECONDS_BETWEEN = 1'000'000;
// LOOK is the period of both timers, and also what each counted look adds to worked_.
constexpr std::chrono::milliseconds LOOK{100}, PATIENCE{1000};

// The result holds its own copy of the argument, as fields_ keeps it long after this call.
auto counter(StatusFigures::Counter which) {
  return [which](const StatusFigures& figures) { return figureText(figures.counters[which]); };
}

}  // namespace

StatusWindow::StatusWindow(MainWindow& main, SolverStatus& status) : QDialog(&main), status_(status) {
  // The window may open by itself while somebody types elsewhere, so it must not take the keyboard
  // focus.
  setAttribute(Qt::WA_ShowWithoutActivating);
  using F = StatusFigures;
  auto* grid = new QGridLayout(this);
  grid->addWidget(
      makeGroup("Solver Status", {{"Model Class:", modelClassText},
                                  {"State:", [](const F& f) { return stateText(f.state); }},
                                  {"Objective:", [](const F& f) { return figureText(f.objective); }},
                                  {"Infeasibility:", [](const F& f) { return figureText(f.infeasibility); }},
                                  {"Iterations:", [](const F& f) { return figureText(f.iterations); }}}),
      0, 0, 2, 1);
  grid->addWidget(makeGroup("Extended Solver Status",
                            {{"Solver Type:", [](const F& f) { return solverTypeText(f.solverType); }},
                             {"Best Obj:", [](const F& f) { return figureText(f.best); }},
                             {"Obj Bound:", [](const F& f) { return figureText(f.bound); }},
                             {"Steps:", [](const F& f) { return figureText(f.steps); }},
                             {"Active:", [](const F& f) { return figureText(f.active); }}}),
                  2, 0, 2, 1);
  grid->addWidget(makeGroup("Variables", {{"Total:", counter(F::Variables)},
                                          {"Nonlinear:", counter(F::NonlinearVariables)},
                                          {"Integers:", counter(F::Integers)}}),
                  0, 1);
  grid->addWidget(makeGroup("Constraints", {{"Total:", counter(F::Constraints)},
                                            {"Nonlinear:", counter(F::NonlinearConstraints)}}),
                  1, 1);
  grid->addWidget(makeGroup("Nonzeros", {{"Total:", counter(F::Nonzeros)},
                                         {"Nonlinear:", counter(F::NonlinearNonzeros)}}),
                  2, 1);
  grid->addWidget(
      makeGroup("", {{"Generator Memory Used (K)", [](const F& f) { return figureText(f.kilobytes); }},
                     {"Elapsed Runtime (hh:mm:ss)", [](const F& f) { return clockText(f.seconds); }}}),
      3, 1);

  auto* interval = new QSpinBox;
  interval->setRange(0, MOST_SECONDS_BETWEEN);
  interval->setValue(int(status.updateInterval().count()));
  interval->setSuffix(" s");
  connect(interval, &QSpinBox::valueChanged, this,
          [this](int seconds) { status_.setUpdateInterval(std::chrono::seconds(seconds)); });
  auto* intervalRow = new QFormLayout;
  intervalRow->addRow("&Update Interval:", interval);

  QDialogButtonBox* buttons = makeButtons(*this, QDialogButtonBox::Close);
  HelpRequests::setTopic(*this, HELP_TOPIC);
  interrupt_ = buttons->addButton("&Interrupt Solver", QDialogButtonBox::ActionRole);
  // Qt makes push buttons in a dialog auto-default, so otherwise Enter in the interval field could
  // press this one.
  interrupt_->setAutoDefault(false);
  connect(interrupt_, &QPushButton::clicked, this, [&main] { askToInterrupt(main); });

  grid->addLayout(intervalRow, 4, 0);
  grid->addWidget(buttons, 4, 1);
  connect(&timer_, &QTimer::timeout, this, &StatusWindow::showNews);
  connect(&delay_, &QTimer::timeout, this, [this, &main] { countWork(main.engine()); });
}

/// The solves of one calculation are one run.
void StatusWindow::showIfRunLasts() {
  // A later solve of the same run must not set the count back to zero.
  if (delay_.isActive()) return;
  worked_ = {};
  delay_.start(LOOK);
}

void StatusWindow::countWork(const EngineThread& engine) {
  if (!engine.isAtWork()) {
    delay_.stop();
    // The report says the same, and on a small screen it would lie below this window.
    if (openedItself_ && !isActiveWindow()) hide();
    return;
  }
  // While a question is open the run waits for its answer, and this window would lie over it.
  if (worked_ > PATIENCE || QApplication::activeModalWidget() != nullptr) return;
  // Up to one second any work of the engine counts, but the step past it needs a solve in
  // progress. Ten looks bring worked_ to 1000 ms; the eleventh, or the first later one that finds
  // the engine solving, makes it 1100 ms, and the window opens.
  if (worked_ < PATIENCE || engine.isSolving()) worked_ += LOOK;
  // If the window is open already, openedItself_ stays as it was, so one that was opened by other
  // means doesn't vanish at the end of the run.
  if (worked_ <= PATIENCE || isVisible()) return;
  openedItself_ = true;
  show();  // once a run: if the user closes it, it stays closed
}

QWidget* StatusWindow::makeGroup(const QString& title, const std::vector<std::pair<QString, Text>>& fields) {
  auto* group = new QGroupBox(title);
  auto* form = new QFormLayout(group);
  for (const auto& [name, text] : fields) {
    auto* label = new QLabel;
    label->setAlignment(Qt::AlignRight);
    label->setMinimumWidth(fontMetrics().horizontalAdvance("-1.23457e+100"));
    label->setTextInteractionFlags(Qt::TextSelectableByMouse);
    form->addRow(name, label);
    fields_.push_back({label, text});
  }
  return group;
}

void StatusWindow::showEvent(QShowEvent* event) {
  showNews();
  timer_.start(LOOK);
  QDialog::showEvent(event);
  // Only the first showing picks a place; later ones leave the window where it was.
  if (!std::exchange(hasPlace_, true)) moveAside();
}

void StatusWindow::moveAside() {
  constexpr int margin = 24;
  const QRect frame = parentWidget()->geometry();
  move(frame.right() - width() - margin, frame.bottom() - height() - 2 * margin);
}

void StatusWindow::hideEvent(QHideEvent* event) {
  timer_.stop();
  // Reset at each hiding, whatever the cause, so that countWork() doesn't hide a window that is
  // later opened by other means.
  openedItself_ = false;
  QDialog::hideEvent(event);
}

void StatusWindow::showNews() {
  const std::optional<StatusFigures> figures = status_.news();
  // Without news the labels, the button and the title keep what they show.
  if (!figures) return;
  for (const Field& field : fields_) field.label->setText(field.text(*figures));
  interrupt_->setEnabled(status_.isInterruptible());
  const QString model = status_.modelName();
  setWindowTitle("Karst 18.0 Solver Status" + (model.isEmpty() ? "" : " [" + model + "]"));
}

}  // namespace karst
