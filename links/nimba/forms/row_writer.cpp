/*
 * Writes lines as postfix code, putting in place of a variable the function or product it stands
 * for. Lines, variables and expression nodes call one another until plain columns and numbers are
 * left, so the definitions mustn't lead back to themselves. Each of these calls leaves one value
 * on the stack of the code, and sums rely on that when they add a scaled value to the one below.
 */
#include "links/nimba/forms/row_writer.h"

#include "links/nimba/rows/nonlinear.h"
#include "numerics/scalar_codes.h"

namespace karst::nimba {

CodeSpan RowWriter::write(const LinearForm& line, int squared) {
  pushLine(line);
  if (squared >= 0) {
    pushVariable(squared);
    push({ScalarCode::SQR});
    addScaled(-1);
  }
  return cut();
}

void RowWriter::pushVariable(int variable) {
  const auto found = functions_.find(variable);
  if (found == functions_.end()) {
    push({ScalarCode::PUSHVAR, columns_[variable]});
  } else if (const auto& [origin, first, second] = found->second; origin.function) {
    // The function's value is constant + coefficient * variable, solved here for the variable:
    // with constant 1, coefficient 2 and a function value of 7, -0.5 + 7 * 0.5 gives 3. The
    // coefficient must not be zero.
    pushNumber(-origin.constant / origin.coefficient);
    pushNode(*origin.function, origin.node);
    addScaled(1 / origin.coefficient);
  } else {
    pushLine(first);
    if (!second.isConstant()) pushLine(second);
    push({second.isConstant() ? ScalarCode::SQR : ScalarCode::MULTIPLY});
  }
}

void RowWriter::pushLine(const LinearForm& line) {
  // Written even when it is zero, as the first term needs a value below it to be added to.
  pushNumber(line.constant);
  for (const LinearTerm& term : line.terms) {
    pushVariable(term.column);
    addScaled(term.coefficient);
  }
}

// Adds the value on top, times a factor, to the one below.
void RowWriter::addScaled(double factor) {
  pushNumber(factor);
  push({ScalarCode::MULTIPLY, ScalarCode::PLUS});
}

void RowWriter::pushNode(const RowFunction& function, int place) {
  const ExpressionNode& node = function.nodes[place];
  const std::span<const Argument> arguments(function.arguments.data() + node.firstArgument, node.arguments);
  switch (node.kind) {
    case ExpressionNode::Number:
      return pushNumber(node.constant);
    case ExpressionNode::Column:
      return pushVariable(function.columns[node.column]);
    case ExpressionNode::Sum:
      pushNumber(node.constant);
      for (int i = 0; i < node.terms; ++i) {
        pushVariable(function.columns[function.terms[node.firstTerm + i].column]);
        addScaled(function.terms[node.firstTerm + i].coefficient);
      }
      for (const Argument& argument : arguments) {
        pushNode(function, argument.node);
        addScaled(argument.coefficient);
      }
      return;
    case ExpressionNode::Product:
      pushNode(function, arguments[0].node);
      if (isSquare(function, node)) return push({ScalarCode::SQR});
      pushNode(function, arguments[1].node);
      return push({ScalarCode::MULTIPLY});
    case ExpressionNode::Choice:
    case ExpressionNode::Function:
    case ExpressionNode::User:
      break;
  }
  for (const Argument& argument : arguments) pushNode(function, argument.node);
  push({node.kind == ExpressionNode::Choice     ? int{ScalarCode::IF}
        : node.kind == ExpressionNode::Function ? node.function->scalarCode
                                                : int{ScalarCode::USER}});
  // Steps without a fixed number of arguments have the count as their next word.
  if (node.kind == ExpressionNode::User || (node.function && node.function->argCount < 0))
    push({node.arguments});
}

}  // namespace karst::nimba
