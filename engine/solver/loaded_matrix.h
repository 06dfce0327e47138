#pragma once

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

  std::span<const int> nonlinearRowsOf(int column) const {
    return {nonlinearRow.data() + nonlinearStart[column],
            static_cast<std::size_t>(nonlinearStart[column + 1] - nonlinearStart[column])};
  }
};

}  // namespace karst
