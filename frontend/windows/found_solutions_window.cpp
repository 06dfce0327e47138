/*
 * Lists the solutions that the engine holds for a solved model, to view some of them or make one
 * the current solution. Most work goes to ModelRuns as two functions: one is given the engine, the
 * other uses its results in the window, and both share them through a shared pointer because the
 * calling method may have returned by then. The window keeps a copy of what it shows and compares
 * it with the engine's solutions before acting on it. Models solved in the meantime wait in a list
 * until the window is hidden.
 */
#include "frontend/windows/found_solutions_window.h"

#include <QComboBox>
#include <QFormLayout>
#include <QHideEvent>
#include <QLabel>
#include <QListWidget>
#include <QMessageBox>
#include <QPushButton>

#include "frontend/core/engine_output.h"
#include "frontend/core/engine_thread.h"
#include "frontend/core/model_names.h"
#include "frontend/windows/dialog_buttons.h"
#include "frontend/windows/fixed_font.h"
#include "frontend/windows/main_window.h"
#include "frontend/windows/model_runs.h"
#include "frontend/windows/name_list_box.h"
#include "frontend/windows/solution_reports.h"
#include "frontend/windows/text_window.h"
#include "frontend/windows/typing.h"

namespace karst {
namespace {

constexpr int BEST_SOLUTION = 1;

/// The engine holds others by now.
bool isOutdated(EngineCalls& engine, const FoundSolutions& shown) {
  // Only the objective values are compared, without a tradeoff variable. Another solve that yields
  // exactly the same values counts as unchanged.
  return FoundSolutions(engine, {}).objectives != shown.objectives;
}

}  // namespace

FoundSolutionsWindow::FoundSolutionsWindow(MainWindow& main, ModelRuns& runs, SolutionReports& reports)
    : QDialog(&main),
      main_(main),
      runs_(runs),
      reports_(reports),
      tradeoff_(new NameBox),
      list_(new QListWidget) {
  setWindowTitle("K-Best Solution Selection");
  const QFont font = fixedFont();
  auto* heading = new QLabel(" Solution  Objective      Tradeoff");
  heading->setFont(font);
  heading->setIndent(list_->frameWidth());
  list_->setFont(font);
  // Viewing takes several solutions, selecting just one; refresh() sets the buttons accordingly.
  list_->setSelectionMode(QAbstractItemView::ExtendedSelection);
  list_->setMinimumWidth(QFontMetrics(font).averageCharWidth() * 44);

  QDialogButtonBox* buttons = makeButtons(*this, QDialogButtonBox::Cancel);
  select_ = buttons->addButton("&Select", QDialogButtonBox::ActionRole);
  select_->setDefault(true);
  view_ = buttons->addButton("&View", QDialogButtonBox::ActionRole);

  auto* layout = new QFormLayout(this);
  layout->addRow("&Tradeoff Variable:", tradeoff_);
  layout->addRow(new QLabel("Candidate Solutions:"));
  layout->addRow(heading);
  layout->addRow(list_);
  layout->addRow(buttons);

  connect(tradeoff_, &QComboBox::editTextChanged, this, &FoundSolutionsWindow::showSolutions);
  connect(list_, &QListWidget::itemSelectionChanged, this, &FoundSolutionsWindow::refresh);
  connect(select_, &QPushButton::clicked, this, &FoundSolutionsWindow::select);
  connect(view_, &QPushButton::clicked, this, &FoundSolutionsWindow::view);
  // Queued, so that the run is posted first and the engine answers after it.
  connect(&runs, &ModelRuns::started, this, &FoundSolutionsWindow::checkAfterRun, Qt::QueuedConnection);
}

/// Another solve of the model replaces the solutions; a dry run doesn't.
void FoundSolutionsWindow::checkAfterRun() {
  if (!isVisible() || !model_) return;
  const auto isOld = std::make_shared<bool>(false);
  // The engine's function gets its own copy of the shown solutions and doesn't touch the window.
  runs_.runOnLoadedModel(
      *model_, [isOld, shown = shown_](EngineCalls& engine) { *isOld = isOutdated(engine, shown); },
      [this, isOld] {
        if (*isOld) hide();
      });
}

/// A model that has waited for the engine doesn't replace solutions from which nobody has chosen yet.
void FoundSolutionsWindow::open() {
  TextWindow* const solved = runs_.lastModel();
  // A hidden window, or one that shows this same model, is filled right away. Otherwise the model
  // joins the waiting ones, once at most.
  if (!isVisible() || model_ == nullptr || model_ == solved) return openFor(solved);
  if (solved != nullptr && !next_.contains(solved)) next_ += solved;
}

void FoundSolutionsWindow::hideEvent(QHideEvent* event) {
  QDialog::hideEvent(event);
  // Spontaneous events come from the window system, for example on minimizing, and don't end the
  // choice. The call is queued so that hiding is over before the window may be shown again.
  if (!event->spontaneous())
    QMetaObject::invokeMethod(this, &FoundSolutionsWindow::openNext, Qt::QueuedConnection);
}

void FoundSolutionsWindow::openNext() {
  // Pointers to windows closed while they waited have become null.
  next_.removeAll(nullptr);
  // Each hiding lets one model in; the others wait for the next.
  if (!next_.isEmpty() && !isVisible() && main_.isVisible()) openFor(next_.takeFirst());
}

void FoundSolutionsWindow::openFor(TextWindow* model) {
  model_ = model;
  if (model_ == nullptr) return;
  setWindowTitle("K-Best Solution Selection - " + model_->name());
  // The summaries may have opened the command window over it.
  if (model_ == runs_.runningModel() && !Typing::instance().isGoingOn()) main_.activate(model_);
  const auto names = std::make_shared<QStringList>();
  runs_.runOnLoadedModel(
      *model_,
      [names](EngineCalls& engine) {
        *names = namesOfDecidedVariables(engine);
        names->sort();
      },
      [this, names] {
        showVariables(*names);
        show();
        raise();
      });
}

/// The variable of the last time stays if the model still has it.
void FoundSolutionsWindow::showVariables(const QStringList& names) {
  const QString last = tradeoff_->currentText();
  {
    // Both calls below can change the text of the box, and each change would ask the engine for
    // solutions. With signals blocked, this happens once, at the end.
    const QSignalBlocker quiet(tradeoff_);
    tradeoff_->setNames(names);
    // For a variable that is gone, indexOf() gives -1, which max() turns into 0, the first name.
    tradeoff_->setCurrentIndex(std::max(int(names.indexOf(last.toUpper())), 0));
  }
  isNew_ = true;
  showSolutions();
}

void FoundSolutionsWindow::showSolutions() {
  if (model_ == nullptr) return;
  // If the engine can't be asked now, the whole method runs again later and then reads the
  // variable anew. isNew_ is still set in that case, as it is reset only further down.
  if (!runs_.ask(*model_, [&](EngineCalls& engine) { shown_ = {engine, tradeoff_->currentText()}; }))
    return main_.engine().whenFree([this] { showSolutions(); });
  // Clearing the list drops the selection, so it is kept by number, and numbers beyond the new
  // list are left out. With 2 and 5 selected and three solutions now, only 2 is selected again.
  const std::vector<int> selected = selectedNumbers();
  list_->clear();
  for (int i = 0; i < shown_.count(); ++i) list_->addItem(shown_.line(i));
  for (const int number : selected)
    if (number <= list_->count()) list_->item(number - 1)->setSelected(true);
  refresh();
  // The first row is marked only for newly opened solutions. A change of the tradeoff variable
  // leaves selection and focus alone.
  if (!std::exchange(isNew_, false)) return;
  list_->setCurrentRow(0);
  list_->setFocus();
}

void FoundSolutionsWindow::refresh() {
  const auto selected = list_->selectedItems().size();
  select_->setEnabled(selected == 1);
  view_->setEnabled(selected >= 1);
}

std::vector<int> FoundSolutionsWindow::selectedNumbers() const {
  std::vector<int> numbers;
  for (int row = 0; row < list_->count(); ++row)
    if (list_->item(row)->isSelected()) numbers.push_back(row + 1);
  return numbers;
}

TextWindow* FoundSolutionsWindow::model() {
  if (!main_.isEngineFree()) return nullptr;
  bool isOld = false;
  // The solutions may have been replaced since they were listed, and a number would then mean
  // another one.
  if (model_) runs_.ask(*model_, [&](EngineCalls& engine) { isOld = isOutdated(engine, shown_); });
  if (model_ && !isOld) return model_;
  QMessageBox::information(this, windowTitle(),
                           isOld ? "Another solve has replaced these solutions."
                                 : "The model of these solutions has been closed.");
  hide();
  return nullptr;
}

void FoundSolutionsWindow::select() {
  TextWindow* model = this->model();
  if (!model) return;
  main_.activate(model);
  struct Outcome {
    bool isRestored = false, isTold = false;
    QString report;
  };
  const auto outcome = std::make_shared<Outcome>();
  // front() needs a selected row, which holds because the button is enabled for exactly one.
  runs_.runOnLoadedModel(
      *model,
      [outcome, number = selectedNumbers().front()](EngineCalls& engine) {
        outcome->isRestored = restoreSolution(engine, number, outcome->isTold);
        if (!outcome->isRestored) return;
        // While this object lives, it collects the engine's output, so the text that ENDRUN writes
        // becomes the report.
        const EngineOutput::Capture capture(engine.output);
        ENDRUN(engine.pool, engine.state);
        outcome->report = QString::fromStdString(capture.text());
      },
      [this, outcome, name = model->name()] {
        // isTold says that restoreSolution() has already reported the failure, which would
        // otherwise be shown twice.
        if (!outcome->isRestored && !outcome->isTold) main_.showError(FrontEndError::Other);
        if (!outcome->isRestored) return;
        runs_.showReport(WindowKind::SolutionReport, name, outcome->report);
        hide();
      });
}

void FoundSolutionsWindow::view() {
  TextWindow* model = this->model();
  if (!model) return;
  reports_.ask(*model, selectedNumbers(), [this] {
    // The model may have been closed before the reports were done. If not, solution 1 becomes the
    // engine's current one again, whichever were viewed.
    if (model_ == nullptr) return;
    runs_.runOnLoadedModel(*model_, [](EngineCalls& engine) {
      bool isTold = false;
      restoreSolution(engine, BEST_SOLUTION, isTold);
    });
  });
}

}  // namespace karst
