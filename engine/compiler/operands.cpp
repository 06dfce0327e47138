/*
 * Compiles one operand, a number, a text or a name, to words of code. A name goes through
 * findSymbol to the handler of its kind, which either emits the push at once or, when '(' comes
 * next, can leave a frame on the stack and let openSubscripts begin the subscripts. Objects named
 * without subscripts get them from the loops around them. In a calculation section the count in
 * targets helps decide whether a name is a receiver or a value. The handlers of @INDEX share one
 * record in unit.namedMembers, opened by the first argument.
 */
#include <algorithm>

#include "engine/compiler/parser.h"
#include "engine/executor/set_loops.h"
#include "engine/kernel/option.h"
#include "engine/kernel/warnings.h"

// Numbers, texts and names in expressions.

namespace karst {

Outcome Parser::operand() {
  // Cleared for each operand, so that a '(' after a number, a text or a plain variable is refused
  // by openSubscripts; the handlers that push a frame for subscripts set it again.
  subscriptsMayFollow = false;
  switch (in.token) {
    case Token::Number:
      emitNumber(in.number);
      return GO_ON;
    case Token::Quoted:
      emitText(in.text);
      return GO_ON;
    default:
      return nameOperand();
  }
}

Outcome Parser::nameOperand() {
  int index;
  switch (findSymbol(ks, in.name, index)) {
    case Symbol::None:
      return unknownOperand();
    case Symbol::Variable:
      return variableOperand(index);
    case Symbol::Index:
      if (const Outcome outcome = endTargets(); outcome != GO_ON) return outcome;
      emit(Op::PUSHX, ks.compiler.indices.slot[index - 1]);
      return GO_ON;
    case Symbol::Set:
      return setOperand(index);
    case Symbol::Attribute:
      return attributeOperand(index);
    case Symbol::Row:
      return rowOperand(index);
    case Symbol::Submodel:
      if (!unit.execute) return BadSubmodelUse;
      emit(Op::PUSHSUBM, index);
      return GO_ON;
    case Symbol::Procedure:
      return procedureOperand(index);
    case Symbol::Parameter:
      if (!unit.execute) return SyntaxError;
      emit(Op::PUSHDUMMYVAR, index);
      return GO_ON;
  }
  return SyntaxError;
}

// The order decides the meaning: with USEPNM at 1 a name that is a set's third member becomes the
// number 3, then a name before a range sign is kept as its start, and what remains becomes a new
// variable.
Outcome Parser::unknownOperand() {
  if (integerOption(ks, opt::USEPNM) == 1) {
    int set = 0;
    if (const int place = findPrimitiveMember(ks, in.name, set); place > 0) {
      emitNumber(place);
      return GO_ON;
    }
  }
  const bool secondSide = unit.execute && targets > 0 && relationKind == 0;
  if (secondSide && in.follows(Token::Range)) {
    rangeStart = in.name;
    return GO_ON;
  }
  int variable;
  return addVariable(in.name, variable) ? variableOperand(variable) : OutOfMemory;
}

bool Parser::addVariable(std::string_view name, int& variable) {
  // The qualifier is needed, as the bare name would find this method. A number of 0 or less counts
  // as failure.
  variable = karst::addVariable(ks, name);
  return variable > 0;
}

Outcome Parser::variableOperand(int variable) {
  emit(Op::PUSHV, variable);
  return GO_ON;
}

// Whether what is read now may receive a result: X, Y = ...
bool Parser::readsTargets() const {
  return unit.execute && relationKind == NO_RELATION && targets >= 0 && atStatementLevel();
}

// Something that can't receive a result stands where targets may stand.
Outcome Parser::endTargets() {
  if (!readsTargets()) return GO_ON;
  // A count above 0 means a receiver came before, so the statement can't turn into an expression
  // any more. Otherwise -1 makes readsTargets false from here on, and later names are values.
  if (targets > 0) return SyntaxError;
  targets = -1;
  return GO_ON;
}

Outcome Parser::setOperand(int set) {
  if (readsTargets()) {
    emit(Op::PSHSTREF, set);
    return GO_ON;
  }
  if (!unit.execute && !markSetUse(ks, unit.submodel, set)) return OutOfMemory;
  if (in.peek() == '(') {
    push({Entry::Set, Token::None, set, dimensionOf(ks, set)});
    subscriptsMayFollow = true;
    return GO_ON;
  }
  // These calls take the set itself and not a member, but only when they are the innermost open
  // construct.
  const Token call = stack.empty() ? Token::None : stack.back().token;
  if (call == Token::CHART || call == Token::CHARTSPACETIME || call == Token::TABLE) {
    emit(Op::PSHSTREF, set);
    return GO_ON;
  }
  if (!subscriptByLoops(dimensionOf(ks, set))) return WrongIndexCount;
  warnOfOtherSet(nameAt(ks, ks.sets.setNames, set), set);
  emit(Op::PUSHSETN, set);
  return GO_ON;
}

Outcome Parser::attributeOperand(int attribute) {
  const int set = at(ks, ks.sets.attributeOwner, attribute);
  if (!unit.execute && !markSetUse(ks, unit.submodel, set)) return OutOfMemory;
  if (in.peek() == '(') {
    push({Entry::Attribute, Token::None, attribute, dimensionOf(ks, set)});
    subscriptsMayFollow = true;
    return GO_ON;
  }
  if (wholeAttributeMeant()) {
    emit(Op::PSHATREF, attribute);
    return GO_ON;
  }
  if (loops.empty()) return BadAttributeUse;
  if (!subscriptByLoops(dimensionOf(ks, set))) return WrongIndexCount;
  warnOfOtherSet(nameAt(ks, ks.sets.attributeNames, attribute), set);
  emitElement(attribute);
  return GO_ON;
}

void Parser::emitElement(int attribute) {
  const int set = at(ks, ks.sets.attributeOwner, attribute);
  // Attributes are addressed by their place within the set, from 1: attribute 12 of a set whose
  // first is 10 gives 3. The set follows as a second operand word, which lastOperand doesn't
  // record.
  emit(Op::PUSHS, attribute - at(ks, ks.sets.firstAttribute, set) + 1);
  emit(set);
}

// Decided by what surrounds the name: for a receiver the function that opens the right side, so X
// = @RANK(...) takes all of X, and for an argument the construct on top of the stack.
bool Parser::wholeAttributeMeant() {
  if (relationKind == COMMAND || (!stack.empty() && stack.back().kind == Entry::WholeObjects)) return true;
  if (!unit.execute) return false;
  if (readsTargets())
    return in.rightSideStartsWith(
        {Token::OLE, Token::TEXT, Token::READLN, Token::READRM, Token::R, Token::ODBC, Token::RANK,
         Token::SORT, Token::POINTER, Token::STM2YMDHMS, Token::STM2YMD, Token::EIGEN, Token::CHOLESKY,
         Token::INVERSE, Token::QRFACTOR, Token::TRANSPOSE, Token::REGRESS, Token::QRAND, Token::MTXMUL});
  if (stack.empty()) return false;
  switch (stack.back().token) {
    case Token::EIGEN:
    case Token::CHOLESKY:
    case Token::INVERSE:
    case Token::TRANSPOSE:
    case Token::REGRESS:
    case Token::MTXMUL:
    case Token::QRFACTOR: {
      // Only a name that ends its argument counts: A in @INVERSE(A) is the whole attribute, but in
      // @INVERSE(A + 1) it is not.
      const char next = in.peek();
      return next == ')' || next == ',';
    }
    default:
      return false;
  }
}

// Without subscripts of its own, an object takes the indices of the innermost loops.
bool Parser::subscriptByLoops(int dimension) {
  const IndexNames& indices = ks.compiler.indices;
  if (indices.count < dimension) return false;
  emit(Op::BEGSUBSCR);
  // Takes the last indices in their order: with three in force and a dimension of 2, slot[1] and
  // slot[2] are pushed and the outermost is left out.
  for (int i = indices.count - dimension; i < indices.count; ++i) emit(Op::PUSHX, indices.slot[i]);
  emit(Op::ENDSUBSCR);
  return true;
}

// Inside a loop over plants and shops, what belongs to the plants alone gets the number of the shop.
void Parser::warnOfOtherSet(std::string_view object, int set) {
  // Here indices count from 1, as in Loop::firstIndex: three indices and a dimension of 2 give
  // firstIndex 2, the same index as slot[1] in subscriptByLoops.
  const int dimension = dimensionOf(ks, set), firstIndex = ks.compiler.indices.count - dimension + 1;
  for (int i = 0; i < dimension; ++i) {
    const int index = firstIndex + i;
    // From the inside out, the first loop with a set that starts at or before the index owns it.
    // With loops starting at 1 and 3, index 2 belongs to the first, at position 2 - 1 = 1 of its
    // set.
    const auto loop = std::find_if(loops.rbegin(), loops.rend(), [&](const Loop& candidate) {
      return candidate.set != 0 && candidate.firstIndex <= index;
    });
    const int wanted = indexSet(ks, set, i);
    const int given = loop == loops.rend() ? wanted : indexSet(ks, loop->set, index - loop->firstIndex);
    if (given == wanted) continue;
    setObjectText(ks, object);
    ks.message.errorColumn = in.column;
    ks.message.number2 = wanted;
    ks.message.number3 = given;
    return showWarning(ks, Warning::IndexOfOtherSet);
  }
}

Outcome Parser::openSubscripts() {
  if (!subscriptsMayFollow) return SyntaxError;
  ++parentheses;
  emit(Op::BEGSUBSCR);
  return GO_ON;
}

Outcome Parser::rowOperand(int row) {
  const bool inRowCall = std::any_of(stack.begin(), stack.end(), [](const Frame& frame) {
    return frame.token == Token::SPSTGROW || frame.token == Token::SPCHANCE || frame.token == Token::BLOCKROW;
  });
  if (!inRowCall && inModel()) return BadRowNameUse;
  if (const Outcome outcome = endTargets(); outcome != GO_ON) return outcome;
  const int dimension = at(ks, ks.compiler.rowIndexCount, row);
  if (dimension > 0 && in.peek() == '(') {
    push({Entry::Row, Token::None, row, dimension});
    subscriptsMayFollow = true;
    return GO_ON;
  }
  if (relationKind == COMMAND) {
    emit(Op::ROWVEC, row);
    return GO_ON;
  }
  // A row without indices gets no subscript words at all, not even an empty pair.
  if (dimension > 0 && !subscriptByLoops(dimension)) return WrongIndexCount;
  emit(Op::PUSHSR, row);
  return GO_ON;
}

Outcome Parser::procedureOperand(int procedure) {
  if (!unit.execute) return BadProcedureUse;
  const int parameters = at(ks, ks.compiler.procedureArgs, procedure);
  const bool argumentsFollow = in.peek() == '(';
  // Handed to another call without parentheses, a procedure is passed as a pointer and not run.
  const bool isArgument =
      previousState == grammar::NextArgument ||
      (previousState == grammar::Call && !stack.empty() && stack.back().token == Token::INTEGRAL);
  if (isArgument && !argumentsFollow) {
    emit(Op::PROCPTR, procedure);
    return GO_ON;
  }
  // Parentheses must be there just when there are parameters: a procedure without any is called by
  // its bare name.
  if ((parameters > 0) != argumentsFollow) return WrongArgumentCount;
  const bool startsStatement = previousState == grammar::Statement || previousState == grammar::ElsePart ||
                               (previousState == grammar::LoopBody && controlOnTop());
  if (!startsStatement) return BadProcedureUse;
  if (argumentsFollow) {
    in.take();
    ++parentheses;
    push({Entry::Procedure, Token::None, procedure, parameters});
    unit.state = grammar::Call;
    return GO_ON;
  }
  emit(Op::EXECPROC, procedure);
  return GO_ON;
}

// &k in a set's condition: the k-th index of the candidate member.
Outcome Parser::conditionIndex() {
  const int set = ks.sets.setNames.names.count;
  int place;
  // The order of the tests matters: in.number is read once takeNumber has succeeded, and place
  // once isWholeNumber has. For a set of dimension 2, &1 and &2 pass.
  if (section != Section::Sets || !setCondition || !in.takeNumber() || !isWholeNumber(in.number, place) ||
      place < 1 || place > dimensionOf(ks, set))
    return SyntaxError;
  emit(Op::PUSH_ATX, place);
  return GO_ON;
}

// @INDEX(member), @INDEX(set, member, ...): the first argument. A member's place is known now or found by the
// run.
Outcome Parser::firstIndexArgument() {
  emit(Op::STOPGEN);
  std::string name = in.token == Token::Name ? in.name : in.text;
  std::transform(name.begin(), name.end(), name.begin(), upperCase);
  ++parentheses;
  int set;
  if (in.token == Token::Name && findSymbol(ks, name, set) == Symbol::Set) {
    // One more than the dimension, because nextIndexArgument counts down first and wants at least
    // 1: with dimension 2 the counter goes 3, 2, 1, and a third member fails at 0.
    push({Entry::Call, Token::INDEX, set, dimensionOf(ks, set) + 1});
    unit.namedMembers.push_back({set, {}, ks.reader.modelLine, false});
    return GO_ON;
  }
  if (in.peek() != ')') return BadIndexCall;
  set = 0;
  const int place = findPrimitiveMember(ks, name, set);
  unit.namedMembers.push_back({0, {name}, ks.reader.modelLine, false});
  if (place > 0)
    emitNumber(place);
  else
    emitText(name);
  push({Entry::Call, Token::INDEX, set, 1});
  return GO_ON;
}

Outcome Parser::nextIndexArgument() {
  if (--stack.back().counter < 1) return BadIndexCall;
  std::string name = in.token == Token::Name ? in.name : in.text;
  std::transform(name.begin(), name.end(), name.begin(), upperCase);
  emitText(name);
  NamedMember& member = unit.namedMembers.back();
  int index;
  member.isIndex = in.token == Token::Name && findSymbol(ks, name, index) == Symbol::Index;
  member.names.push_back(std::move(name));
  return GO_ON;
}

}  // namespace karst
