#pragma once

#include <algorithm>
#include <cassert>
#include <span>
#include <vector>

namespace karst {

/// The generated model as the solver library holds it, column after column. Rows and columns count from 0,
/// the objective is row -1.
struct LoadedMatrix {
  int columns = 0;
  int rows = 0;
  int sense = 1;  ///< 1 minimise, -1 maximise
  double constant = 0;
  std::vector<double> costs;
  std::vector<double> lower, upper;
  std::vector<double> rhs;
  std::vector<char> rowType;  ///< L, E, G

  std::vector<int> start;  ///< first linear entry of each column, one more than there are columns
  std::vector<int> row;
  std::vector<double> value;

  std::vector<int> nonlinearStart;  ///< the same for the rows in which a column occurs in another way
  std::vector<int> nonlinearRow;
  std::vector<char> isNonlinear;  ///< of row r at r + 1

  std::span<const int> nonlinearRowsOf(int column) const {
    return {nonlinearRow.data() + nonlinearStart[column],
            static_cast<std::size_t>(nonlinearStart[column + 1] - nonlinearStart[column])};
  }

  /// Calls visit(row, coefficient, nonlinear) for each row that the column occurs in, the objective first. A
  /// row in which it occurs nonlinearly comes once, with coefficient 0.
  template <class Visit>
  void visitColumn(int column, Visit visit) const {
    const std::span<const int> nonlinear = nonlinearRowsOf(column);
    assert(std::ranges::is_sorted(nonlinear));
    const bool inObjective = !nonlinear.empty() && nonlinear.front() < 0;
    if (costs[column] != 0 && !inObjective) visit(-1, costs[column], false);
    for (const int r : nonlinear) visit(r, 0.0, true);
    for (int k = start[column]; k < start[column + 1]; ++k)
      if (value[k] != 0 && !std::binary_search(nonlinear.begin(), nonlinear.end(), row[k]))
        visit(row[k], value[k], false);
  }
};

}  // namespace karst
