#include "engine/compiler/parser.h"

// @TEXT('FILE') = X, @DUAL(Y); in calculation sections: the operation of the link, then the objects as pairs
// of number and kind, or an expression whose text is written. DATA sections keep the objects for the end of a
// solve.

namespace karst {

Outcome Parser::openOutput(Token function, int arguments) {
  const int given = arguments + (function == Token::TEXT && argumentLeftOut);
  emit(static_cast<Op>(infoOf(function).operation), 1);
  emit(given);
  emit(0);
  output = {emitted(), given};
  link = {function};
  unit.state = grammar::OutputLinkEnd;
  return GO_ON;
}

// A calculation section writes to databases and the host's memory by whole objects only.
bool Parser::writesToVector() const {
  return unit.execute && output.countPlace > 0 && (link.token == Token::ODBC || link.token == Token::POINTER);
}

// Objects that a DATA section writes side by side have the same set.
Outcome Parser::addOutput(int object, int kind, int ofSet) {
  if (unit.execute) {
    emit(object);
    emit(kind);
    if (!outOfMemory) ++at(ks, ks.code.words, output.countPlace);
    return GO_ON;
  }
  output.operation.items.push_back({kind, object});
  if (ofSet == 0) return GO_ON;
  if (output.set != 0 && output.set != ofSet) output.mixed = true;
  output.set = ofSet;
  return GO_ON;
}

Outcome Parser::outputModifier() {
  if (output.modifier > 0) return SyntaxError;
  output.modifier = in.token == Token::DUAL ? 1 : in.token == Token::RANGEU ? 2 : 3;
  return GO_ON;
}

// ')' ends a modifier, or the loop around the statement.
Outcome Parser::closeOutputParenthesis() {
  if (output.modifier > 0) {
    output.modifier = 0;
    return GO_ON;
  }
  if (!unit.execute) return MissingRightParenthesis;
  closedItself = true;
  unit.state = grammar::Closed;
  return close();
}

// What an output statement computes instead of naming objects. A value alone, such as @SPMEAN(X), is written
// as @WRITE would do it, in texts as a line.
Outcome Parser::endExpression() {
  if (ks.compiler.outputCalls > 0) return GO_ON;
  if (writesToVector()) return LinkInWrite;
  const bool inText = link.token == Token::TEXT;
  if (inText) emitText("\n");
  emit(Op::WRITE, output.pieces = inText ? 2 : 1);
  return GO_ON;
}

Outcome Parser::outputName() {
  int object;
  switch (findSymbol(ks, in.name, object)) {
    case Symbol::Variable:
      return addOutput(object, ITEM_VARIABLE + output.modifier);
    case Symbol::Attribute:
      return addOutput(object, ITEM_ATTRIBUTE + output.modifier, at(ks, ks.sets.attributeOwner, object));
    case Symbol::Row:
      return addOutput(object, ITEM_ROW + output.modifier);
    case Symbol::Set:
      if (output.modifier > 0) return ModifierOnText;
      return addOutput(object, ITEM_SET, object);
    case Symbol::Index:
      return addOutput(ks.compiler.indices.slot[object - 1], ITEM_INDEX);
    case Symbol::Submodel:
      return BadSubmodelUse;
    default:
      return UnknownOutput;
  }
}

// A modifier takes one name.
Outcome Parser::outputComma() {
  return output.modifier > 0 ? MissingRightParenthesis : GO_ON;
}

Outcome Parser::outputText() {
  if (link.token != Token::TEXT) return TextInVectorOutput;
  if (unit.execute) {
    std::vector<std::string>& texts = outputsOf(ks).texts;
    texts.push_back(in.text);
    return addOutput(static_cast<int>(texts.size()), ITEM_TEXT);
  }
  output.operation.items.push_back({ITEM_TEXT, 0, in.text});
  return GO_ON;
}

Outcome Parser::outputTable() {
  return link.token == Token::TEXT ? GO_ON : BadTableCall;
}

Outcome Parser::tableName() {
  int object;
  const Symbol symbol = findSymbol(ks, in.name, object);
  if (symbol != Symbol::Attribute && symbol != Symbol::Set)
    return output.table.empty() ? SyntaxError : BadTableCall;
  output.table.push_back(
      {symbol == Symbol::Set ? TableArgument::Set : TableArgument::Attribute, static_cast<double>(object)});
  return GO_ON;
}

Outcome Parser::tableNumber() {
  const auto& [kind, object] = output.table.front();
  const int set = kind == TableArgument::Set ? static_cast<int>(object)
                                             : at(ks, ks.sets.attributeOwner, static_cast<int>(object));
  int number;
  if (!isWholeNumber(in.number, number) || number < 0 || number > dimensionOf(ks, set)) return BadTableCall;
  output.table.push_back({TableArgument::Number, in.number});
  return GO_ON;
}

// @STATUS() and its like stand alone.
Outcome Parser::outputStatus() {
  constexpr Token tokens[] = {Token::STATUS, Token::ITERS, Token::TIME, Token::OBJBND};
  for (int i = 0; i < 4; ++i) {
    if (in.token != tokens[i]) continue;
    if (unit.execute)
      addOutput(-1 - i, 0);
    else
      output.operation.figure = static_cast<SolveFigure>(-1 - i);
  }
  if (in.take() != ')' || in.peek() != ';') return SyntaxError;
  unit.state = grammar::OutputName;
  return GO_ON;
}

Outcome Parser::endOutput() {
  if (output.modifier > 0) return MissingRightParenthesis;
  if (!output.table.empty()) {
    output.operation.table = tableLayout(ks, output.table);
    if (!output.operation.table) return BadTableCall;
    if (unit.execute) {
      std::vector<TableLayout>& tables = outputsOf(ks).tables;
      tables.push_back(*output.operation.table);
      addOutput(static_cast<int>(tables.size()), ITEM_TABLE);
    }
  }
  if (!unit.execute) return keepOutput();
  closedItself = true;
  unit.state = grammar::Statement;
  return semicolon();
}

}  // namespace karst
