#include "engine/compiler/parser.h"

#include <bit>
#include <cstring>

#include "engine/kernel/option.h"

namespace karst {
namespace {

constexpr int DEEPEST_STACK = 384;

}  // namespace

int PARSESTMT(KSTTYPE& ks, CompileUnit& unit) {
  const Outcome outcome = Parser(ks, unit).run();
  return outcome == Done ? 0 : outcome - 10;  // -1 when the message has been shown
}

Parser::Parser(KSTTYPE& ks, CompileUnit& unit) : ks(ks), unit(unit), in(ks), start(ks.code.words.count) {
  unit.execute = false;
  unit.threadSafe = true;
  ks.compiler.outputCalls = 0;
  ks.compiler.indices.count = 0;
}

Outcome Parser::run() {
  const Restore names(ks.run.nameScanning, MODEL_NAMES);
  const int lineMarked = ks.compiler.lastLineMarked;
  Outcome outcome = GoOn;
  while (outcome == GoOn) outcome = step();
  ks.message.errorColumn = in.column;

  bool onlyFraming = true;
  for (const Instruction& i :
       Instructions({view(ks, ks.code.words).data(), std::size_t(emitted())}, start + 1, emitted()))
    if (i.op != Op::BEGROW && i.op != Op::LINEMARK) {
      onlyFraming = false;
      break;
    }
  if (onlyFraming && emitted() > start) {
    ks.code.words.count = start;
    ks.compiler.lastLineMarked = lineMarked;
  }
  return outcome;
}

Outcome Parser::step() {
  if (started && section == Section::None) markLine();
  switch (in.read(unit.state, memberExpected())) {
    case TokenReader::Result::Read:
      break;
    case TokenReader::Result::IncludeFailed:
      return Outcome(in.includeFault + 45);
    default:
      return parentheses > 0 && in.atBlank() ? MissingRightParenthesis : SyntaxError;
  }
  previousState = unit.state;
  unit.state = nextState(unit.state, in.token);
  constexpr int statesTraced = 4;
  if (ks.io.traceLevel >= statesTraced) trace(ks, statesTraced, " STATE: " + std::to_string(unit.state));
  // Statements that belong to CALC sections have messages of their own.
  const bool isFunction = unit.state == 7 || unit.state == 59;
  if (isFunction && inModel() && ks.compiler.outputCalls == 0 && !infoOf(in.token).inModel) return NotInModel;
  startStatement();
  const Outcome outcome = act();
  if (outOfMemory) return OutOfMemory;
  return outcome == GoOn && stackDepth > DEEPEST_STACK ? OperatorStackFull : outcome;
}

// The first token of a statement opens its row. A loop's body is made of statements of their own, so the loop
// itself has no row.
void Parser::startStatement() {
  if (started || in.token == Token::Semicolon || in.token == Token::Close) return;
  switch (in.token) {
    case Token::Model:
    case Token::Name:
    case Token::Colon:
      if (unit.state >= 127 && unit.state <= 129) return;  // the model's header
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
  const bool isSection = unit.state == 25 || unit.state == 35 || unit.state == 105;
  if (isSection || !ifs.empty()) return;
  emit(Op::BEGROW);
  markLine();
}

Outcome Parser::act() {
  switch (unit.state) {
    case 1:
      return semicolon();
    case 2:
      return pushUnary();
    case 3:
      return operand();
    case 4:
      return pushBinary();
    case 5:
      return objective();
    case 6:
      return relation();
    case 7:
    case 61:
      return openCall();
    case 8:
    case 19:
      return openLoop();
    case 9:
      return loopSet();
    case 10:
      return openIndexList();
    case 11:
      return indexName();
    case 12:
      return nextIndex();
    case 13:
      return closeIndexList();
    case 14:
      return colon();
    case 15:
      return endText();
    case 16:
      return openSubscripts();
    case 17:
      return comma();
    case 18:
      return close();
    case 20:
      return bar();
    case 57:
      return conditionIndex();
    case 59:
      return openSetCall();
    case 24:
      return sizeCall();
    case 80:  // @INDEX(
      ks.run.nameScanning = MEMBER_NAMES;
      return GoOn;
    case 81:
      return firstIndexArgument();
    case 83:
    case 118:
      return nextIndexArgument();
    case 154:
      return determinantOf();
    case 155:
      unit.state = 18;
      return GoOn;

    case 21:  // [
      return lastOp == Op::BEGROW && !closedItself ? GoOn : BadRowNameUse;
    case 22:
      return rowName();
    case 23:
      return afterRowName();
    case 60:
    case 128:
      return title(unit.state == 60 ? in.text : in.name);

    case 35:
      return openSets();
    case 36:
      return declareSet();
    case 38:
      return parentSet();
    case 42:
      return attributeName();
    case 44:
      return endSetDeclaration();
    case 45:
      return openMembers();
    case 46:
      return memberName();
    case 49:
      return openTuples();
    case 50:
      return addTupleName(set, in.name);
    case 52:
      return closeMembers();
    case 56:
      return openSetCondition();
    case 88:
      return rangeEnd(set);

    case 25:
      return openData();
    case 26:
      return dataName();
    case 28:
      return dataItems();
    case 30:
      return dataNumber();
    case 31:
      return dataPrompt();
    case 32:
      return dataOmitted();
    case 34:
      return endDataStatement();
    case 58:
      if (in.token == Token::Minus) data.negative = !data.negative;
      return GoOn;
    case 85:
      return dataMember(in.name);
    case 95:
      return endRange();
    case 97:
      return rangeEnd(data.set);
    case 27:
    case 55:
      return endSection();
    case 62:  // data links
    case 63:
    case 72:
    case 89:
    case 136:
      return in.token == Token::WKX ? LinkGone : Unavailable;

    case 99:
      return openCalc();
    case 100:
      return leaveBody();
    case 105:
      return openSolve();
    case 106:
      return elsePart();
    case 108:
      return solveSubmodel();
    case 109:
      return closeSolve();
    case 113:
      return openWhile();
    case 116:
    case 117:
    case 139:
    case 140:
      return openCommand();
    case 122:
      return breakLoop();
    case 125:
      return openIf();
    case 130:
      return openSort();
    case 131:
      return sortKey();
    case 133:
      return closeSort();
    case 134:
    case 151:
      return openTransfer();
    case 135:
      return unit.execute ? openCall() : TransferOutsideCalc;
    case 67:
      return endOutput();
    case 69:
      return outputName();
    case 71:
      return outputModifier();
    case 78:
      return closeOutputParenthesis();
    case 79:
      return outputStatus();
    case 86:  // texts and tables in output statements
    case 101:
      return Unavailable;
    case 141:
    case 142:
    case 152:
      return emptyArgument();
    case 161:
      rangeStart = "1";
      ks.run.nameScanning = MEMBER_NAMES;
      return GoOn;
    case 162:
    case 164:
      rangeEndName = in.name;
      ks.run.nameScanning = MODEL_NAMES;
      return GoOn;
    case 163:
      return iterateSet();

    case 110:
      return openSubmodel();
    case 111:
      return endSubmodel();
    case 112:
      return submodelName();
    case 143:  // PROCEDURE
      return unit.execute ? NestedCalc : GoOn;
    case 144:
      return endProcedure();
    case 145:
      return procedureName();
    case 157:
      return parameterName();
    case 160:
      return openProcedure();
    case 146:  // @POSD(
      return unit.execute || !stack.empty() || relationKind != NO_RELATION ? BadPosd : GoOn;
    case 147:
      return posdAttribute();
    case 149:
      return endUnit();

    case 0:
    case 166:  // @NULLSET is no statement of the language
      return SyntaxError;
    default:  // punctuation that only leads on
      return GoOn;
  }
}

Outcome Parser::fail(Outcome outcome, int number2) {
  ks.message.number2 = number2;
  return outcome;
}

void Parser::emit(int word) {
  if (!append(ks, ks.code.words, word)) outOfMemory = true;
}

void Parser::emit(Op op) {
  emit(static_cast<int>(op));
  if (!operationOf(op).anyThread) unit.threadSafe = false;
  if (op == Op::LINEMARK || op == Op::NOP_CLOSE) return;
  lastOp = op;
  closedItself = false;
}

void Parser::emit(Op op, int operand) {
  emit(op);
  emit(operand);
}

void Parser::emitNumber(double value) {
  emit(Op::PUSHN);
  const auto bits = std::bit_cast<std::uint64_t>(value);
  emit(static_cast<int>(bits));
  emit(static_cast<int>(bits >> 32));
}

void Parser::emitText(std::string_view text) {
  emit(Op::PUSH_STR);
  emitPacked(text);
}

void Parser::emitPacked(std::string_view text) {
  emit(static_cast<int>(text.size()));
  for (std::size_t i = 0; i < text.size(); i += 4) {
    int word = 0;
    std::memcpy(&word, text.data() + i, std::min<std::size_t>(4, text.size() - i));
    emit(word);
  }
}

void Parser::markLine() {
  if (ks.reader.modelLine <= ks.compiler.lastLineMarked) return;
  emit(Op::LINEMARK, ks.reader.modelLine);
  ks.compiler.lastLineMarked = ks.reader.modelLine;
}

int Parser::emitOpenJump(Op op) {
  emit(op, -1);
  return emitted();
}

void Parser::emitJump(Op op, int target) {
  jumpTo(emitOpenJump(op), target);
}

void Parser::jumpTo(int operandPlace, int target) {
  if (!outOfMemory) at(ks, ks.code.words, operandPlace) = target - operandPlace;
}

}  // namespace karst
