/*
 * Edits a copy of a solution request: what to list, and whether to show it as text or as a chart
 * with its properties. The constructor fills the fields from the request, and refresh() then
 * enables those that fit the chosen output, chart type and label kinds. OK runs accept(), which
 * checks the chart fields through readChart() if a chart is chosen, and only then writes the
 * answers into request_. A refused field keeps the dialog open and request_ as it was.
 */
#include "frontend/windows/solution_request_dialog.h"

#include <QCheckBox>
#include <QFormLayout>
#include <QGroupBox>
#include <QLineEdit>
#include <QMessageBox>
#include <QRadioButton>
#include <cmath>

#include "frontend/core/number_fields.h"
#include "frontend/windows/dialog_buttons.h"
#include "frontend/windows/main_window.h"
#include "frontend/windows/name_list_box.h"

namespace karst {
namespace {

constexpr int HELP_TOPIC = 2952;

// An infinite bound of either sign shows as "None". readChart() gets the sign back from the field
// it reads: a lower "None" is minus infinity, an upper one plus infinity.
QString boundText(double bound) {
  return std::isinf(bound) ? "None" : QString::number(bound);
}

/// In the order of SolutionRequest::Labels.
QComboBox* makeLabelBox(SolutionRequest::Labels labels) {
  auto* box = new QComboBox;
  box->addItems({"Default", "None", "Set", "User Specified"});
  box->setCurrentIndex(int(labels));
  return box;
}

// Relies on the order of the items: "Default" at 0 and "None" at 1 need no text, "Set" at 2 and
// "User Specified" at 3 do.
bool hasText(const QComboBox& labelBox) {
  return labelBox.currentIndex() >= int(SolutionRequest::Labels::Set);
}

}  // namespace

SolutionRequestDialog::SolutionRequestDialog(MainWindow& main, const SolutionRequest& request,
                                             const Names& names, bool hasCharts)
    : QDialog(&main), request_(request), objects_(new NameListBox(names.objects)), header_(new QLineEdit) {
  setWindowTitle("Solution Report or Chart");
  objects_->setEditText(request.objects.trimmed() == "*" ? "" : request.objects.trimmed());
  objects_->lineEdit()->selectAll();
  header_->setText(request.header);

  auto* layout = new QFormLayout(this);
  layout->addRow("Attribute(s) o&r Row Name(s):", objects_);
  layout->addRow("Header Te&xt:", header_);
  layout->addRow(makeOutputGroup());
  layout->addRow(makeChartGroup(names.sets));
  layout->addRow(makeButtons(*this, QDialogButtonBox::Ok | QDialogButtonBox::Cancel, main, HELP_TOPIC));
  chart_->setEnabled(hasCharts);
  refresh();
}

QWidget* SolutionRequestDialog::makeOutputGroup() {
  text_ = new QRadioButton("Text");
  chart_ = new QRadioButton("Chart");
  (request_.output == SolutionRequest::Output::Text ? text_ : chart_)->setChecked(true);
  nonzeroOnly_ = new QCheckBox("&Nonzero Vars and Binding Rows Only");
  nonzeroOnly_->setChecked(request_.nonzeroOnly);
  // Connected after the choice is set, since refresh() uses chartGroup_ and fields that
  // makeChartGroup() makes later. One button is enough: the two exclude each other, so each switch
  // toggles text_ as well.
  connect(text_, &QRadioButton::toggled, this, &SolutionRequestDialog::refresh);

  auto* group = new QGroupBox("&Type of Output:");
  auto* grid = new QGridLayout(group);
  grid->addWidget(text_, 0, 0);
  grid->addWidget(nonzeroOnly_, 0, 1);
  grid->addWidget(chart_, 1, 0);
  grid->setColumnStretch(1, 1);
  return group;
}

QWidget* SolutionRequestDialog::makeChartGroup(const QStringList& sets) {
  chartType_ = new QComboBox;
  // The count includes the types that are left out, so the item data holds the number of the chart
  // type where the place in the box would not. If the second of three types shows no solutions,
  // items 0 and 1 carry 0 and 2.
  for (int type = 0; const charts::ChartTypeInfo& info : charts::chartTypes()) {
    if (info.showsSolutions) chartType_->addItem(info.keyword, type);
    ++type;
  }
  chartType_->setCurrentIndex(chartType_->findData(int(request_.chart)));
  values_ = new QComboBox;
  // The places are cast to and from SolutionRequest::Values, so the items must keep the order of
  // that type.
  values_->addItems({"Primal", "Dual"});
  values_->setCurrentIndex(int(request_.values));
  bins_ = new QLineEdit(QString::number(request_.bins));
  lower_ = new QLineEdit(boundText(request_.lower));
  upper_ = new QLineEdit(boundText(request_.upper));
  raised_ = new QCheckBox("Use &3D and Shading");
  raised_->setChecked(request_.raised);

  axisLabels_ = makeLabelBox(request_.axisLabels);
  axisLabelText_ = new NameListBox(sets);
  axisLabelText_->setEditText(request_.axisLabelText);
  legend_ = makeLabelBox(request_.legend);
  legendText_ = new NameBox(sets);
  legendText_->setEditText(request_.legendText);
  // Connected once the boxes have their first values: chartGroup_, which refresh() uses, is made
  // only below.
  for (const QComboBox* box : {chartType_, axisLabels_, legend_})
    connect(box, &QComboBox::currentIndexChanged, this, &SolutionRequestDialog::refresh);

  chartGroup_ = new QGroupBox("Chart Properties:");
  auto* grid = new QGridLayout(chartGroup_);
  auto* left = new QFormLayout;
  left->addRow("Chart T&ype:", chartType_);
  left->addRow("&Values:", values_);
  left->addRow("H&isto Bins:", bins_);
  auto* right = new QFormLayout;
  right->addRow("Lower &Bound:", lower_);
  right->addRow("Upper Bound:", upper_);
  right->addRow(raised_);
  auto* labels = new QFormLayout;
  labels->addRow("&Axis Labels:", axisLabels_);
  labels->addRow("Set(s) or User Name(s):", axisLabelText_);
  labels->addRow("&Legend:", legend_);
  labels->addRow("Set or User Name(s):", legendText_);
  grid->addLayout(left, 0, 0);
  grid->addLayout(right, 0, 1);
  grid->addLayout(labels, 1, 0, 1, 2);
  return chartGroup_;
}

void SolutionRequestDialog::refresh() {
  const bool isChart = chart_->isChecked();
  chartGroup_->setEnabled(isChart);
  nonzeroOnly_->setEnabled(!isChart);
  // The tick is taken away, not just greyed, so a chart request is stored without it. Going back
  // to text doesn't bring it back.
  if (isChart) nonzeroOnly_->setChecked(false);
  bins_->setEnabled(chartType_->currentData() == int(charts::ChartType::Histogram));
  axisLabelText_->setEnabled(hasText(*axisLabels_));
  legendText_->setEnabled(hasText(*legend_));
}

void SolutionRequestDialog::accept() {
  if (chart_->isChecked() && !readChart()) return;
  request_.output = chart_->isChecked() ? SolutionRequest::Output::Chart : SolutionRequest::Output::Text;
  // Spaces at the ends go, runs of them shrink to one and letters become capitals: " x   cost " is
  // stored as "X COST".
  request_.objects = objects_->currentText().simplified().toUpper();
  request_.header = header_->text();
  request_.nonzeroOnly = nonzeroOnly_->isChecked();
  QDialog::accept();
}

bool SolutionRequestDialog::readChart() {
  const auto readBound = [](const QLineEdit& field, double none) {
    const bool isNone = field.text().isEmpty() || isNoneText(field.text());
    return isNone ? none : readRealField(field.text());
  };
  const double none = std::numeric_limits<double>::infinity();
  const std::optional<double> lower = readBound(*lower_, -none), upper = readBound(*upper_, none);
  if (!lower) return refuse(*lower_, "Input a number or 'None' for a lower bound.");
  if (!upper) return refuse(*upper_, "Input a number or 'None' for an upper bound.");
  const std::optional<int> bins = readIntegerField(bins_->text());
  if (!bins || *bins < 0)
    return refuse(*bins_, "Input a non-negative integer for bin count.  Input 0 to let Karst decide.");

  // All checks are done before the first assignment, so a refused input leaves no half-changed
  // request_.
  request_.chart = charts::ChartType(chartType_->currentData().toInt());
  request_.values = SolutionRequest::Values(values_->currentIndex());
  request_.lower = *lower;
  request_.upper = *upper;
  request_.bins = *bins;
  request_.raised = raised_->isChecked();
  request_.axisLabels = SolutionRequest::Labels(axisLabels_->currentIndex());
  request_.axisLabelText = axisLabelText_->currentText();
  request_.legend = SolutionRequest::Labels(legend_->currentIndex());
  request_.legendText = legendText_->currentText();
  return true;
}

// The result is false in any case, so that a check can warn and give up in one return. The text is
// selected so that typing replaces it.
bool SolutionRequestDialog::refuse(QLineEdit& field, const QString& message) {
  QMessageBox::warning(this, windowTitle(), message);
  field.setFocus();
  field.selectAll();
  return false;
}

}  // namespace karst
