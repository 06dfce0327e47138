/*
 * Opens and closes what is written with parentheses and emits its operation. openCall() pushes a
 * frame with the expected number of arguments, comma() lowers that counter, and close() checks it
 * and finishes a subscript, a procedure call, a loop or, through closeCall(), an ordinary
 * function. Arguments are emitted as they are read, so the operation follows them, and its counts
 * come last. Calls that name a set read the name themselves, and two of them read up to the ')'
 * without pushing a frame.
 */
#include "engine/compiler/parser.h"
#include "engine/kernel/host.h"

// Function calls and what else stands in parentheses.

namespace karst {
namespace {

// States in which a call has just been opened: a ')' read there closes an empty list.
bool opensCall(int state) {
  return state == grammar::Call || state == grammar::Command;
}

bool isOfKind(OperationKind kind, Token token) {
  return operationOf(infoOf(token).operation).kind == kind;
}

bool isChart(Token token) {
  return isOfKind(OperationKind::Chart, token);
}

bool isDeclaration(Token token) {
  return isOfKind(OperationKind::Declaration, token);
}

// Functions of dates with arguments. These are known before the solve, so nothing is generated from them.
bool takesDate(Token token) {
  return isOfKind(OperationKind::Date, token) && infoOf(token).arguments > 0;
}

// These calls are finished by closeLoop() instead of closeCall().
bool opensLoop(Token token) {
  switch (token) {
    case Token::FOR:
    case Token::IFC:
    case Token::WHILE:
    case Token::SUM:
    case Token::MAX:
    case Token::MIN:
    case Token::PROD:
    case Token::WRITEFOR:
      return true;
    default:
      return false;
  }
}

// For calls whose number of arguments can vary. closeCall() emits the number after the operation
// and answers `mistake` when it lies outside least to most, both included.
struct ArgumentLimits {
  Token token;
  int least, most;
  Outcome mistake;
};
// So large that it leaves the upper bound open in practice.
constexpr int ANY = 1 << 30;
constexpr ArgumentLimits COUNTED_CALLS[] = {
    {Token::SMAX, 1, ANY, SyntaxError},
    {Token::SMIN, 1, ANY, SyntaxError},
    {Token::USER, 1, ANY, SyntaxError},
    {Token::MULTINV, 1, ANY, SyntaxError},
    {Token::WRITE, 0, ANY, SyntaxError},
    {Token::OKBOX, 0, ANY, SyntaxError},
    {Token::STOP, 0, ANY, SyntaxError},
    {Token::PAUSE, 0, ANY, SyntaxError},
    {Token::TABLE, 0, ANY, SyntaxError},
    {Token::SET, 1, 3, BadSetCall},
    {Token::APISET, 1, 3, WrongArgumentCount},
    {Token::QRAND, 0, 1, SyntaxError},
    {Token::SOLU, 0, 3, BadSoluCall},
    {Token::DIVERT, 0, 2, WrongArgumentCount},
    {Token::SOLVERLOG, 0, 1, WrongArgumentCount},
    {Token::SPCHANCE, 2, 4, BadChanceCall},
    {Token::SMPI, 1, ANY, SyntaxError},
    {Token::SMPS, 1, ANY, SyntaxError},
    {Token::RCMD, 0, ANY, SyntaxError},
    {Token::GENSCENE, 1, ANY, SyntaxError},
    {Token::SPDISTTABLE, 2, 3, SyntaxError},
};

// Functions that give several results at once, and how many.
struct ResultLimit {
  Token token;
  int most;
};
constexpr ResultLimit SEVERAL_RESULTS[] = {
    {Token::STM2YMDHMS, 7}, {Token::STM2YMD, 7},   {Token::EIGEN, 5},   {Token::CHOLESKY, 2},
    {Token::INVERSE, 2},    {Token::TRANSPOSE, 1}, {Token::REGRESS, 7}, {Token::QRFACTOR, 3},
    {Token::READLN, ANY},   {Token::READRM, ANY},
};

// Gives nullptr for a token without a row, which closeCall() takes to mean that the rule doesn't
// apply.
template <class Row, std::size_t n>
const Row* findRow(const Row (&table)[n], Token token) {
  for (const Row& row : table)
    if (row.token == token) return &row;
  return nullptr;
}

}  // namespace

Outcome Parser::openCall() {
  const Token token = in.token;
  if (token == Token::SYSTEM || token == Token::RIM) return SyntaxError;
  if (unit.onlyBuilt && !isBuilt(token)) return Unavailable;
  if (const Outcome outcome = endTargets(); outcome != GO_ON) return outcome;
  push({token == Token::SPDISTTABLE ? Entry::WholeObjects : Entry::Call, token, 0, infoOf(token).arguments});
  ++parentheses;
  argumentLeftOut = false;
  switch (token) {
    case Token::WRITE:
      if (writesToVector()) return LinkInWrite;
      [[fallthrough]];
    case Token::STOP:
    case Token::OKBOX:
    case Token::PAUSE:
      ++ks.compiler.outputCalls;
      break;
    case Token::WARN:
      if (in.read(grammar::OutputLinkComma, false) != TokenReader::Result::Read || in.token != Token::Text)
        return SyntaxError;
      emitText(in.text);
      return GO_ON;
    case Token::OLE:
      // The comma is only looked at, so it is still read and counted as usual, unlike the one that
      // TEXT takes below.
      if (in.peek() != ',') break;
      emitText("");
      unit.state = grammar::Operand;
      return GO_ON;
    case Token::TEXT:
    case Token::READLN:
    case Token::READRM: {
      const char next = in.peek();
      if (next != ',' && next != ')') break;
      // A default stands in for the empty first argument. Its comma is taken here and never
      // reaches comma(), so argumentLeftOut adds the missing place when the call closes: TEXT()
      // counts 0 arguments, but 1 was pushed.
      emit(Op::PUSHDEFARG);
      argumentLeftOut = true;
      if (next == ',') in.take();
      break;
    }
    default:
      // closeCall() emits the matching BEGINGEN before the date operation; the two must stay
      // paired.
      if (takesDate(token)) emit(Op::STOPGEN);
  }
  // A command keeps its own state. opensCall() accepts it as well as Call, so an empty list is
  // recognized after either.
  if (unit.state != grammar::Command) unit.state = grammar::Call;
  return GO_ON;
}

// Commands of CALC sections that have a form of their own.
Outcome Parser::openCommand() {
  const bool forModels = in.token == Token::SPDISTTABLE;
  const bool solves = in.token == Token::SMPI || in.token == Token::SMPS || in.token == Token::GENSCENE;
  // The two flags must differ: SPDISTTABLE belongs outside a body that runs, the other commands
  // inside one.
  if (unit.execute == forModels) return forModels ? SyntaxError : solves ? SolveOutsideCalc : OnlyInCalc;
  if (isChart(in.token) && !chartHost()) return NoCharts;
  if (relationKind != NO_RELATION) return SyntaxError;
  // closeCall() accepts SPDISTTABLE only while no relation is set, so it must not be marked as a
  // command here.
  if (!forModels && in.token != Token::GENSCENE) relationKind = COMMAND;
  return openCall();
}

Outcome Parser::comma() {
  if (readsTargets()) {
    ++targets;  // what stands before the last comma; the relation adds the last one
    return GO_ON;
  }
  releaseOperators(0);
  if (stack.empty()) return SyntaxError;
  int& counter = stack.back().counter;
  // A fixed number counts down to 1, which stands for the last argument: with three arguments the
  // counter goes 3, 2, 1, and a third comma fails. A negative counter has no such end. From -1 it
  // reaches -3 after two commas, which close() reads as three arguments.
  if (counter == 0 || counter == 1) return WrongArgumentCount;
  --counter;
  return GO_ON;
}

// A place between two commas, or beside a parenthesis, that is left empty.
Outcome Parser::emptyArgument() {
  if (!unit.execute) return SyntaxError;
  emit(Op::PUSHDEFARG);
  const bool inOutput = !stack.empty() && (stack.back().token == Token::WRITE || isChart(stack.back().token));
  if (!inOutput && !readsTargets()) return SyntaxError;
  // The token that ended the empty place has still to take effect, so it goes to the method that
  // handles it after an ordinary argument.
  switch (in.token) {
    case Token::Comma:
      unit.state = grammar::NextArgument;
      return comma();
    case Token::Close:
      unit.state = grammar::Closed;
      return close();
    default:
      unit.state = grammar::Relation;
      return relation();
  }
}

Outcome Parser::close() {
  ks.run.scansMemberNames = false;
  if (--parentheses < 0) return MissingLeftParenthesis;
  releaseOperators(0);
  if (stack.empty()) return SyntaxError;
  // A copy, because the code below pops the stack and goes on using the frame.
  const Frame frame = stack.back();
  if (frame.token == Token::INDEX) {
    if (frame.counter > 1) return BadIndexCall;
    pop();
    emit(Op::BEGINGEN);
    emit(Op::INDEX, frame.object);
    return GO_ON;
  }

  int arguments = 0;
  const bool control = frame.token == Token::FOR || frame.token == Token::IFC || frame.token == Token::WHILE;
  // Control structures enclose statements, not a list of arguments, so their counter isn't
  // checked.
  if (!control) {
    const bool empty = opensCall(previousState) && in.token == Token::Close;
    // The counter stands at 1 with the last argument of a fixed number; 0 means that the call has none.
    const bool complete = frame.counter < 0 || frame.counter == (empty ? 0 : 1);
    if (!complete) return WrongArgumentCount;
    if (frame.counter < 0 && !empty) arguments = -frame.counter;
  }
  switch (frame.kind) {
    case Entry::Set:
      pop();
      emit(Op::ENDSUBSCR);
      emit(Op::PUSHSETN, frame.object);
      return GO_ON;
    case Entry::Attribute:
      pop();
      emit(Op::ENDSUBSCR);
      emitElement(frame.object);
      return GO_ON;
    case Entry::Row:
      pop();
      emit(Op::ENDSUBSCR);
      emit(Op::PUSHSR, frame.object);
      return GO_ON;
    case Entry::Procedure:
      pop();
      emit(Op::EXECPROC, frame.object);
      unit.state = grammar::Statement;
      return GO_ON;
    default:
      return opensLoop(frame.token) ? closeLoop(frame, arguments) : closeCall(frame, arguments);
  }
}

bool Parser::statementEndsHere() {
  const char next = in.peek();
  // The last statement inside a control structure may go without its semicolon, so ')' and ELSE
  // end it too.
  return next == ';' || (controlOnTop() && (next == ')' || in.follows(Token::ELSE)));
}

Outcome Parser::closeCall(const Frame& frame, int arguments) {
  const Token token = frame.token;
  pop();
  const auto closeMarker = [&] {
    if (inModel()) emit(Op::NOP_CLOSE, static_cast<int>(token));
    return GO_ON;
  };
  switch (token) {
    case Token::Open:
      emit(Op::NOP_CLOSE, static_cast<int>(Token::Open));
      return GO_ON;
    case Token::BREAK_CALL:
      return breakLoop();
    case Token::IN:
      // Ends what openSetCall() began with STOPGEN.
      emit(Op::BEGINGEN);
      emit(Op::IN, frame.object);
      return GO_ON;
    case Token::INSERT:
      if (!statementEndsHere()) return SyntaxError;
      emit(Op::INSERT, frame.object);
      return closeMarker();
    case Token::OLE:
    case Token::ODBC:
    case Token::TEXT:
    case Token::R:
    case Token::POINTER:
      return closeTransfer(token, arguments);
    default:
      break;
  }
  const Op op = static_cast<Op>(infoOf(token).operation);
  // Without a value nothing can follow; a relation after a declaration has a message of its own.
  const bool leavesValue = operationOf(op).leaves != 0;
  const bool relationFollows = std::string_view("<=>").find(in.peek()) != std::string_view::npos;
  if (!leavesValue && !statementEndsHere() && !(isDeclaration(token) && relationFollows)) return SyntaxError;
  // What follows the operation here is the number of targets. READLN and READRM put a 0 before it
  // and the number of arguments after it: two targets and one written argument give 0, 2, 1.
  if (const ResultLimit* limit = findRow(SEVERAL_RESULTS, token)) {
    const bool reads = token == Token::READLN || token == Token::READRM;
    if (targets > limit->most || !statementEndsHere()) return SyntaxError;
    emit(op);
    if (reads) emit(0);
    emit(targets);
    if (reads) emit(arguments + argumentLeftOut);
    closedItself = true;
    return GO_ON;
  }
  if (isDeclaration(token) || token == Token::SPDISTTABLE) {
    // A declaration takes the place of the relation, so it can't join a relation or another
    // declaration.
    if (relationKind != NO_RELATION) return TooManyRelations;
    relationKind = DECLARATION;
  }
  if (takesDate(token)) emit(Op::BEGINGEN);
  emit(op);
  // Declarations get neither a count nor a closing marker.
  if (isDeclaration(token)) return GO_ON;
  if (token == Token::USER) {
    constexpr int library = 13, application = 14;
    if (ks.io.platformCode != library && ks.io.platformCode != application) return UserUnavailable;
    ++ks.compiler.externalInputs;
  }
  if (const ArgumentLimits* limits = findRow(COUNTED_CALLS, token)) {
    if (arguments < limits->least || arguments > limits->most) return limits->mistake;
    emit(arguments);
  } else if (isChart(token)) {
    emit(arguments);
  }
  if (token == Token::GENSCENE) closedItself = true;
  if (token == Token::WRITE) output.pieces = arguments;
  if (token == Token::SPDISTTABLE) return GO_ON;
  return closeMarker();
}

// X, Y = @OLE(...): the operation, then input, the number of targets and of arguments.
Outcome Parser::closeTransfer(Token token, int arguments) {
  // With no relation yet, a call at statement level sends data out, and openOutput() takes over.
  // Otherwise it needs a plain '=', at least one target and the end of the statement.
  if (relationKind == NO_RELATION && atStatementLevel()) return openOutput(token, arguments);
  if (relationKind != 0 || targets < 1 || !statementEndsHere()) return SyntaxError;
  emit(static_cast<Op>(infoOf(token).operation));
  emit(0);
  emit(targets);
  emit(arguments + (token == Token::TEXT && argumentLeftOut));
  closedItself = true;
  return GO_ON;
}

// The set of @IN and @INSERT is read here, since it is no expression.
Outcome Parser::openSetCall() {
  const Token token = in.token;
  const int set = in.takeName() ? findName(ks, ks.sets.setNames, in.name) : 0;
  if (set == 0) return BadInCall;
  // Use of a set is marked for model statements, not for a body that runs.
  if (!unit.execute && !markSetUse(ks, unit.submodel, set)) return OutOfMemory;
  // The set counts as one argument beside its indices. For a set of dimension 2 the counter starts
  // at 3, and the two commas of IN(S, a, b) bring it to 1, as close() expects.
  push({Entry::Call, token, set, dimensionOf(ks, set) + 1});
  ++parentheses;
  if (token == Token::IN) emit(Op::STOPGEN);
  return GO_ON;
}

Outcome Parser::sizeCall() {
  if (!in.takeName()) return SyntaxError;
  const int set = findName(ks, ks.sets.setNames, in.name);
  if (set == 0) return NotASet;
  if (!unit.execute && !markSetUse(ks, unit.submodel, set)) return OutOfMemory;
  // The ')' is taken here because no frame was pushed and the parentheses count wasn't raised;
  // close() would take it for the end of something else. The state therefore goes straight to
  // Closed.
  if (in.take() != ')') return SyntaxError;
  unit.state = grammar::Closed;
  emit(Op::SIZE, set);
  return GO_ON;
}

// @NULLSET stands alone, and only where statements run.
Outcome Parser::emptySetCall() {
  // The set stays 0 outside a running body, without a name or with an unknown one, so a single
  // test covers these cases. Primitive sets are refused as well.
  const int set = unit.execute && in.takeName() ? findName(ks, ks.sets.setNames, in.name) : 0;
  if (set == 0 || isPrimitive(ks, set) || in.take() != ')' || !statementEndsHere()) return BadNullset;
  unit.state = grammar::Closed;
  emit(Op::NULLSET, set);
  return GO_ON;
}

}  // namespace karst
