#pragma once

#include "links/nimba/rows/nonlinear.h"
#include "links/nimba/rows/row_code.h"

namespace karst::nimba {

// What reading a row gives; the last two are errors.
enum class RowKind { Linear, Quadratic, Nonlinear, Malformed, NumericError };

// The library's code for an error, 0 for the other kinds.
int errorOf(RowKind kind);

struct ProductTerm {
  int column1;
  int column2;
  double coefficient;
};

// Reads rows of postfix code. One reader serves many rows and keeps its memory.
//
// Every value on the stack is a constant plus a run of linear terms plus a run of summands; the runs lie one
// behind the other in the order of the stack, so that adding two values joins their runs without moving a
// term. Sums and constant factors make no nodes, and a row falls into small summands by itself.
class RowReader {
 public:
  RowReader(std::span<const double> numbers, int columns) : columns_(columns), numbers_(numbers) {}
  // Reads the rows of a model at a point, see value(). `outcomes` are those of the random parameters.
  RowReader(NBmodel& model, std::span<const double> point, std::span<const double> outcomes);

  void setNumbers(std::span<const double> numbers) { numbers_ = numbers; }
  // The values of the random parameters; without them, each counts as a number at which no term vanishes.
  void setOutcomes(std::span<const double> outcomes) { outcomes_ = outcomes; }

  // Reads a row as a polynomial. After Linear and Quadratic its terms stand in `constant`, `linear` and
  // `products`, sorted, each column or pair once, none with a coefficient of 0.
  RowKind read(std::span<const int> code);
  // Reads any row as it was written: `constant` and `linear` are its terms outside of `function`.
  RowKind readFunction(std::span<const int> code);
  // The row's value at the reader's point; NaN where it has none.
  double value(std::span<const int> code);

  double constant = 0;
  std::vector<LinearTerm> linear;
  std::vector<ProductTerm> products;
  RowFunction function;
  bool metRandom = false;  // a row so far had random parameters

 private:
  struct Value {
    double constant;
    size_t linear, summands;  // where its terms begin
    int firstNode;
  };

  // A sum of linear terms, which stand in `function`.
  struct Factor {
    double constant;
    size_t firstTerm, terms;
  };

  void push(double constant);
  size_t linearEnd(size_t place) const;
  size_t summandsEnd(size_t place) const;
  bool isConstant(size_t place) const;
  template <class Change>
  void change(size_t place, Change change);
  void scale(size_t place, double factor);
  void join(size_t first);

  RowKind run(std::span<const int> code);
  RowKind take(const RowStep& step);
  RowKind multiply();
  RowKind multiplySums(size_t left, size_t right);
  RowKind sumProducts(int count, int factors);
  RowKind apply(const RowStep& step);
  void choose(size_t first);

  int addNode(const ExpressionNode& node);
  int materialise(size_t place);
  int addFactor(size_t place);
  void replaceTop(size_t first, int node);

  void multiplyOut();
  void mergeLinear();

  const int columns_;
  std::span<const double> numbers_, outcomes_, point_;
  FunctionEvaluator::UserFunction user_;
  bool isAsWritten_ = false;  // else reading ends where a row is no polynomial
  bool rowIsRandom_ = false;
  std::vector<Value> stack_;
  std::vector<Summand> summands_;  // of a polynomial: products of two factors, whose places they name
  std::vector<Factor> factors_;
  std::vector<double> arguments_;
};

}  // namespace karst::nimba
