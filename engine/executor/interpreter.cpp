/*
 * Executes instruction words on an evaluation stack. `run` fetches an instruction, moves
 * `position` behind it and hands it to `step`, whose switch sends it to the method for its
 * operation; a jump then overwrites `position`. The mode decides what else is possible: statements
 * are tried only in Statements mode, after a dry run has had its chance to leave them out. The
 * object keeps views of the model's tables, which `refresh` has to renew once they may have moved.
 * Errors end the run by a thrown RunEnd, at once or, for a deferred one, when the missing value is
 * needed.
 */
#include "engine/executor/interpreter.h"

#include "engine/executor/date_functions.h"
#include "engine/executor/row_analysis.h"
#include "engine/kernel/number_text.h"
#include "engine/stochastic/distribution_types.h"

namespace karst {

namespace {

// The span points into the model's storage and owns nothing, so it must be fetched again when the
// tables move.
std::span<const int> wordsOf(KSTTYPE& ks, Block<int> code) {
  const View<int> words = view(ks, code);
  return {words.data(), static_cast<std::size_t>(words.size())};
}

}  // namespace

// Only Statements mode tells the loops that data may change under them. The frame's last word is 0
// until `run` sets it.
Interpreter::Interpreter(KSTTYPE& ks, Block<int> code, Mode mode, RowAnalysis* rows)
    : SlotHolder(ks, mode != Mode::Rows),
      loops(mode == Mode::Statements ? Data::Changes : Data::Stays),
      ks_(ks),
      mode_(mode),
      rows_(rows),
      words_(wordsOf(ks, code)),
      status_(view(ks, ks.vars.variableStatus)),
      source_(view(ks, ks.vars.fixingStep)),
      built_(view(ks, ks.sets.membersFinal)),
      values_(view(ks, ks.vars.variableValue)),
      frame_{code, 0, 0, 0, 0} {}

/// Finds the tables again after an operation that may have moved them.
void Interpreter::refresh() {
  // Register code of loops remembers the count for which it was made, so a higher one shows that
  // it is out of date.
  ++tables_;
  // Taken from the frame and not from the constructor's block, because the run may be in another
  // instruction list by now.
  words_ = wordsOf(ks_, frame_.code);
  status_ = view(ks_, ks_.vars.variableStatus);
  source_ = view(ks_, ks_.vars.fixingStep);
  built_ = view(ks_, ks_.sets.membersFinal);
  values_ = view(ks_, ks_.vars.variableValue);
}

/// Those of the stack. Of an element whose member is gone the value is left.
void Interpreter::slots(const std::function<void(int&)>& use) {
  // Entries from top_ on are leftovers and are passed over. An operation that has taken its
  // arguments off but still needs their slots kept up to date must raise top_ again for that time,
  // as `integrate` does.
  for (Entry& e : std::span(stack_).first(top_)) {
    if (e.kind != Kind::Variable) continue;
    use(e.reference);
    // A reference set to 0 means that the slot is gone; the entry lives on as a plain number with
    // the value it had.
    if (e.reference == 0) e = {e.value, -1, Kind::Number, e.known};
  }
}

/// Goes on in another frame. Code of loops that holds arguments is good for one call only.
void Interpreter::enter(const Frame& frame) {
  frame_ = frame;
  words_ = wordsOf(ks_, frame_.code);
  // The frame has arguments when its first one lies below the first entry of the statement.
  // Counting up tables_ makes the code of loops from an earlier call look outdated.
  if (frame_.firstArgument < frame_.firstEntry) ++tables_;
}

void Interpreter::run(int first, int last) {
  position = first;
  // Words count from 1, so the number of the last one equals the size, and a caller may pass a
  // huge `last` to mean the end.
  frame_.last = std::min(last, static_cast<int>(words_.size()));
  while (position <= frame_.last) {
    // Checked once per instruction, not at each push. The arrays have 16 places more than the
    // limit of 496, so an operation that starts with 495 entries may push 16 and end at 511 of 512
    // places.
    if (top_ >= MOST_ENTRIES) overflow();
    const Instruction i = readInstruction(words_, position);
    at_ = i.position;
    // Moved on before the step, so that a jump can simply replace it. at_ keeps the start of the
    // instruction, for error reports and for telling a jump back from a jump ahead.
    position = i.next();
    step(i);
  }
}

double Interpreter::result() {
  // A run that pushed nothing has the result 0.
  if (top_ == 0) return 0;
  if (top().kind == Kind::Undetermined) raise(top());
  return stack_[0].value;
}

void Interpreter::end(RunStatus status, RunErrorArguments arguments) const {
  throw RunEnd{status, std::move(arguments)};
}

void Interpreter::overflow() const {
  end(ExpressionTooComplex);
}

/// Ends the run with the error that an entry stands for, since its value is needed.
void Interpreter::raise(const Entry& e) {
  const DeferredError& error = errors_[e.reference - 1];
  // Goes back to the line where the error arose, which may lie before the one that needs the
  // value.
  modelLine = error.modelLine;
  end(error.status, error.arguments);
}

/// The top entry has no value, which is an error only if an operation needs it.
void Interpreter::defer(RunStatus status, bool constant, RunErrorArguments arguments) {
  // Replaces the top entry and pushes none, so the operation must have left a place for its
  // result. The reference is the new size of the list: the first error has number 1, and 0 is
  // never used.
  errors_.push_back({status, constant, modelLine, std::move(arguments)});
  top() = {0, static_cast<int>(errors_.size()), Kind::Undetermined, true};
}

/// Takes the last entries off the stack, where they stand until something is pushed.
std::span<Entry> Interpreter::arguments(int count) {
  // The span begins with the argument pushed first. With 7 entries and a count of 3 it covers
  // entries 4 to 6, and the next push overwrites entry 4.
  top_ -= count;
  return {&stack_[top_], static_cast<std::size_t>(count)};
}

void Interpreter::undefined(bool constant, double violation) {
  defer(UndefinedArithmetic, constant, {{at_, 0, at_, 0}, {violation}, {}, {}});
}

void Interpreter::step(const Instruction& i) {
  switch (i.op) {
    case Op::LINEMARK:
      modelLine = i.operands[0];
      break;
    case Op::PUSHN:
      push(i.number());
      break;
    case Op::PUSHV:
      variable(stack_[top_++], i.operands[0]);
      break;
    case Op::PUSHS:
      element(i.operands[0], i.operands[1]);
      break;
    case Op::PUSHX:
      // A procedure numbers the indices of its own loops; firstIndex steps over those of the loops
      // that were open when it was called.
      push(loops.index(frame_.firstIndex + i.operands[0]));
      break;
    case Op::PUSHZ:
      // The count comes from the instruction and may exceed the spare places, so it is checked
      // here: 490 entries and 10 zeros would pass 496 and end the run.
      if (top_ + i.operands[0] > MOST_ENTRIES) overflow();
      for (int k = 0; k < i.operands[0]; ++k) push(0);
      break;
    case Op::PUSH_INF:
      push(ks_.run.infinity);
      break;
    case Op::PUSH_ATX:
      push(tuple[i.operands[0] - 1]);
      break;
    case Op::PUSH_STR:
      pushText(std::string(i.text()));
      break;
    case Op::PUSHSETN:
      nameMember(i.operands[0]);
      break;
    case Op::PUSHSR:
      rowReference(i.operands[0]);
      break;
    case Op::PUSHDUMMYVAR:
      pushArgument(i.operands[0]);
      break;
    case Op::PUSHDEFARG:
      push(Kind::Missing, -1);
      break;
    case Op::PSHATREF:
      push(Kind::Attribute, i.operands[0]);
      break;
    case Op::PSHSTREF:
      push(Kind::Set, i.operands[0]);
      break;
    case Op::ROWVEC:
      push(Kind::RowName, i.operands[0]);
      break;
    case Op::PUSHSUBM:
      push(Kind::Submodel, i.operands[0]);
      break;
    case Op::PROCPTR:
      push(Kind::Procedure, i.operands[0]);
      break;
    case Op::DUPETOS:
      pushCopy(top());
      break;

    case Op::SETUP:
      openLoop(i.operands[0]);
      break;
    case Op::GETNEXT:
      // When no member is left, the run goes on at the target instead of in the body.
      if (!loops.next(ks_)) position = i.target();
      break;
    case Op::GOTO:
      // A statement's jump to before itself ends a pass of a loop and goes through closePass;
      // other jumps, and those of the other modes, are plain.
      if (mode_ == Mode::Statements && i.target() < at_)
        closePass(i.target());
      else
        jump(i.target());
      break;
    case Op::IFGOTO:
      jumpUnless(i.target());
      break;
    case Op::POPSET:
      loops.close();
      break;

    case Op::NEGATE:
      if (merge(1)) top().value = -top().value;
      break;
    case Op::ADD:
    case Op::SUB:
    case Op::MUL:
    case Op::CMPEQ:
    case Op::CMPNE:
    case Op::CMPLE:
    case Op::CMPGE:
    case Op::CMPLT:
    case Op::CMPGT:
    case Op::MAX:
    case Op::MIN:
      binary(i.op);
      break;
    case Op::IF:
      choose();
      break;
    case Op::SQR:
      // Squaring is multiplication by a copy, so the top entry is doubled first and `binary`
      // treats it like any other product.
      stack_[top_] = stack_[top_ - 1];
      ++top_;
      binary(Op::MUL);
      break;

    case Op::BEGROW:
    case Op::ENDROW:
    case Op::ROWNAME:
    case Op::BEGFOR:
    case Op::ENDFOR:
    case Op::BEGCND:
    case Op::ENDCND:
    case Op::BEGSUBSCR:
    case Op::ENDSUBSCR:
      marker(i);
      break;
    case Op::STOPGEN:
    case Op::BEGINGEN:
    case Op::NOP:
    case Op::NOP_CLOSE:
    case Op::CONVEXROW:
    case Op::QCONVEXROW:
    case Op::CONCAVEROW:
      break;

    case Op::USER:
      userFunction(i.operands[0]);
      break;

    case Op::IN:
    case Op::INDEX:
      findMember(i.op, i.operands[0]);
      break;
    case Op::SIZE:
      countMembers(i.operands[0]);
      break;

    case Op::FORMAT:
      format();
      break;
    case Op::STRLEN:
      textLength();
      break;
    case Op::NEWLINE:
      lineBreaks();
      break;
    case Op::NAME:
      nameObject();
      break;
    case Op::WRITE:
    case Op::WRITEFOR:
      if (mode_ == Mode::Rows) unsupported(i.op);
      write(i.operands[0]);
      break;
    case Op::DUAL:
      dualValue();
      break;
    case Op::RANGEU:
    case Op::RANGED:
      allowedRange(i.op);
      break;
    case Op::STATUS:
    case Op::ITERS:
    case Op::OBJBND:
    case Op::TIME:
    case Op::SPNMSCEN:
      solutionNumber(i.op);
      break;
    case Op::SPPRSCEN:
      scenarioProbability();
      break;
    case Op::SPMEAN:
    case Op::SPSTDDEV:
    case Op::SPMIN:
    case Op::SPMAX:
      scenarioStatistic(i.op);
      break;

    case Op::GIN:
    case Op::BIN:
    case Op::FREE:
    case Op::BND:
    case Op::SEMIC:
    case Op::SUBND:
    case Op::SLBND:
    case Op::SOS1:
    case Op::SOS2:
    case Op::SOS3:
    case Op::CARD:
    case Op::ALLDIFF:
    case Op::PRIORITY:
    case Op::BLOCKROW:
    case Op::WARN:
      declare(i.op);
      break;

    case Op::SPSTGVAR:
    case Op::SPSTGRND:
    case Op::SPSTGROW:
    case Op::SPSMPSIZ:
    case Op::SPCORRLPEAR:
    case Op::SPCORRLKEND:
    case Op::SPCORRLSPEAR:
    case Op::SPTBLSHAPE:
    case Op::SPTBLOUTC:
    case Op::SPTBLINST:
    case Op::SPTBLRNDV:
    case Op::SPDISTTABLE:
      declareStochastic(i.op);
      break;
    case Op::SPCHANCE:  // ends its row itself
      declareStochastic(i.op);
      endRow(Relation::Declaration);
      break;

    default:
      // Whole families of operations are recognised by a test instead of by labels. What passes
      // all of them is looked up among the numeric functions last, and is unsupported if it isn't
      // there either.
      if (isDistribution(i.op)) {
        declareStochastic(i.op);
        break;
      }
      if (isDateFunction(i.op)) {
        dates(i.op);
        break;
      }
      // leaveOut has to come first, since `statement` would already carry out the side effect.
      if (mode_ == Mode::Statements && (leaveOut(i) || statement(i))) break;
      if (mode_ == Mode::Evaluation && leftDecides(i.op)) break;
      if (const NumericFunction* f = findByOperation(static_cast<int>(i.op)))
        function(*f, f->argCount < 0 ? i.operands[0] : f->argCount);
      else
        unsupported(i.op);
  }
}

/// In a dry run, statements with side effects take their arguments and do nothing. False for others.
bool Interpreter::leaveOut(const Instruction& i) {
  if (ks_.executor.dryRun == 0) return false;
  switch (i.op) {
    case Op::SOLVE:
    case Op::DEBUG:
    case Op::NEXTKBEST:
    case Op::GEN:
    case Op::GENDUAL:
    case Op::GENXDE:
    case Op::STATS:
    case Op::PICTURE:
      // Counts as a solution step although nothing runs. These operations have no arguments on the
      // stack, so nothing is dropped.
      ++ks_.solver.solvedInModel;
      return ks_.executor.skipsInDryRun(ExecutorState::RESULT);
    case Op::SPLDSCEN:
      // Its single argument isn't counted in the instruction, unlike those of the statements that
      // reach the end of this method.
      dropTo(top_ - 1);
      return ks_.executor.skipsInDryRun(ExecutorState::RESULT);
    case Op::GENSCEN:
    case Op::SMPS:
    case Op::SMPI:
      ++ks_.solver.solvedInModel;
      break;
    case Op::RCMD:
      // Called here for its effect only; the answer comes from the call at the end.
      ks_.executor.skipsInDryRun(ExecutorState::RESULT);
      break;
    case Op::SOLU:
    case Op::TABLE:
    case Op::SOLVERLOG:
    case Op::STOP:
    case Op::OKBOX:
    case Op::PAUSE:
    case Op::DIVERT:
// The included list expands to one case label for each chart, so a chart added there is covered
// here and in `statement` without another change.
#define CHART_STATEMENT(name, ...) case Op::name:
#include "engine/charts/charts.def"
#undef CHART_STATEMENT
      break;
    default:
      return false;
  }
  // The first operand is the number of arguments. They must go, or the next statement would find
  // them on its stack.
  dropTo(top_ - i.operands[0]);
  return ks_.executor.skipsInDryRun();
}

/// What only statements may do; false for anything else.
bool Interpreter::statement(const Instruction& i) {
  switch (i.op) {
    case Op::INTEGRAL:
      integrate();
      return true;
    case Op::SORT:
    case Op::RANK:
      sort(i.op, i.operands.subspan(1));
      return true;
    case Op::INSERT:
      insertMember(i.operands[0]);
      return true;
    case Op::NULLSET:
      emptySet(i.operands[0]);
      return true;
    case Op::EIGEN:
    case Op::CHOLESKY:
    case Op::INVERT:
    case Op::TRANSPOSE:
    case Op::QRFACTOR:
      matrixFunction(i.op, i.operands[0]);
      return true;
    case Op::REGRESS:
      regress(i.operands[0]);
      return true;
    case Op::DETERM_SCLR:
      determinant(i.operands[0]);
      return true;
    case Op::MTXMUL:
      multiplyMatrices();
      return true;
    case Op::QRAND:
      fillRandomly(i.operands[0]);
      return true;
    case Op::OLE:
    case Op::ODBC:
    case Op::TEXT:
    case Op::POINTER:
    case Op::R:
    case Op::READLN:
    case Op::READRM:
      // The first operand tells the direction: 0 reads into the model, anything else writes out.
      if (i.operands[0] == 0)
        readData(i.op, i.operands[1], i.operands[2]);
      else
        writeData(i);
      return true;
    case Op::RCMD:
      // The texts are a member of the temporary that linkArguments returns, and the loop keeps
      // that whole temporary alive until it ends.
      for (const std::string& commands : linkArguments(i.op, i.operands[0]).texts)
        runRCommands(ks_, commands);
      return true;
    case Op::SOLU:
      reportSolution(i.operands[0]);
      return true;
    case Op::TABLE:
      showTable(i.operands[0]);
      return true;
#define CHART_STATEMENT(name, ...) case Op::name:
#include "engine/charts/charts.def"
#undef CHART_STATEMENT
      drawChart(i.op, i.operands[0]);
      return true;
    case Op::STM2YMDHMS:
      splitTime(i.operands[0]);
      return true;
    case Op::SOLVE:
    case Op::DEBUG:
      solve(i.op, i.operands.subspan(1));
      return true;
    case Op::GEN:
    case Op::GENDUAL:
    case Op::GENXDE:
    case Op::STATS:
    case Op::PICTURE:
      report(i.op, i.operands.subspan(1));
      return true;
    case Op::GENSCEN:
      reportScenario(i.operands[0]);
      return true;
    case Op::SPLDSCEN:
      loadScenario();
      return true;
    case Op::SMPS:
    case Op::SMPI:
      writeSubmodels(i.op, i.operands[0]);
      return true;
    case Op::NEXTKBEST:
      // The same path as SOLVE, with no list of submodels.
      solve(i.op, {});
      return true;
    case Op::SET:
      setOption(i.operands[0]);
      return true;
    case Op::APISET:
      setSolverParameter(i.operands[0]);
      return true;
    case Op::SOLVERLOG:
      logSolver(i.operands[0]);
      return true;
    case Op::STOP:
    case Op::OKBOX:
    case Op::PAUSE:
      showDialog(i.op, i.operands[0]);
      return true;
    case Op::DIVERT:
      divert(i.operands[0]);
      return true;
    case Op::RELEASE:
      releaseVariable();
      return true;
    case Op::EXECPROC:
      call(i.operands[0]);
      return true;
    case Op::ENDPROC:
      returnFromCall();
      return true;
    case Op::ITERATESET: {
      // Two texts follow the set's number, each behind a word with its length. If the first fills
      // 3 words it takes operands 1 to 4, and the second starts at 2 + 3 = 5.
      const int second = 2 + static_cast<int>(textWords(i.operands[1]));
      defineRange(i.operands[0], i.text(1), i.text(second));
      return true;
    }
    default:
      return false;
  }
}

void Interpreter::unsupported(Op op) const {
  // The status is thrown without arguments, so the operation's number is written out first;
  // otherwise it would be lost.
  writeLineTo(ks_, ks_.io.standardOutputUnit,
              " Unsupported function code: " + integerField(static_cast<int>(op), 12));
  end(Unsupported);
}

}  // namespace karst
