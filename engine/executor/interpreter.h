#pragma once

#include <array>
#include <cmath>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <variant>
#include <vector>

#include "engine/compiler/instruction_list.h"
#include "engine/datalinks/datalinks.h"
#include "engine/executor/executor.h"
#include "engine/executor/loop_code.h"
#include "engine/executor/set_loops.h"
#include "engine/kernel/option.h"
#include "engine/kernel/run_status.h"
#include "engine/kernel/slot_holder.h"
#include "engine/kernel/stochastic_model.h"
#include "numerics/functions.h"

namespace karst {

class RowAnalysis;

/// What an entry of the evaluation stack holds. Those up to Row are numbers.
enum class Kind : char {
  Number,
  Variable,      ///< reference: its slot
  Row,           ///< reference: the generated row, or while rows are analysed its name
  Undetermined,  ///< an error only if an operation needs the value; reference: which one, from 1
  Text,          ///< reference: its place among the run's texts; value: its length
  Missing,       ///< an argument left out
  Attribute,     ///< these mean whole objects; reference: their numbers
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

/// A number without a fraction that fits into an integer.
inline bool fitsInteger(double x) {
  return std::abs(x) <= LARGEST_CAPACITY && std::abs(x - std::trunc(x)) <= 1e-6;
}

/// runModelStatements for any instruction list.
int runStatements(KSTTYPE& ks, Block<int> code, int first, int last);

/// One run over words of an instruction list, on an evaluation stack. It executes statements, finds the rows
/// of the model's expressions, or evaluates an expression. The operations are grouped by files.
class Interpreter : SlotHolder {
 public:
  using enum RunStatus;
  enum class Mode : char { Statements, Rows, Evaluation };

  Interpreter(KSTTYPE& ks, Block<int> code, Mode mode, RowAnalysis* rows = nullptr);

  /// Runs words first..last. Throws RunEnd.
  void run(int first, int last);

  /// The first value that the run pushed; the error that the last one stands for is thrown.
  double result();

  /// Whether nothing but the end of an equation stands from a word on.
  static bool endsEquation(std::span<const int> words, int position, int last);

  SetLoops loops;
  std::span<const int> tuple;  ///< the candidate member that a set's condition is asked about
  bool stopAtRow = false;      ///< the start of a row ends the run
  bool decision = false;       ///< a decision variable was met
  int modelLine = 0;
  int position = 0;  ///< the next instruction

  /// By @WRITE, when it isn't for the current output unit.
  std::vector<std::variant<double, std::string>> written;
  int columns = 0;  ///< pieces of `written` in a row

 private:
  static constexpr int MOST_ENTRIES = 496;
  static constexpr int MOST_AT_ONCE = 16;  ///< entries that one operation may push without looking

  struct DeferredError {
    RunStatus status;
    bool constant;  ///< it comes from constants alone, so no other values of the variables would avoid it
    int modelLine;
    RunErrorArguments arguments;
  };

  /// A frame of the call stack: where the run is, and what belongs to its procedure.
  struct Frame {
    Block<int> code;
    int last;           ///< word
    int firstArgument;  ///< entry of the stack
    int firstEntry;     ///< of the statement in work
    int firstIndex;     ///< of the loops opened since the call
  };
  struct Call {
    Frame frame;
    int returnTo;
  };
  /// A loop that has run some passes, with its register code once that is worth making.
  struct ClosedLoop {
    int passes = 0;
    bool onlyComputes = true;
    int tables = 0;  ///< the state of the tables for which the code was made
    std::unique_ptr<LoopCode> code = {};
  };

  void step(const Instruction& i);
  bool statement(const Instruction& i);
  bool leaveOut(const Instruction& i);
  void refresh();
  void slots(const std::function<void(int&)>& use) override;
  [[noreturn]] void unsupported(Op op) const;

  // the stack
  Entry& top() { return stack_[top_ - 1]; }
  void push(double value) { stack_[top_++] = {value, -1, Kind::Number, true}; }
  void push(Kind kind, int reference) { stack_[top_++] = {0, reference, kind, true}; }
  void pushCopy(const Entry& e);
  void pushArgument(int number);
  void dropTo(int count);
  std::span<Entry> arguments(int count);
  static bool isNumber(const Entry& e) { return e.kind <= Kind::Row; }
  static bool isConstant(const Entry& e) { return e.kind == Kind::Number && e.known; }
  bool merge(int count);
  bool computes(bool known) const { return known || mode_ != Mode::Rows; }

  // errors
  [[noreturn]] void end(RunStatus status, RunErrorArguments arguments = {}) const;
  [[noreturn]] void overflow() const;
  [[noreturn]] void raise(const Entry& e);
  void defer(RunStatus status, bool constant, RunErrorArguments arguments);
  void undefined(bool constant, double violation = 0);

  // row_markers
  void marker(const Instruction& i);
  void markRows(const Instruction& i);
  int nameOfNextRow() const;
  void dropEntries();
  void endRow(Relation kind);
  void endStatement(Relation kind);

  // operands
  void variable(Entry& e, int slot);
  void element(int place, int set);
  bool subscripts(int set, int dimension, double* values);
  void build(int set);

  // missing_values
  void need(Entry& e) {
    if (e.kind == Kind::Variable && isOpenValue(ks_, e.value)) needOpen(e);
  }
  void needOpen(Entry& e);
  void needElements(int attribute);

  // loops_and_jumps
  void openLoop(int set);
  void jump(int target);
  void closePass(int target);
  void jumpUnless(int target);

  // arithmetic
  void binary(Op op);
  const double* gather(int count);
  void store(const NumericResult& result);
  void function(const NumericFunction& f, int count);
  void userFunction(int count);
  void choose();
  bool leftDecides(Op op);
  void dates(Op op);
  bool assigns();

  // texts
  Entry newText(std::string text);
  void pushText(std::string text) { stack_[top_] = newText(std::move(text)), ++top_; }
  const std::string& textOf(const Entry& e) const { return *texts_[e.reference]; }
  std::string takeText(const Entry& e);
  bool combineTexts(Op op);
  std::string memberText(int set, std::span<const int> tuple);
  void nameMember(int set);
  void nameObject();
  void format();
  void textLength();
  void lineBreaks();
  std::string shown(const Entry& e);
  void write(int count);

  // solution_values
  void rowReference(int name);
  void dualValue();
  void allowedRange(Op op);
  void solutionNumber(Op op);
  void scenarioProbability();
  void loadScenario();
  void scenarioStatistic(Op op);

  // set_operations
  void findMember(Op op, int set);
  void countMembers(int set);
  std::vector<int> sortMembers(int set, std::span<const int> keys);
  void sort(Op op, std::span<const int> keys);
  void insertMember(int set);
  void emptySet(int set);

  // declarations
  void declare(Op op);
  std::span<Entry> declared(std::size_t count);
  int declaredVariable(const Entry& e) const;
  void setBounds(int slot, std::optional<double> lower, std::optional<double> upper);
  void declareType(Op op);
  void declareBounds(Op op);
  void declareBound(Op op);
  void declareSetMember(Op op);
  void declareDifferent();
  void declarePriority();
  void declareBlock();
  void noteRow(std::vector<int>& words, std::span<const Entry> e, int value, RunStatus wrong);
  void warn();
  std::pair<int, bool> labelledSet(NameTable& labels, const std::string& label);
  template <class T>
  void keep(GrowingBlock<T>& list, T value);

  // stochastic_declarations
  void declareStochastic(Op op);
  double constantOf(const Entry& e, RunStatus wrong) const;
  int stageOf(const Entry& e, int lowest, RunStatus wrong) const;
  void makeStages(int last);
  void declareStage(std::span<const Entry> e, bool random);
  void declareSampleSize(std::span<const Entry> e);
  void declareCorrelation(StochasticModel& model, std::span<const Entry> e, int kind);
  std::string tableName(const Entry& e, RunStatus wrong);
  void claimName(const StochasticModel& model, const std::string& name) const;
  void declareOutcomeTable(StochasticModel& model, std::span<const Entry> e);
  void addOutcomes(StochasticModel& model, std::span<const Entry> e);
  void declareTableInstance(StochasticModel& model, std::span<const Entry> e);
  void distribute(StochasticModel& model, StochasticModel::Instance& instance, const Entry& e,
                  RunStatus wrong);
  void assignTable(StochasticModel& model, std::span<const Entry> e);
  void assignOutcomeAttribute(StochasticModel& model, std::span<const Entry> e);
  void declareDistribution(StochasticModel& model, std::span<const Entry> e, int type);
  void declareChance(StochasticModel& model, std::span<const Entry> e);

  // procedures
  void call(int procedure);
  void enter(const Frame& frame);
  void returnFromCall();
  void integrate();  // integration
  void resolve(Entry& e);
  void defineRange(int set, std::string_view first, std::string_view last);

  void showTable(int count);         // table_arguments
  void drawChart(Op op, int count);  // charts

  // transfers
  struct LinkArguments {
    std::vector<std::string> texts = {};  ///< one that is left out is empty
    std::vector<double> numbers = {};
  };
  /// An output statement whose @WRITE functions are at work.
  struct PendingOutput {
    Op link;
    LinkArguments arguments;
  };
  LinkArguments linkArguments(Op op, int count);
  TextPart partOf(Op op, const LinkArguments& given) const;
  void readData(Op op, int targetCount, int argumentCount);
  void writeData(const Instruction& i);
  void sendData(Op op, const LinkArguments& given, const OutputValues& values);
  void send(Op op, const LinkArguments& given, const OutputValues& values);
  void finishOutput();

  // matrix_operations
  void buildSetsOf(int count);
  void assign(const Entry& target, std::span<const double> values);
  void matrixFunction(Op op, int targets);
  void regress(int targets);
  void determinant(int attribute);
  void multiplyMatrices();
  void fillRandomly(int seeds);

  // statements
  void solve(Op op, std::span<const int> submodels);
  void report(Op op, std::span<const int> submodels);
  void reportScenario(int count);
  void writeSubmodels(Op op, int count);
  void setOption(int count);
  void setSolverParameter(int count);
  void logSolver(int count);
  void showDialog(Op op, int count);
  void divert(int count);
  void releaseVariable();
  void reportSolution(int count);
  void splitTime(int count);

  KSTTYPE& ks_;
  const Mode mode_;
  RowAnalysis* const rows_;

  // Where the model's tables lie now; see refresh.
  std::span<const int> words_;
  View<int> status_, source_, built_;
  View<double> values_;

  Frame frame_;
  std::vector<Call> calls_;
  /// By instruction list, head, and the loops and indices that were open around it: those of a procedure's
  /// caller differ from call to call.
  std::map<std::array<int, 4>, ClosedLoop> closedLoops_;
  int tables_ = 0;  ///< counts their changes
  int at_ = 0;      ///< the instruction in work
  int jumps_ = 0;
  int top_ = 0;
  unsigned constants_ = 0;  ///< which operands of the operation in work are constants
  int assigned_ = 0;        ///< the variable that the statement in work sets, 0 = none
  double assignedValue_ = 0;
  std::optional<PendingOutput> pendingOutput_;
  std::vector<DeferredError> errors_;
  std::vector<std::optional<std::string>> texts_;  ///< empty: the text was taken
  std::array<double, MOST_ENTRIES + MOST_AT_ONCE> operands_;
  std::array<Entry, MOST_ENTRIES + MOST_AT_ONCE> stack_;
};

}  // namespace karst
