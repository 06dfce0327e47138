#pragma once

#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/kernel/message_numbers.h"
#include "engine/kernel/state.h"
#include "engine/solver/model_lines.h"

struct NBmodel;

namespace karst {

/// Why text can't be made of the solver library's model; the message's arguments are in the record.
struct LoadedModelFault {
  int message;
};
/// Throws when a call of the solver library has failed.
void requireLibrary(KSTTYPE& ks, int code, std::string_view routine, int message = msg::SolverLibraryFailed);

/// The rows of the solver library's model as statements of the modelling language. Rows and columns count
/// from 0; the objective is row -1. Random variables are columns behind all others.
class LoadedRows {
 public:
  using ColumnName = std::function<std::string(int)>;

  LoadedRows(KSTTYPE& ks, ColumnName nameOf);
  int columns() const { return columns_; }
  int rows() const { return rows_; }
  bool hasObjective();  ///< one that isn't 0 everywhere
  /// Adds the statement, on lines of its own.
  void write(ModelLines& lines, int row, std::string_view name);
  /// A cone, as the quadratic row that its members keep.
  void writeCone(ModelLines& lines, int cone, std::string_view name);
  /// Whether the row says that a matrix is semidefinite.
  bool isMatrix(int row);
  /// Such a matrix with a set of its own. `names`: of the attribute, its set, the set of its sides.
  void writeMatrix(ModelLines& lines, int row, std::span<const std::string> names);
  /// Lists constants and code of all rows that have some.
  void traceCode();

 private:
  struct Term {
    double coefficient;
    int column, other;  ///< other: -1 = a linear term
  };
  struct Row {
    char type = '\0';  ///< L, E, G; NUL for the objective
    bool coded = false;
    double constant = 0;  ///< right-hand side, or what an objective adds
    std::vector<Term> terms;
  };

  void readCode();
  Row read(int row);
  Row readObjective();
  Row readLinear(int row);
  /// The solver library's matrix doesn't show such a row as it is.
  bool hasRandomVariables(int row) const;
  void addQuadraticTerms(int row, std::vector<Term>& terms);
  void putCode(ModelLines& lines, int row, std::string_view relation);
  void putTerms(ModelLines& lines, const std::vector<Term>& terms);
  std::string_view relation(int row, char type);

  KSTTYPE& ks_;
  NBmodel* const model_;
  const ColumnName nameOf_;
  int columns_ = 0, rows_ = 0, quadraticTerms_ = 0;
  bool codedObjective_ = false;
  int sense_ = 1;
  std::vector<int> words_, start_, length_;  ///< of all rows, the objective's first
  std::vector<double> numbers_;
};

/// Name of a column of the generated model as the solver library counts them, also of one that it has added.
std::string nameOfColumn(KSTTYPE& ks, int column);

/// A name as the modelling language takes it: SHIP( A, B) becomes SHIP_A_B.
std::string nameInModelText(std::string_view name);

}  // namespace karst
