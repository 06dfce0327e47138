#include "frontend/windows/grid_window.h"

#include <QAbstractTableModel>
#include <QHeaderView>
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
    const Grid::Cell& cell = grid_.cells[place.row() * grid_.heads.size() + place.column()];
    const double* number = std::get_if<double>(&cell);
    if (role == Qt::TextAlignmentRole)
      return int(Qt::AlignVCenter | (number ? Qt::AlignRight : Qt::AlignLeft));
    if (role != Qt::DisplayRole) return {};
    return number ? QString::number(*number + 0.0, 'G', 8) : std::get<QString>(cell);  // + 0 turns -0 into 0
  }

 private:
  Grid grid_;
};

}  // namespace

GridWindow::GridWindow(Grid grid, const QString& objectName) : DocumentWindow(WindowKind::Grid) {
  setWindowTitle(captionOf(kind()) + " - " + objectName);
  auto* table = new QTableView(this);
  table->setModel(new GridCells(std::move(grid), table));
  table->setSelectionBehavior(QAbstractItemView::SelectRows);
  table->setWordWrap(false);
  table->setFrameShape(QFrame::NoFrame);
  table->horizontalHeader()->setResizeContentsPrecision(1000);  // rows that are measured
  table->resizeColumnsToContents();
  table->verticalHeader()->setDefaultSectionSize(table->fontMetrics().height() + 8);
  auto* layout = new QVBoxLayout(this);
  layout->setContentsMargins(0, 0, 0, 0);
  layout->addWidget(table);
  setFocusProxy(table);
}

}  // namespace karst
