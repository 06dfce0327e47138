#pragma once

#include <array>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "engine/kernel/option.h"
#include "engine/kernel/run_status.h"
#include "engine/kernel/state.h"

// The executor's public interface: it runs compiled statements, finds the rows of the model's expressions,
// and gives variables their values.

namespace karst {

/// Arguments of the message about a failed run; see MessageArguments for their roles.
struct RunErrorArguments {
  std::array<std::optional<int>, 4> integers;
  std::array<std::optional<double>, 5> reals;
  std::string objectText;
  std::string sourceText;
};

/// Thrown by an operation that ends the run.
struct RunEnd {
  RunStatus status;
  RunErrorArguments arguments = {};
};

/// Lets the host show that the run goes on, and asks whether it may: interruptCode's answer.
int pollHost(KSTTYPE& ks);
/// Ends the run if interruptCode or pollHost said so.
void endInterrupted(int interrupt);

/// What a variable holds that may still have to be asked for, or that nothing has given a value.
inline bool isOpenValue(KSTTYPE& ks, double value) {
  return value == ks.run.infinity || value == realOption(ks, opt::STARTP);
}

/// Copies what is set into the record's message arguments.
void setErrorArguments(KSTTYPE& ks, const RunErrorArguments& arguments);

/// Runs words first..last of the current instruction list as statements: assignments, output, data transfers.
/// The status goes to reportRunError, the arguments of its message are already in the record.
int runModelStatements(KSTTYPE& ks, int first, int last);

constexpr int MOST_CALLS = 32;                 ///< of procedures inside each other
int runProcedure(KSTTYPE& ks, int procedure);  ///< the same for a procedure without arguments
/// The value that a procedure gives one variable when another one has the value x; none when it fails.
std::optional<double> procedureValueAt(KSTTYPE& ks, int procedure, double x, int slotX, int slotY);

/// Which variables a thread has met in the row in work: one mark a slot, cleared again after each row.
struct VariableMarks {
  std::vector<char> marked;
};

/// What a run of one expression of the model found out about its rows, row after row. An End entry tells
/// where the row's stretch of the list beside it ends.
struct RowFindings {
  std::vector<int> codeStart;  ///< first instruction word of each row
  std::vector<int> rowName;    ///< entry in the table of row names, 0 = unnamed
  std::vector<int> kind;       ///< -1 >=, 0 =, 1 <=, -2 minimise, 2 maximise
  std::vector<int> frame;  ///< members of the loops around the row (twice for a named row: first their sets)
  std::vector<int> frameEnd;
  std::vector<int> variables;  ///< slots of the variables in the row, each once
  std::vector<int> variablesEnd;
  std::vector<int> blockRows, stageRows, chanceRows;  ///< groups: row name, value, members, model line

  int objective = 0;        ///< which of the rows is the objective, from 1; 0 = none
  bool unfinished = false;  ///< some row waits for variables that a later pass may fix
  bool runAgain = false;    ///< an undecided @WARN wants another run
  int modelLine = 0;
  int status = 0;  ///< as runModelStatements's
  RunErrorArguments error;

  int count() const { return static_cast<int>(codeStart.size()); }
};

/// Runs an expression without computing what depends on decision variables. Pass p reports the rows that the
/// variables fixed in earlier passes allow for the first time. Safe on worker threads for thread-safe
/// expressions.
void analyzeRows(KSTTYPE& ks, int first, int last, int pass, VariableMarks& marks, RowFindings& findings);

// --- expressions

/// An expression's value at the current point.
struct Evaluation {
  double value = 0;       ///< with status 5 (undefined arithmetic): how far outside its domain a function was
  int status = 0;         ///< as a run's status, for reportRunError
  bool decision = false;  ///< a decision variable took part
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

/// The user library's function of these arguments. Any thread.
double callUserFunction(KSTTYPE& ks, std::span<double> arguments);
void unloadUserLibrary(KSTTYPE& ks);

// --- the trace of compiled code

/// Lists words first..last, an instruction a line.
void listInstructions(KSTTYPE& ks, Block<int> code, int first, int last);
void listExpressions(KSTTYPE& ks);  ///< all expressions of the compiled model

// --- values of variables

/// Gives a variable a value that the solver won't change.
void fixVariable(KSTTYPE& ks, int slot, double value);
/// The same for the elements of an attribute, from the first one on; returns how many there was room for.
int fixElements(KSTTYPE& ks, int attribute, std::span<const double> values);

// --- attributes as matrices: a row for each member of the first index set, a column for each of the second

bool isSymmetric(KSTTYPE& ks, int attribute);  ///< false also for a matrix that isn't square
/// product = left * right; false when the attributes' sets don't fit together.
bool multiplyAttributes(KSTTYPE& ks, int product, int left, int right);

int randomSeed(double x);  ///< the seed of random numbers that a model's number stands for

// --- interrupts and limits

/// Why the run must stop, an Interrupt; 0 while it may go on. Once there is one it stays, until its owner
/// clears executor.interrupt. Any thread; only the first asks the host.
int interruptCode(KSTTYPE& ks);
bool isStopFromOutside(int runStatus);                   ///< the user or a limit has ended the run
int solverInterruptCode(KSTTYPE& ks, int solverStatus);  ///< the same after a call of the solver library

}  // namespace karst
