#include "links/nimba/rows/row_terms.h"

#include <algorithm>
#include <cmath>

#include "links/nimba/nimba.h"
#include "links/nimba/rows/row_code.h"

namespace karst::nimba {
namespace {

// Products of long sums stay nonlinear: written out they would fill the memory.
constexpr size_t LARGEST_PRODUCT = size_t{1} << 21;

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

bool TermReader::isConstant(size_t place) const {
  const bool last = place + 1 == stack_.size();
  return (last ? linear.size() : stack_[place + 1].linear) == stack_[place].linear &&
         (last ? multiplied_.size() : stack_[place + 1].multiplied) == stack_[place].multiplied;
}

// The value at `place` and all above it.
void TermReader::scale(size_t place, double factor) {
  stack_[place].constant *= factor;
  for (size_t i = stack_[place].linear; i < linear.size(); ++i) linear[i].coefficient *= factor;
  for (size_t i = stack_[place].multiplied; i < multiplied_.size(); ++i) multiplied_[i].factor *= factor;
}

// Takes the terms of the value at `place` out from under the values above it.
void TermReader::removeTerms(size_t place) {
  const auto [constant, linearStart, productStart] = stack_[place];
  const size_t linearCount = stack_[place + 1].linear - linearStart;
  const size_t productCount = stack_[place + 1].multiplied - productStart;
  linear.erase(linear.begin() + linearStart, linear.begin() + linearStart + linearCount);
  multiplied_.erase(multiplied_.begin() + productStart, multiplied_.begin() + productStart + productCount);
  for (size_t i = place + 1; i < stack_.size(); ++i) {
    stack_[i].linear -= linearCount;
    stack_[i].multiplied -= productCount;
  }
}

// Multiplies the two values on top; false when the result isn't quadratic.
bool TermReader::multiply() {
  const size_t top = stack_.size() - 1;
  const Value left = stack_[top - 1], right = stack_[top];
  if (isConstant(top)) {
    stack_.pop_back();
    scale(top - 1, right.constant);
    return true;
  }
  if (isConstant(top - 1)) {
    scale(top, left.constant);
    stack_[top - 1].constant = stack_[top].constant;
    stack_.pop_back();
    return true;
  }
  const size_t leftCount = right.linear - left.linear, rightCount = linear.size() - right.linear;
  if (multiplied_.size() != left.multiplied || leftCount * rightCount > LARGEST_PRODUCT) return false;
  const size_t first = factors_.size();
  multiplied_.push_back({first, first + leftCount, first + leftCount + rightCount});
  factors_.insert(factors_.end(), linear.begin() + left.linear, linear.end());
  for (size_t i = left.linear; i < right.linear; ++i) linear[i].coefficient *= right.constant;
  for (size_t i = right.linear; i < linear.size(); ++i) linear[i].coefficient *= left.constant;
  stack_[top - 1].constant = left.constant * right.constant;
  stack_.pop_back();
  return true;
}

// The operands lie factor by factor: all first factors, then all second ones, and so on.
bool TermReader::sumProducts(int count, int factors) {
  const size_t base = stack_.size() - static_cast<size_t>(count) * factors;
  const std::vector<Value> values(stack_.begin() + base, stack_.end());
  const size_t linearBase = values[0].linear, productBase = values[0].multiplied;
  const std::vector<LinearTerm> oldLinear(linear.begin() + linearBase, linear.end());
  const std::vector<Product> oldProducts(multiplied_.begin() + productBase, multiplied_.end());
  linear.resize(linearBase);
  multiplied_.resize(productBase);
  stack_.resize(base);
  stack_.push_back({0, linearBase, productBase});
  for (int i = 0; i < count; ++i) {
    for (int f = 0; f < factors; ++f) {
      const size_t from = static_cast<size_t>(f) * count + i;
      const bool last = from + 1 == values.size();
      stack_.push_back({values[from].constant, linear.size(), multiplied_.size()});
      linear.insert(linear.end(), oldLinear.begin() + (values[from].linear - linearBase),
                    last ? oldLinear.end() : oldLinear.begin() + (values[from + 1].linear - linearBase));
      multiplied_.insert(
          multiplied_.end(), oldProducts.begin() + (values[from].multiplied - productBase),
          last ? oldProducts.end() : oldProducts.begin() + (values[from + 1].multiplied - productBase));
      if (f > 0 && !multiply()) return false;
    }
    stack_[base].constant += stack_.back().constant;
    stack_.pop_back();
  }
  return true;
}

// Where many products share few columns, as in a sum of squares, each pair of columns has its place from the
// start: written out one by one, they would fill the memory.
void TermReader::multiplyOut() {
  products.clear();
  size_t count = 0;
  for (const Product& product : multiplied_)
    count += (product.second - product.first) * (product.end - product.second);
  const auto forEachPair = [&](auto take) {
    for (const Product& product : multiplied_)
      for (size_t i = product.first; i < product.second; ++i)
        for (size_t j = product.second; j < product.end; ++j) {
          const auto [low, high] = std::minmax(factors_[i].column, factors_[j].column);
          take(low, high, factors_[i].coefficient * factors_[j].coefficient * product.factor);
        }
  };
  if (count >= static_cast<size_t>(columns_)) {
    std::vector<int> place(columns_), shared;
    for (const LinearTerm& term : factors_) place[term.column] = 1;
    for (int j = 0; j < columns_; ++j)
      if (place[j] != 0) {
        place[j] = static_cast<int>(shared.size());
        shared.push_back(j);
      }
    const size_t width = shared.size();
    if (width * width <= count) {
      for (LinearTerm& term : factors_) term.column = place[term.column];
      std::vector<Sum> sums(width * width);
      forEachPair([&](int low, int high, double coefficient) { sums[low * width + high].add(coefficient); });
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

RowKind TermReader::run(std::span<const int> code) {
  stack_.clear();
  linear.clear();
  multiplied_.clear();
  factors_.clear();
  rowIsRandom_ = false;
  RowStep step;
  for (int position = 0; position < static_cast<int>(code.size());) {
    if (!readStep(code, position, step)) return RowKind::Malformed;
    if (static_cast<size_t>(step.arguments) > stack_.size()) return RowKind::Malformed;
    const size_t top = stack_.size() - 1;
    switch (step.code) {
      case ScalarCode::MARKER:
        break;
      case ScalarCode::PUSHNUM: {
        const int index = step.operands[0];
        if (index < 0 || static_cast<size_t>(index) >= numbers_.size()) return RowKind::Malformed;
        if (!std::isfinite(numbers_[index])) return RowKind::NumericError;
        stack_.push_back({numbers_[index], linear.size(), multiplied_.size()});
        break;
      }
      case ScalarCode::PUSHVAR:
        if (step.operands[0] < 0 || step.operands[0] >= columns_) return RowKind::Malformed;
        stack_.push_back({0, linear.size(), multiplied_.size()});
        linear.push_back({step.operands[0], 1});
        break;
      case ScalarCode::PUSHRNDV: {
        const size_t index = step.operands[0];
        if (step.operands[0] < 0 || (!outcomes_.empty() && index >= outcomes_.size()))
          return RowKind::Malformed;
        metRandom = rowIsRandom_ = true;
        stack_.push_back(
            {outcomes_.empty() ? UNKNOWN_OUTCOME : outcomes_[index], linear.size(), multiplied_.size()});
        break;
      }
      case ScalarCode::EP_POSD:
        return RowKind::Nonlinear;
      case ScalarCode::MINUS:
        scale(top, -1);
        [[fallthrough]];
      case ScalarCode::PLUS:
        addConstant(top - 1, stack_[top].constant);
        stack_.pop_back();
        break;
      case ScalarCode::SUM:
      case ScalarCode::AVG: {
        const size_t first = stack_.size() - step.arguments;
        for (size_t i = first + 1; i < stack_.size(); ++i) addConstant(first, stack_[i].constant);
        stack_.resize(first + 1);
        if (step.code == ScalarCode::AVG) scale(first, 1.0 / step.arguments);
        break;
      }
      case ScalarCode::MULTIPLY:
        if (!multiply()) return RowKind::Nonlinear;
        break;
      case ScalarCode::SUMPROD:
        if (!sumProducts(step.operands[0], step.operands[1])) return RowKind::Nonlinear;
        break;
      case ScalarCode::PERCENT:
        scale(top, 0.01);
        break;
      case ScalarCode::POSATE:
        break;
      case ScalarCode::NEGATE:
        scale(top, -1);
        break;
      default: {
        // A function of constants is a constant.
        const size_t first = stack_.size() - step.arguments;
        const bool foldable = step.function && (step.arguments == 0 || (isConstant(top) && [&] {
                                                  for (size_t i = first; i < top; ++i)
                                                    if (!isConstant(i)) return false;
                                                  return true;
                                                }()));
        if (foldable) {
          arguments_.clear();
          for (size_t i = first; i < stack_.size(); ++i) arguments_.push_back(stack_[i].constant);
          stack_.resize(first);
          stack_.push_back({valueOfConstants(step, arguments_), linear.size(), multiplied_.size()});
          break;
        }
        if (step.code == ScalarCode::DIVIDE && isConstant(top)) {
          const double divisor = stack_[top].constant;  // 0 leaves coefficients that aren't finite
          stack_.pop_back();
          stack_[top - 1].constant /= divisor;
          for (size_t i = stack_[top - 1].linear; i < linear.size(); ++i) linear[i].coefficient /= divisor;
          for (size_t i = stack_[top - 1].multiplied; i < multiplied_.size(); ++i)
            multiplied_[i].factor /= divisor;
          break;
        }
        if (step.code == ScalarCode::POWER && isConstant(top) && stack_[top].constant == 1) {
          stack_.pop_back();
          break;
        }
        const bool square = step.code == ScalarCode::SQR ||
                            (step.code == ScalarCode::POWER && isConstant(top) && stack_[top].constant == 2);
        if (square) {
          if (step.code == ScalarCode::POWER) stack_.pop_back();
          const Value base = stack_.back();
          stack_.push_back({base.constant, linear.size(), multiplied_.size()});
          const size_t linearEnd = linear.size(), productEnd = multiplied_.size();
          if (productEnd != base.multiplied) return RowKind::Nonlinear;
          for (size_t i = base.linear; i < linearEnd; ++i) linear.push_back(LinearTerm(linear[i]));
          if (!multiply()) return RowKind::Nonlinear;
          break;
        }
        if (step.code == ScalarCode::IF && isConstant(first)) {
          const size_t chosen = stack_[first].constant != 0 ? first + 1 : first + 2;
          if (chosen == top)
            removeTerms(first + 1);
          else {
            linear.resize(stack_[top].linear);
            multiplied_.resize(stack_[top].multiplied);
          }
          stack_[first].constant = stack_[chosen].constant;
          stack_.resize(first + 1);
          break;
        }
        return RowKind::Nonlinear;
      }
    }
  }
  if (stack_.size() != 1) return RowKind::Malformed;
  constant = stack_[0].constant;
  return std::isfinite(constant) ? RowKind::Linear : RowKind::NumericError;
}

void TermReader::mergeTerms() {
  const auto byColumn = [](const LinearTerm& a, const LinearTerm& b) { return a.column < b.column; };
  const auto notRising = [](const LinearTerm& a, const LinearTerm& b) { return a.column >= b.column; };
  if (std::adjacent_find(linear.begin(), linear.end(), notRising) != linear.end())
    std::stable_sort(linear.begin(), linear.end(), byColumn);
  addUp<LinearTerm>(linear, [](const LinearTerm& a, const LinearTerm& b) { return a.column == b.column; });
  multiplyOut();
}

RowKind TermReader::read(std::span<const int> code) {
  const RowKind kind = run(code);
  if (kind == RowKind::NumericError && rowIsRandom_ && outcomes_.empty()) {
    constant = 0;  // it may well have a value for every outcome
    linear.clear();
    products.clear();
    return RowKind::Linear;
  }
  if (kind != RowKind::Linear) return kind;
  mergeTerms();
  for (const LinearTerm& term : linear)
    if (!std::isfinite(term.coefficient)) return RowKind::NumericError;
  for (const ProductTerm& term : products)
    if (!std::isfinite(term.coefficient)) return RowKind::NumericError;
  return products.empty() ? RowKind::Linear : RowKind::Quadratic;
}

}  // namespace karst::nimba
