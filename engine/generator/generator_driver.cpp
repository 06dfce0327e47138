/*
 * Runs one generation from start to end: it drops the previous model, builds the sets, has the
 * structure analysed, orders the variables and loads rows and declarations into the solver
 * library. `Generation::run` holds the sequence, and its steps share their results through the
 * state `ks_` and the scalar model `model_`. A step that fails shows its message and returns
 * false, which ends the run. Between the larger steps the run asks whether the user has
 * interrupted it. The variable order is what ties the steps together: fixed variables first, then
 * the solver's columns, then parameters.
 */
#include <algorithm>
#include <cmath>
#include <numeric>
#include <string>

#include "engine/executor/executor.h"
#include "engine/generator/generator.h"
#include "engine/generator/scalar_rows.h"
#include "engine/generator/special_data.h"
#include "engine/generator/structure.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/kernel/status_items.h"
#include "engine/reports/reports.h"
#include "engine/solver/solver.h"
#include "engine/stochastic/stochastic.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

/// One generation: from the compiled model to the solver library's model.
class Generation {
 public:
  // `submodels_` refers to the caller's list, which must outlive the object.
  Generation(KSTTYPE& ks, std::span<const int> submodels) : ks_(ks), submodels_(submodels) {}
  // Runs however `run` ends, so no early return has to close the progress box or take back the
  // `running` mark that `failAtLine` sets.
  ~Generation() {
    endProgressBox();
    runHostEvents(ks_);
    ks_.message.running = 0;
  }

  bool run();

 private:
  // Returns false in every case, so that a step can show its message and give up in one statement.
  bool fail(int message) {
    showMessage(ks_, message);
    return false;
  }
  /// A message about the model's own expressions: it ends with the model line.
  bool failAtLine(int message) {
    ks_.message.running = 1;
    return fail(message);
  }
  // For a row of 0 or less there is no code to look up, and `executingLine` stays as it was.
  bool failInRow(int row) {
    ks_.message.number1 = row;
    // The mark of a line may stand behind the first word of a row.
    if (row > 0) ks_.message.executingLine = modelLineOf(ks_, at(ks_, ks_.rows.firstCodeWord, row) + 1);
    return failAtLine(msg::RowArithmeticError);
  }
  // The opposite sense of `fail`: true if the library reported an error, after the message has
  // been shown.
  bool failed(int code, std::string_view routine) {
    return solverFailed(ks_, code, routine) && !fail(msg::SolverLibraryFailed);
  }
  // True if there was no interrupt; otherwise its message is shown and the caller must stop.
  bool goesOn() {
    const int interrupt = interruptCode(ks_);
    return interrupt == 0 || fail(interruptMessage(interrupt));
  }

  void forgetGenerated();
  bool startSolverModel();
  bool buildSets();
  bool resetVariables();
  bool analyze();
  std::vector<char> mentionedVariables();
  void separateParameters();
  bool load();
  bool loadRows();
  bool reportLoadFailure(int code);

  KSTTYPE& ks_;
  const std::span<const int> submodels_;
  ScalarModel model_;
};

/// What an earlier generation left. The analysis collects all declarations anew.
void Generation::forgetGenerated() {
  releaseFixedMembers(ks_);
  dropGeneratedModel(ks_);
  ks_.solver.valuesKnown = ks_.solver.dualsKnown = 0;
  release(ks_, ks_.vars.prioritySlots);
  release(ks_, ks_.vars.priorities);
}

bool Generation::startSolverModel() {
  // A new environment must come before the new model, which is created in it.
  if (integerOption(ks_, opt::CLRAPI) >= 1) {
    if (!createSolverEnvironment(ks_)) return fail(msg::SolverLibraryFailed);
    if (integerOption(ks_, opt::TERSEO) < 1)
      writeLineTo(ks_, ks_.io.standardOutputUnit, " API environment cleared.");
  }
  return newSolverModel(ks_) == 0 || fail(msg::SolverLibraryFailed);
}

/// Builds the sets that the chosen parts of the model use. For a set that can't be built, a message has been
/// shown.
bool Generation::buildSets() {
  // Part 1 is the model outside of its submodels, and submodel n is part n + 1: submodel 2 has its
  // entries at 3.
  const auto buildFor = [&](int part) {
    if (ks_.compiler.setUse.handle == 0) return true;
    const int sets = at(ks_, ks_.compiler.setUseSize, part);
    for (int set = 1; set <= sets; ++set) {
      // The entry is itself a handle, to the flags of the part's sets; 0 means that the part has
      // none.
      const int flags = at(ks_, ks_.compiler.setUse, part);
      if (flags == 0 || View<int>(ks_, flags)[set] <= 0) continue;
      if (ks_.io.traceLevel >= 2) {
        const std::string submodel = integerField(part - 1, 4);
        writeLine(ks_, " FOR SUBM: " + submodel + " ALLOCATING SET IN GENERATOR: " + submodel + " " +
                           std::string(nameAt(ks_, ks_.sets.setNames, set)));
      }
      if (buildSet(ks_, set) != 0) return false;
    }
    return true;
  };
  if (!buildFor(1)) return false;
  for (const int submodel : submodels_)
    if (!buildFor(submodel + 1)) return false;
  return true;
}

bool Generation::resetVariables() {
  // Must come before the count is read, as the orders and default values below cover the slots
  // that remain.
  removeFreeSlots(ks_);
  const int count = ks_.vars.totalCount;
  if (resize(ks_, ks_.vars.slotAtPosition, count + 1) != POOL_DONE ||
      resize(ks_, ks_.vars.positionOfSlot, count + 1) != POOL_DONE)
    return fail(msg::GeneratorOutOfMemory);
  // Without variables there is no slot 1 to take the default bounds from.
  if (count == 0) return true;
  const auto fill = [count](const auto& values, auto value) { std::fill_n(values.data(), count, value); };
  // Slot 1 gets the default bounds, and the others copy them.
  setDefaultBounds(ks_, 1);
  const View<double> lower = view(ks_, ks_.vars.lowerBound), upper = view(ks_, ks_.vars.upperBound);
  fill(lower, lower[1]);
  fill(upper, upper[1]);
  fill(view(ks_, ks_.vars.isInteger), 0);
  const View<int> order = view(ks_, ks_.vars.slotAtPosition), position = view(ks_, ks_.vars.positionOfSlot);
  // Slot n stands at position n until the analysis sets the final orders.
  std::iota(order.data(), order.data() + count, 1);
  std::iota(position.data(), position.data() + count, 1);
  const View<int> status = view(ks_, ks_.vars.variableStatus), step = view(ks_, ks_.vars.fixingStep);
  for (int slot = 1; slot <= count; ++slot) {
    // Variables with a higher status have given values and keep them. The step goes back to the
    // largest number because `FixedVariables::solve` takes the minimum of it and the present pass.
    if (status[slot] != VARIABLE_FIXED) continue;
    status[slot] = VARIABLE_ORDINARY;
    step[slot] = LARGEST_CAPACITY;
  }
  return true;
}

/// Finds rows and fixed variables.
bool Generation::analyze() {
  // The order matters: the `&&` chain stops at the first failure, and the analysis below needs the
  // sets and the reset variables.
  if (!startSolverModel() || !buildSets() || !resetVariables()) return false;
  if (!askOpenValues(ks_, PromptedValues::Data)) return fail(msg::Interrupted);
  if (ks_.io.traceLevel >= 1) listCompiledModel(ks_);
  if (integerOption(ks_, opt::CHKDUP) == 1) {
    trace(ks_, 2, "CHECK FOR DUPE NAMES...");
    warnOfNameClashes(ks_);
  }
  trace(ks_, 2, "CALL STRUCTURAL ANALYZER...");
  const StructureResult result = analyzeStructure(ks_, submodels_);
  trace(ks_, 2,
        "BACK FROM STRUCTURAL ANALYZER, NERR: " + std::to_string(std::max(result.runStatus, result.message)));
  trace(ks_, 2, "FIXED VARIABLE COUNT: " + std::to_string(ks_.vars.fixedCount));
  // A run status has a report of its own and goes before a message number.
  if (result.runStatus != 0) {
    reportRunError(ks_, result.runStatus);
    return false;
  }
  if (result.message == 0) return true;
  failAtLine(result.message);
  // Where the row had no value at points where the search for a root began, `number3` is 1 and a
  // second message tells of the arithmetic error. The result is false either way.
  return result.message == msg::RootNotFound && ks_.message.number3 > 0 ? fail(msg::RowArithmeticError)
                                                                        : false;
}

/// By slot: what the rows and declarations of the chosen submodels mention, or those of the model outside of
/// them. Empty where that is no question.
std::vector<char> Generation::mentionedVariables() {
  // An empty list tells `separateParameters` that no variable is to be held back for want of a
  // mention.
  if (ks_.compiler.submodels.names.count == 0) return {};
  std::vector<char> mentioned(ks_.vars.capacity + 1, 0);
  const auto mark = [&](const GrowingBlock<int>& slots) {
    const View<int> own = view(ks_, slots);
    for (int k = 1; k <= slots.count; ++k) mentioned[own[k]] = 1;
  };
  const Declarations& d = ks_.generated.declared;
  mark(ks_.rows.columns);
  mark(d.setMembers);
  mark(d.differentMembers);
  mark(d.semicontinuous);
  for (int k = 1; k <= ks_.compiler.posdAttributes.count; ++k)
    for (const int slot : matrixElements(ks_, at(ks_, ks_.compiler.posdAttributes, k))) mentioned[slot] = 1;

  const View<int> isInteger = view(ks_, ks_.vars.isInteger);
  const View<double> lower = view(ks_, ks_.vars.lowerBound), upper = view(ks_, ks_.vars.upperBound);
  const double infinity = ks_.run.infinity;
  // A variable that stands in no row still counts if it is integer, has a declared lower bound or
  // has a finite upper bound.
  for (int slot = 1, last = ks_.vars.totalCount; slot <= last; ++slot)
    mentioned[slot] |=
        (isInteger[slot] != 0) | !isUndeclared(lower[slot]) | (std::abs(upper[slot]) < infinity);
  if (ks_.stochastic.stageCount < 0) return mentioned;
  const View<int> stage = view(ks_, ks_.vars.variableStage);
  // Any stage other than LARGEST_CAPACITY counts as a mention, so random variables, whose stage is
  // negative, stay among the columns.
  for (int slot = 1, last = ks_.vars.totalCount; slot <= last; ++slot)
    mentioned[slot] |= stage[slot] != LARGEST_CAPACITY;
  return mentioned;
}

/// Behind the fixed variables stand the solver's columns, then the parameters in reverse order. What a
/// submodel doesn't mention keeps its value, like a parameter.
void Generation::separateParameters() {
  // Example: one fixed variable, the order 5, 2, 7, 3, 4, and 2 and 3 as parameters. The columns 7
  // and 4 move up, the parameters follow backwards, and the order becomes 5, 7, 4, 3, 2.
  trace(ks_, 2, "PERMUTING PARAMS TO END OF VAR LISTS...");
  const std::vector<char> mentioned = mentionedVariables();
  const View<int> order = view(ks_, ks_.vars.slotAtPosition), position = view(ks_, ks_.vars.positionOfSlot);
  const View<int> status = view(ks_, ks_.vars.variableStatus);
  const int first = ks_.vars.fixedCount + 1, last = ks_.vars.totalCount;
  std::vector<int> parameters;
  int explicitCount = 0;
  // Works in place: the place written to is never ahead of `p`, so no entry is lost before it has
  // been read.
  for (int p = first; p <= last; ++p) {
    if (status[order[p]] > VARIABLE_FIXED || (!mentioned.empty() && mentioned[order[p]] == 0))
      parameters.push_back(order[p]);
    else
      order[first + explicitCount++] = order[p];
  }
  // `data()` is position 1, hence the `- 1`; the copy begins right behind the last column.
  std::copy(parameters.rbegin(), parameters.rend(), order.data() + first - 1 + explicitCount);
  // The inverse order must follow, or a slot would be looked up at its old position.
  for (int p = first; p <= last; ++p) position[order[p]] = p;
  // Fixed variables are no columns of the solver's model, so their reduced cost is set here.
  for (int p = 1; p < first; ++p) at(ks_, ks_.vars.reducedCostValue, order[p]) = 0;
  ks_.vars.explicitCount = explicitCount;
  ks_.vars.parameterCount = static_cast<int>(parameters.size());
  trace(ks_, 2, "FINAL EXPLICIT VAR COUNT: " + std::to_string(explicitCount));
  trace(ks_, 2, "FINAL EXPLICIT ROW COUNT: " + std::to_string(ks_.rows.count - ks_.vars.fixedCount));
  showStatusItem(ks_, -item::Variables, explicitCount);
  showStatusItem(ks_, -item::Constraints, ks_.rows.count - ks_.vars.fixedCount);
}

// A numeric error names the model line if the library can tell the row; other codes, and a numeric
// error without a row, get the library's general message.
bool Generation::reportLoadFailure(int code) {
  if (code == NB_ERR_INTERRUPTED) return fail(msg::Interrupted);
  int row = 0;
  if (code != NB_ERR_NUMERIC || NBgetErrorRowIndex(ks_.objects->solverModel, &row) != 0)
    return !failed(code, "NBLoadNLPCode");
  return failInRow(generatedRowOf(ks_, row));
}

bool Generation::load() {
  // Options and callbacks go to the library before the rows, so that they are in force while it
  // loads them.
  passOptions(ks_);
  passLibraryParameters(ks_);
  if (failed(setGenerationCallbacks(ks_), "NBsetCallback")) return false;
  if (integerOption(ks_, opt::LINEAR) >= 1) {
    // `LinearProgram::refused` leaves the row of an arithmetic error in `number1`, from which the
    // model line is found.
    if (const int message = loadLinearRows(ks_, model_))
      return message == msg::RowArithmeticError ? failInRow(ks_.message.number1) : fail(message);
  } else if (!loadRows()) {
    return false;
  }
  ks_.generated.dummyRow = model_.dummyRow;
  // Status 1 is a lack of memory, another nonzero status an error of the library; `measureModel`
  // below answers in the same way.
  if (const int status = loadPriorities(ks_))
    return fail(status == 1 ? msg::GeneratorOutOfMemory : msg::SolverLibraryFailed);
  if (!model_.rowProperties.empty())
    trace(ks_, 1, " NUMBER OF CONVEX ROWS: " + std::to_string(model_.rowProperties.size()));
  if (loadRowProperties(ks_, model_) != 0) return fail(msg::SolverLibraryFailed);
  if (const int message = loadVariableSets(ks_)) return fail(message);
  const int status = measureModel(ks_);
  if (status != 0) return fail(status == 1 ? msg::GeneratorOutOfMemory : msg::SolverLibraryFailed);
  const int message = loadStochasticDeclarations(ks_);
  return message == 0 || fail(message);
}

/// All rows at once.
bool Generation::loadRows() {
  // Translates the whole model before the library sees any of it, unlike the row by row way of
  // `loadLinearRows`.
  const double begin = steadySeconds();
  const int scalarized = scalarizeModel(ks_, model_);
  trace(ks_, 1, "BACK FROM SCALARIZEMODEL, NERR= " + std::to_string(scalarized));
  trace(ks_, 1, "TIME TO SCALARIZE: " + fixedField(steadySeconds() - begin, 9, 2));
  if (scalarized != 0) return failAtLine(scalarized);
  if (const int message = addSemidefiniteRows(ks_, model_)) return fail(message);
  if (ks_.io.traceLevel >= 1) listScalarModel(ks_, model_);
  ks_.generated.dummyRow = model_.dummyRow;

  // The dummy row brings one more column, the last, whose start value stays 0.
  const int columns = ks_.vars.explicitCount + model_.dummyRow;
  std::vector<double> start(columns, 0);
  // Column j, from 0, stands at position `fixedCount` + 1 + j: with 2 fixed variables, column 0 is
  // at position 3.
  for (int j = 0; j < ks_.vars.explicitCount; ++j)
    start[j] = at(ks_, ks_.vars.variableValue, at(ks_, ks_.vars.slotAtPosition, ks_.vars.fixedCount + 1 + j));

  startProgressBox(ks_, 100, "Generating nonzero matrix ...");
  const ScalarModel& m = model_;
  const double loading = steadySeconds();
  // Random variables are the last of the explicit ones, so taking `randomCount` off the number of
  // columns leaves them out. Start values are handed over only if IPSTRT isn't 0.
  const int code = NBloadNLPCode(
      ks_.objects->solverModel, static_cast<int>(m.rowType.size()), 1, columns - ks_.stochastic.randomCount,
      static_cast<int>(m.numbers.size()), &m.sense, m.rowType.data(), m.columnType.data(), m.code.data(),
      static_cast<int>(m.code.size()), nullptr, m.numbers.data(),
      integerOption(ks_, opt::IPSTRT) != 0 ? start.data() : nullptr, &m.objectiveStart, &m.objectiveLength,
      m.rowStart.data(), m.rowLength.data(), m.lower.data(), m.upper.data());
  trace(ks_, 1, "Time to generate matrix = " + fixedField(steadySeconds() - loading, 9, 2));
  endProgressBox();
  return code == 0 || reportLoadFailure(code);
}

bool Generation::run() {
  // The status of an earlier solution mustn't outlive the model it belongs to, even if this
  // generation fails.
  ks_.model.solutionStatus = NB_STATUS_UNKNOWN;
  if (!goesOn()) return false;
  forgetGenerated();
  if (!analyze() || !goesOn()) return false;
  // Needs the final orders and `fixedCount` from the analysis, and sets the column count that
  // loading goes by.
  separateParameters();
  trace(ks_, 2, "CALL MATRIX GENERATOR...");
  runHostEvents(ks_);
  if (!goesOn()) return false;
  // If 3 equations fix all 3 variables, no column and no row are left, and there is nothing to
  // load.
  const bool empty = ks_.vars.explicitCount < 1 && ks_.rows.count <= ks_.vars.fixedCount;
  if (!empty && !load()) return false;
  if (const int message = loadSemicontinuous(ks_)) return fail(message);
  showModelSizes(ks_);
  scanCoefficients(ks_, true);
  // Reached only after the model has been loaded, so a failed generation doesn't replace the text
  // kept here.
  if (!copyModelText(ks_, ks_.model.generated)) return fail(msg::GeneratorOutOfMemory);
  if (!goesOn()) return false;
  if (ks_.generated.negativePriority != 0 && integerOption(ks_, opt::TERSEO) == 0) {
    writeBlank(ks_);
    writeLine(ks_, " Warning: Negative branching priority replaced by 0.");
    writeBlank(ks_);
  }
  if (integerOption(ks_, opt::LNRISE) > 1 && ks_.stochastic.stageCount >= 0)
    showMessage(ks_, msg::LinearizedStochasticModel);
  return true;
}

}  // namespace

bool generateModel(KSTTYPE& ks, std::span<const int> submodels) {
  // The object lives until the end of this statement, so its destructor tidies up before the
  // caller gets the result.
  return Generation(ks, submodels).run();
}

}  // namespace karst
