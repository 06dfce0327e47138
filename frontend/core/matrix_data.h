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

}  // namespace karst
