#include "engine/compiler/parser.h"

// @TEXT('FILE') = X, @DUAL(Y); in calculation sections: the operation of the link, then the objects as pairs
// of number and kind, or an expression whose text is written.

namespace karst {
namespace {

// Kinds of plain objects; @DUAL, @RANGEU and @RANGED of one are the next three.
constexpr int VARIABLE = 0, ATTRIBUTE = 4, ROW = 8, SET = 12, INDEX = 26;

}  // namespace

Outcome Parser::openOutput(Token link, int arguments) {
  emit(static_cast<Op>(infoOf(link).operation), 1);
  emit(arguments + (link == Token::TEXT && argumentLeftOut));
  emit(0);
  output = {emitted()};
  unit.state = grammar::OutputLinkEnd;
  return GoOn;
}

void Parser::addOutput(int object, int kind) {
  emit(object);
  emit(kind);
  if (!outOfMemory) ++at(ks, ks.code.words, output.countPlace);
}

Outcome Parser::outputModifier() {
  if (output.modifier > 0) return SyntaxError;
  output.modifier = in.token == Token::DUAL ? 1 : in.token == Token::RANGEU ? 2 : 3;
  return GoOn;
}

// ')' ends a modifier, or the loop around the statement.
Outcome Parser::closeOutputParenthesis() {
  if (output.modifier > 0) {
    output.modifier = 0;
    return GoOn;
  }
  closedItself = true;
  unit.state = grammar::Closed;
  return close();
}

Outcome Parser::outputName() {
  int object;
  switch (findSymbol(ks, in.name, object)) {
    case Symbol::Variable:
      addOutput(object, VARIABLE + output.modifier);
      return GoOn;
    case Symbol::Attribute:
      addOutput(object, ATTRIBUTE + output.modifier);
      return GoOn;
    case Symbol::Row:
      addOutput(object, ROW + output.modifier);
      return GoOn;
    case Symbol::Set:
      if (output.modifier > 0) return ModifierOnText;
      addOutput(object, SET);
      return GoOn;
    case Symbol::Index:
      addOutput(ks.compiler.indices.slot[object - 1], INDEX);
      return GoOn;
    case Symbol::Submodel:
      return BadSubmodelUse;
    default:
      return UnknownOutput;
  }
}

// @STATUS() and its like stand alone.
Outcome Parser::outputStatus() {
  constexpr Token tokens[] = {Token::STATUS, Token::ITERS, Token::TIME, Token::OBJBND};
  for (int i = 0; i < 4; ++i)
    if (in.token == tokens[i]) addOutput(-1 - i, 0);
  if (in.take() != ')' || in.peek() != ';') return SyntaxError;
  unit.state = grammar::OutputName;
  return GoOn;
}

Outcome Parser::endOutput() {
  if (output.modifier > 0) return MissingRightParenthesis;
  closedItself = true;
  unit.state = grammar::Statement;
  return semicolon();
}

}  // namespace karst
