/*
 * Compiles the stored model text into instruction words, unit by unit, then builds the sets and
 * gives back spare room. compileUnit() lets the parser append the words of a statement or section
 * to one shared list and decides what becomes of them: model rows stay as an expression, a
 * calculation section is run and dropped, a procedure moves to a list of its own. A failure
 * travels up as false, except that run() still succeeds when a section was stopped with a solution
 * at hand.
 */
#include <algorithm>

#include "engine/compiler/compiler.h"
#include "engine/compiler/swallowed_objective.h"
#include "engine/executor/executor.h"
#include "engine/executor/set_loops.h"
#include "engine/generator/generator.h"
#include "engine/generator/structure.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/kernel/status_items.h"
#include "engine/kernel/warnings.h"
#include "engine/solver/solver.h"
#include "links/nimba/nimba.h"

namespace karst {
namespace {

/// From the model text to the compiled model. What one compile has made never survives its failure.
class Compilation {
 public:
  // With onlyBuilt set, the parser refuses functions that are not built.
  Compilation(KSTTYPE& ks, int mode) : ks_(ks) {
    unit_.mode = mode;
    unit_.onlyBuilt = true;
    ks.message.executingLine = 0;
  }
  ~Compilation() {
    endProgressBox();
    ks_.message.executingLine = 0;
    ks_.compiler.compiling = 0;
  }

  bool run();

 private:
  // Answers false so that a caller can report and give up in one expression.
  bool fail(int message) {
    showMessage(ks_, message);
    return false;
  }
  void traceNumbers(std::string_view what, std::initializer_list<int> numbers) {
    constexpr int level = 2;
    if (ks_.io.traceLevel < level) return;
    std::string line(what);
    for (const int number : numbers) line += integerField(number, 12);
    trace(ks_, level, line);
  }
  bool goesOn() {
    const int interrupt = interruptCode(ks_);
    return interrupt == 0 || fail(interruptMessage(interrupt));
  }

  bool start();
  void detectSyntax();
  bool compileText();
  bool compileUnit();
  bool failUnit(int message);
  bool addExpression(int firstWord);
  bool runSection(int firstWord);
  bool keepProcedure(int firstWord);
  bool buildSets();
  void warnOfMissingMembers();
  void trim();

  KSTTYPE& ks_;
  // Lives through the whole compile, so the grammar state and an open submodel carry over from one
  // unit to the next.
  CompileUnit unit_;
  // Set by runSection() and read by run() once compileText() has failed.
  bool stoppedAfterSolving_ = false;
};

/// A text may be written row by row without having been entered so: it then begins with MAX or MIN and no
/// '=', or is all behind one comment character, which there ends with its line.
void Compilation::detectSyntax() {
  ModelText& model = ks_.model;
  const int end = at(ks_, model.lineStart, model.lineCount + 1) - 1;
  int cursor = 0;
  char quote = '\0';
  const auto next = [&] { return upperCase(nextStoredCharacter(ks_, quote, cursor, end, false)); };
  // Blanks and comments are skipped here. MAX 2X yields MAX and then 2, which means row syntax;
  // MAX = 2X yields '=' and leaves the syntax as it is. A cursor past the end after the first call
  // means that there was nothing but blanks and comments.
  std::string word{next()};
  const bool onlyComment = cursor > end;
  word += next();
  word += next();
  const bool objective = (word == "MAX" || word == "MIN") && next() != '=';
  if ((objective || (onlyComment && end > 4 && mayBeRowByRow(ks_))) && !ks_.executor.skipsInDryRun() &&
      MARKASNIMBAMODEL(ks_))
    setModelSyntax(ks_, 1);
}

bool Compilation::start() {
  dropCompiledModel(ks_);
  switch (newSolverModel(ks_)) {
    case 0:
      break;
    case 1:
      return fail(msg::NoSolverModel);
    case 2:
      return fail(msg::CannotOpenFile);
    case 3:
      return fail(msg::SolverLibraryFailed);
    default:
      return fail(msg::GeneratorOutOfMemory);
  }
  // The expression added here is only a placeholder: it makes sure that the expression lists have
  // room and sets the first start to 1. The count goes back to 0 right after, so the first real
  // expression takes its place.
  if (prepareWorkspace(ks_) != POOL_DONE || !addExpression(1)) return fail(msg::GeneratorOutOfMemory);
  ks_.code.expressionCount = 0;
  if (ks_.model.rowSyntax == 0) detectSyntax();
  // Tested again because detectSyntax() may just have changed the syntax.
  if (ks_.model.rowSyntax == 0) warnOfSwallowedObjective(ks_);
  if (ks_.model.rowSyntax == 1) unit_.state = ROW_SYNTAX_START;
  startReading(ks_);
  ks_.compiler.compiling = 1;
  return true;
}

/// Appends an expression that reaches from a word to the end of the instruction list.
bool Compilation::addExpression(int firstWord) {
  InstructionWords& code = ks_.code;
  const int k = ++code.expressionCount;
  // Room is needed for k + 1 as well, where the end is stored. With a capacity of 64, expression
  // 63 still fits, while 64 would write to place 65 and makes the lists grow to 128.
  if (k >= code.expressionCapacity) {
    const int capacity = std::max(64, 2 * code.expressionCapacity);
    if (resize(ks_, code.expressionStart, capacity) != POOL_DONE ||
        resize(ks_, code.expressionThreadSafe, capacity) != POOL_DONE)
      return false;
    code.expressionCapacity = capacity;
  }
  const View<int> start = view(ks_, code.expressionStart);
  start[k] = firstWord;
  // The end is kept as the start of the next expression, so expression k reaches from start[k] to
  // start[k + 1] - 1.
  start[k + 1] = code.words.count + 1;
  at(ks_, code.expressionThreadSafe, k) = unit_.threadSafe;
  return true;
}

bool Compilation::failUnit(int message) {
  endProgressBox();
  // compileUnit() adds 10 to the parser's status, so a negative status arrives as 9 or less and
  // shows no message.
  if (message > 9) showMessage(ks_, message);
  prepareWorkspace(ks_);
  return false;
}

bool Compilation::compileText() {
  const bool rows = ks_.model.rowSyntax == 1;
  // Row syntax isn't ended by a grammar state, so there the loop goes on until no further
  // character is found.
  for (bool found = true; found && (rows || unit_.state != grammar::TextEnd);) {
    if (!compileUnit()) return false;
    // Fault 1 is BadIncludeName and higher faults are the messages numbered after it, so the order
    // of those messages must match the faults.
    if (const int fault = findCharacter(ks_, found); fault > 0)
      return failUnit(msg::BadIncludeName + fault - 1);
  }
  return true;
}

/// One statement, or a whole section.
bool Compilation::compileUnit() {
  const int firstWord = ks_.code.words.count + 1;
  traceNumbers("BEGIN COMPILATION AT BUFFPTR, NUMINS:", {ks_.reader.bufferPosition, firstWord - 1});
  const int status = ks_.model.rowSyntax == 1 ? compileRowSyntax(ks_, unit_) : compileStatement(ks_, unit_);
  moveProgressBox(ks_.reader.textPosition);
  ks_.vars.totalCount = ks_.vars.scalarCount + ks_.vars.trailingCount;
  traceNumbers("BACK FROM COMPILER, NERR, NUMINS, VARS=",
               {status, ks_.code.words.count, ks_.vars.totalCount});
  showStatusItem(ks_, item::Variables, ks_.vars.totalCount);
  // An interrupt is looked at first and is reported in place of an error from the parser.
  if (!goesOn()) return false;
  if (status != 0) return failUnit(status + 10);
  // The unit produced no code: with 40 words before it firstWord is 41, and the count is still 40.
  if (ks_.code.words.count < firstWord) return true;
  if (unit_.execute) {
    if (ks_.io.traceLevel >= 1) {
      listSets(ks_);
      writeBlank(ks_);
      writeLine(ks_, " CALC/PROC SECTION I-LIST:");
      listInstructions(ks_, ks_.code.words.block, firstWord, ks_.code.words.count);
      writeBlank(ks_);
    }
    return unit_.procedure > 0 ? keepProcedure(firstWord) : runSection(firstWord);
  }
  if (!addExpression(firstWord)) return fail(msg::GeneratorOutOfMemory);
  if (ks_.io.traceLevel >= 1) {
    trace(ks_, 1, "HAVE A NEW EXPRESSION, NUMEXP=" + std::to_string(ks_.code.expressionCount));
    trace(ks_, 1, unit_.threadSafe ? "EXPRESSION IS THREAD SAFE" : "EXPRESSION IS *NOT* THREAD SAFE");
  }
  return true;
}

/// Runs a calculation section, which leaves nothing of itself in the model.
bool Compilation::runSection(int firstWord) {
  // Diversions that the section leaves open are closed down to this depth, so later output doesn't
  // go to them.
  const int diversions = ks_.io.divertDepth;
  int status;
  {
    const Restore compiling(ks_.compiler.compiling, 0);
    const Restore running(ks_.message.running, 1);
    status = runModelStatements(ks_, firstWord, ks_.code.words.count);
    gatherAddedElements(ks_);
    while (ks_.io.divertDepth > diversions) endDiversion(ks_);
    showOutput();
    // Errors of a dry run may come from statements that it skipped, so they are ignored; the real run reports
    // its own.
    if (status > 0 && !isStopFromOutside(status) && ks_.executor.skipsInDryRun()) status = 0;
    if (status > 0) reportRunError(ks_, status);
  }
  // A run that is stopped after a solve still has that solution.
  const int solution = ks_.model.solutionStatus;
  // An interrupted section counts as solved only if a model was generated and its status is none
  // of these three.
  const bool hasSolution = (ks_.generated.columns > 0 || ks_.generated.rows > 0) &&
                           solution != NB_STATUS_NUMERIC_ERROR && solution != NB_STATUS_UNKNOWN &&
                           solution != NB_STATUS_LOADED;
  stoppedAfterSolving_ = isStopFromOutside(status) && hasSolution;
  // Done after a failure too, so the section's words never remain in the list.
  ks_.code.words.count = firstWord - 1;
  return status <= 0;
}

/// Moves the code of a procedure to where the calls find it.
bool Compilation::keepProcedure(int firstWord) {
  CompilerLists& lists = ks_.compiler;
  const int procedure = lists.procedures.names.count;
  const int words = ks_.code.words.count - firstWord + 1;
  // Both lists get their room before the views are taken, as growing a list may move it.
  if (!reserve(ks_, lists.procedureWords, words) ||
      resize(ks_, lists.procedureStart, procedure + 1) != POOL_DONE)
    return fail(msg::GeneratorOutOfMemory);
  int& end = lists.procedureWords.count;
  std::copy_n(view(ks_, ks_.code.words).data() + firstWord - 1, words,
              view(ks_, lists.procedureWords).data() + end);
  // The start of the following procedure marks the end of this one. With 30 words stored and 12 to
  // add, this one starts at 31 and the next at 43.
  at(ks_, lists.procedureStart, procedure) = end + 1;
  end += words;
  at(ks_, lists.procedureStart, procedure + 1) = end + 1;
  ks_.code.words.count = firstWord - 1;
  return true;
}

bool Compilation::buildSets() {
  for (int set = 1; set <= ks_.sets.setNames.names.count; ++set) {
    trace(ks_, 2,
          "ALLOCATE SET: " + std::to_string(set) + "   " + std::string(nameAt(ks_, ks_.sets.setNames, set)));
    if (buildSet(ks_, set) > 0) return false;
  }
  trace(ks_, 2, "NUMBER OF VARS: " + std::to_string(ks_.vars.totalCount));
  return true;
}

/// @INDEX of a member that isn't there is 0, so that a condition with it is never true.
void Compilation::warnOfMissingMembers() {
  for (const NamedMember& member : unit_.namedMembers) {
    std::vector<int> tuple;
    for (const std::string& name : member.names) {
      int set = member.set == 0 ? 0 : indexSet(ks_, member.set, static_cast<int>(tuple.size()));
      tuple.push_back(findPrimitiveMember(ks_, name, set));
      // The search stops at the first unknown name, so a 0 can only stand last and the tuple's
      // size tells which name it was: for A, X, C with X missing, the tuple has two entries and
      // names[1] is reported.
      if (tuple.back() == 0) break;
    }
    const bool found = tuple.back() != 0 && (member.set == 0 || findTuple(ks_, member.set, tuple) != 0);
    if (found) continue;
    setObjectText(ks_,
                  tuple.back() == 0 ? member.names[tuple.size() - 1] : textOfTuple(ks_, member.set, tuple));
    // While the warning is shown, the current line is the one where the member was written.
    const Restore line(ks_.message.executingLine, member.modelLine);
    showWarning(ks_, member.isIndex ? Warning::IndexAsMember : Warning::NoSuchMember);
  }
}

/// Gives back what the lists have grown beyond their ends: the generator needs the room.
void Compilation::trim() {
  const auto cut = [&](auto&... lists) {
    const auto cutOne = [&](auto& list) {
      // An empty list keeps one element, so no block is resized to nothing. If resizing fails, the
      // old capacity stays valid and the compile goes on, since only room is lost.
      const int size = std::max(list.count, 1);
      if (list.capacity > size && resize(ks_, list.block, size) == POOL_DONE) list.capacity = size;
    };
    (cutOne(lists), ...);
  };
  SetStore& sets = ks_.sets;
  CompilerLists& lists = ks_.compiler;
  cut(ks_.code.words, sets.primitiveMembers.names, sets.attributeNames.names, sets.positionSets,
      sets.parentSets, sets.attributeOwner, sets.conditionWords, ks_.rows.names.names, lists.rowIndexSets,
      lists.submodels.names, lists.procedures.names, lists.procedureWords, lists.posdAttributes);
}

bool Compilation::run() {
  if (!haveModel(ks_, true) || !needsCompiling(ks_)) return true;
  const int length = at(ks_, ks_.model.lineStart, ks_.model.lineCount + 1) - 1;
  startProgressBox(ks_, length, "Compiling model ...");
  CLRSTAT(true);
  if (!goesOn() || !start()) return false;
  // A stop from outside after a solve counts as success, though the steps below are skipped.
  if (!compileText()) return stoppedAfterSolving_;
  trace(ks_, 2, "COMPILATION COMPLETE...");
  if (unit_.submodel) return fail(msg::UnterminatedSubmodel);
  if (ks_.reader.truncatedNumbers > 0) showMessage(ks_, msg::NumbersTruncated);
  // The sets are built before the check for missing members, which looks names up in them.
  if (!buildSets()) return false;
  warnOfMissingMembers();
  ks_.vars.totalCount = ks_.vars.scalarCount + ks_.vars.trailingCount;
  traceNumbers("FINAL VAR COUNT, SC, VC, TTL: ",
               {ks_.vars.scalarCount, ks_.vars.trailingCount, ks_.vars.totalCount});
  showStatusItem(ks_, -item::Variables, ks_.vars.totalCount);
  if (!goesOn()) return false;
  trace(ks_, 2, "FREEING UP UNUSED COMPILATION SPACE...");
  trim();
  if (reportDuplicateMember(ks_)) return false;
  // The text is copied to `compiled` last, when the earlier steps have succeeded.
  return copyModelText(ks_, ks_.model.compiled) || fail(msg::GeneratorOutOfMemory);
}

}  // namespace

bool compileModel(KSTTYPE& ks, int mode) {
  // The temporary object is destroyed after run() has answered, so its cleanup happens whichever
  // way run() returned.
  return Compilation(ks, mode).run();
}

}  // namespace karst
