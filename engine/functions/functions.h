#pragma once

#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "engine/kernel/block.h"
#include "engine/kernel/state.h"

// The face of functions: values and dependences of expressions at the current point, ranges, and the user's
// own function. How data enters the model is in data_input.h.

namespace karst {

// --- expressions

/// An expression's value at the current point.
struct Evaluation {
  double value = 0;       ///< with status 5 (undefined arithmetic): how far outside its domain a function was
  int status = 0;         ///< as a run's status, for reportRunError
  bool decision = false;  ///< a decision variable took part
  double saturation = 0;  ///< how far flat functions are from where they change, for the equation solver
  int stop = 0;           ///< word at which the evaluation stopped

  std::vector<std::variant<double, std::string>> written;  ///< what @WRITE gives, piece by piece
  int columns = 0;                                         ///< so many pieces make a row of it
};

/// Evaluates words first..last of a code block (the instruction list, or a set's condition).
/// `indices`: members of the loops around the expression. `tuple`: the candidate member that a condition is
/// asked about. `stopAtRow`: the next row's start ends the evaluation.
Evaluation evaluateExpression(KSTTYPE& ks, Block<int> code, int first, int last, std::span<const int> indices,
                              std::span<const int> tuple = {}, bool stopAtRow = false);

/// Left side minus right side of a generated row.
Evaluation evaluateRow(KSTTYPE& ks, int row);

/// How a generated row depends on one variable.
enum class Dependence : int {
  Linear = 0,       ///< linear, everything else being known
  LinearAmong = 1,  ///< linear, with other unknown variables
  Unclear = 2,      ///< the row can't be analysed
  Nonlinear = 3,
  None = 4,
  Undefined = 5  ///< the row has no value
};
Dependence dependenceOf(KSTTYPE& ks, int row, int slot);

/// Compares texts without regard to case; '%' stands for any character, '*' for all that may follow. 0 when
/// they match, -1 when the first one sorts before the second, else 1.
int compareTexts(std::string_view first, std::string_view second);

/// How far a variable's cost, or a row's right-hand side, may go without changing the solution's basis; 1e30
/// for one that isn't in the solver's model. Needs the option DUALCO at 2.
struct AllowedRange {
  double increase = 1e30;
  double decrease = 1e30;
};
AllowedRange costRange(KSTTYPE& ks, int slot);
AllowedRange rightSideRange(KSTTYPE& ks, int row);

/// The user library's function of these arguments. Any thread.
double callUserFunction(KSTTYPE& ks, std::span<double> arguments);
void unloadUserLibrary(KSTTYPE& ks);  ///< unloads the user library

/// The transpose of a matrix that lies row by row, as the matrix does itself.
template <class T>
std::vector<T> transposed(int rows, int columns, std::span<const T> matrix) {
  std::vector<T> result(matrix.size());
  for (std::size_t i = 0, from = 0; i < std::size_t(rows); ++i)
    for (std::size_t j = 0; j < std::size_t(columns); ++j) result[j * rows + i] = matrix[from++];
  return result;
}

/// Warns of members of primitive sets that have the name of an object of the model (message 146).
void warnOfNameClashes(KSTTYPE& ks);

/// Gives the model at least n stages; a pool status.
int reserveStages(KSTTYPE& ks, int n);

}  // namespace karst
