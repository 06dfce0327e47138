#pragma once

#include "links/nimba/rows/code_reader.h"

namespace karst::nimba {

struct ProductTerm {
  int column1;
  int column2;
  double coefficient;
};

// Of two sums, whose terms are factors_[first] to [second] and from there to [end], and of a number. Within
// the terms, it would be rounded differently for each pair, and a square might fall below 0.
struct SumProduct {
  size_t first, second, end;
  double coefficient = 1;
};

// Reads rows of postfix code as polynomials of degree 2 at most. One reader serves many rows and keeps its
// memory. Products of sums are only multiplied out at the end, when all that share columns can be added up at
// once.
class TermReader : public CodeReader<TermReader, SumProduct> {
 public:
  TermReader(std::span<const double> numbers, int columns) : CodeReader(numbers, columns) {}

  // After Linear and Quadratic the row's terms stand in `linear` and below, sorted, each column or pair once,
  // none with a coefficient of 0.
  RowKind read(std::span<const int> code);

  double constant = 0;
  std::vector<ProductTerm> products;

 private:
  friend CodeReader;

  RowKind multiplySums();
  RowKind sumProducts(int count, int factors);
  RowKind apply(const RowStep& step);
  void choose(size_t first);
  void multiplyOut();
  void mergeTerms();

  std::vector<LinearTerm> factors_;
};

}  // namespace karst::nimba
