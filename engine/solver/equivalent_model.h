#pragma once

#include <optional>
#include <string>
#include <vector>

#include "engine/solver/loaded_rows.h"
#include "engine/solver/model_lines.h"

// Inside the solver link: the solver library's model becomes model text.

namespace karst {

/// Names that the modelling language takes, no two of them alike.
struct EquivalentNames {
  std::string title, objective;
  std::vector<std::string> columns, rows, cones;
  std::vector<std::string> sets, differentSets;  ///< labels of SOS and CARD sets, and of ALLDIFF sets
  std::vector<std::string> matrices;  ///< of each matrix in @POSD: attribute, its set, the set of its sides
  int patchedColumns = 0, patchedRows = 0;  ///< names that the modelling language would not have taken
};
EquivalentNames readNames(KSTTYPE& ks, int columns, int rows);  ///< those of the solver library's model
EquivalentNames generatedNames(KSTTYPE& ks, int columns,
                               int rows);  ///< those of the model it was loaded with

std::string boundText(double value);  ///< infinity as the modelling language reads it

/// What the rows can't say of the columns: types, bounds, sets. Each routine fills lines of its own.
class ColumnDeclarations {
 public:
  ColumnDeclarations(KSTTYPE& ks, const EquivalentNames& names, ModelLines& lines);

  void writeTypes();
  void writeBounds();
  void writeTypesAndBounds();  ///< of one column after the other
  void writeSemicontinuous();
  void writeSets();
  void writeDifferent();  ///< sets whose members must all differ

 private:
  void putType(std::size_t column);
  void putBounds(std::size_t column);
  void putMember(std::string_view function, const std::string& set, int column);

  KSTTYPE& ks_;
  NBmodel* const model_;
  const EquivalentNames& names_;
  ModelLines& lines_;
  std::string types_;
  std::vector<double> lower_, upper_;
};

enum class EquivalentStatus : int {
  Done = 0,
  NoSystemMemory = 1,
  ModelUnreadable = 2,
  UnsupportedCode = 3,
  LibraryFailed = 6
};
/// Writes the whole model; every failure has been reported. `title`: that of a model which the solver library
/// has derived from the user's own. Without it the model comes from a file: an objective that is 0 then says
/// that there is none, and the user hears of names that had to change.
EquivalentStatus writeEquivalentModel(KSTTYPE& ks, ModelLines& lines,
                                      const std::optional<std::string>& title = {});

}  // namespace karst
