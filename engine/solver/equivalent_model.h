#pragma once

#include <string>
#include <vector>

#include "engine/solver/loaded_rows.h"
#include "engine/solver/model_lines.h"

// Inside the solver link: the solver library's model becomes model text.

namespace karst {

struct EquivalentNames {
  std::string title, objective;
  std::vector<std::string> columns, rows;
  int patchedColumns = 0, patchedRows = 0;  ///< names that the modelling language would not have taken
};
EquivalentNames readNames(KSTTYPE& ks, int columns, int rows);

/// Types, bounds and sets of the columns: what the rows can't say.
void writeDeclarations(KSTTYPE& ks, const std::vector<std::string>& columns, ModelLines& lines);

enum class EquivalentStatus : int {
  Done = 0,
  NoSystemMemory = 1,
  ModelUnreadable = 2,
  UnsupportedCode = 3,
  LibraryFailed = 6
};
/// Writes the whole model; every failure has been reported. `reportPatched`: tell when names had to change.
EquivalentStatus writeEquivalentModel(KSTTYPE& ks, bool reportPatched, ModelLines& lines);

}  // namespace karst
