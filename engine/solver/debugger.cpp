/*
 * Finds out why the loaded model is infeasible or unbounded and lists the rows, bounds or
 * variables to blame. explainFailure first makes sure of such a status, solving once more if the
 * last solve doesn't show it, and turns other models away. A Debugger then sets callbacks, options
 * and limits, lets the library search, fetches the set that it found and prints it, either in
 * plain form or as model text. A LoadedModelFault on the way ends the search and is shown as a
 * message.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <span>
#include <string>
#include <vector>

#include "engine/executor/executor.h"
#include "engine/generator/generator.h"
#include "engine/generator/structure.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/solver/loaded_rows.h"
#include "engine/solver/solve_run.h"
#include "engine/solver/solver.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

/// The rows, bounds or columns of an irreducible infeasible (IIS) or unbounded (IUS) set, the sufficient ones
/// first.
struct Members {
  // How many of the leading indices are sufficient; those behind them are necessary. With 2 here
  // and five indices, positions 0 and 1 are sufficient and 2 to 4 necessary.
  int sufficient = 0;
  std::vector<int> indices;
};

using Lines = std::array<std::string_view, 3>;
// A text shorter than three lines leaves its last entries empty, and explain finds its end by
// them.
struct Wording {
  Lines sufficient, necessary;
};
constexpr Wording ROW_WORDING{
    {"Sufficient Rows:", "(Dropping any sufficient row will make the model feasible.)"},
    {"Necessary Rows:", "(If none of the necessary and sufficient rows are dropped,",
     " then the model remains infeasible.)"}};
constexpr Wording INTEGER_ROW_WORDING{
    ROW_WORDING.sufficient,
    {"Necessary Rows:", "(If none of the necessary and sufficient rows, or integrality",
     " requirements are dropped, then the model remains infeasible.)"}};
constexpr Lines SOLVED_ROW_LINES{
    "Rows Solved Beforehand:", "(They gave the rows above some of their figures,",
    " and one of them may be what is wrong.)"};
constexpr Wording BOUND_WORDING{
    {"Sufficient Variable Bounds:", "(Dropping any sufficient bound will make the model feasible.)"},
    {"Necessary Variable Bounds:", "(If none of the necessary and sufficient bounds are dropped,",
     " then the model remains infeasible.)"}};
constexpr Wording VARIABLE_WORDING{
    {"Sufficient Variables:", "(Dropping any sufficient variable will make the model bounded.)"},
    {"Necessary Variables:", "(If none of the necessary and sufficient variables are dropped,",
     " then the model remains unbounded.)"}};

/// One search for the reason, and its listing. Unless output is terse, the list of an infeasible model is
/// model text itself, in which the explanations are comments.
class Debugger {
 public:
  explicit Debugger(KSTTYPE& ks) : ks_(ks), model_(ks.objects->solverModel) {}
  // Runs also when a fault leaves run halfway, so neither the progress box nor the callbacks
  // outlive the search.
  ~Debugger() {
    endProgressBox();
    clearCallbacks(ks_);
  }

  void run(bool unbounded);

 private:
  void prepare();
  int findInfeasible();
  int findUnbounded();
  void listInfeasible();
  void listSolvedRows();
  void listUnbounded();

  void explain(const Lines& lines);
  template <class Write>
  void list(const Members& members, const Wording& wording, Write write);
  std::string matrixOfRow(int row);
  void writeRow(LoadedRows& texts, int row);
  void writeBound(int column, bool lower, double value);

  KSTTYPE& ks_;
  NBmodel* const model_;
  bool modelText_ = false;
  // For an infeasible model columns_ holds the columns whose bounds take part; for an unbounded
  // one it holds the variables themselves, and rows_ stays empty.
  Members rows_, columns_;
  // Runs parallel to columns_.indices. A value other than -1 is taken as the upper bound.
  std::vector<int> boundTypes_;  ///< -1 = the column's lower bound
};

void Debugger::prepare() {
  requireLibrary(ks_, setSolveCallbacks(ks_), "NBsetCallback");
  // Cleared before the search because run looks at HostInterrupt afterwards, and a value left from
  // an earlier solve would mislead it.
  ks_.solver.integers[SolverProgress::HostInterrupt] = ks_.solver.integers[SolverProgress::Status] = 0;
  // Written before the options below are passed, so the file shows the parameters as they stood
  // until then.
  if (ks_.io.traceLevel >= 2) NBwriteModelParameter(model_, "KARST.PAR");
  startProgressBox(ks_, 1, "Debugging ...");
  ks_.solver.type = SOLVER_DEBUGGER;
  passOptions(ks_);
  passSolveLimits(ks_, true);
  // Comes after the options and limits, so that a parameter set by the user wins over the same one
  // passed just before.
  passLibraryParameters(ks_);
}

int Debugger::findInfeasible() {
  // The code is handed to run unchecked, because a limit or an interruption is no failure there:
  // the part of the set found so far is fetched and listed all the same.
  const int code = NBfindIIS(model_, integerOption(ks_, opt::DBGLVL));
  int rows = 0, bounds = 0;
  // The first call gives the sizes, the second fills the arrays made to fit them. The arguments
  // that a call doesn't need are null.
  requireLibrary(
      ks_,
      NBgetIIS(model_, &rows_.sufficient, &rows, nullptr, &columns_.sufficient, &bounds, nullptr, nullptr),
      "NBgetIIS");
  rows_.indices.resize(rows);
  columns_.indices.resize(bounds);
  boundTypes_.resize(bounds);
  requireLibrary(ks_,
                 NBgetIIS(model_, nullptr, nullptr, rows_.indices.data(), nullptr, nullptr,
                          columns_.indices.data(), boundTypes_.data()),
                 "NBgetIIS");
  return code;
}

int Debugger::findUnbounded() {
  const int code = NBfindIUS(model_, integerOption(ks_, opt::DBGLVL));
  int columns = 0;
  requireLibrary(ks_, NBgetIUS(model_, &columns_.sufficient, &columns, nullptr), "NBgetIUS");
  columns_.indices.resize(columns);
  requireLibrary(ks_, NBgetIUS(model_, nullptr, nullptr, columns_.indices.data()), "NBgetIUS");
  return code;
}

void Debugger::explain(const Lines& lines) {
  writeBlank(ks_);
  // The last line is the one before the first empty entry. When all three are filled, the search
  // gives the end of the array, and the step back lands on the third.
  const auto last = std::ranges::find(lines, std::string_view()) - 1;
  // In model text an exclamation mark opens a comment and a semicolon closes it, so the first line
  // gets the one, the last line the other, and a line between them neither. A heading of a single
  // line gets both.
  for (auto line = lines.begin(); line <= last; ++line)
    writeLine(ks_, std::string(modelText_ && line == lines.begin() ? "  !" : "  ").append(*line) +
                       (modelText_ && line == last ? ";" : ""));
}

template <class Write>
void Debugger::list(const Members& members, const Wording& wording, Write write) {
  // With 2 sufficient members of 5, the headings come before positions 0 and 2. With none
  // sufficient, just the necessary heading appears, before position 0; with all sufficient, it
  // doesn't appear. The writer gets the position and not the index, since bound types are looked
  // up by position.
  for (int k = 0; k < static_cast<int>(members.indices.size()); ++k) {
    if (k == 0 && members.sufficient > 0) explain(wording.sufficient);
    if (k == members.sufficient) explain(wording.necessary);
    write(k);
  }
}

/// The declaration to which a row behind the model's own belongs. A matrix's row has no linear terms; those
/// that follow it say that the matrix is symmetric.
std::string Debugger::matrixOfRow(int row) {
  // Counts the model's own rows in the solver: rows that fixed a variable and the objective row
  // aren't among them, a dummy row is. Of 12 rows with 3 fixed variables, an objective and no
  // dummy, 8 are left, numbered 0 to 7, and row 8 is the first behind them.
  const int own =
      ks_.rows.count - ks_.vars.fixedCount - (ks_.rows.objectiveRow != 0) + ks_.generated.dummyRow;
  int declaration = 0;
  for (int i = own; i <= row; ++i) {
    char nonlinear = '\0';
    requireLibrary(ks_, NBgetConstraintDatai(model_, i, nullptr, &nonlinear, nullptr),
                   "NBgetConstraintDatai");
    // Rows without the nonlinear mark leave the count as it is and so fall to the matrix before
    // them. If the marks from the first such row on are yes, no, no, yes, the third row belongs to
    // declaration 1 and the fourth to declaration 2.
    declaration += nonlinear != '\0';
  }
  const int attribute = at(ks_, ks_.compiler.posdAttributes, declaration);
  return "@POSD( " + std::string(nameAt(ks_, ks_.sets.attributeNames, attribute)) + ")";
}

void Debugger::writeRow(LoadedRows& texts, int row) {
  // A row without a generated counterpart has no name of its own. If the model has semidefinite
  // rows, it is shown by the declaration it came from.
  if (generatedRowOf(ks_, row) == 0 && ks_.generated.semidefiniteRows > 0)
    return writeLine(ks_, "   " + matrixOfRow(row) + (modelText_ ? ";" : ""));
  const std::string name = nameOfRow(ks_, generatedRowOf(ks_, row));
  if (!modelText_) return writeLine(ks_, "   " + name);
  constexpr std::string_view margin = "  ";
  // The margin is taken off the width beforehand, so that a line still fits LINLEN once the margin
  // stands before it: 80 leaves 78 for the text.
  ModelLines lines(integerOption(ks_, opt::LINLEN) - static_cast<int>(margin.size()));
  texts.write(lines, row, nameInModelText(name));
  for (int i = 0; i < lines.count(); ++i) writeLine(ks_, std::string(margin).append(lines.line(i)));
}

void Debugger::writeBound(int column, bool lower, double value) {
  std::string name = nameOfColumn(ks_, column);
  if (modelText_) name = nameInModelText(name);
  // A bound of 0 or 1 may come from a binary variable; it is then the declaration that makes the
  // bound, and @BIN is written instead. Columns from explicitCount on are not looked up.
  if (column < ks_.vars.explicitCount && (value == 0 || value == 1)) {
    // Fixed variables take the first positions, and positions count from one where columns count
    // from zero. With 3 fixed variables, column 0 stands at position 4.
    const int slot = at(ks_, ks_.vars.slotAtPosition, ks_.vars.fixedCount + column + 1);
    if (at(ks_, ks_.vars.isInteger, slot) == 1 && at(ks_, ks_.vars.lowerBound, slot) == 0 &&
        at(ks_, ks_.vars.upperBound, slot) == 1)
      return writeLine(ks_, "   @BIN( " + name + ");");
  }
  // The sign is written apart from the number, with a blank for a plus, so the digits of 5 and -5
  // start equally far behind the relation.
  writeLine(ks_, "   " + name + (lower ? " >= " : " <= ") + (value < 0 ? "-" : " ") +
                     numberInModelText(std::abs(value)) + ";");
}

/// Rows that have fixed variables of the rows in the list, directly or through others. They are no part of
/// the solver's model.
void Debugger::listSolvedRows() {
  constexpr std::size_t most = 20;
  std::vector<int> steps, rows;
  for (const int row : rows_.indices)
    if (const int generated = generatedRowOf(ks_, row)) rows.push_back(generated);
  // One flag for each position from 0 to fixedCount, so that a step can be used as index directly.
  std::vector<bool> known(ks_.vars.fixedCount + 1);
  while (!rows.empty()) {
    const int row = rows.back();
    rows.pop_back();
    for (const int slot : rowVariables(ks_, row)) {
      const int step = at(ks_, ks_.vars.positionOfSlot, slot);
      // Walks backwards from the listed rows. A variable placed behind the fixed ones was left to
      // the solver and leads nowhere; a fixed one leads to the row that gave its value, which is
      // searched in turn. If a listed row uses A, and A came from a row that uses B, both are
      // found. The flag admits a step once, which also makes the walk end.
      if (step > ks_.vars.fixedCount || known[step]) continue;
      known[step] = true;
      steps.push_back(step);
      rows.push_back(at(ks_, ks_.rows.rowAtPosition, step));
    }
  }
  if (steps.empty()) return;
  // The walk finds steps in no useful order; sorting puts them in the order of their positions.
  std::ranges::sort(steps);
  explain(SOLVED_ROW_LINES);
  for (const int step : std::span(steps).first(std::min(steps.size(), most))) {
    const int slot = at(ks_, ks_.vars.slotAtPosition, step);
    const std::string row = nameOfRow(ks_, at(ks_, ks_.rows.rowAtPosition, step));
    const double value = at(ks_, ks_.vars.variableValue, slot);
    // In model text the row isn't repeated as written but shown as the value it gave its variable,
    // with the row name in brackets before it.
    writeLine(ks_, !modelText_
                       ? "   " + row
                       : "   [" + nameInModelText(row) + "] " + nameInModelText(nameOfVariable(ks_, slot)) +
                             " = " + (value < 0 ? "-" : "") + numberInModelText(std::abs(value)) + ";");
  }
  // With 35 steps, 20 lines are followed by one that gives the total of 35.
  if (steps.size() > most)
    writeLine(ks_, std::string(modelText_ ? "  !" : "  ") + "LISTFIX lists all " +
                       std::to_string(steps.size()) + (modelText_ ? ";" : ""));
}

void Debugger::listInfeasible() {
  LoadedRows texts(ks_, [&](int column) { return nameInModelText(nameOfColumn(ks_, column)); });
  // With integer variables in the model, integrality may be part of the reason, so the wording for
  // necessary rows mentions it.
  list(rows_, ks_.generated.integers > 0 ? INTEGER_ROW_WORDING : ROW_WORDING,
       [&](int k) { writeRow(texts, rows_.indices[k]); });
  listSolvedRows();
  if (columns_.indices.empty()) return;

  // Bounds are fetched for the whole model and looked up by column number, whereas the bound types
  // go by position in the list.
  std::vector<double> lower(texts.columns()), upper(texts.columns());
  requireLibrary(ks_,
                 NBgetLPData(model_, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr,
                             nullptr, lower.data(), upper.data()),
                 "NBgetLPBounds");
  list(columns_, BOUND_WORDING, [&](int k) {
    const int column = columns_.indices[k];
    const bool isLower = boundTypes_[k] == -1;
    writeBound(column, isLower, isLower ? lower[column] : upper[column]);
  });
}

void Debugger::listUnbounded() {
  list(columns_, VARIABLE_WORDING,
       [&](int k) { writeLine(ks_, "   " + nameOfColumn(ks_, columns_.indices[k])); });
}

void Debugger::run(bool unbounded) {
  prepare();
  const int code = unbounded ? findUnbounded() : findInfeasible();
  // These three codes mean that the search was cut short. What it has found is still listed, after
  // a message.
  const bool stopped =
      code == NB_ERR_ITERATION_LIMIT || code == NB_ERR_TIME_LIMIT || code == NB_ERR_INTERRUPTED;
  if (!stopped) requireLibrary(ks_, code, unbounded ? "NBfindIUS" : "NBfindIIS");

  // Set before the first heading is written, since explain goes by it. The list for an unbounded
  // model is plain whatever the option says.
  modelText_ = !unbounded && integerOption(ks_, opt::TERSEO) == 0;
  if (!rows_.indices.empty()) explain({"Constraints and bounds that cause an infeasibility:"});
  if (unbounded && !columns_.indices.empty()) explain({"Variables that cause unboundedness:"});
  fetchSolveInformation(ks_);
  if (stopped) {
    showMessage(ks_, msg::DebuggingInterrupted);
    solverInterruptCode(ks_, code);
  }
  unbounded ? listUnbounded() : listInfeasible();
  if (!rows_.indices.empty() || !columns_.indices.empty())
    writeBlank(ks_);
  else if (ks_.solver.integers[SolverProgress::HostInterrupt] != 1)
    showMessage(ks_, msg::FeasibleModel);
}

}  // namespace

void explainFailure(KSTTYPE& ks) {
  // Reads the status afresh whenever it is called, because solving between the calls may change
  // it.
  const auto failed = [&] {
    const int status = ks.model.solutionStatus;
    return status == NB_STATUS_INFEASIBLE || status == NB_STATUS_UNBOUNDED;
  };
  if (fetchSolveStatus(ks) != 0 || !failed()) {
    {
      // Quiet output and a single core hold for this block alone. TERSEO must be back at the
      // user's value afterwards, as run decides by it whether to write model text.
      const Restore output(integerOption(ks, opt::TERSEO), 3), oneSolver(integerOption(ks, opt::LCORES), 1);
      solveLoadedModel(ks);
    }
    if (const int interrupt = ks.executor.interrupt) return showMessage(ks, interruptMessage(interrupt));
    if (solverFailed(ks, fetchSolveStatus(ks), "NBgetInfoI"))
      return showMessage(ks, msg::SolverLibraryFailed);
  }
  // A locally infeasible status isn't enough to skip the new solve above, but if it is the
  // outcome, the model is examined as an infeasible one.
  if (!failed() && ks.model.solutionStatus != NB_STATUS_LOCAL_INFEASIBLE)
    return showMessage(ks, msg::NothingToDebug);
  if (ks.stochastic.stageCount >= 0) return showMessage(ks, msg::DebugOfStochasticModel);
  try {
    // The temporary is destroyed before a handler runs, so the progress box is closed by the time
    // a fault is shown.
    Debugger(ks).run(ks.model.solutionStatus == NB_STATUS_UNBOUNDED);
  } catch (const LoadedModelFault& fault) {
    showMessage(ks, fault.message);
  }
}

}  // namespace karst
