/*
 * Draws the loaded matrix as text, one line for a row and two characters for a column, split into
 * pages as wide as the line length allows. Picture prepares everything in its constructor, and the
 * order counts: orderColumns gives columns their places, orderRows settles the width of the names,
 * and collectCells sorts the nonzeros by row using those places. Writing then goes page by page,
 * each beginning where the one before ended, and the right-hand sides appear on the last.
 * writePicture gets the order of rows and columns from permuteMatrix, unless the model's own is
 * wanted, and turns a failure into a message.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <string>

#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/reports/matrix_order.h"
#include "engine/reports/report_progress.h"
#include "engine/reports/reports.h"
#include "engine/solver/loaded_matrix.h"

namespace karst {
namespace {

// A cell is a sign and a mark. The right part is what rightSide returns: a blank, the relation, a
// sign and a mark.
constexpr std::size_t LEFT_MARGIN = 1, GAP = 2, CELL_WIDTH = 2, RIGHT_PART = 4;
constexpr char NONLINEAR_MARK = '?', GRID_MARK = '\'';

/// A digit, or a letter for the order of magnitude.
char markOf(double value) {
  // The 13 bounds part the sizes into 14 ranges, one for each letter. A bound belongs to the range
  // above it: 10 and 25 give B, 3.5 gives A, 0.5 gives T, and anything below 1e-6 gives Z. Whole
  // numbers from 1 to 9 are shown as themselves.
  constexpr std::array<double, 13> bounds = {1e-6, 1e-5, 1e-4, 1e-3, 1e-2, 1e-1, 1,
                                             10,   100,  1000, 1e4,  1e5,  1e6};
  constexpr std::string_view letters = "ZYXWVUTABCDEFG";
  const double size = std::abs(value);
  if (size >= 1 && size <= 9 && size == std::floor(size)) return static_cast<char>('0' + int(size));
  return letters[std::upper_bound(bounds.begin(), bounds.end(), size) - bounds.begin()];
}

/// The matrix with one character for each nonzero; columns that don't fit side by side follow on further
/// pages.
class Picture {
 public:
  Picture(KSTTYPE& ks, const MatrixPermutation* permutation)
      : ks_(ks),
        matrix_(*ks.objects->matrix),
        lineLength_(integerOption(ks, opt::LINLEN)),
        columnNames_(matrixColumnNames(ks)) {
    orderColumns(permutation);
    orderRows(permutation);
    collectCells();
  }
  void write(ReportProgress& progress);

 private:
  struct Cell {
    int column;
    char mark;
    bool negative;
  };
  struct Page {
    std::size_t first, end;  ///< columns by place
    bool last;
  };

  void orderColumns(const MatrixPermutation* permutation);
  void orderRows(const MatrixPermutation* permutation);
  void collectCells();
  Page pageFrom(std::size_t first) const;
  std::size_t cellsStart() const { return LEFT_MARGIN + nameWidth_ + GAP; }
  void writeHeads(const Page& page);
  std::string rowLine(std::size_t line, const Page& page) const;
  std::string rightSide(int row) const;

  KSTTYPE& ks_;
  const LoadedMatrix& matrix_;
  const std::size_t lineLength_;
  const std::vector<std::string> columnNames_;
  std::vector<int> columns_, placeOf_;  ///< shown columns by place, and back
  std::vector<int> rows_;               ///< shown rows from top to bottom; -1 = the objective
  std::vector<std::string> rowNames_;   ///< of rows_
  std::size_t nameWidth_ = 0;

  std::vector<int> rowStart_;  ///< first cell of row r at r + 1
  std::vector<Cell> cells_;
};

void Picture::orderColumns(const MatrixPermutation* permutation) {
  std::vector<int> order(matrix_.columns);
  std::iota(order.begin(), order.end(), 0);
  if (permutation != nullptr) order = permutation->columnOrder;
  placeOf_.assign(matrix_.columns, -1);
  for (const int column : order) {
    if (column >= ks_.vars.explicitCount) continue;  // one that the model hasn't written
    placeOf_[column] = static_cast<int>(columns_.size());
    columns_.push_back(column);
  }
}

void Picture::orderRows(const MatrixPermutation* permutation) {
  std::vector<int> order(matrix_.rows);
  std::iota(order.begin(), order.end(), 0);
  // The permutation's list of rows is one longer than the matrix has rows, with room for the
  // objective at its end. That entry stays behind, and the objective is put on top as -1.
  if (permutation != nullptr) std::copy_n(permutation->rowOrder.begin(), matrix_.rows, order.begin());
  if (ks_.rows.objectiveRow != 0) order.insert(order.begin(), -1);
  for (const int row : order) {
    const int own = row < 0 || row >= ks_.generated.dummyRow ? generatedRowOf(ks_, row) : 0;
    if (own == 0) continue;  // one that the model hasn't written
    rows_.push_back(row);
    std::string& name = rowNames_.emplace_back(nameOfRow(ks_, own));
    std::erase(name, ' ');
    nameWidth_ = std::max(nameWidth_, name.size());
  }
  // Long names may claim no more than half of the line in this reckoning, which leaves the rest to
  // cells.
  nameWidth_ = std::min(nameWidth_, lineLength_ / 2);
}

void Picture::collectCells() {
  // A counting sort. Row r is counted at r + 2, so that after summing its cells begin at
  // rowStart_[r + 1] and end before rowStart_[r + 2], with the objective as r = -1. If the
  // objective has 2 cells and row 0 has 3, the list begins 0, 2, 5: the objective owns cells 0 and
  // 1, row 0 owns 2 to 4.
  rowStart_.assign(matrix_.rows + 2, 0);
  for (const int column : columns_)
    matrix_.visitColumn(column, [&](int row, double, bool) { ++rowStart_[row + 2]; });
  std::partial_sum(rowStart_.begin(), rowStart_.end(), rowStart_.begin());
  cells_.resize(rowStart_.back());
  // Moving cursors for filling the cells; rowStart_ itself must stay as it is for rowLine.
  std::vector<int> next = rowStart_;
  for (const int column : columns_)
    matrix_.visitColumn(column, [&](int row, double value, bool nonlinear) {
      cells_[next[row + 1]++] = {placeOf_[column], nonlinear ? NONLINEAR_MARK : markOf(value), value < 0};
    });
}

Picture::Page Picture::pageFrom(std::size_t first) const {
  // With lines of 80 and names of 8, cells start at 11 and (80 - 11) / 2 = 34 columns fit. If 30
  // are left, 11 + 60 + 4 = 75 leaves room for the right-hand sides and this is the last page. If
  // just 34 are left, 83 would be too wide, so 32 are taken and a further page follows.
  const std::size_t left = columns_.size() - first;
  std::size_t fitting = std::min((lineLength_ - cellsStart()) / CELL_WIDTH, left);
  bool last = fitting == left;
  if (last && cellsStart() + fitting * CELL_WIDTH + RIGHT_PART > lineLength_) {
    fitting -= 2;  // they follow on the next page, with the right-hand sides
    last = false;
  }
  return {first, first + fitting, last};
}

/// Names from top to bottom, all ending in the last line.
void Picture::writeHeads(const Page& page) {
  // Taken over the columns of all pages, so that the heads have the same height on each. With a
  // longest name of 5, X1 gets three blanks, then X, then 1.
  std::size_t longest = 0;
  for (const int column : columns_) longest = std::max(longest, columnNames_[column].size());
  for (std::size_t left = longest; left > 0; --left) {
    std::string line(1 + cellsStart(), ' ');
    for (std::size_t place = page.first; place < page.end; ++place) {
      const std::string& name = columnNames_[columns_[place]];
      line += left <= name.size() ? name[name.size() - left] : ' ';
      line += ' ';
    }
    writeLine(ks_, line);
  }
  writeBlank(ks_);
}

std::string Picture::rightSide(int row) const {
  if (row < 0) return matrix_.sense > 0 ? " MIN" : " MAX";
  const char type = matrix_.rowType[row];
  const double value = matrix_.rhs[row];
  // A zero is caught here because markOf would show it as Z, like a tiny number.
  return {' ',
          type == 'L'   ? '<'
          : type == 'G' ? '>'
                        : '=',
          value < 0 ? '-' : ' ', value == 0 ? '0' : markOf(value)};
}

std::string Picture::rowLine(std::size_t line, const Page& page) const {
  const std::string& name = rowNames_[line];
  std::string text(LEFT_MARGIN + nameWidth_ - std::min(name.size(), nameWidth_), ' ');
  text += name;
  text += ':';
  const std::size_t firstMark = text.size() + GAP - 1;  // a sign stands before its mark
  text.resize(firstMark + (page.end - page.first) * CELL_WIDTH - 1, ' ');
  // Every third line has grid marks 3 characters apart, the others 6. They are set before the
  // cells, which overwrite them.
  const std::size_t step = (line + 1) % 3 == 0 ? 3 : 6;
  for (std::size_t i = firstMark; i < text.size(); i += step) text[i] = GRID_MARK;

  const int row = rows_[line];
  for (int k = rowStart_[row + 1]; k < rowStart_[row + 2]; ++k) {
    const Cell& cell = cells_[k];
    const auto place = static_cast<std::size_t>(cell.column);
    // The row's cells cover all pages, so those of other pages are passed over.
    if (place < page.first || place >= page.end) continue;
    const std::size_t mark = firstMark + (place - page.first) * CELL_WIDTH;
    text[mark] = cell.mark;
    if (cell.negative) text[mark - 1] = '-';
  }
  return page.last ? text + rightSide(row) : text;
}

void Picture::write(ReportProgress& progress) {
  // Without columns the starting page already counts as the last, and no page is written.
  for (Page page{0, 0, columns_.empty()}; !page.last;) {
    page = pageFrom(page.end);
    writeBlank(ks_);
    writeHeads(page);
    for (std::size_t line = 0; line < rows_.size(); ++line) {
      writeLine(ks_, " " + rowLine(line, page));
      progress.step();
    }
  }
  writeBlank(ks_);
}

}  // namespace

void writePicture(KSTTYPE& ks, MatrixOrder order, int blocks) {
  if (ks.objects->matrix == nullptr) return writeBlank(ks);
  MatrixPermutation permutation;
  if (order != MatrixOrder::Own) {
    runHostEvents(ks);
    const OrderStatus status = permuteMatrix(ks, order, blocks, permutation);
    if (status == OrderStatus::NoMemory) return showMessage(ks, msg::GeneratorOutOfMemory);
    if (status == OrderStatus::LibraryFailed) return showMessage(ks, msg::SolverLibraryFailed);
    if (status == OrderStatus::NoBlocks) return showMessage(ks, msg::NoBlockPartition);
  }
  runHostEvents(ks);
  Picture picture(ks, order == MatrixOrder::Own ? nullptr : &permutation);
  writeStoppable(ks, [&](ReportProgress& progress) { picture.write(progress); });
}

}  // namespace karst
