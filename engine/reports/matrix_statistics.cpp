/*
 * Counts what the loaded matrix holds and prints it as a short block of text. The constructor does
 * the counting, first over the rows and then column by column, and write() turns the totals into
 * lines, with a shorter or longer form depending on whether anything is nonlinear. The bound on
 * generalized upper bound rows needs the crossings of all columns, so it is worked out only when
 * its line is written.
 */
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <string>
#include <vector>

#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/reports/reports.h"
#include "engine/solver/loaded_matrix.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

/// What the STATS command tells of the generated matrix. Rows count the objective; a dummy row or column
/// doesn't count.
class MatrixStatistics {
 public:
  // A dummy row comes first and a dummy column last, so rows are counted from firstRow_ and
  // columns up to columns_. A matrix of 10 rows with a dummy gives 10 - 1 + 1 = 10: nine real rows
  // and the objective.
  explicit MatrixStatistics(KSTTYPE& ks)
      : ks_(ks),
        matrix_(*ks.objects->matrix),
        firstRow_(ks.generated.dummyRow),
        rows_(matrix_.rows - firstRow_ + 1),
        columns_(matrix_.columns - ks.generated.dummyRow),
        hasObjective_(ks.rows.objectiveRow != 0),
        crossings_(matrix_.rows + 1, 0) {
    countRows();
    for (int column = 0; column < columns_; ++column) countColumn(column);
  }
  void write();

 private:
  void countRows();
  void countColumn(int column);
  int upperBoundRows();
  void writeSizes(bool linear);

  KSTTYPE& ks_;
  const LoadedMatrix& matrix_;
  const int firstRow_, rows_, columns_;
  const bool hasObjective_;

  int less_ = 0, equal_ = 0, greater_ = 0;
  int nonlinearRows_ = 0, nonlinearColumns_ = 0;
  bool nonlinearObjective_ = false;
  std::int64_t nonzeros_ = 0;  ///< with right-hand sides
  int inConstraints_ = 0, units_ = 0, singles_ = 0;

  // A generalized upper bound row shares no column with another one.
  std::vector<std::int64_t> crossings_;  ///< of each row with others
  std::int64_t allCrossings_ = 0;
};

void MatrixStatistics::countRows() {
  nonlinearObjective_ = matrix_.isNonlinear[0] != 0;
  // The objective's entry is among those counted, so write() takes it off again for the number of
  // nonlinear constraints.
  nonlinearRows_ = static_cast<int>(std::ranges::count(matrix_.isNonlinear, 1));
  // The objective's constant counts as its right-hand side.
  nonzeros_ = matrix_.constant != 0;
  for (int row = firstRow_; row < matrix_.rows; ++row) {
    const char type = matrix_.rowType[row];
    ++(type == 'L' ? less_ : type == 'G' ? greater_ : equal_);
    nonzeros_ += matrix_.rhs[row] != 0;
  }
}

void MatrixStatistics::countColumn(int column) {
  constexpr int mostCounted = 8;
  int entries = 0, linear = 0;
  bool nonlinear = false;
  matrix_.visitColumn(column, [&](int row, double coefficient, bool inFunction) {
    ++entries;
    nonlinear = nonlinear || inFunction;
    // Entries of the objective and those within functions count as nonzeros of the column, but not
    // as constraint coefficients.
    if (inFunction || row < 0) return;
    ++linear;
    units_ += std::abs(coefficient) == 1;
  });
  nonzeros_ += entries;
  singles_ += entries <= 1;
  nonlinearColumns_ += nonlinear;
  inConstraints_ += linear;
  if (linear < 2) return;
  // A column stops linking rows when all but one of its rows are gone, so the total takes the
  // weight linear - 1 times. With 3 entries the weight is 2: each row gets 2 and the total 4,
  // which two removals use up. With 12 entries the weight is held at 8 and the total grows by 88.
  const int weight = std::min(linear - 1, mostCounted);
  allCrossings_ += std::int64_t{linear - 1} * weight;
  matrix_.visitColumn(column, [&](int row, double, bool inFunction) {
    if (!inFunction && row >= 0) crossings_[row] += weight;
  });
}

/// At most so many rows can be generalized upper bounds: those left when the rows with the most crossings are
/// gone.
int MatrixStatistics::upperBoundRows() {
  // Sorting puts the busiest rows in front and loses which row a number belongs to, so nothing may
  // count by row afterwards. Three rows sharing one column have 2, 2, 2 and a total of 4: two rows
  // go, and 1 is left.
  std::sort(crossings_.begin(), crossings_.end(), std::greater<>());
  int left = rows_ - 1;
  for (std::int64_t crossings = allCrossings_; crossings > 0 && left > 0; --left)
    crossings -= crossings_[rows_ - 1 - left];
  return left;
}

void MatrixStatistics::writeSizes(bool linear) {
  int binary = 0;
  NBgetInfo(ks_.objects->solverModel, NB_INFO_BINARIES, &binary);
  // In a linear model the objective's row is left out of the count when there is no objective.
  writeLine(ks_, "  Rows=" + integerField(rows_ - (linear && !hasObjective_), 8) +
                     " Vars=" + integerField(columns_, 8) + (linear ? "  ( all are linear)" : ""));
  writeLine(ks_, "  Integer vars=" + integerField(ks_.generated.integers, 8) +
                     " Binary vars=" + integerField(binary, 8));
}

void MatrixStatistics::write() {
  const bool linear = nonlinearRows_ == 0 && nonlinearColumns_ == 0;
  const auto field = [](std::string_view label, std::int64_t number, int width = 8) {
    return std::string(label) + integerField(number, width);
  };
  if (linear) writeBlank(ks_);
  writeSizes(linear);
  if (!linear)
    writeLine(ks_, field("  Nonl rows=", nonlinearRows_) + field(" Nonl vars=", nonlinearColumns_) +
                       field(" Nonl constraints=", nonlinearRows_ - nonlinearObjective_));

  // Since the nonzeros include the right-hand sides, these count as one more column: 20 nonzeros
  // in 5 rows and 7 columns give 20 / (5 * 8) = 0.5.
  const double density = static_cast<double>(nonzeros_) / (double(rows_) * (columns_ + 1));
  std::string nonzeros = field("  Nonzeros=", nonzeros_, 9) +
                         field(linear ? " Const nonz=" : " Constraint nonz=", inConstraints_, 9);
  if (linear) nonzeros += field("(", units_, 9) + " are +- 1)";
  writeLine(ks_, nonzeros + " Density=" + fixedField(density, linear ? 6 : 5, 3));

  const CoefficientRange range = scanCoefficients(ks_, false);
  writeLine(ks_, "  Smallest and largest elements in abs value= " + generalField(range.smallest.size, 14, 6) +
                     " " + generalField(range.largest.size, 14, 6));

  const std::string objective = !hasObjective_ ? "N/A" : matrix_.sense > 0 ? "MIN" : "MAX";
  const std::string relations =
      field("  No. < :", less_) + field(" No. =:", equal_) + field(" No. > :", greater_);
  if (linear) {
    writeLine(ks_, relations + " Obj= " + objective + field(", GUBs <=", upperBoundRows()));
    writeLine(ks_, field("  Single cols=", singles_));
  } else {
    writeLine(ks_, relations + ", Obj= " + objective + field(" Single cols=", singles_));
  }
  if (ks_.generated.semidefiniteRows > 0)
    writeLine(ks_, field("  No. posd= ", ks_.generated.semidefiniteRows));
  writeBlank(ks_);
}

}  // namespace

void writeStatistics(KSTTYPE& ks) {
  if (ks.objects->matrix == nullptr) return showMessage(ks, msg::NotSolved);
  constexpr int longestLine = 80;
  // The lines of the block are laid out for this width, so a shorter line length is raised while
  // they are written.
  const Restore uncut(integerOption(ks, opt::LINLEN), std::max(integerOption(ks, opt::LINLEN), longestLine));
  MatrixStatistics(ks).write();
  showOutput();
}

}  // namespace karst
