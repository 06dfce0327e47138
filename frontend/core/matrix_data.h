#pragma once

#include <optional>
#include <string>
#include <vector>

#include "frontend/core/engine_calls.h"

namespace karst {

/// The matrix of the generated model, column by column. Its first row is the objective when there is one.
struct MatrixData {
  std::vector<std::string> columnNames, rowNames;
  std::vector<int> starts;  ///< of each column in the two below, and their end
  std::vector<int> rows;    ///< from 0
  std::vector<bool> isNonlinear;
  std::vector<double> coefficients;
};

/// Nothing when the model has no rows or columns, or after a message of the engine.
std::optional<MatrixData> readMatrix(EngineCalls& engine);

/// The numbers are the engine's.
enum class MatrixOrder { Own, LowerTriangular, Blocks1, Blocks2, RowNames, UserBlocks };

/// In which order rows and columns show the structure of a matrix. The first row, the objective, keeps its
/// place.
struct MatrixArrangement {
  std::vector<int> columns;   ///< the column at each place, from 0
  std::vector<int> rows;      ///< the constraint at each place
  std::vector<int> rowPlace;  ///< of each constraint
  int blocks = 0;             ///< how many were found
};

/// Nothing after a message of the engine. `blocks`: how many to look for. The generated model must be that of
/// the matrix.
std::optional<MatrixArrangement> arrangeMatrix(EngineCalls& engine, MatrixOrder order, int blocks);

}  // namespace karst
