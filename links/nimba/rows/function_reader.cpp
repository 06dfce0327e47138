/*
 * Turns the code of one row into a list of expression nodes, with the row's summands and linear
 * part beside it. readFunction runs a FunctionReader, whose steps take operands off a stack of
 * values, make nodes of them and leave one new value in their place. The stacked values share
 * `linear` and `parts_`, each owning the stretch from its own offset on, so values can only be
 * removed from the top. A node is appended after its arguments, an order that readers of the list
 * can build on. At the end readFunction replaces column numbers by places in the row's sorted
 * column list.
 */
#include <algorithm>
#include <cmath>

#include "links/nimba/rows/nonlinear.h"
#include "links/nimba/rows/row_code.h"

namespace karst::nimba {
namespace {

// Builds the function of one row. Sums and constant factors make no nodes, and a row falls into small
// summands by itself.
class FunctionReader : public CodeReader<FunctionReader, Summand> {
 public:
  FunctionReader(std::span<const double> numbers, int columns, RowFunction& function)
      : CodeReader(numbers, columns), function_(function) {}

  // The summands are moved out even after an error. constant() reads the bottom of the stack, so
  // it may be asked only once the returned kind is known to be no error.
  RowKind read(std::span<const int> code) {
    const RowKind kind = run(code);
    function_.summands = std::move(parts_);
    return kind;
  }
  double constant() const { return stack_[0].constant; }

 private:
  friend CodeReader;

  int materialise(size_t place);
  int addNode(ExpressionNode node);
  int addProduct(int left, int right);
  void replaceTop(int count, int node);
  RowKind multiplySums();
  RowKind sumProducts(int count, int factors);
  RowKind apply(const RowStep& step);

  RowFunction& function_;
};

// The index returned is right only as long as nodes_ counts exactly what function_.nodes holds, so
// every new node has to come through here.
int FunctionReader::addNode(ExpressionNode node) {
  function_.nodes.push_back(node);
  return nodes_++;
}

// A node's arguments must lie side by side in function_.arguments. Both factors therefore have to
// be nodes already: materialising one in between could append arguments of its own.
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
  const Value& value = stack_[place];
  const size_t linearCount = linearEnd(place) - value.linear, summandCount = partsEnd(place) - value.parts;
  // Without terms and summands only the constant is left, 0 included.
  if (linearCount + summandCount == 0) return addNode({ExpressionNode::Number, value.constant});
  // A bare column gets a node of its own kind, so that later rules recognise it without looking
  // into a sum.
  if (value.constant == 0 && linearCount == 1 && summandCount == 0 && linear[value.linear].coefficient == 1)
    return addNode({ExpressionNode::Column, 0, linear[value.linear].column});
  // A single summand with coefficient 1 is a node already, the last of its range, so nothing is
  // added.
  if (value.constant == 0 && linearCount == 0 && summandCount == 1 && parts_[value.parts].coefficient == 1)
    return parts_[value.parts].endNode - 1;
  // Everything else becomes a sum: 3 + 2x + 4f has constant 3, one term with coefficient 2 and one
  // argument with coefficient 4.
  ExpressionNode sum{ExpressionNode::Sum, value.constant};
  sum.firstTerm = static_cast<int>(function_.terms.size());
  sum.terms = static_cast<int>(linearCount);
  function_.terms.insert(function_.terms.end(), linear.begin() + value.linear,
                         linear.begin() + linearEnd(place));
  sum.firstArgument = static_cast<int>(function_.arguments.size());
  sum.arguments = static_cast<int>(summandCount);
  for (size_t i = value.parts; i < partsEnd(place); ++i)
    function_.arguments.push_back({parts_[i].endNode - 1, parts_[i].coefficient});
  return addNode(sum);
}

// The newest node, made of the `count` values on top, takes their place.
void FunctionReader::replaceTop(int count, int node) {
  // Copied, since the resize below destroys the stack entry. Its offsets tell where the operands'
  // terms and summands begin.
  const Value first = stack_[stack_.size() - count];
  stack_.resize(stack_.size() - count);
  linear.resize(first.linear);
  parts_.resize(first.parts);
  stack_.push_back({0, first.linear, first.parts, first.firstNode});
  // The new summand spans the nodes from the first operand's first node up to and including
  // `node`, hence the end one past it.
  parts_.push_back({1, first.firstNode, node + 1, 0, 0});
}

// The kind returned here only says that reading succeeded; readFunction itself answers Nonlinear.
RowKind FunctionReader::multiplySums() {
  const int left = materialise(stack_.size() - 2), right = materialise(stack_.size() - 1);
  replaceTop(2, addProduct(left, right));
  return RowKind::Linear;
}

// The operands lie factor by factor. Each product becomes a node; products of constants and single factors
// too, which is rare enough.
RowKind FunctionReader::sumProducts(int count, int factors) {
  const size_t base = stack_.size() - static_cast<size_t>(count) * factors;
  std::vector<int> nodes;
  for (size_t i = base; i < stack_.size(); ++i) nodes.push_back(materialise(i));
  ExpressionNode sum{ExpressionNode::Sum};
  // Kept aside because addProduct appends to function_.arguments, which would tear the sum's own
  // arguments apart.
  std::vector<Argument> products;
  // With two products of two factors the stack holds a0 a1 b0 b1, and factor f of product i is at
  // f * count + i: a0 * b0 + a1 * b1.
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
  return RowKind::Linear;
}

// A function of the values on top.
RowKind FunctionReader::apply(const RowStep& step) {
  if (step.code == ScalarCode::EP_POSD) return RowKind::Malformed;
  const size_t first = stack_.size() - step.arguments, top = stack_.size() - 1;
  // Dividing by a constant only scales, so x / 4 stays a linear term with coefficient 0.25 and
  // needs no node. The divisor has no terms, so popping it leaves the shared arrays in order.
  if (step.code == ScalarCode::DIVIDE && isConstant(top)) {
    const double divisor = stack_[top].constant;
    if (divisor == 0) return RowKind::NumericError;
    stack_.pop_back();
    scale(top - 1, 1 / divisor);
    return RowKind::Linear;
  }
  // A square becomes a product that names the same node twice, which is how the shape rules find
  // it again.
  if (step.code == ScalarCode::SQR ||
      (step.code == ScalarCode::POWER && isConstant(top) && stack_[top].constant == 2)) {
    stack_.resize(first + 1);  // a constant exponent has no terms
    const int base = materialise(first);
    replaceTop(1, addProduct(base, base));
    return RowKind::Linear;
  }
  ExpressionNode node{step.code == ScalarCode::IF ? ExpressionNode::Choice
                      : step.function             ? ExpressionNode::Function
                                                  : ExpressionNode::User};
  node.function = step.function;
  // One bit for each argument that isn't constant. Arguments from the 32nd on share the highest
  // bit.
  for (size_t i = first; i < stack_.size(); ++i)
    if (!isConstant(i)) node.varying |= i - first < 31 ? 1u << (i - first) : ~0u << 31;
  // Collected first, as materialise may append arguments of inner sums.
  std::vector<Argument> arguments;
  for (size_t i = first; i < stack_.size(); ++i) arguments.push_back({materialise(i), 1});
  node.firstArgument = static_cast<int>(function_.arguments.size());
  node.arguments = step.arguments;
  function_.arguments.insert(function_.arguments.end(), arguments.begin(), arguments.end());
  replaceTop(step.arguments, addNode(node));
  return RowKind::Linear;
}

}  // namespace

// After an error `function` may be partly filled, while `constant` and `alone` are untouched.
RowKind readFunction(std::span<const int> code, std::span<const double> numbers, int columns,
                     RowFunction& function, double& constant, std::vector<LinearTerm>& alone) {
  FunctionReader reader(numbers, columns, function);
  const RowKind kind = reader.read(code);
  if (errorOf(kind)) return kind;
  constant = reader.constant();

  // Only columns inside nodes count here. One that appears just in the row's linear part stays out
  // and ends up in `alone`.
  for (const ExpressionNode& node : function.nodes)
    if (node.kind == ExpressionNode::Column) function.columns.push_back(node.column);
  for (const LinearTerm& term : function.terms) function.columns.push_back(term.column);
  sortUnique(function.columns);
  const auto placeOf = [&](int column) {
    const auto found = std::lower_bound(function.columns.begin(), function.columns.end(), column);
    return found != function.columns.end() && *found == column
               ? static_cast<int>(found - function.columns.begin())
               : -1;
  };
  // From here on nodes and terms hold places in function.columns, which leads back to the model's
  // columns.
  for (ExpressionNode& node : function.nodes)
    if (node.kind == ExpressionNode::Column) node.column = placeOf(node.column);
  for (LinearTerm& term : function.terms) term.column = placeOf(term.column);

  // Sorting brings terms of the same column together, so that comparing with the last one is
  // enough to merge them. With function.columns {2, 5}, the terms 3 * x2 + x7 + 2 * x2 give 5 at
  // place 0 of function.linear and x7 alone.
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
  // Terms that cancelled are dropped from `alone` only; function.linear may keep a coefficient of
  // 0.
  std::erase_if(alone, [](const LinearTerm& term) { return term.coefficient == 0; });
  findSecondDerivatives(function);
  return RowKind::Nonlinear;
}

}  // namespace karst::nimba
