/*
 * Shows a grid of numbers and texts as a table that can't be edited, and copies its selected rows
 * as text with tabs. The grid moves into a table model, from which both the view and copying read
 * their cells. Columns are measured over many rows at first; later, scrolling widens them where
 * longer cells come into sight.
 */
#include "frontend/windows/grid_window.h"

#include <QAbstractTableModel>
#include <QApplication>
#include <QClipboard>
#include <QHeaderView>
#include <QScrollBar>
#include <QTableView>
#include <QVBoxLayout>

namespace karst {

namespace {

class GridCells : public QAbstractTableModel {
 public:
  GridCells(Grid grid, QObject* parent) : QAbstractTableModel(parent), grid_(std::move(grid)) {}

  int rowCount(const QModelIndex&) const override { return grid_.rows; }
  int columnCount(const QModelIndex&) const override { return int(grid_.heads.size()); }

  QVariant headerData(int section, Qt::Orientation orientation, int role) const override {
    if (role != Qt::DisplayRole) return {};
    return orientation == Qt::Horizontal ? QVariant(grid_.heads[section]) : QVariant(section + 1);
  }

  QVariant data(const QModelIndex& place, int role) const override {
    // The cells lie row after row in one sequence: with 3 columns, row 2 and column 1, both from
    // 0, lead to cell 2 * 3 + 1 = 7.
    const Grid::Cell& cell = grid_.cells[place.row() * grid_.heads.size() + place.column()];
    const double* number = std::get_if<double>(&cell);
    if (role == Qt::TextAlignmentRole)
      return int(Qt::AlignVCenter | (number ? Qt::AlignRight : Qt::AlignLeft));
    if (role != Qt::DisplayRole) return {};
    // Eight significant digits are shown, so 0.1234567891 reads 0.12345679. Copied rows hold the
    // same rounded text.
    return number ? QString::number(*number + 0.0, 'G', 8) : std::get<QString>(cell);  // + 0 turns -0 into 0
  }

 private:
  Grid grid_;
};

}  // namespace

// sizeHintForColumn() is protected in QTableView; widenColumns() needs it from outside.
class GridWindow::Table : public QTableView {
 public:
  using QTableView::QTableView;
  using QTableView::sizeHintForColumn;
};

GridWindow::GridWindow(Grid grid, const QString& objectName)
    : DocumentWindow(WindowKind::Grid), table_(new Table(this)) {
  setWindowTitle(captionOf(kind()) + " - " + objectName);
  table_->setModel(new GridCells(std::move(grid), table_));
  table_->setSelectionBehavior(QAbstractItemView::SelectRows);
  table_->setWordWrap(false);
  table_->setFrameShape(QFrame::NoFrame);
  table_->horizontalHeader()->setResizeContentsPrecision(1000);  // rows that are measured
  table_->resizeColumnsToContents();
  table_->horizontalHeader()->setResizeContentsPrecision(0);  // from now on those in sight
  table_->verticalHeader()->setDefaultSectionSize(table_->fontMetrics().height() + 8);
  auto* layout = new QVBoxLayout(this);
  layout->setContentsMargins(0, 0, 0, 0);
  layout->addWidget(table_);
  setFocusProxy(table_);
  connect(table_->verticalScrollBar(), &QScrollBar::valueChanged, this, &GridWindow::widenColumns);
  // The selection model belongs to the table's model, so this has to come after setModel().
  connect(table_->selectionModel(), &QItemSelectionModel::selectionChanged, this, &GridWindow::stateChanged);
}

// Columns only grow, so they don't jump back and forth while scrolling, and widths that the user
// has enlarged remain.
void GridWindow::widenColumns() const {
  for (int column = 0; column < table_->model()->columnCount(); ++column)
    if (const int width = table_->sizeHintForColumn(column); width > table_->columnWidth(column))
      table_->setColumnWidth(column, width);
}

bool GridWindow::hasSelection() const {
  return table_->selectionModel()->hasSelection();
}

std::optional<bool> GridWindow::canDo(CommandId id) const {
  if (id == CommandId::Copy) return hasSelection();
  if (id == CommandId::SelectAll) return true;
  // No value means that the command is none of this window's own.
  return {};
}

void GridWindow::carryOut(CommandId id) {
  if (id == CommandId::Copy) copy();
  if (id == CommandId::SelectAll) table_->selectAll();
}

// Rows are copied from top to bottom, whatever the order in which they were selected. Without a
// selection this would put an empty text on the clipboard; canDo() therefore allows Copy only with
// one.
void GridWindow::copy() const {
  const QAbstractItemModel& cells = *table_->model();
  QString text;
  for (int row = 0; row < cells.rowCount(); ++row) {
    if (!table_->selectionModel()->isRowSelected(row)) continue;
    for (int column = 0; column < cells.columnCount(); ++column)
      text += (column > 0 ? "\t" : "") + cells.index(row, column).data().toString();
    text += '\n';
  }
  QApplication::clipboard()->setText(text);
}

}  // namespace karst
