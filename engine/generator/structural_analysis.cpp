/*
 * Finds the rows of a model by running its expressions symbolically, pass after pass, until none
 * is left unfinished. Expressions marked in pending_ are swept, partly in parallel, into separate
 * findings, which are then merged into ks.rows in a fixed order, given their block, stage and
 * chance properties, and counted by kind. When there are equations and SUBOUT allows it,
 * FixedVariables reduces them before the next pass begins. Expressions that ask for it get one
 * more round after that, and finalOrders() closes a successful run. Failures travel back as false,
 * with the reason in result_ and the message's arguments in ks.message.
 */
#include <omp.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <string>

#include "engine/executor/executor.h"
#include "engine/generator/first_failure.h"
#include "engine/generator/generator.h"
#include "engine/generator/structure.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/kernel/status_items.h"
#include "engine/kernel/threads.h"

namespace karst {

// Codes other than the two limits get the plain interrupt message, and so would 0, so a caller
// must first make sure that there is an interrupt.
int interruptMessage(int code) {
  switch (code) {
    case BY_TIME_LIMIT:
      return msg::TimeLimitReached;
    case BY_ITERATION_LIMIT:
      return msg::IterationLimitReached;
    default:
      return msg::Interrupted;
  }
}

namespace {

/// One run of the analyzer: passes over the model's expressions until each has reported all its rows.
class Analysis {
 public:
  // Both lists are indexed by expression number from 1, so entry 0 stays unused. rerun_ takes its
  // size from pending_, which works because pending_ is declared before it: members are
  // initialised in the order of their declaration.
  Analysis(KSTTYPE& ks, std::span<const int> submodels)
      : ks_(ks), pending_(ks.code.expressionCount + 1, 0), rerun_(pending_.size(), 0), fixed_(ks, result_) {
    markPending(submodels);
  }

  StructureResult run();

 private:
  void markPending(std::span<const int> submodels);
  bool pass();
  void sweep(std::vector<RowFindings>& findings);
  void traceFindings(const std::vector<RowFindings>& findings);
  void runExpression(int expression, VariableMarks& marks, RowFindings& findings);
  bool merge(std::vector<RowFindings>& findings);
  bool applyRowProperties(const std::vector<RowFindings>& findings);
  void classify(int firstRow);
  /// Messages name the line where an expression got into trouble.
  void showLine(std::size_t expression, const RowFindings& findings) {
    // An expression that recorded no line of its own is shown at the line where its code starts.
    ks_.message.executingLine = findings.modelLine != 0
                                    ? findings.modelLine
                                    : modelLineOf(ks_, at(ks_, ks_.code.expressionStart, expression));
  }
  // Returns false so that a caller can record the message and leave in one statement.
  bool fail(int message) {
    result_.message = message;
    return false;
  }
  bool failWithoutMemory() {
    ks_.message.number1 = 1;  // the analyzer's status, which the message shows
    return fail(msg::GeneratorOutOfWorkspace);
  }

  KSTTYPE& ks_;
  StructureResult result_;
  std::vector<char> pending_, rerun_;  ///< by expression
  FixedVariables fixed_;
  int pass_ = 0;
  bool unfinished_ = false;
  std::array<int, 3> rowsOfKind_{};  ///< inequalities, equations of one variable, other equations
};

void Analysis::markPending(std::span<const int> submodels) {
  // The sections of the submodels: first and last expression of each.
  const auto section = [&](int submodel, char value) {
    const View<int> range = view(ks_, ks_.compiler.submodelRange);
    // Submodel 3, for example, has its bounds in range[5] and range[6], and both ends belong to
    // it.
    for (int e = range[2 * submodel - 1]; e <= range[2 * submodel]; ++e) pending_[e] = value;
  };
  // Without a list, all expressions are marked and the submodels' sections are taken out again,
  // which leaves the main model. With a list, the main model stays unmarked.
  if (submodels.empty()) {
    std::fill(pending_.begin() + 1, pending_.end(), 1);
    for (int s = 1; s <= ks_.compiler.submodels.names.count; ++s) section(s, 0);
  } else {
    for (const int s : submodels) section(s, 1);
  }
}

StructureResult Analysis::run() {
  trace(ks_, 1, "ENTER STRUCTURAL ANALYZER...");
  Rows& rows = ks_.rows;
  rows.count = rows.indexValues.count = rows.columns.count = rows.objectiveRow = 0;
  ks_.vars.fixedCount = 0;
  bool mayRunAgain = true;
  for (;;) {
    if (!pass()) return result_;
    // This can't repeat for ever, because a pass that leaves something unfinished without adding a
    // row fails inside pass().
    if (unfinished_) {
      trace(ks_, 1, "UNDEFINED EXPRESSIONS REMAIN.  TRY AGAIN...");
      continue;
    }
    const bool isUndecided = std::find(rerun_.begin(), rerun_.end(), 1) != rerun_.end();
    if (isUndecided && !mayRunAgain)
      showMessage(ks_, msg::WarnUndecided);  // an @WARN depends on what only the solver can decide
    // By now pending_ is all zero, so the swap turns the collected expressions into the next
    // pass's work and leaves an empty list. mayRunAgain allows this once; if some are still
    // undecided afterwards, the run ends normally with a warning.
    if (isUndecided && mayRunAgain) {
      mayRunAgain = false;
      pending_.swap(rerun_);
      std::fill(rerun_.begin(), rerun_.end(), 0);
      continue;
    }
    trace(ks_, 1, "ALL EXPRESSIONS NOW DEFINED...RE-PERMUTING...");
    fixed_.finalOrders();
    return result_;
  }
}

bool Analysis::pass() {
  ++pass_;
  endProgressBox();
  startProgressBox(ks_, ks_.code.expressionCount,
                   "Structural analysis, pass " + std::to_string(pass_) + " ...");
  if (ks_.io.traceLevel >= 1) {
    writeBlank(ks_);
    writeLine(ks_, std::string(78, '-'));
    writeLine(ks_, "BEGIN S.A. PASS:" + integerField(pass_, 6));
    writeLine(ks_, std::string(78, '-'));
  }
  const int rowsBefore = ks_.rows.count;
  if (ks_.rows.capacity < 1 && reserveRows(ks_, 8) != POOL_DONE) return failWithoutMemory();

  std::vector<RowFindings> findings(pending_.size());
  sweep(findings);
  trace(ks_, 1, "EXIT FROM SYM EXEC LOOP...");
  // Tested before merge(), because an interrupted sweep may have skipped expressions, and its rows
  // would then be incomplete.
  if (const int interrupt = interruptCode(ks_)) return fail(interruptMessage(interrupt));
  if (!merge(findings)) return false;
  // The scan goes by expression number, so of several failures the earliest in the model is
  // reported, whichever thread finished first.
  for (std::size_t e = 0; e < findings.size(); ++e) {
    const RowFindings& f = findings[e];
    if (f.status == 0) continue;
    showLine(e, f);
    setErrorArguments(ks_, f.error);
    result_.runStatus = f.status;
    return false;
  }
  unfinished_ = false;
  // The arguments are overwritten on each round, so the last unfinished expression is the one that
  // a failure below would name.
  for (std::size_t e = 1; e < findings.size(); ++e) {
    if (!findings[e].unfinished) continue;
    unfinished_ = true;
    ks_.message.number1 = static_cast<int>(e);
    ks_.message.number2 = findings[e].error.integers[1].value_or(0);
    ks_.message.number3 = findings[e].error.integers[2].value_or(0);
    showLine(e, findings[e]);
  }
  // Without a new row, another pass would have nothing more to work with than this one had.
  if (unfinished_ && ks_.rows.count == rowsBefore) {
    trace(ks_, 1, "MODEL IS ILL-DEFINED.  EXITING...");
    // A second argument of -1 is a mark and not a number to show: it selects the message about the
    // domain and is then cleared along with the first.
    if (ks_.message.number2 != -1) return fail(msg::IllDefinedModel);
    ks_.message.number1 = ks_.message.number2 = 0;
    return fail(msg::BadDomainDeclaration);
  }
  trace(ks_, 1,
        " NUMBER OF NEW ROWS DEFINED:" + integerField(ks_.rows.count - rowsBefore, 6) +
            "   TOTAL ROWS DEFINED:" + integerField(ks_.rows.count, 6));
  trace(ks_, 1, " INDEX OF OBJECTIVE (0 IF NONE) =" + integerField(ks_.rows.objectiveRow, 5));
  if (!applyRowProperties(findings)) return false;
  // Only this pass's rows are classified, but rowsOfKind_ adds up over the passes, so the test for
  // equations below also covers earlier rows.
  if (ks_.rows.count > rowsBefore) classify(rowsBefore + 1);
  const auto [inequalities, single, others] = rowsOfKind_;
  trace(ks_, 1,
        "EQUALITIES, SNF EQ, INEQUALITIES: " + std::to_string(single + others) + " " +
            std::to_string(single) + " " + std::to_string(inequalities));
  if (single + others == 0) return true;
  if (integerOption(ks_, opt::SUBOUT) == 0) {
    trace(ks_, 1, "SKIPPING REDUCTION DUE TO SUBOUT OPTION...");
    return true;
  }
  if (!fixed_.reduce(pass_)) return false;
  return true;
}

void Analysis::runExpression(int expression, VariableMarks& marks, RowFindings& findings) {
  const View<int> start = view(ks_, ks_.code.expressionStart);
  // An expression's code ends one word before the next one starts: with starts 1 and 41 it is
  // words 1 to 40. The start list therefore needs an entry after the last expression.
  analyzeRows(ks_, start[expression], start[expression + 1] - 1, pass_, marks, findings);
}

/// Thread-safe expressions run on all threads, the others afterwards on this one.
void Analysis::sweep(std::vector<RowFindings>& findings) {
  const int expressions = ks_.code.expressionCount;
  const View<int> threadSafe = view(ks_, ks_.code.expressionThreadSafe);
  // Copied out before compactPool(), so that the loops below don't rely on a view taken before the
  // pool was rearranged.
  std::vector<char> safe(expressions + 1, 0);
  for (int e = 1; e <= expressions; ++e) safe[e] = threadSafe[e] > 0;
  compactPool(ks_);  // nothing moves while the threads run

  FirstFailure failure(expressions + 1);  // what comes after it needn't run
  std::atomic<int> done = 0;
#pragma omp parallel num_threads(threadCount(ks_))
  {
    VariableMarks marks;
#pragma omp for schedule(dynamic, 1)
    // Skipping is done by continue, as an OpenMP loop can't be left with break. Each thread writes
    // just the findings of its own e, so they need no lock. Expressions before a known failure
    // still run, since one of them may fail too and is then the one to report.
    for (int e = 1; e <= expressions; ++e) {
      if (pending_[e] == 0 || safe[e] == 0 || failure.isBefore(e)) continue;
      runExpression(e, marks, findings[e]);
      if (findings[e].status != 0) failure.report(e);
      const int finished = ++done;
      // Thread 0 alone moves the progress box and polls for an interrupt. Reporting 0 puts the
      // failure before expression 1, so that the remaining expressions are skipped.
      if (omp_get_thread_num() == 0) {
        moveProgressBox(finished);
        if (interruptCode(ks_) != 0) failure.report(0);
      }
    }
  }
  VariableMarks marks;
  for (int e = 1; e <= expressions && !failure.isBefore(e); ++e) {
    if (pending_[e] == 0 || safe[e] != 0) continue;
    runExpression(e, marks, findings[e]);
    if (findings[e].status != 0) failure.report(e);
    if (interruptCode(ks_) != 0) failure.report(0);
  }
  // Must come before the loop below, which overwrites pending_: the trace reads it to tell which
  // expressions were due in this pass.
  if (ks_.io.traceLevel >= 1) traceFindings(findings);
  for (int e = 1; e <= expressions; ++e) {
    if (pending_[e] == 0) continue;
    // Marks in rerun_ pile up over the passes until run() takes them, while pending_ is set anew
    // each time.
    if (findings[e].runAgain) rerun_[e] = 1;
    pending_[e] = findings[e].unfinished ? 1 : 0;
  }
}

/// Traces what the threads have found; written by the threads themselves, the lines would mix.
void Analysis::traceFindings(const std::vector<RowFindings>& findings) {
  for (int e = 1; e <= ks_.code.expressionCount; ++e) {
    writeLine(ks_, "PERFORM SYM EXEC FOR EXP: " + std::to_string(e));
    if (pending_[e] == 0) {
      writeLine(ks_, "THIS EXPRESSION IS ALREADY DONE. SKIPPING...");
      continue;
    }
    const RowFindings& f = findings[e];
    writeLine(ks_, "BACK FROM XECUTES_P, NEXP, NERR2, NUMDEF= " + std::to_string(e) + " " +
                       std::to_string(f.status) + " " + std::to_string(f.count()));
    // index isn't reset for a new row, because frameEnd counts from the expression's first row:
    // ends of 2 and 5 give the first row entries 0 and 1, the second 2 to 4.
    for (int row = 0, index = 0; row < f.count(); ++row) {
      writeLine(ks_, "FRAME FOR NEWLY DEFINED ROW: " + std::to_string(row + 1));
      for (; index < f.frameEnd[row]; ++index) writeLine(ks_, " " + std::to_string(f.frame[index]));
    }
    writeLine(ks_, f.unfinished ? "EXPRESSION NOT FINISHED, REQUIRES ANOTHER PASS..."
                                : "MARKING EXPRESSION AS DONE...");
  }
}

/// Adds the rows that the expressions reported, in the order of the expressions.
bool Analysis::merge(std::vector<RowFindings>& findings) {
  Rows& rows = ks_.rows;
  // Summed in 64 bits, so that the numbers of rows and columns can be compared with
  // LARGEST_CAPACITY before they are narrowed to int.
  std::int64_t newRows = 0, newIndices = 0, newColumns = 0;
  for (const RowFindings& f : findings) {
    newRows += f.count();
    newIndices += static_cast<std::int64_t>(f.frame.size());
    newColumns += static_cast<std::int64_t>(f.variables.size());
  }
  if (newRows + rows.count >= LARGEST_CAPACITY) return failWithoutMemory();
  // One more than the number of rows, because the start lists also hold where the row after the
  // last would begin. Growth asks for at least twice the present rows: with 100 rows and 5 new
  // ones, needed is 106 and the request is 200.
  const int needed = static_cast<int>(rows.count + newRows) + 1;
  if (needed >= rows.capacity && reserveRows(ks_, std::max(needed, 2 * rows.count)) != POOL_DONE)
    return failWithoutMemory();
  if (!reserve(ks_, rows.indexValues, newIndices + 1, 512)) return failWithoutMemory();
  if (newColumns + rows.columns.count >= LARGEST_CAPACITY) return fail(msg::ArrayTooLong);
  if (!reserve(ks_, rows.columns, newColumns + 1, 512)) return failWithoutMemory();

  // The views are taken after the last reservation, since an array that grows may move.
  const View<int> frameStart = view(ks_, rows.firstIndexValue), columnStart = view(ks_, rows.firstColumn);
  const View<int> codeStart = view(ks_, rows.firstCodeWord), names = view(ks_, rows.nameEntry);
  const View<int> kinds = view(ks_, rows.rowRelation);
  int* const frames = view(ks_, rows.indexValues).data();
  int* const columns = view(ks_, rows.columns).data();
  if (rows.count == 0) frameStart[1] = columnStart[1] = 1;
  for (std::size_t e = 0; e < findings.size(); ++e) {
    const RowFindings& f = findings[e];
    if (f.count() == 0) continue;
    // f.objective counts from 1 within its expression: with 10 rows so far, 2 means row 12. This
    // must be worked out before the loop below advances rows.count.
    if (f.objective != 0) {
      if (rows.objectiveRow != 0) {
        showLine(e, f);
        return fail(msg::SecondObjective);
      }
      rows.objectiveRow = rows.count + f.objective;
    }
    std::copy(f.frame.begin(), f.frame.end(), frames + rows.indexValues.count);
    std::copy(f.variables.begin(), f.variables.end(), columns + rows.columns.count);
    for (int k = 0; k < f.count(); ++k) {
      const int row = ++rows.count;
      codeStart[row] = f.codeStart[k];
      names[row] = f.rowName[k];
      kinds[row] = f.kind[k];
      // Sets where the next row starts, counting from 1. With 10 index values stored and frameEnd
      // 2 and 5, the first row has values 11 and 12, and the following starts are 13 and 16. The
      // two totals must therefore stay unchanged until all rows of the expression are entered.
      frameStart[row + 1] = rows.indexValues.count + f.frameEnd[k] + 1;
      columnStart[row + 1] = rows.columns.count + f.variablesEnd[k] + 1;
    }
    rows.indexValues.count += static_cast<int>(f.frame.size());
    rows.columns.count += static_cast<int>(f.variables.size());
  }
  showStatusItem(ks_, -item::Constraints, rows.count);
  return true;
}

/// Counts the variables of each new equation; inequalities and objectives fix nothing.
void Analysis::classify(int firstRow) {
  trace(ks_, 1, "BUILDING COLUMN LISTS FOR NEWLY DEFINED ROWS...");
  trace(ks_, 1, "NDFSAV, NUMCON= " + std::to_string(firstRow - 1) + " " + std::to_string(ks_.rows.count));
  const View<int> kinds = view(ks_, ks_.rows.rowRelation), start = view(ks_, ks_.rows.firstColumn);
  const View<int> variableCount = view(ks_, ks_.rows.rowVariableCount);
  for (int row = firstRow; row <= ks_.rows.count; ++row) {
    // The start of the row after the last, which merge() has set, makes this difference valid for
    // the last row too.
    variableCount[row] = Relation{kinds[row]} == Relation::Equal ? start[row + 1] - start[row] : 0;
    // The count, cut off at 2, is the index into rowsOfKind_: an equation of five variables goes
    // to 2. An equation without variables goes to 0, together with the inequalities.
    const int kind = std::min(variableCount[row], 2);
    ++rowsOfKind_[kind];
    if (ks_.io.traceLevel < 2) continue;
    constexpr std::string_view names[] = {
        "   INEQUALITY: ", "   SINGLETON EQUALITY: ", "   NON-SINGLETON EQUALITY: "};
    writeLine(ks_, "   I, NRTYPE( I): " + std::to_string(row) + " " + std::to_string(kinds[row]));
    writeLine(ks_, "   NUMBER OF VARS IN THE ROW: " + std::to_string(variableCount[row]));
    writeLine(ks_, std::string(names[kind]) + std::to_string(rowsOfKind_[kind]));
  }
}

/// @BLOCKROW, @SPSTGROW and @SPCHANCE name rows by their members; now the rows are known.
bool Analysis::applyRowProperties(const std::vector<RowFindings>& findings) {
  const auto forEach = [&](const std::vector<int> RowFindings::*list, const auto& apply) {
    for (const RowFindings& f : findings) {
      const std::vector<int>& words = f.*list;
      for (std::size_t i = 0; i < words.size();) {
        // A record is the row's name, the value, the number of members, the members and the model
        // line. For 7, 2, 2, 4, 1, 30 the members are 4 and 1, the line is 30, and the next record
        // starts 4 + 2 words on.
        const int rowName = words[i], value = words[i + 1], members = words[i + 2];
        const std::span<const int> tuple(words.data() + i + 3, members);
        ks_.message.executingLine = words[i + 3 + members];
        if (!apply(findRowInstance(ks_, rowName, tuple), value)) return false;
        i += 4 + members;
      }
    }
    return true;
  };
  return forEach(&RowFindings::blockRows,
                 [&](int row, int block) {
                   if (row < 1) return fail(msg::BadBlockRow);
                   // The first block row of all sizes the block array and clears it, so that rows
                   // without a declaration have block 0.
                   if (ks_.generated.blockRows++ == 0) {
                     if (sizeRowArrays(ks_, ks_.rows.capacity) != POOL_DONE) return failWithoutMemory();
                     const View<int> blocks = view(ks_, ks_.rows.decompositionBlock);
                     std::fill_n(blocks.data(), ks_.rows.capacity, 0);
                   }
                   at(ks_, ks_.rows.decompositionBlock, row) = block;
                   return true;
                 }) &&
         forEach(&RowFindings::stageRows,
                 [&](int row, int stage) {
                   // Stages are reserved before the reference into rowStage is taken, so that no
                   // reservation comes between taking and using it.
                   if (reserveStages(ks_, stage) != 0) return failWithoutMemory();
                   if (row < 1) return fail(msg::BadStageDeclaration);
                   int& own = at(ks_, ks_.rows.rowStage, row);
                   // LARGEST_CAPACITY stands for a row that has no stage yet; any other value
                   // means that a stage was already given.
                   if (own != LARGEST_CAPACITY) return fail(msg::StochasticPropertyTwice);
                   own = stage;
                   at(ks_, ks_.rows.rowStageGiven, row) = 1;
                   return true;
                 }) &&
         forEach(&RowFindings::chanceRows, [&](int row, int set) {
           if (row < 1) return fail(msg::BadChanceCall);
           // The two lists run in parallel: a row and its set stand at the same position, so they
           // must be appended together.
           return (append(ks_, ks_.stochastic.chanceRows, row) &&
                   append(ks_, ks_.stochastic.chanceRowSets, set)) ||
                  failWithoutMemory();
         });
}

}  // namespace

StructureResult analyzeStructure(KSTTYPE& ks, std::span<const int> submodels) {
  const StructureResult result = Analysis(ks, submodels).run();
  // Called here as well as in pass(), so that the box is also closed when a pass fails and returns
  // early.
  endProgressBox();
  trace(ks, 1, "EXIT SYMBOLIC EXECUTOR");
  return result;
}

}  // namespace karst
