/*
 * Runs the postfix code of a row on a stack and turns it into a constant, linear terms and either
 * products of columns or a tree of nodes. A value on the stack holds only its constant and where
 * its terms begin in the shared lists linear and summands_, so most steps just change or cut the
 * ends of these lists. read takes the row as a polynomial: run, then multiplyOut, then
 * mergeLinear. Where that gives Nonlinear, readFunction can read the same code with isAsWritten_
 * set, which keeps the operations as nodes.
 */
#include "links/nimba/rows/row_reader.h"

#include <algorithm>
#include <cmath>

#include "links/nimba/rows/careful_sum.h"
#include "links/nimba/rows/evaluation.h"

namespace karst::nimba {
namespace {

// Stands for a random parameter until its value is known: a number at which no term happens to vanish.
constexpr double UNKNOWN_OUTCOME = 1.2345678;

// Products of long sums stay nonlinear: written out they would fill the memory.
constexpr size_t LARGEST_PRODUCT = size_t{1} << 21;

// size adds up absolute values, so it does not shrink when numbers cancel: after 5 and -5 it is
// 10. settledSum gets it along with the new sum.
struct Sum {
  double value = 0, size = 0;
  void add(double number) {
    size += std::abs(number);
    value = settledSum(value + number, size);
  }
};

// Adds up neighbours that belong together and leaves out what comes to 0.
template <class Term>
void addUp(std::vector<Term>& terms, bool (*belongTogether)(const Term& a, const Term& b)) {
  // kept never passes i, so the list is packed in place. Equal terms must already be neighbours.
  // Columns 3, 3 and 5 with coefficients 2, -2 and 4 leave a single term, 4 in column 5, at place
  // 0.
  size_t kept = 0;
  for (size_t i = 0; i < terms.size();) {
    Sum sum;
    const Term first = terms[i];
    for (; i < terms.size() && belongTogether(first, terms[i]); ++i) sum.add(terms[i].coefficient);
    if (sum.value == 0) continue;
    terms[kept] = first;
    terms[kept++].coefficient = sum.value;
  }
  terms.resize(kept);
}

}  // namespace

int errorOf(RowKind kind) {
  switch (kind) {
    case RowKind::Malformed:
      return NB_ERR_CODE;
    case RowKind::NumericError:
      return NB_ERR_NUMERIC;
    default:
      return NB_OK;
  }
}

RowReader::RowReader(NBmodel& model, std::span<const double> point, std::span<const double> outcomes)
    : columns_(model.data.columns),
      numbers_(model.data.code.numbers),
      outcomes_(outcomes),
      point_(point),
      user_(userFunction(model)) {}

// ---- The stack

void RowReader::push(double constant) {
  // Notes where the lists end now: whatever is appended to them until the next push belongs to
  // this value. So a caller pushes first and adds the terms afterwards, as PUSHVAR does.
  stack_.push_back({constant, linear.size(), summands_.size(), static_cast<int>(function.nodes.size())});
}

size_t RowReader::linearEnd(size_t place) const {
  return place + 1 == stack_.size() ? linear.size() : stack_[place + 1].linear;
}

size_t RowReader::summandsEnd(size_t place) const {
  return place + 1 == stack_.size() ? summands_.size() : stack_[place + 1].summands;
}

// It counts terms and does not look at coefficients: x times 0 keeps its term with coefficient 0
// and is still no constant here.
bool RowReader::isConstant(size_t place) const {
  return linearEnd(place) == stack_[place].linear && summandsEnd(place) == stack_[place].summands;
}

// The value at `place` and all above it.
template <class Change>
void RowReader::change(size_t place, Change change) {
  // Of the constants only the one at `place` changes, but the terms of everything above it change
  // too. So `place` must be the top, or the values above must have been joined or popped before.
  change(stack_[place].constant);
  for (size_t i = stack_[place].linear; i < linear.size(); ++i) change(linear[i].coefficient);
  for (size_t i = stack_[place].summands; i < summands_.size(); ++i) change(summands_[i].coefficient);
}

void RowReader::scale(size_t place, double factor) {
  change(place, [factor](double& number) { number *= factor; });
}

// Adds all values from `first` on.
void RowReader::join(size_t first) {
  double& sum = stack_[first].constant;
  for (size_t i = first + 1; i < stack_.size(); ++i)
    sum = settledSum(sum + stack_[i].constant, std::abs(sum) + std::abs(stack_[i].constant));
  // Terms need no work: those of neighbouring values lie side by side, and without the upper
  // entries they all belong to `first`.
  stack_.resize(first + 1);
}

// ---- Steps of the code, which leave Linear where reading goes on

RowKind RowReader::run(std::span<const int> code) {
  stack_.clear();
  linear.clear();
  summands_.clear();
  function.nodes.clear();
  function.terms.clear();
  function.arguments.clear();
  factors_.clear();
  rowIsRandom_ = false;
  RowStep step;
  RowKind kind = RowKind::Linear;
  for (int position = 0; position < static_cast<int>(code.size()) && kind == RowKind::Linear;) {
    if (!readStep(code, position, step) || static_cast<size_t>(step.arguments) > stack_.size())
      return RowKind::Malformed;
    kind = take(step);
  }
  if (kind != RowKind::Linear) return kind;
  if (stack_.size() != 1) return RowKind::Malformed;
  constant = stack_[0].constant;
  return std::isfinite(constant) ? RowKind::Linear : RowKind::NumericError;
}

RowKind RowReader::take(const RowStep& step) {
  // Steps without arguments have `first` one behind the top, and on an empty stack `top` wraps
  // around. Those steps use neither of them as an index.
  const size_t top = stack_.size() - 1, first = stack_.size() - step.arguments;
  const auto operand = [&] { return static_cast<size_t>(step.operands[0]); };  // huge if it is negative
  switch (step.code) {
    case ScalarCode::MARKER:
    case ScalarCode::POSATE:
      return RowKind::Linear;
    case ScalarCode::PUSHNUM:
      if (operand() >= numbers_.size()) return RowKind::Malformed;
      if (!std::isfinite(numbers_[operand()])) return RowKind::NumericError;
      push(numbers_[operand()]);
      return RowKind::Linear;
    case ScalarCode::PUSHVAR:
      if (operand() >= static_cast<size_t>(columns_)) return RowKind::Malformed;
      push(point_.empty() ? 0 : point_[operand()]);
      if (point_.empty()) linear.push_back({step.operands[0], 1});
      return RowKind::Linear;
    case ScalarCode::PUSHRNDV:
      if (step.operands[0] < 0 || (!outcomes_.empty() && operand() >= outcomes_.size()))
        return RowKind::Malformed;
      metRandom = rowIsRandom_ = true;
      push(outcomes_.empty() ? UNKNOWN_OUTCOME : outcomes_[operand()]);
      return RowKind::Linear;
    case ScalarCode::MINUS:
      scale(top, -1);
      [[fallthrough]];
    case ScalarCode::PLUS:
    case ScalarCode::SUM:
      join(first);
      return RowKind::Linear;
    case ScalarCode::AVG:
      join(first);
      scale(first, 1.0 / step.arguments);
      return RowKind::Linear;
    case ScalarCode::PERCENT:
      scale(top, 0.01);
      return RowKind::Linear;
    case ScalarCode::NEGATE:
      scale(top, -1);
      return RowKind::Linear;
    case ScalarCode::MULTIPLY:
      return multiply();
    case ScalarCode::SUMPROD:
      return sumProducts(step.operands[0], step.operands[1]);
    default:
      break;
  }
  // True when nothing from `first` on has terms. Such a call is replaced by its number at once, in
  // both ways of reading. The number may be NaN, which is no error yet, since a later IF may leave
  // it aside.
  const bool areConstants = first == stack_.size() || (linear.size() == stack_[first].linear &&
                                                       summands_.size() == stack_[first].summands);
  if (areConstants && (step.function || (step.code == ScalarCode::USER && user_))) {
    arguments_.clear();
    for (size_t i = first; i < stack_.size(); ++i) arguments_.push_back(stack_[i].constant);
    stack_.resize(first);
    push(step.function ? valueOfConstants(step, arguments_) : user_(arguments_));
    return RowKind::Linear;
  }
  return apply(step);
}

RowKind RowReader::multiply() {
  const size_t top = stack_.size() - 1;
  const double left = stack_[top - 1].constant, right = stack_[top].constant;
  if (isConstant(top)) {
    stack_.pop_back();
    scale(top - 1, right);
  } else if (isConstant(top - 1)) {
    // 3 * (2 + x) becomes 6 + 3x in the upper value. The constant below has no terms, so its entry
    // begins at the same places in the lists and takes over these terms; it only needs the new
    // constant.
    scale(top, left);
    stack_[top - 1].constant = stack_[top].constant;
    stack_.pop_back();
  } else {
    return multiplySums(top - 1, top);
  }
  return RowKind::Linear;
}

// The product of two values, or the square of one, takes the place of `left` and all above it.
RowKind RowReader::multiplySums(size_t left, size_t right) {
  const auto terms = [&](size_t place) { return linearEnd(place) - stack_[place].linear; };
  // A summand on either side is already a product, and another factor would go beyond a quadratic.
  // Both sides lie behind the start of `left`, so one comparison covers them. As for size, 1000 by
  // 1000 terms pass, but 1500 by 1500 make 2250000, more than the limit of 2097152.
  if (!isAsWritten_ &&
      (summands_.size() != stack_[left].summands || terms(left) * terms(right) > LARGEST_PRODUCT))
    return RowKind::Nonlinear;
  if (!isAsWritten_) {
    const int first = addFactor(left), second = left == right ? first : addFactor(right);
    replaceTop(left, 0);
    // In a polynomial these two fields hold places in factors_ instead of nodes, and multiplyOut
    // reads them that way. For a square both are the same.
    summands_.back().firstNode = first;
    summands_.back().endNode = second;
    return RowKind::Linear;
  }
  const int first = materialise(left), second = left == right ? first : materialise(right);
  ExpressionNode product{ExpressionNode::Product};
  // Taken only now, because materialise may append arguments of its own, and the two of the
  // product must stand side by side.
  product.firstArgument = static_cast<int>(function.arguments.size());
  product.arguments = 2;
  function.arguments.insert(function.arguments.end(), {{first, 1}, {second, 1}});
  replaceTop(left, addNode(product));
  return RowKind::Linear;
}

// The operands lie factor by factor: all first factors, then all second ones, and so on.
RowKind RowReader::sumProducts(int count, int factors) {
  const size_t base = stack_.size() - static_cast<size_t>(count) * factors;
  // The lists are cut back and built again in another order, so the old contents are read from
  // copies. With count 2 and factors 2 the stack holds a1 a2 b1 b2: for i = 0 and f = 1, place 1 *
  // 2 + 0 is b1, the partner of a1.
  std::vector<Value> values(stack_.begin() + base, stack_.end());
  values.push_back({0, linear.size(), summands_.size(), 0});  // where the last one ends
  const std::vector<LinearTerm> terms = linear;
  const std::vector<Summand> summands = summands_;
  linear.resize(values[0].linear);
  summands_.resize(values[0].summands);
  stack_.resize(base);
  push(0);
  for (int i = 0; i < count; ++i) {
    for (int f = 0; f < factors; ++f) {
      const Value &value = values[static_cast<size_t>(f) * count + i], &next = (&value)[1];
      push(value.constant);
      // push assumes that a value's nodes are still to come. Those behind existing summands are
      // older, so the old start has to be put back.
      if (value.summands < next.summands) stack_.back().firstNode = value.firstNode;
      linear.insert(linear.end(), terms.begin() + value.linear, terms.begin() + next.linear);
      summands_.insert(summands_.end(), summands.begin() + value.summands, summands.begin() + next.summands);
      if (f == 0) continue;
      if (const RowKind kind = multiply(); kind != RowKind::Linear) return kind;
    }
    join(base);
  }
  return RowKind::Linear;
}

// A function of the values on top.
RowKind RowReader::apply(const RowStep& step) {
  if (step.code == ScalarCode::EP_POSD) return RowKind::Malformed;
  const size_t first = stack_.size() - step.arguments, top = stack_.size() - 1;
  if (step.code == ScalarCode::DIVIDE && isConstant(top)) {
    const double divisor = stack_[top].constant;
    if (divisor == 0 && isAsWritten_) return RowKind::NumericError;  // else it leaves infinite coefficients
    stack_.pop_back();
    change(first, [divisor](double& number) { number /= divisor; });
    return RowKind::Linear;
  }
  // 0 means that there is no shortcut. Only exponents 1 and 2 have one: x to the power 0 or 3 goes
  // on as a general function.
  const double exponent = step.code == ScalarCode::SQR                        ? 2
                          : step.code == ScalarCode::POWER && isConstant(top) ? stack_[top].constant
                                                                              : 0;
  if (exponent == 1 || exponent == 2) {
    stack_.resize(first + 1);  // a constant exponent has no terms
    return exponent == 1 ? RowKind::Linear : multiplySums(first, first);
  }
  if (!isAsWritten_) {
    if (step.code != ScalarCode::IF || !isConstant(first)) return RowKind::Nonlinear;
    choose(first);
    return RowKind::Linear;
  }
  ExpressionNode node{step.code == ScalarCode::IF ? ExpressionNode::Choice
                      : step.function             ? ExpressionNode::Function
                                                  : ExpressionNode::User};
  node.function = step.function;
  // Arguments from number 31 on share one bit: argument 40 sets bit 31.
  for (size_t i = first; i < stack_.size(); ++i)
    if (!isConstant(i)) node.varying |= i - first < 31 ? 1u << (i - first) : ~0u << 31;
  std::vector<Argument> arguments;
  // Collected aside first: for a sum, materialise appends to function.arguments, which would break
  // up the run that begins at firstArgument.
  for (size_t i = first; i < stack_.size(); ++i) arguments.push_back({materialise(i), 1});
  node.firstArgument = static_cast<int>(function.arguments.size());
  node.arguments = step.arguments;
  function.arguments.insert(function.arguments.end(), arguments.begin(), arguments.end());
  replaceTop(first, addNode(node));
  return RowKind::Linear;
}

// Leaves one of the two values on top, as the condition below them says.
void RowReader::choose(size_t first) {
  const Value yes = stack_[first + 1], no = stack_[first + 2];
  const bool isTrue = stack_[first].constant != 0;
  stack_.resize(first + 1);
  stack_[first].constant = isTrue ? yes.constant : no.constant;
  // Terms of `yes` go from `begin` to `middle`, those of `no` from there to the end. With starts 4
  // and 6 in a list of 9, a true condition erases places 6 to 8, a false one 4 and 5. The
  // condition has no terms, so the rest begins where the entry at `first` says.
  const auto keep = [&](auto& terms, size_t begin, size_t middle) {
    terms.erase(terms.begin() + (isTrue ? middle : begin), isTrue ? terms.end() : terms.begin() + middle);
  };
  keep(linear, yes.linear, no.linear);
  keep(summands_, yes.summands, no.summands);
}

// ---- Nodes

int RowReader::addNode(const ExpressionNode& node) {
  function.nodes.push_back(node);
  return static_cast<int>(function.nodes.size()) - 1;
}

// The node that holds a value; its terms stay where they are until replaceTop takes them away.
int RowReader::materialise(size_t place) {
  const Value& value = stack_[place];
  const size_t terms = linearEnd(place) - value.linear, summands = summandsEnd(place) - value.summands;
  // The simplest node that fits is used: a number, a bare column, the node that a lone summand
  // already has, or else a Sum. So x gives a Column and 2 * x a Sum of one term. Columns keep
  // their numbers in the model until readFunction replaces them.
  if (terms + summands == 0) return addNode({ExpressionNode::Number, value.constant});
  if (value.constant == 0 && terms == 1 && summands == 0 && linear[value.linear].coefficient == 1)
    return addNode({ExpressionNode::Column, 0, linear[value.linear].column});
  if (value.constant == 0 && terms == 0 && summands == 1 && summands_[value.summands].coefficient == 1)
    return summands_[value.summands].endNode - 1;
  ExpressionNode sum{ExpressionNode::Sum, value.constant};
  sum.firstTerm = static_cast<int>(function.terms.size());
  sum.terms = static_cast<int>(terms);
  function.terms.insert(function.terms.end(), linear.begin() + value.linear,
                        linear.begin() + linearEnd(place));
  sum.firstArgument = static_cast<int>(function.arguments.size());
  sum.arguments = static_cast<int>(summands);
  for (size_t i = value.summands; i < summandsEnd(place); ++i)
    function.arguments.push_back({summands_[i].endNode - 1, summands_[i].coefficient});
  return addNode(sum);
}

// The same where rows are read as polynomials.
int RowReader::addFactor(size_t place) {
  // The terms are copied because replaceTop will cut them from linear. The factor keeps a place
  // and a count, which stay right while function.terms grows.
  const size_t first = stack_[place].linear, end = linearEnd(place);
  factors_.push_back({stack_[place].constant, function.terms.size(), end - first});
  function.terms.insert(function.terms.end(), linear.begin() + first, linear.begin() + end);
  return static_cast<int>(factors_.size()) - 1;
}

// The newest node takes the place of the values that it is made of, all from `first` on.
void RowReader::replaceTop(size_t first, int node) {
  const Value value = stack_[first];
  // Mostly the lower value has the earlier start. But sumProducts may push a plain column with
  // start 6 below a factor whose nodes begin at 2, and then the run has to begin at 2.
  const int firstNode = std::min(value.firstNode, stack_.back().firstNode);
  stack_.resize(first);
  linear.resize(value.linear);
  summands_.resize(value.summands);
  stack_.push_back({0, value.linear, value.summands, firstNode});
  summands_.push_back({1, firstNode, node + 1, 0, 0});
}

// ---- Whole rows

void RowReader::mergeLinear() {
  const auto byColumn = [](const LinearTerm& a, const LinearTerm& b) { return a.column < b.column; };
  const auto notRising = [](const LinearTerm& a, const LinearTerm& b) { return a.column >= b.column; };
  // Skipped when the columns rise already. The sort is stable, so equal columns are added up in
  // the order they were appended. addUp runs either way, as it also drops coefficients of 0.
  if (std::adjacent_find(linear.begin(), linear.end(), notRising) != linear.end())
    std::stable_sort(linear.begin(), linear.end(), byColumn);
  addUp<LinearTerm>(linear, [](const LinearTerm& a, const LinearTerm& b) { return a.column == b.column; });
}

// The summands of a polynomial are products of two sums of linear terms. Their constants are multiplied out
// apart from the pairs: they would be rounded differently for each, and a square might fall below 0. Where
// many products share few columns, as in a sum of squares, each pair of columns has its place from the start:
// written out one by one, they would fill the memory.
void RowReader::multiplyOut() {
  products.clear();
  if (summands_.empty()) return;
  size_t count = 0;
  const auto termsOf = [&](const Factor& factor) {
    return std::span(function.terms).subspan(factor.firstTerm, factor.terms);
  };
  for (const Summand& product : summands_) {
    const Factor &left = factors_[product.firstNode], &right = factors_[product.endNode];
    // (2 + x) * (3 + y) adds 6 to the constant here and 3x and 2y to linear below, while xy is
    // left to forEachPair. A square goes through both passes with the same factor: (x + 3) * (x +
    // 3) gives 3x twice, which mergeLinear makes 6x.
    const double own = left.constant * right.constant * product.coefficient;
    constant = settledSum(constant + own, std::abs(constant) + std::abs(own));
    count += left.terms * right.terms;
    for (const auto& [factor, other] : {std::pair(&left, &right), std::pair(&right, &left)})
      if (other->constant != 0)
        for (const LinearTerm& term : termsOf(*factor))
          linear.push_back({term.column, term.coefficient * other->constant * product.coefficient});
  }
  const auto forEachPair = [&](auto take) {
    for (const Summand& product : summands_)
      for (const LinearTerm& one : termsOf(factors_[product.firstNode]))
        for (const LinearTerm& other : termsOf(factors_[product.endNode])) {
          const auto [low, high] = std::minmax(one.column, other.column);
          take(low, high, one.coefficient * other.coefficient * product.coefficient);
        }
  };
  if (count >= static_cast<size_t>(columns_)) {
    std::vector<int> place(columns_), shared;
    // At first just a mark; the next loop replaces it by the column's rank among the marked ones.
    // Factors from a branch that `choose` dropped are still in function.terms, but they only make
    // the table wider.
    for (const LinearTerm& term : function.terms) place[term.column] = 1;
    for (int j = 0; j < columns_; ++j)
      if (place[j] != 0) {
        place[j] = static_cast<int>(shared.size());
        shared.push_back(j);
      }
    const size_t width = shared.size();
    // The table is used only if it is no larger than the list of pairs. A thousand squares over
    // the same 10 columns make 100000 pairs, but a table of 100 sums.
    if (width * width <= count) {
      std::vector<Sum> sums(width * width);
      forEachPair([&](int low, int high, double coefficient) {
        sums[place[low] * width + place[high]].add(coefficient);
      });
      // Cells run by lower, then by higher column, the same order that sorting gives below. With
      // width 10, cell 37 belongs to shared[3] and shared[7]. Cells with low above high stay 0 and
      // are passed over.
      for (size_t i = 0; i < sums.size(); ++i)
        if (sums[i].value != 0) products.push_back({shared[i / width], shared[i % width], sums[i].value});
      return;
    }
  }
  products.reserve(count);
  forEachPair([&](int low, int high, double coefficient) { products.push_back({low, high, coefficient}); });
  const auto byPair = [](const ProductTerm& a, const ProductTerm& b) {
    return a.column1 != b.column1 ? a.column1 < b.column1 : a.column2 < b.column2;
  };
  std::stable_sort(products.begin(), products.end(), byPair);
  addUp<ProductTerm>(products, [](const ProductTerm& a, const ProductTerm& b) {
    return a.column1 == b.column1 && a.column2 == b.column2;
  });
}

RowKind RowReader::read(std::span<const int> code) {
  isAsWritten_ = false;
  const RowKind kind = run(code);
  // The failure may be due just to the number used for the unknown parameter, so the row counts as
  // linear and empty. products is cleared here because multiplyOut, which otherwise does it, is
  // not reached.
  if (kind == RowKind::NumericError && rowIsRandom_ && outcomes_.empty()) {
    constant = 0;  // it may well have a value for every outcome
    linear.clear();
    products.clear();
    return RowKind::Linear;
  }
  if (kind != RowKind::Linear) return kind;
  // This must come before mergeLinear, since it appends linear terms out of order.
  multiplyOut();
  mergeLinear();
  const auto isFinite = [](const auto& term) { return std::isfinite(term.coefficient); };
  if (!std::isfinite(constant) || !std::ranges::all_of(linear, isFinite) ||
      !std::ranges::all_of(products, isFinite))
    return RowKind::NumericError;
  // Decided by what is left after adding up: x * x - x * x is Linear.
  return products.empty() ? RowKind::Linear : RowKind::Quadratic;
}

RowKind RowReader::readFunction(std::span<const int> code) {
  isAsWritten_ = true;
  function = {};
  const RowKind kind = run(code);
  if (errorOf(kind)) return kind;
  function.summands = std::move(summands_);
  std::vector<int>& columns = function.columns;
  for (const ExpressionNode& node : function.nodes)
    if (node.kind == ExpressionNode::Column) columns.push_back(node.column);
  for (const LinearTerm& term : function.terms) columns.push_back(term.column);
  sortUnique(columns);
  // With columns 4, 9 and 12, column 9 becomes place 1. It is asked only for columns that are in
  // the list.
  const auto placeOf = [&](int column) {
    return static_cast<int>(std::lower_bound(columns.begin(), columns.end(), column) - columns.begin());
  };
  for (ExpressionNode& node : function.nodes)
    if (node.kind == ExpressionNode::Column) node.column = placeOf(node.column);
  for (LinearTerm& term : function.terms) term.column = placeOf(term.column);

  mergeLinear();
  // In sin(x4) + 2 * x4 + 3 * x7 the function depends on column 4 alone: 2 * x4 moves to
  // function.linear at place 0, while 3 * x7 stays in linear under its number in the model.
  const auto isInFunction = [&](const LinearTerm& term) {
    return std::binary_search(columns.begin(), columns.end(), term.column);
  };
  for (const LinearTerm& term : linear)
    if (isInFunction(term)) function.linear.push_back({placeOf(term.column), term.coefficient});
  std::erase_if(linear, isInFunction);
  findSecondDerivatives(function);
  return RowKind::Nonlinear;
}

// With a point, columns are numbers and leave no terms, so the constant is the whole value.
// Without one, linear terms would be missing from it. Other kinds than Linear give NaN.
double RowReader::value(std::span<const int> code) {
  return read(code) == RowKind::Linear ? constant : std::nan("");
}

}  // namespace karst::nimba
