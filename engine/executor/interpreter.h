#pragma once

#include <array>
#include <string>
#include <vector>

#include "engine/compiler/instruction_list.h"
#include "engine/executor/executor.h"
#include "engine/executor/set_loops.h"
#include "numerics/functions.h"

namespace karst {

class RowAnalysis;

/// How a run ends early: its status, for EXECERR.
enum RunStatus : int {
  RUN_DONE = 0,
  SUBSCRIPT_OUT_OF_RANGE = 2,
  TEXT_ARITHMETIC = 4,
  UNDEFINED_ARITHMETIC = 5,
  INTERRUPTED = 10,
  TOO_MANY_FORS = 13,
  SECOND_OBJECTIVE = 15,
  NOT_AN_ASSIGNMENT = 18,
  NO_SYSTEM_MEMORY = 19,
  TOO_MANY_TEXTS = 21,
  NO_MEMORY = 22,
  REFERENCE_EXPECTED = 25,
  NO_SUCH_MEMBER = 28,
  TIME_LIMIT = 32,
  ITERATION_LIMIT = 33,
  SET_NOT_BUILT = 51,
  UNSUPPORTED = 58,
  BAD_DISTRIBUTION_PARAMETER = 86,
  STACK_OVERFLOW = 100,
  SUBMODEL_ASSIGNED = 115
};

/// Thrown by an operation that ends the run.
struct RunEnd {
  int status;
  RunErrorArguments arguments;
};

/// What an entry of the evaluation stack holds. Those up to Row are numbers.
enum class Kind : char {
  Number,
  Variable,      ///< reference: its slot
  Row,           ///< reference: the generated row, or while rows are analysed its name
  Undetermined,  ///< an error that counts only if somebody needs the value; reference: which one, from 1
  Text,          ///< reference: its place among the run's texts; value: its length
  Missing,       ///< an argument left out
  Attribute,
  Set,
  RowName,
  Submodel,
  Procedure
};

struct Entry {
  double value;
  int reference;
  Kind kind;
  bool known;  ///< false: the value depends on a decision variable
};

/// One run over words of an instruction list, on an evaluation stack. It serves three masters: statements
/// that are carried out, expressions of the model whose rows are looked for, and expressions whose value is
/// asked for. The operations are grouped by files.
class Interpreter {
 public:
  enum class Mode : char { Statements, Rows, Evaluation };

  Interpreter(KSTTYPE& ks, Block<int> code, Mode mode, RowAnalysis* rows = nullptr);

  /// Runs words first..last. Throws RunEnd.
  void run(int first, int last);

  /// The first value that the run pushed; the error that the last one stands for is thrown.
  double result();
  double firstValue() const { return top_ > 0 ? stack_[0].value : 0; }

  SetLoops loops;
  std::span<const int> tuple;  ///< the candidate member that a set's condition is asked about
  bool stopAtRow = false;      ///< the start of a row ends the run
  bool decision = false;       ///< a decision variable was met
  double saturation = 0;
  int modelLine = 0;
  int position = 0;  ///< the next instruction

 private:
  static constexpr int mostEntries = 496;
  static constexpr int mostAtOnce = 16;  ///< entries that one operation may push without looking
  static constexpr int mostTexts = 128;
  static constexpr int fixedStatus = 4;  ///< VARSTAT from here on: the variable has a value

  struct DeferredError {
    int status;
    bool constant;  ///< only plain numbers are to blame: no other point of the model would help
    int modelLine;
    RunErrorArguments arguments;
  };

  void step(const Instruction& i);
  void refresh();

  // row_markers
  void marker(const Instruction& i);
  void markRows(const Instruction& i);
  int nameOfNextRow() const;
  void dropEntries();
  void endRow(Relation kind);
  void endStatement(Relation kind);

  // the stack
  Entry& top() { return stack_[top_ - 1]; }
  void push(double value) { stack_[top_++] = {value, -1, Kind::Number, true}; }
  static bool isNumber(const Entry& e) { return e.kind <= Kind::Row; }
  static bool isConstant(const Entry& e) { return e.kind == Kind::Number && e.known; }
  bool merge(int count);
  bool computes(bool known) const { return known || mode_ != Mode::Rows; }

  // errors
  [[noreturn]] void end(int status, RunErrorArguments arguments = {}) const;
  [[noreturn]] void overflow() const;
  [[noreturn]] void raise(const Entry& e);
  void defer(int status, bool constant, RunErrorArguments arguments);
  void undefined(bool constant, double violation = 0);

  [[noreturn]] void unsupported(Op op) const;

  // operands
  void variable(Entry& e, int slot);
  void element(int place, int set);
  bool subscripts(int set, int dimension, double* values);
  int memberNamed(int set, int place, const Entry& name);
  void build(int set);

  // loops_and_jumps
  void openLoop(int set);
  void jump(int target);
  void jumpUnless(int target);

  // arithmetic
  void binary(Op op);
  void function(const NumericFunction& f, int count);
  void userFunction(int count);
  void choose();
  void dates(Op op);
  bool assigns();

  // texts
  void pushText(std::string text);
  const std::string& textOf(const Entry& e) const { return texts_[e.reference]; }
  bool combineTexts(Op op);

  KSTTYPE& ks_;
  Block<int> code_;
  const Mode mode_;
  RowAnalysis* const rows_;

  // Where the model's tables lie now; see refresh.
  std::span<const int> words_;
  View<int> status_, source_, built_;
  View<double> values_;
  int slots_;

  int last_ = 0;
  int at_ = 0;  ///< the instruction in work
  int jumps_ = 0;
  int top_ = 0;
  unsigned constants_ = 0;  ///< which operands of the operation in work are constants
  int assigned_ = 0;        ///< the variable that the statement in work sets, 0 = none
  double assignedValue_ = 0;
  std::vector<DeferredError> errors_;
  std::vector<std::string> texts_;
  std::array<Entry, mostEntries + mostAtOnce> stack_;
};

}  // namespace karst
