/*
 * Handles the parts of a statement outside its expressions. An objective or a relation is noted in
 * relationKind, and the ';' leads to closeRow, which adds the end of the row or command and clears
 * that state for the next statement. Outside loops, a ';' also ends the unit in a model, whereas
 * an executed section goes on. The end of the text and row names are treated here too.
 */
#include "engine/compiler/parser.h"

// Relations, the end of a statement, row names and the title.

namespace karst {

Outcome Parser::objective() {
  if (unit.execute) return BadCalcStatement;
  // Held until closeRow writes it into ENDROW. A later relation in the same statement is refused,
  // because relationKind is then no longer NO_RELATION.
  relationKind = static_cast<int>(in.token == Token::Maximize ? Relation::Maximize : Relation::Minimize);
  return GO_ON;
}

Outcome Parser::relation() {
  if (section == Section::Sets) return SyntaxError;
  if (unit.execute && in.token != Token::Equals) return BadCalcStatement;
  if (relationKind != NO_RELATION) return TooManyRelations;
  if (ks.compiler.outputCalls > 0) return RelationInOutput;
  if (readsTargets()) ++targets;
  Relation kind = Relation::Equal;
  switch (in.token) {
    case Token::RelLessConvex:
      emit(Op::CONVEXROW);
      [[fallthrough]];
    case Token::RelLess:
    case Token::RelLessEqual:
      kind = Relation::LessEqual;
      break;
    case Token::RelGreaterConvex:
      emit(Op::CONCAVEROW);
      [[fallthrough]];
    case Token::RelGreater:
    case Token::RelGreaterEqual:
      kind = Relation::GreaterEqual;
      break;
    case Token::RelEqualConvex:
      emit(Op::QCONVEXROW);
      break;
    default:
      break;
  }
  relationKind = static_cast<int>(kind);
  return flush(true);
}

Outcome Parser::semicolon() {
  if (section == Section::Sets) {  // after a condition
    // Gives back the header that openSetCondition counted, as no ':' came to do so.
    --headersOpen;
    unit.state = grammar::SetEnd;
    const Outcome outcome = flush(false);
    // The flush must come first: endSetDeclaration moves only the words emitted by then.
    return outcome == GO_ON ? endSetDeclaration() : outcome;
  }
  if (previousState == grammar::TitleText) return DONE;
  // The ')' of the loop that follows closes the statement.
  if (!loops.empty() || !ifs.empty())
    if (in.peek() == ')') return GO_ON;
  if (const Outcome outcome = flush(false); outcome != GO_ON) return outcome;
  if (section == Section::Data) return keepOutputExpression();
  // A call such as @SUM is still open. Without a relation or output so far that is reported as a
  // statement without relation, otherwise as an open parenthesis.
  if (!stack.empty() && !controlOnTop())
    return relationKind == NO_RELATION && ks.compiler.outputCalls == 0 ? NoRelation : MissingRightParenthesis;
  if (const Outcome outcome = closeRow(); outcome != GO_ON) return outcome;
  if (headersOpen > 0) return SyntaxError;
  // Within a loop the statement is over but the unit is not.
  return loops.empty() && !unit.execute ? endUnit() : GO_ON;
}

// Adds what ends a row or a command, and starts afresh.
Outcome Parser::closeRow() {
  const bool writesExpression = output.countPlace > 0 && !closedItself;
  if (writesExpression) {
    if (const Outcome outcome = endExpression(); outcome != GO_ON) return outcome;
    if (const Outcome outcome = checkPieces(output.given); outcome != GO_ON) return outcome;
    emit(Op::BEGROW);  // where its evaluation ends
  }
  const OperationKind kind = operationOf(lastOp).kind;
  // Nothing is added after what ends itself, such as a loop, after operations that are whole
  // statements, or after output calls.
  const bool needsEnd =
      !writesExpression && !closedItself && kind != OperationKind::Statement && ks.compiler.outputCalls == 0;
  if (needsEnd) {
    if (relationKind == NO_RELATION) return NoRelation;
    if (relationKind == COMMAND && kind != OperationKind::Command && kind != OperationKind::Chart)
      return BadCalcCommand;
    if (relationKind >= -1 && relationKind <= 1) emit(Op::SUB);
    emit(Op::ENDROW, relationKind);
  }
  relationKind = NO_RELATION;
  output = {};
  targets = 0;
  ks.compiler.outputCalls = 0;
  started = false;
  // Makes a second call harmless: when a ';' has closed the last statement in a loop, the ')' that
  // follows calls closeRow again and nothing is emitted.
  closedItself = true;
  return GO_ON;
}

Outcome Parser::endUnit() {
  if (parentheses > 0) return MissingRightParenthesis;
  return stack.empty() ? DONE : SyntaxError;
}

Outcome Parser::endText() {
  const Outcome outcome = endUnit();
  // The end of the text can end only a plain model. An executed section or a submodel that is
  // still open there is a syntax error, even with all parentheses closed.
  return outcome == DONE && (unit.execute || unit.submodel) ? SyntaxError : outcome;
}

Outcome Parser::rowName() {
  int index;
  if (findSymbol(ks, in.name, index) != Symbol::None) return nameInUse();
  std::vector<int> sets;
  // Takes runsOver and not set, as a loop over free positions runs over parents. Outside loops the
  // list stays empty.
  for (const Loop& loop : loops) sets.push_back(loop.runsOver);
  const int row = addRowName(ks, in.name, sets);
  if (row == 0) return OutOfMemory;
  emit(Op::ROWNAME, row);
  return GO_ON;
}

Outcome Parser::afterRowName() {
  emit(Op::LINEMARK, ks.reader.modelLine);
  ks.compiler.lastLineMarked = ks.reader.modelLine;
  return GO_ON;
}

}  // namespace karst
