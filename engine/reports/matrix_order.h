#pragma once

#include <string>
#include <vector>

#include "engine/reports/reports.h"

namespace karst {

// The loaded model as pictures of its matrix show it: names, and orders that make its structure visible.

enum class OrderStatus : int { Found = 0, NoMemory = 1, LibraryFailed = 2, NoBlocks = 3 };

/// Columns and rows count from 0, without the objective. Positions are the inverses of the orders. The lists
/// of rows have room for the objective at their end, since hosts copy so many entries.
struct MatrixPermutation {
  int blocks = 0;  ///< without what links them
  std::vector<int> columnOrder, rowOrder, columnPositions, rowPositions;
};
/// `blocks`: how many to look for.
OrderStatus permuteMatrix(KSTTYPE& ks, MatrixOrder order, int blocks, MatrixPermutation& permutation);

/// Names without blanks, of all columns, or of all rows that the model has written: the objective first, with
/// an empty name when there is none.
std::vector<std::string> matrixColumnNames(KSTTYPE& ks);
std::vector<std::string> matrixRowNames(KSTTYPE& ks);

}  // namespace karst
