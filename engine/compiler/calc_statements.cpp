/*
 * Turns the statements of a calculation section or procedure into instruction words while the
 * parser reads them. The methods check that a statement may stand where it does, emit operations
 * or gather operands, and answer GO_ON or the Outcome for the mistake. Blocks are opened by one
 * method and continued by later ones, so what is open is kept in shared members: stack, ifs, loops
 * and the parentheses count. Solve and sort calls emit nothing until they close, because the count
 * goes before the operands.
 */
#include "engine/compiler/parser.h"

// CALC sections and the bodies of procedures: control structures and the statements that only they have.

namespace karst {
namespace {

constexpr int DEEPEST_IF = 63;

}  // namespace

Outcome Parser::openCalc() {
  if (unit.execute) return NestedCalc;
  // Procedure 0 marks a section that the driver runs at once; with a number above 0 it keeps the
  // code for later calls.
  unit.procedure = 0;
  if (in.token == Token::CalcBlank && !sectionNamed()) return SyntaxError;
  return enterBody();
}

Outcome Parser::enterBody() {
  if (parentheses > 0) return MissingRightParenthesis;
  if (!stack.empty() || unit.submodel || section != Section::None || unit.execute) return SyntaxError;
  unit.execute = true;
  unit.state = grammar::Statement;
  started = false;
  return GO_ON;
}

Outcome Parser::leaveBody() {
  if (!unit.execute) return SyntaxError;
  if (!ifs.empty()) return UnterminatedIf;
  unit.state = grammar::Statement;
  return endUnit();
}

Outcome Parser::openIf() {
  if (!unit.execute) return IfOutsideCalc;
  if (!ifs.empty() && ifs.back().phase == If::Condition) return BadIf;
  // With 63 blocks open, the next one is refused.
  if (ifs.size() >= DEEPEST_IF) return fail(IfTooDeep, DEEPEST_IF);
  push({Entry::Call, Token::IFC, 0, 1});
  emit(Op::BEGCND);
  // The depth includes the parenthesis just opened; elsePart() compares with it to find one left
  // open in between.
  ifs.push_back({If::Condition, ++parentheses});
  ++headersOpen;
  unit.state = grammar::Call;
  return GO_ON;
}

Outcome Parser::elsePart() {
  releaseOperators(0);
  if (stack.empty() || stack.back().token != Token::IFC || ifs.back().phase != If::Then) return BadIf;
  if (parentheses != ifs.back().parentheses) return MissingRightParenthesis;
  if (const Outcome outcome = closeRow(); outcome != GO_ON) return outcome;
  ifs.back().phase = If::Else;
  // The jump taken on a false condition is still open in pending. The GOTO that ends the first
  // part takes its place, and the old jump is sent just behind that GOTO, where the second part
  // begins: with 20 words emitted it goes to 21. The GOTO must be emitted first, or the old jump
  // would land on it.
  const int toElse = ifs.back().pending;
  ifs.back().pending = emitOpenJump(Op::GOTO);
  jumpTo(toElse, emitted() + 1);
  closedItself = true;
  return GO_ON;
}

Outcome Parser::openWhile() {
  if (!unit.execute) return WhileOutsideCalc;
  if (loops.size() >= DEEPEST_LOOP) return TooManyLoops;
  emit(Op::BEGCND);
  Loop& loop = loops.emplace_back();
  loop.getNext = emitted();
  loop.condition = true;
  loop.parentheses = ++parentheses;
  loop.slotsBefore = indexSlots;
  loop.firstIndex = ks.compiler.indices.count + 1;
  ++headersOpen;
  push({Entry::Call, Token::WHILE, 0, 1});
  unit.state = grammar::Call;
  return GO_ON;
}

Outcome Parser::breakLoop() {
  if (!unit.execute || loops.empty()) return BadBreak;
  // The end of the loop isn't known yet, so the jump stays open and is noted with the innermost
  // loop, where several can wait together.
  const int jump = emitOpenJump(Op::GOTO);
  loops.back().breaks.push_back(jump);
  closedItself = true;
  return GO_ON;
}

// @SOLVE(M1, M2) and its kin: the operation, then how many submodels and which.
Outcome Parser::openSolve() {
  if (!unit.execute) return SolveOutsideCalc;
  if (unit.onlyBuilt && !isBuilt(in.token)) return Unavailable;
  // Successive solve calls share this list, so it is emptied here.
  solveToken = in.token;
  submodels.clear();
  return GO_ON;
}

Outcome Parser::solveSubmodel() {
  const int submodel = findName(ks, ks.compiler.submodels, in.name);
  if (submodel == 0) return UnknownSubmodel;
  submodels.push_back(submodel);
  return GO_ON;
}

Outcome Parser::closeSolve() {
  emit(static_cast<Op>(infoOf(solveToken).operation), static_cast<int>(submodels.size()));
  for (const int submodel : submodels) emit(submodel);
  closedItself = true;
  unit.state = grammar::Statement;
  // The reader can deliver ')' and ';' as one token; the semicolon must then be handled here.
  return in.token == Token::CloseSemicolon ? semicolon() : GO_ON;
}

// Data links and matrix functions to the right of '='.
Outcome Parser::openTransfer() {
  const bool isLink =
      in.token == Token::OLE || in.token == Token::ODBC || in.token == Token::R || in.token == Token::POINTER;
  if (!unit.execute) return isLink ? TransferOutsideCalc : SyntaxError;
  if (isLink && targets < 1) return BadTransfer;
  if (relationKind != 0 || previousState != grammar::Relation) return SyntaxError;
  const bool isFile = in.token == Token::TEXT || in.token == Token::READLN || in.token == Token::READRM;
  if (isLink || isFile) ++ks.compiler.externalInputs;
  return openCall();
}

Outcome Parser::openSort() {
  const bool ready = unit.execute && relationKind == 0 && targets == 1 && lastOp == Op::PSHATREF;
  if (!ready) return BadSortCall;
  sort = {in.token, lastOperand};
  return GO_ON;
}

// A key takes two words, its index and its kind, the kind negated after a minus. A set can only be
// the sole key, since bySet refuses whatever follows, while attributes can follow each other. The
// key must belong to the set that owns the target.
Outcome Parser::sortKey() {
  int index;
  const Symbol symbol = findSymbol(ks, in.name, index);
  const bool firstKey = sort.keys.empty();
  if (sort.bySet || (symbol != Symbol::Attribute && !(symbol == Symbol::Set && firstKey))) return BadSortCall;
  sort.bySet = symbol == Symbol::Set;
  const int owner = sort.bySet ? index : at(ks, ks.sets.attributeOwner, index);
  if (owner != at(ks, ks.sets.attributeOwner, sort.target)) return DifferentSets;
  const int kind = static_cast<int>(symbol);
  sort.keys.push_back(index);
  sort.keys.push_back(previousState == grammar::SortKeyMinus ? -kind : kind);
  return GO_ON;
}

Outcome Parser::closeSort() {
  if (sort.keys.empty()) return BadSortCall;
  // Two keys make four words, so the count emitted is 2.
  emit(static_cast<Op>(infoOf(sort.token).operation), static_cast<int>(sort.keys.size() / 2));
  for (const int word : sort.keys) emit(word);
  closedItself = true;
  return GO_ON;
}

// set = first..last;
Outcome Parser::iterateSet() {
  if (lastOp != Op::PSHSTREF || targets != 1) return SyntaxError;
  if (!isPrimitive(ks, lastOperand)) return BadRange;
  emit(Op::ITERATESET, lastOperand);
  emitPacked(rangeStart);
  emitPacked(rangeEndName);
  closedItself = true;
  unit.state = grammar::Statement;
  return semicolon();
}

}  // namespace karst
