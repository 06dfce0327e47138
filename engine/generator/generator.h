#pragma once

#include <optional>
#include <span>
#include <vector>

#include "engine/generator/scalar_model.h"
#include "engine/kernel/state.h"

// The generator's public interface: from the compiled model to the scalar model that the solver library
// takes.

namespace karst {

/// Generates the compiled model and loads it into the solver library; an empty list is the model without its
/// submodels. False after a message.
bool generateModel(KSTTYPE& ks, std::span<const int> submodels);

/// Asks for the values that the model leaves open; false when an answer is missing.
enum class PromptedValues { Data, Starts };
bool askOpenValues(KSTTYPE& ks, PromptedValues kind);

/// Lists the sets of the compiled model, or all that it consists of.
void listSets(KSTTYPE& ks);
void listCompiledModel(KSTTYPE& ks);

/// Lists the scalar model: columns, constants and the code of every row.
void listScalarModel(KSTTYPE& ks, const ScalarModel& model);

/// Turns every generated row into scalar code, on all threads. 0, or the number of the message that tells
/// what is wrong.
int scalarizeModel(KSTTYPE& ks, ScalarModel& model);

/// The scalar code of one row: words of `code`, whose number operands count the row's own numbers from 0.
struct ScalarRow {
  std::vector<int> code;
  std::vector<double> numbers;
  int stage = -1;     ///< largest stage of its variables; -1 = none
  int convexity = 0;  ///< 1 convex, 2 concave
  bool random = false;
  int modelLine = 0;  ///< last model line of the row, for messages
  int faultySet = 0;  ///< a set that the row names where it can't stand, for their text
};

/// Translates the instance of a row whose code starts at word `start`, with the given members of its loops; 0
/// or a message's number. `bySlot`: variables go by their slots, and those that the analysis fixed stay
/// variables.
int scalarizeRow(KSTTYPE& ks, int start, std::span<const int> frame, ScalarRow& row, bool bySlot = false);

/// Derivatives of a generated row (left side less right side) at the present point.
struct RowGradient {
  struct Entry {
    int slot;
    double derivative;
  };
  std::vector<Entry> entries;  ///< every variable that isn't a parameter, fixed ones included; each once
  bool defined = true;
};
RowGradient rowGradient(KSTTYPE& ks, int row);

/// The model line of a word of the instruction list. Statements that share a line share the first one's mark.
int modelLineOf(KSTTYPE& ks, int position);

/// What solveEquation came to for an equation and the variable that it determines.
struct EquationResult {
  bool solved;
  bool undefined = false;               ///< where the search began, the row had no value at some points
  std::optional<double> fraction = {};  ///< a root that was refused because the variable is integer
};

/// Solves a row that has one root for its variable, all others being known, and leaves the root as the
/// variable's value.
EquationResult solveEquation(KSTTYPE& ks, int row, int slot);

/// Warns of members of primitive sets that have the name of an object of the model (message 146).
void warnOfNameClashes(KSTTYPE& ks);

}  // namespace karst
