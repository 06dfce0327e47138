#include <algorithm>
#include <cmath>

#include "links/nimba/rows/nonlinear.h"
#include "links/nimba/rows/row_code.h"

namespace karst::nimba {
namespace {

// Builds the function of one row. Every value on the stack is a constant plus linear terms plus summands;
// their runs lie one behind the other in the order of the stack. So sums and constant factors make no nodes,
// and a row falls into small summands by itself.
class FunctionReader {
 public:
  FunctionReader(std::span<const double> numbers, int columns, RowFunction& function)
      : numbers_(numbers), columns_(columns), function_(function) {}

  RowKind read(std::span<const int> code);

  double constant() const { return stack_[0].constant; }
  std::vector<LinearTerm> linear;

 private:
  struct Value {
    double constant;
    size_t linear, summands;  // where its terms begin
    int firstNode;
  };

  void push(double constant) {
    stack_.push_back(
        {constant, linear.size(), function_.summands.size(), static_cast<int>(function_.nodes.size())});
  }
  bool isConstant(size_t place) const;
  void scale(size_t place, double factor);
  void join(size_t first);
  int materialise(size_t place);
  int addNode(ExpressionNode node);
  int addProduct(int left, int right);
  void replaceTop(int count, int node);
  void multiply();
  void sumProducts(int count, int factors);
  RowKind apply(const RowStep& step);

  std::span<const double> numbers_;
  int columns_;
  RowFunction& function_;
  std::vector<Value> stack_;
};

bool FunctionReader::isConstant(size_t place) const {
  const bool last = place + 1 == stack_.size();
  return (last ? linear.size() : stack_[place + 1].linear) == stack_[place].linear &&
         (last ? function_.summands.size() : stack_[place + 1].summands) == stack_[place].summands;
}

void FunctionReader::scale(size_t place, double factor) {
  stack_[place].constant *= factor;
  for (size_t i = stack_[place].linear; i < linear.size(); ++i) linear[i].coefficient *= factor;
  for (size_t i = stack_[place].summands; i < function_.summands.size(); ++i)
    function_.summands[i].coefficient *= factor;
}

// Adds all values from `first` on.
void FunctionReader::join(size_t first) {
  for (size_t i = first + 1; i < stack_.size(); ++i) stack_[first].constant += stack_[i].constant;
  stack_.resize(first + 1);
}

int FunctionReader::addNode(ExpressionNode node) {
  function_.nodes.push_back(node);
  return static_cast<int>(function_.nodes.size()) - 1;
}

int FunctionReader::addProduct(int left, int right) {
  ExpressionNode product{ExpressionNode::Product};
  product.firstArgument = static_cast<int>(function_.arguments.size());
  product.arguments = 2;
  function_.arguments.push_back({left, 1});
  function_.arguments.push_back({right, 1});
  return addNode(product);
}

// The node that holds a value; its terms stay where they are until replaceTop takes them away.
int FunctionReader::materialise(size_t place) {
  const bool last = place + 1 == stack_.size();
  const Value& value = stack_[place];
  const size_t linearEnd = last ? linear.size() : stack_[place + 1].linear;
  const size_t summandEnd = last ? function_.summands.size() : stack_[place + 1].summands;
  const size_t linearCount = linearEnd - value.linear, summandCount = summandEnd - value.summands;
  if (linearCount + summandCount == 0) return addNode({ExpressionNode::Number, value.constant});
  if (value.constant == 0 && linearCount == 1 && summandCount == 0 && linear[value.linear].coefficient == 1)
    return addNode({ExpressionNode::Column, 0, linear[value.linear].column});
  if (value.constant == 0 && linearCount == 0 && summandCount == 1 &&
      function_.summands[value.summands].coefficient == 1)
    return function_.summands[value.summands].endNode - 1;
  ExpressionNode sum{ExpressionNode::Sum, value.constant};
  sum.firstTerm = static_cast<int>(function_.terms.size());
  sum.terms = static_cast<int>(linearCount);
  function_.terms.insert(function_.terms.end(), linear.begin() + value.linear, linear.begin() + linearEnd);
  sum.firstArgument = static_cast<int>(function_.arguments.size());
  sum.arguments = static_cast<int>(summandCount);
  for (size_t i = value.summands; i < summandEnd; ++i)
    function_.arguments.push_back({function_.summands[i].endNode - 1, function_.summands[i].coefficient});
  return addNode(sum);
}

// The newest node, made of the `count` values on top, takes their place.
void FunctionReader::replaceTop(int count, int node) {
  const Value first = stack_[stack_.size() - count];
  stack_.resize(stack_.size() - count);
  linear.resize(first.linear);
  function_.summands.resize(first.summands);
  stack_.push_back({0, first.linear, first.summands, first.firstNode});
  function_.summands.push_back({1, first.firstNode, node + 1, 0, 0});
}

void FunctionReader::multiply() {
  const size_t top = stack_.size() - 1;
  if (isConstant(top)) {
    const double factor = stack_[top].constant;
    stack_.pop_back();
    scale(top - 1, factor);
    return;
  }
  if (isConstant(top - 1)) {
    scale(top, stack_[top - 1].constant);
    stack_[top - 1].constant = stack_[top].constant;
    stack_.pop_back();
    return;
  }
  const int left = materialise(top - 1), right = materialise(top);
  replaceTop(2, addProduct(left, right));
}

// The operands lie factor by factor. Each product becomes a node; products of constants and single factors
// too, which is rare enough.
void FunctionReader::sumProducts(int count, int factors) {
  const size_t base = stack_.size() - static_cast<size_t>(count) * factors;
  std::vector<int> nodes;
  for (size_t i = base; i < stack_.size(); ++i) nodes.push_back(materialise(i));
  ExpressionNode sum{ExpressionNode::Sum};
  std::vector<Argument> products;
  for (int i = 0; i < count; ++i) {
    int product = nodes[i];
    for (int f = 1; f < factors; ++f)
      product = addProduct(product, nodes[static_cast<size_t>(f) * count + i]);
    products.push_back({product, 1});
  }
  sum.firstArgument = static_cast<int>(function_.arguments.size());
  sum.arguments = count;
  function_.arguments.insert(function_.arguments.end(), products.begin(), products.end());
  replaceTop(count * factors, addNode(sum));
}

// A function of the values on top.
RowKind FunctionReader::apply(const RowStep& step) {
  const size_t first = stack_.size() - step.arguments, top = stack_.size() - 1;
  unsigned varying = 0;
  for (size_t i = first; i < stack_.size(); ++i)
    if (!isConstant(i)) varying |= i - first < 31 ? 1u << (i - first) : ~0u << 31;
  if (varying == 0 && step.function) {
    std::vector<double> constants;
    for (size_t i = first; i < stack_.size(); ++i) constants.push_back(stack_[i].constant);
    stack_.resize(first);
    push(valueOfConstants(step, constants));
    return RowKind::Nonlinear;
  }
  if (step.code == ScalarCode::DIVIDE && isConstant(top)) {
    const double divisor = stack_[top].constant;
    if (divisor == 0) return RowKind::NumericError;
    stack_.pop_back();
    scale(top - 1, 1 / divisor);
    return RowKind::Nonlinear;
  }
  if (step.code == ScalarCode::SQR ||
      (step.code == ScalarCode::POWER && isConstant(top) && stack_[top].constant == 2)) {
    stack_.resize(first + 1);  // a constant exponent has no terms
    const int base = materialise(first);
    replaceTop(1, addProduct(base, base));
    return RowKind::Nonlinear;
  }
  ExpressionNode node{step.code == ScalarCode::IF ? ExpressionNode::Choice
                      : step.function             ? ExpressionNode::Function
                                                  : ExpressionNode::User};
  node.function = step.function;
  node.varying = varying;
  std::vector<Argument> arguments;
  for (size_t i = first; i < stack_.size(); ++i) arguments.push_back({materialise(i), 1});
  node.firstArgument = static_cast<int>(function_.arguments.size());
  node.arguments = step.arguments;
  function_.arguments.insert(function_.arguments.end(), arguments.begin(), arguments.end());
  replaceTop(step.arguments, addNode(node));
  return RowKind::Nonlinear;
}

RowKind FunctionReader::read(std::span<const int> code) {
  RowStep step;
  for (int position = 0; position < static_cast<int>(code.size());) {
    if (!readStep(code, position, step) || static_cast<size_t>(step.arguments) > stack_.size())
      return RowKind::Malformed;
    const size_t top = stack_.size() - 1;
    switch (step.code) {
      case ScalarCode::MARKER:
      case ScalarCode::POSATE:
        break;
      case ScalarCode::PUSHNUM:
        if (step.operands[0] < 0 || static_cast<size_t>(step.operands[0]) >= numbers_.size())
          return RowKind::Malformed;
        push(numbers_[step.operands[0]]);
        break;
      case ScalarCode::PUSHVAR:
        if (step.operands[0] < 0 || step.operands[0] >= columns_) return RowKind::Malformed;
        push(0);
        linear.push_back({step.operands[0], 1});
        break;
      case ScalarCode::PUSHRNDV:
        push(UNKNOWN_OUTCOME);
        break;
      case ScalarCode::EP_POSD:
        return RowKind::Malformed;
      case ScalarCode::MINUS:
        scale(top, -1);
        join(top - 1);
        break;
      case ScalarCode::PLUS:
        join(top - 1);
        break;
      case ScalarCode::SUM:
      case ScalarCode::AVG:
        join(stack_.size() - step.arguments);
        if (step.code == ScalarCode::AVG) scale(stack_.size() - 1, 1.0 / step.arguments);
        break;
      case ScalarCode::PERCENT:
        scale(top, 0.01);
        break;
      case ScalarCode::NEGATE:
        scale(top, -1);
        break;
      case ScalarCode::MULTIPLY:
        multiply();
        break;
      case ScalarCode::SUMPROD:
        sumProducts(step.operands[0], step.operands[1]);
        break;
      default:
        if (const RowKind kind = apply(step); errorOf(kind)) return kind;
    }
  }
  if (stack_.size() != 1) return RowKind::Malformed;
  return std::isfinite(stack_[0].constant) ? RowKind::Nonlinear : RowKind::NumericError;
}

}  // namespace

RowKind readFunction(std::span<const int> code, std::span<const double> numbers, int columns,
                     RowFunction& function, double& constant, std::vector<LinearTerm>& alone) {
  FunctionReader reader(numbers, columns, function);
  const RowKind kind = reader.read(code);
  if (errorOf(kind)) return kind;
  constant = reader.constant();

  for (const ExpressionNode& node : function.nodes)
    if (node.kind == ExpressionNode::Column) function.columns.push_back(node.column);
  for (const LinearTerm& term : function.terms) function.columns.push_back(term.column);
  std::sort(function.columns.begin(), function.columns.end());
  function.columns.erase(std::unique(function.columns.begin(), function.columns.end()),
                         function.columns.end());
  const auto placeOf = [&](int column) {
    const auto found = std::lower_bound(function.columns.begin(), function.columns.end(), column);
    return found != function.columns.end() && *found == column
               ? static_cast<int>(found - function.columns.begin())
               : -1;
  };
  for (ExpressionNode& node : function.nodes)
    if (node.kind == ExpressionNode::Column) node.column = placeOf(node.column);
  for (LinearTerm& term : function.terms) term.column = placeOf(term.column);

  std::stable_sort(reader.linear.begin(), reader.linear.end(),
                   [](const LinearTerm& a, const LinearTerm& b) { return a.column < b.column; });
  alone.clear();
  for (const LinearTerm& term : reader.linear) {
    const int place = placeOf(term.column);
    std::vector<LinearTerm>& target = place < 0 ? alone : function.linear;
    const int column = place < 0 ? term.column : place;
    if (!target.empty() && target.back().column == column)
      target.back().coefficient += term.coefficient;
    else
      target.push_back({column, term.coefficient});
  }
  std::erase_if(alone, [](const LinearTerm& term) { return term.coefficient == 0; });
  findSecondDerivatives(function);
  return RowKind::Nonlinear;
}

}  // namespace karst::nimba
