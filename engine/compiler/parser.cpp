/*
 * Drives the compilation of one statement: run() repeats step() until an outcome other than GO_ON,
 * and each step reads a token, lets nextState choose the grammar state and has act() call the
 * handler for it. The handlers emit words at the end of ks.code.words, keep open constructs on the
 * stack, and may change unit.state to steer the next token. Memory failures while emitting are
 * only flagged, and step() turns them into an outcome. The emit methods at the end fix how
 * numbers, texts and jumps are laid out in the code.
 */
#include "engine/compiler/parser.h"

#include <bit>
#include <cstring>

#include "engine/kernel/option.h"

namespace karst {
namespace {

// Counted in the places of depthOf, not in frames: an operator takes one, a construct two or
// three.
constexpr int DEEPEST_STACK = 384;

bool needsValue(Token loop) {
  return loop == Token::SUM || loop == Token::PROD || loop == Token::MAX || loop == Token::MIN;
}

// A statement may open the body of @FOR, but leaves nothing to add up.
bool leavesValue(Token opener) {
  switch (opener) {
    case Token::FOR:
    case Token::IFC:
    case Token::WHILE:
    case Token::WRITEFOR:
      return false;
    default:
      const int operation = infoOf(opener).operation;
      return operation == TokenInfo::NO_OPERATION || operationOf(operation).leaves != 0;
  }
}

}  // namespace

int compileStatement(KSTTYPE& ks, CompileUnit& unit) {
  const Outcome outcome = Parser(ks, unit).run();
  // DONE becomes 0 and the other outcomes are shifted by 10, so 25 comes back as 15.
  return outcome == DONE ? 0 : outcome - 10;  // -1 when the message has been shown
}

// Notes how many words the code had before, so that run() can take back what the statement adds,
// and clears the counts of output calls and indices left by earlier statements.
Parser::Parser(KSTTYPE& ks, CompileUnit& unit) : ks(ks), unit(unit), in(ks), start(ks.code.words.count) {
  unit.execute = false;
  unit.threadSafe = true;
  ks.compiler.outputCalls = 0;
  ks.compiler.indices.count = 0;
}

Outcome Parser::run() {
  const Restore names(ks.run.scansMemberNames, false);
  const int lineMarked = ks.compiler.lastLineMarked;
  Outcome outcome = GO_ON;
  while (outcome == GO_ON) outcome = step();
  ks.message.errorColumn = in.column;

  // A statement that left nothing but its row's start and line marks is taken back, so it leaves
  // no empty row in the code.
  bool onlyFraming = true;
  // Goes by instructions, not words, since an operand may have the same value as an operation.
  // Words count from 1, so the statement's first is start + 1.
  for (const Instruction& i :
       Instructions({view(ks, ks.code.words).data(), std::size_t(emitted())}, start + 1, emitted()))
    if (i.op != Op::BEGROW && i.op != Op::LINEMARK) {
      onlyFraming = false;
      break;
    }
  if (onlyFraming && emitted() > start) {
    ks.code.words.count = start;
    // Without this markLine() would take the line as marked, though its mark has gone, and skip it
    // for the next statement there.
    ks.compiler.lastLineMarked = lineMarked;
  }
  return outcome;
}

Outcome Parser::step() {
  // Marks further lines of a running statement; the line that opens a row is marked by
  // startStatement(), after BEGROW.
  if (started && section == Section::None) markLine();
  switch (in.read(unit.state, memberExpected())) {
    case TokenReader::Result::Read:
      break;
    case TokenReader::Result::IncludeFailed:
      // The include faults count from 1 and the outcomes follow one another: fault 1 is
      // BadIncludeName, fault 2 the next.
      return BadIncludeName + in.includeFault - 1;
    case TokenReader::Result::NoMatch:
      if (memberExpected()) return MemberNameExpected;
      [[fallthrough]];
    default:
      return parentheses > 0 && (in.atBlank() || in.follows(Token::End)) ? MissingRightParenthesis
                                                                         : SyntaxError;
  }
  if (in.token == Token::Name && in.name.size() > sizeof(Name)) return NameTooLong;
  // Kept before the state moves on: procedureOperand() and the check of loop bodies below ask what
  // the token followed.
  previousState = unit.state;
  unit.state = nextState(unit.state, in.token);
  constexpr int statesTraced = 4;
  if (ks.io.traceLevel >= statesTraced) trace(ks, statesTraced, " STATE: " + std::to_string(unit.state));
  // The first token after the colon decides: @SUM(S: @FOR(...)) is refused, as @FOR yields nothing
  // to add.
  if (previousState == grammar::LoopBody && !stack.empty() && needsValue(stack.back().token) &&
      !leavesValue(in.token))
    return SyntaxError;
  // Statements that belong to CALC sections have messages of their own.
  const bool isFunction = unit.state == grammar::Call || unit.state == grammar::MembershipCall;
  if (isFunction && inModel() && ks.compiler.outputCalls == 0 && !infoOf(in.token).inModel) return NotInModel;
  startStatement();
  const Outcome outcome = act();
  // emit() has no result of its own, so a lost word surfaces here and outweighs what the handler
  // returned.
  if (outOfMemory) return OutOfMemory;
  // Depth is checked after the handler's pushes, and only if nothing else went wrong, so an
  // earlier fault keeps its message.
  return outcome == GO_ON && stackDepth > DEEPEST_STACK ? OperatorStackFull : outcome;
}

// The first token of a statement opens its row. A loop's body is made of statements of their own, so the loop
// itself has no row.
void Parser::startStatement() {
  if (started || in.token == Token::Semicolon || in.token == Token::Close) return;
  switch (in.token) {
    case Token::Model:
    case Token::Name:
    case Token::Colon:
      // Rests on these states having consecutive numbers. started stays false, so the first token
      // behind the header can still open the row.
      if (unit.state >= grammar::ModelWord && unit.state <= grammar::ModelColon)
        return;  // the model's header
      break;
    case Token::FOR:
    case Token::IFC:
    case Token::WHILE:
    case Token::ELSE:
    case Token::Submodel:
    case Token::EndSubmodel:
    case Token::Calc:
    case Token::CalcBlank:
    case Token::EndCalc:
    case Token::Procedure:
    case Token::EndProcedure:
    case Token::End:
      started = true;
      return;
    default:
      break;
  }
  started = true;
  const bool isSection = unit.state == grammar::DataSection || unit.state == grammar::SetsSection ||
                         unit.state == grammar::SolveCall;
  if (isSection || !ifs.empty()) return;
  emit(Op::BEGROW);
  markLine();
}

// Expects step() to have set unit.state for the token just read. A handler may replace that state,
// and the next token is then read from there.
Outcome Parser::act() {
  switch (unit.state) {
    case grammar::Statement:
      return semicolon();
    case grammar::Sign:
      return pushUnary();
    case grammar::Operand:
      return operand();
    case grammar::Operator:
      return pushBinary();
    case grammar::Objective:
      return objective();
    case grammar::Relation:
      return relation();
    case grammar::Call:
    case grammar::WarnCall:
      return openCall();
    case grammar::Loop:
    case grammar::ForLoop:
      return openLoop();
    case grammar::LoopSet:
      return loopSet();
    case grammar::IndexList:
      return openIndexList();
    case grammar::IndexName:
      return indexName();
    case grammar::NextIndex:
      return nextIndex();
    case grammar::IndexListEnd:
      return closeIndexList();
    case grammar::LoopBody:
      return colon();
    case grammar::TextEnd:
      return endText();
    case grammar::Subscripts:
      return openSubscripts();
    case grammar::NextArgument:
      return comma();
    case grammar::Closed:
      return close();
    case grammar::LoopCondition:
      return bar();
    case grammar::ConditionIndex:
      return conditionIndex();
    case grammar::MembershipCall:
      return openSetCall();
    case grammar::SizeCall:
      return sizeCall();
    case grammar::IndexCall:
      ks.run.scansMemberNames = true;
      return GO_ON;
    case grammar::FirstIndexArgument:
      return firstIndexArgument();
    case grammar::IndexArgument:
    case grammar::IndexText:
      return nextIndexArgument();
    case grammar::DeterminantName:
      return determinantOf();
    case grammar::DeterminantEnd:
      unit.state = grammar::Closed;
      return GO_ON;

    case grammar::RowNameOpened:
      // A row's name must come right after the row was opened. Line marks don't change lastOp, so
      // the name may stand on the next line.
      return lastOp == Op::BEGROW && !closedItself ? GO_ON : BadRowNameUse;
    case grammar::RowName:
      return rowName();
    case grammar::RowNameClosed:
      return afterRowName();
    case grammar::TitleText:
    case grammar::ModelName:
      return title(unit.state == grammar::TitleText ? in.text : in.name);

    case grammar::SetsSection:
      return openSets();
    case grammar::SetName:
      return declareSet();
    case grammar::ParentSet:
      return parentSet();
    case grammar::AttributeName:
      return attributeName();
    case grammar::SetEnd:
      return endSetDeclaration();
    case grammar::MemberList:
      return openMembers();
    case grammar::MemberName:
      return memberName();
    case grammar::TupleList:
      return openTuples();
    case grammar::TupleMember:
      return addTupleName(set, in.name);
    case grammar::MemberListEnd:
      return closeMembers();
    case grammar::SetCondition:
      return openSetCondition();
    case grammar::MemberRangeEnd:
      return memberRange(set, "", in.name);

    case grammar::DataSection:
      return openData();
    case grammar::DataTarget:
      return dataName();
    case grammar::DataEquals:
      return dataItems();
    case grammar::DataNumber:
      return dataNumber();
    case grammar::DataPrompt:
      return dataPrompt();
    case grammar::DataComma:
      return dataOmitted();
    case grammar::DataEnd:
      return endDataStatement();
    case grammar::DataSign:
      // Each minus turns the sign round, so two of them cancel.
      if (in.token == Token::Minus) data.negative = !data.negative;
      return GO_ON;
    case grammar::DataName:
      return dataMember(in.name);
    case grammar::DataListEnd:
      return endRange();
    case grammar::DataRangeEnd:
      return dataRange();
    case grammar::DataSectionEnd:
    case grammar::SetsSectionEnd:
      return endSection();
    case grammar::MemberLink:
    case grammar::OutputLink:
    case grammar::InputLink:
      return openLink();
    case grammar::InputLinkText:
    case grammar::OutputLinkText:
      return linkArgument();
    case grammar::InputLinkComma:
    case grammar::OutputLinkComma:
      return nextLinkArgument();
    case grammar::InputLinkEnd:
      return importData();
    case grammar::OutputLinkEnd:
      return closeOutputLink();
    case grammar::MemberPointerNumber:
      return memberPointer();
    case grammar::RandomCall:
      return openRandom();
    case grammar::RandomSeed:
      randomSeedGiven = in.number;
      return GO_ON;
    case grammar::RandomName:
      return randomSeedName();
    case grammar::RandomCallEnd:
      return fillRandomly();

    case grammar::CalcSection:
      return openCalc();
    case grammar::CalcSectionEnd:
      return leaveBody();
    case grammar::SolveCall:
      return openSolve();
    case grammar::ElsePart:
      return elsePart();
    case grammar::SolvedSubmodel:
      return solveSubmodel();
    case grammar::SolveCallEnd:
      return closeSolve();
    case grammar::WhileLoop:
      return openWhile();
    case grammar::Command:
    case grammar::ExportCommand:
    case grammar::ScenarioCommand:
    case grammar::TableDistribution:
      return openCommand();
    case grammar::Break:
      return breakLoop();
    case grammar::IfCondition:
      return openIf();
    case grammar::SortCall:
      return openSort();
    case grammar::SortKey:
      return sortKey();
    case grammar::SortCallEnd:
      return closeSort();
    case grammar::AssignedLink:
    case grammar::AssignedTable:
      return openTransfer();
    case grammar::LinkStatement:
      return unit.execute ? openCall() : TransferOutsideCalc;
    case grammar::OutputEnd:
      return endOutput();
    case grammar::OutputName:
      return outputName();
    case grammar::OutputModifier:
      return outputModifier();
    case grammar::OutputClosed:
      return closeOutputParenthesis();
    case grammar::OutputStatus:
      return outputStatus();
    case grammar::OutputComma:
      return outputComma();
    case grammar::OutputText:
      return outputText();
    case grammar::OutputTable:
      return outputTable();
    case grammar::OutputTableName:
      return tableName();
    case grammar::OutputTableNumber:
      return tableNumber();
    case grammar::OmittedArgument:
    case grammar::OmittedLastArgument:
    case grammar::TargetsEqual:
      return emptyArgument();
    case grammar::RangeFromOne:
      // The range has no written start, so it begins at 1; names are scanned as members until its
      // end is read.
      rangeStart = "1";
      ks.run.scansMemberNames = true;
      return GO_ON;
    case grammar::RangeFromOneEnd:
    case grammar::IterationRangeEnd:
      rangeEndName = in.name;
      ks.run.scansMemberNames = false;
      return GO_ON;
    case grammar::RangeStatementEnd:
      return iterateSet();

    case grammar::SubmodelWord:
      return openSubmodel();
    case grammar::SubmodelEnd:
      return endSubmodel();
    case grammar::SubmodelName:
      return submodelName();
    case grammar::ProcedureWord:
      return unit.execute ? NestedCalc : GO_ON;
    case grammar::ProcedureEnd:
      return endProcedure();
    case grammar::ProcedureName:
      return procedureName();
    case grammar::ParameterName:
      return parameterName();
    case grammar::ProcedureBody:
      return openProcedure();
    case grammar::PosdCall:
      // Stands alone in the model: not in a calculation section, inside a construct or after a
      // relation.
      return unit.execute || !stack.empty() || relationKind != NO_RELATION ? BadPosd : GO_ON;
    case grammar::PosdName:
      return posdAttribute();
    case grammar::AfterPosd:
      unit.state = grammar::Statement;
      return endUnit();

    case grammar::NullSetCall:
      return emptySetCall();

    case 0:
      return SyntaxError;
    default:  // punctuation that only leads on
      return GO_ON;
  }
}

Outcome Parser::fail(Outcome outcome, int number2) {
  ks.message.number2 = number2;
  return outcome;
}

void Parser::emit(int word) {
  // Failure is only noted, and the word is missing; whoever patches a word by its place must ask
  // outOfMemory first, as jumpTo() does.
  if (!append(ks, ks.code.words, word)) outOfMemory = true;
}

void Parser::emit(Op op) {
  emit(static_cast<int>(op));
  if (!operationOf(op).anyThread) unit.threadSafe = false;
  // LINEMARK and NOP_CLOSE are passed over, so checks of lastOp see the last operation that
  // counts.
  if (op == Op::LINEMARK || op == Op::NOP_CLOSE) return;
  lastOp = op;
  closedItself = false;
}

void Parser::emit(Op op, int operand) {
  emit(op);
  emit(operand);
  if (lastOp == op) lastOperand = operand;
}

void Parser::emitNumber(double value) {
  emit(Op::PUSHN);
  // Three words in all: PUSHN, the low half and the high half of the double. The number 1 gives 0
  // and then 1072693248.
  const auto bits = std::bit_cast<std::uint64_t>(value);
  emit(static_cast<int>(bits));
  emit(static_cast<int>(bits >> 32));
}

void Parser::emitText(std::string_view text) {
  emit(Op::PUSH_STR);
  emitPacked(text);
}

void Parser::emitPacked(std::string_view text) {
  // The length in bytes goes first, as the last word is filled up with zeros: HELLO gives 5, a
  // word with HELL and one with O. An empty text is the length 0 alone.
  emit(static_cast<int>(text.size()));
  for (std::size_t i = 0; i < text.size(); i += 4) {
    int word = 0;
    std::memcpy(&word, text.data() + i, std::min<std::size_t>(4, text.size() - i));
    emit(word);
  }
}

void Parser::markLine() {
  // A line not beyond the last one marked is skipped, so its tokens share one mark.
  if (ks.reader.modelLine <= ks.compiler.lastLineMarked) return;
  emit(Op::LINEMARK, ks.reader.modelLine);
  ks.compiler.lastLineMarked = ks.reader.modelLine;
}

// The -1 holds the place until jumpTo() fills it; the result is where that operand stands.
int Parser::emitOpenJump(Op op) {
  emit(op, -1);
  return emitted();
}

void Parser::emitJump(Op op, int target) {
  jumpTo(emitOpenJump(op), target);
}

void Parser::jumpTo(int operandPlace, int target) {
  // The distance counts from the operand's own place: an operand at 40 jumps to 52 with 12, and
  // back to 30 with -10.
  if (!outOfMemory) at(ks, ks.code.words, operandPlace) = target - operandPlace;
}

}  // namespace karst
