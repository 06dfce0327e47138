/*
 * Reduces a row of postfix code to a constant, merged linear terms and merged products of two
 * columns. read() runs the code on a stack whose values mark where their runs in `linear` and
 * `parts_` begin, and the methods here scale, copy or cut these runs without breaking their order.
 * A product of two sums is only noted as ranges of `factors_`; mergeTerms() writes the products
 * out once the whole row is read. On the way, a result of Linear means that reading can go on, and
 * Nonlinear that the row doesn't fit this form.
 */
#include "links/nimba/rows/row_terms.h"

#include <algorithm>
#include <cmath>

#include "links/nimba/nimba.h"

namespace karst::nimba {
namespace {

// Products of long sums stay nonlinear: written out they would fill the memory.
constexpr size_t LARGEST_PRODUCT = size_t{1} << 21;

// `size` adds up magnitudes and so never shrinks when numbers cancel: after 5 and -5, settledSum()
// is given 0 together with a size of 10.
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
  // Terms that belong together must already be neighbours, so callers sort first. `kept` never
  // overtakes the start of the current group, which lets the result be written into the same
  // vector. A sum that is NaN isn't equal to 0 and stays, for read() to find.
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

// Replaces the two topmost values by their product. Of (x + 2)(y + 3), the constant 6 goes to the
// stack, x and y stay in `linear` with the coefficients 3 and 2, and x times y is noted in
// `parts_`. The linear runs are neighbours already, so the left value takes over both.
RowKind TermReader::multiplySums() {
  const size_t top = stack_.size() - 1;
  const Value left = stack_[top - 1], right = stack_[top];
  const size_t leftCount = right.linear - left.linear, rightCount = linear.size() - right.linear;
  // Any part from left.parts on belongs to one of the operands, which then has degree 2 already,
  // and the product would have a higher one.
  if (parts_.size() != left.parts || leftCount * rightCount > LARGEST_PRODUCT) return RowKind::Nonlinear;
  const size_t first = factors_.size();
  parts_.push_back({first, first + leftCount, first + leftCount + rightCount});
  // Copied before the loops below scale the terms in place: the noted product needs the
  // coefficients as they were.
  factors_.insert(factors_.end(), linear.begin() + left.linear, linear.end());
  for (size_t i = left.linear; i < right.linear; ++i) linear[i].coefficient *= right.constant;
  for (size_t i = right.linear; i < linear.size(); ++i) linear[i].coefficient *= left.constant;
  stack_[top - 1].constant = left.constant * right.constant;
  stack_.pop_back();
  return RowKind::Linear;
}

// The operands lie factor by factor: all first factors, then all second ones, and so on.
RowKind TermReader::sumProducts(int count, int factors) {
  // There must be at least one operand, as values[0] tells where the runs begin. With two products
  // of two factors the stack holds a1 a2 b1 b2, and `from` picks 0 and 2, then 1 and 3. The runs
  // are copied out and laid down again in that order, because multiplying needs the factors of one
  // product next to each other.
  const size_t base = stack_.size() - static_cast<size_t>(count) * factors;
  const std::vector<Value> values(stack_.begin() + base, stack_.end());
  const size_t linearBase = values[0].linear, productBase = values[0].parts;
  const std::vector<LinearTerm> oldLinear(linear.begin() + linearBase, linear.end());
  const std::vector<SumProduct> oldProducts(parts_.begin() + productBase, parts_.end());
  linear.resize(linearBase);
  parts_.resize(productBase);
  stack_.resize(base);
  push(0);
  for (int i = 0; i < count; ++i) {
    for (int f = 0; f < factors; ++f) {
      const size_t from = static_cast<size_t>(f) * count + i;
      const bool last = from + 1 == values.size();
      push(values[from].constant);
      linear.insert(linear.end(), oldLinear.begin() + (values[from].linear - linearBase),
                    last ? oldLinear.end() : oldLinear.begin() + (values[from + 1].linear - linearBase));
      parts_.insert(parts_.end(), oldProducts.begin() + (values[from].parts - productBase),
                    last ? oldProducts.end() : oldProducts.begin() + (values[from + 1].parts - productBase));
      if (f > 0 && multiply() != RowKind::Linear) return RowKind::Nonlinear;
    }
    // Only the constant has to be added: the product's runs lie right behind those of the total
    // and become part of them when its entry goes.
    stack_[base].constant += stack_.back().constant;
    stack_.pop_back();
  }
  return RowKind::Linear;
}

// Where many products share few columns, as in a sum of squares, each pair of columns has its place from the
// start: written out one by one, they would fill the memory.
void TermReader::multiplyOut() {
  products.clear();
  size_t count = 0;
  for (const SumProduct& product : parts_)
    count += (product.second - product.first) * (product.end - product.second);
  const auto forEachPair = [&](auto take) {
    for (const SumProduct& product : parts_)
      for (size_t i = product.first; i < product.second; ++i)
        for (size_t j = product.second; j < product.end; ++j) {
          const auto [low, high] = std::minmax(factors_[i].column, factors_[j].column);
          take(low, high, factors_[i].coefficient * factors_[j].coefficient * product.coefficient);
        }
  };
  // With fewer pairs than columns, even a pass over all columns would cost more than sorting the
  // pairs.
  if (count >= static_cast<size_t>(columns_)) {
    std::vector<int> place(columns_), shared;
    for (const LinearTerm& term : factors_) place[term.column] = 1;
    for (int j = 0; j < columns_; ++j)
      if (place[j] != 0) {
        place[j] = static_cast<int>(shared.size());
        shared.push_back(j);
      }
    const size_t width = shared.size();
    // The table of sums is used only if it has no more entries than the list of single pairs would
    // have.
    if (width * width <= count) {
      // From here on `factors_` holds places instead of columns. Places rise with their columns,
      // so low and high keep their meaning and the table is read out in sorted order. With the
      // shared columns 4 and 9, their pair has index 0 * 2 + 1 = 1, which leads back to shared[0]
      // and shared[1].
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
  // Being stable, the sort adds equal pairs in the order in which they were noted, as the table
  // above does.
  std::stable_sort(products.begin(), products.end(), byPair);
  addUp<ProductTerm>(products, [](const ProductTerm& a, const ProductTerm& b) {
    return a.column1 == b.column1 && a.column2 == b.column2;
  });
}

// Leaves one of the two values on top, as the condition below them says.
void TermReader::choose(size_t first) {
  // The condition is a constant without terms, so its entry begins where the first choice does and
  // can stand for the result. If it holds, the second choice's runs are cut off the end; if not,
  // the first choice's are taken out from before them.
  const Value yes = stack_[first + 1], no = stack_[first + 2];
  const bool isTrue = stack_[first].constant != 0;
  stack_.resize(first + 1);
  stack_[first].constant = isTrue ? yes.constant : no.constant;
  linear.erase(linear.begin() + (isTrue ? no : yes).linear,
               isTrue ? linear.end() : linear.begin() + no.linear);
  parts_.erase(parts_.begin() + (isTrue ? no : yes).parts, isTrue ? parts_.end() : parts_.begin() + no.parts);
}

RowKind TermReader::apply(const RowStep& step) {
  const size_t top = stack_.size() - 1, first = stack_.size() - step.arguments;
  if (step.code == ScalarCode::DIVIDE && isConstant(top)) {
    const double divisor = stack_[top].constant;  // 0 leaves coefficients that aren't finite
    stack_.pop_back();
    change(first, [divisor](double& number) { number /= divisor; });
    return RowKind::Linear;
  }
  if (step.code == ScalarCode::SQR ||
      (step.code == ScalarCode::POWER && isConstant(top) && stack_[top].constant == 2)) {
    // Drops the exponent, if there is one, and puts a copy of the base on top. For (x + 3)
    // squared, multiplySums() then gives 9, two terms 3x that are merged later, and x times x. A
    // base that has products itself comes back as Nonlinear.
    stack_.resize(first + 1);
    const Value base = stack_.back();
    push(base.constant);
    const size_t end = linear.size();
    for (size_t i = base.linear; i < end; ++i) linear.push_back(LinearTerm(linear[i]));
    return multiplySums();
  }
  if (step.code != ScalarCode::IF || !isConstant(first)) return RowKind::Nonlinear;
  choose(first);
  return RowKind::Linear;
}

void TermReader::mergeTerms() {
  const auto byColumn = [](const LinearTerm& a, const LinearTerm& b) { return a.column < b.column; };
  const auto notRising = [](const LinearTerm& a, const LinearTerm& b) { return a.column >= b.column; };
  // Terms that rise strictly need no sorting, but addUp() still has to remove coefficients of 0.
  if (std::adjacent_find(linear.begin(), linear.end(), notRising) != linear.end())
    std::stable_sort(linear.begin(), linear.end(), byColumn);
  addUp<LinearTerm>(linear, [](const LinearTerm& a, const LinearTerm& b) { return a.column == b.column; });
  multiplyOut();
}

RowKind TermReader::read(std::span<const int> code) {
  // `parts_` refers to `factors_` by index, and multiplyOut() may have left places in it instead
  // of columns, so no row can use what the last one left.
  factors_.clear();
  const RowKind kind = run(code);
  if (kind == RowKind::Linear) constant = stack_[0].constant;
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
  // Decided after merging: a row whose products cancel out, such as xy - yx, is Linear.
  return products.empty() ? RowKind::Linear : RowKind::Quadratic;
}

}  // namespace karst::nimba
