#include "engine/compiler/parser.h"
#include "engine/kernel/option.h"
#include "engine/kernel/warnings.h"

// The stack of the operator precedence parser: operators wait here until those of higher precedence are
// compiled, open constructs until they close.

namespace karst {
namespace {

constexpr int HIGHEST = 12;
constexpr int COMPARISON = 4;

int priorityOf(Token binary) {
  switch (binary) {
    case Token::And:
    case Token::Or:
      return 2;
    case Token::Plus:
    case Token::Minus:
      return 6;
    case Token::Times:
    case Token::Divide:
      return 8;
    case Token::Power:
      return 10;
    default:
      return COMPARISON;
  }
}

}  // namespace

// Constructs take two places, @IN and @INSERT a third for their set.
int Parser::depthOf(const Frame& frame) {
  if (frame.kind == Entry::Operator) return 1;
  return frame.token == Token::IN || frame.token == Token::INSERT ? 3 : 2;
}

void Parser::push(const Frame& frame) {
  stack.push_back(frame);
  stackDepth += depthOf(frame);
}

void Parser::pop() {
  stackDepth -= depthOf(stack.back());
  stack.pop_back();
}

void Parser::releaseOperators(int priority) {
  while (!stack.empty() && stack.back().kind == Entry::Operator && stack.back().counter >= priority) {
    const Op op = static_cast<Op>(stack.back().object);
    pop();
    emit(op);
  }
}

Outcome Parser::pushUnary() {
  constexpr int lowMinus = 7;
  if (in.token == Token::Not)
    push({Entry::Operator, Token::Not, static_cast<int>(Op::NOT), HIGHEST});
  else if (in.token == Token::Minus)
    push({Entry::Operator, Token::Minus, static_cast<int>(Op::NEGATE),
          integerOption(ks, opt::UNARYM) == 1 ? HIGHEST : lowMinus});
  return GO_ON;
}

// Operators of one priority go from the left. In 3 #LE# X #LE# 5 the second comparison gets the first one's 1
// or 0, and is always true; in A #OR# B #AND# C the #OR# comes first.
void Parser::warnOfOrder(int priority) {
  auto waiting = stack.rbegin();
  while (waiting != stack.rend() && waiting->kind == Entry::Operator && waiting->counter > priority)
    ++waiting;
  if (waiting == stack.rend() || waiting->kind != Entry::Operator || waiting->counter != priority) return;
  const bool orFirst = waiting->token == Token::Or && in.token == Token::And;
  if (priority != COMPARISON && !orFirst) return;
  ks.message.errorColumn = in.column;
  showWarning(ks, orFirst ? Warning::OrBeforeAnd : Warning::ChainedComparison);
}

// -X^2 is the square of -X. Odd powers are the same either way.
void Parser::warnOfMinus() {
  const bool minusComesFirst = !stack.empty() && stack.back().kind == Entry::Operator &&
                               stack.back().token == Token::Minus && stack.back().counter == HIGHEST;
  constexpr std::string_view oddDigits = "13579";
  if (!minusComesFirst || oddDigits.find(in.peek()) != oddDigits.npos) return;
  ks.message.errorColumn = in.column;
  showWarning(ks, Warning::MinusBeforePower);
}

Outcome Parser::pushBinary() {
  const int priority = priorityOf(in.token);
  warnOfOrder(priority);
  if (in.token == Token::Power) warnOfMinus();
  releaseOperators(priority);
  push({Entry::Operator, in.token, infoOf(in.token).operation, priority});
  return GO_ON;
}

bool Parser::controlOnTop() const {
  if (stack.empty() || stack.back().kind != Entry::Call) return false;
  const Token top = stack.back().token;
  return top == Token::FOR || top == Token::IFC || top == Token::WHILE;
}

bool Parser::atStatementLevel() const {
  return headersOpen == 0 && (stack.empty() || controlOnTop());
}

// Releases all operators of a finished expression: a side of a relation, a statement, or a set's condition.
Outcome Parser::flush(bool relationFollows) {
  releaseOperators(0);
  if (stack.empty()) return parentheses > 0 ? MissingRightParenthesis : GO_ON;
  const bool inIf = stack.back().token == Token::IFC && stack.back().kind == Entry::Call;
  if (inIf && ifs.back().parentheses == parentheses)
    return ifs.back().phase == If::Condition ? SyntaxError : GO_ON;
  if (loops.empty() || loops.back().parentheses != parentheses) return MissingRightParenthesis;
  if (loops.back().condition) return SyntaxError;
  return relationFollows && !controlOnTop() ? MissingRightParenthesis : GO_ON;
}

}  // namespace karst
