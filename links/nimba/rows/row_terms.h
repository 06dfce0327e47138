#pragma once

#include <cmath>
#include <span>
#include <vector>

namespace karst::nimba {

struct LinearTerm {
  int column;
  double coefficient;
};

// The sum of numbers whose magnitudes add up to `size`. One as small as their rounding errors is 0: 0.1 + 0.2
// - 0.3 is no coefficient.
inline double settledSum(double sum, double size) {
  constexpr double rounding = 1e-15;
  return std::abs(sum) < rounding * size ? 0 : sum;
}

// Stands for a random parameter until its value is known: a number at which no term happens to vanish.
constexpr double UNKNOWN_OUTCOME = 1.2345678;

struct ProductTerm {
  int column1;
  int column2;
  double coefficient;
};

// What reading a row gives; the last two are errors.
enum class RowKind { Linear, Quadratic, Nonlinear, Malformed, NumericError };

// The library's code for an error, 0 for the other kinds.
int errorOf(RowKind kind);

// Reads rows of postfix code as polynomials of degree 2 at most. One reader serves many rows and keeps its
// memory.
//
// Every value on the stack is a constant plus a run of terms; the runs lie one behind the other in the order
// of the stack, so that adding two values joins their runs without moving a term. Products of sums are only
// multiplied out at the end, when all that share columns can be added up at once.
class TermReader {
 public:
  TermReader(std::span<const double> numbers, int columns) : numbers_(numbers), columns_(columns) {}

  void setNumbers(std::span<const double> numbers) { numbers_ = numbers; }
  // The values of the random parameters; without them, each counts as UNKNOWN_OUTCOME.
  void setOutcomes(std::span<const double> outcomes) { outcomes_ = outcomes; }

  // After Linear and Quadratic the row's terms stand below, sorted, each column or pair once, none with a
  // coefficient of 0.
  RowKind read(std::span<const int> code);

  double constant = 0;
  std::vector<LinearTerm> linear;
  std::vector<ProductTerm> products;
  bool metRandom = false;  // a row so far had random parameters

 private:
  struct Value {
    double constant;
    size_t linear;      // where its terms begin
    size_t multiplied;  // and its products
  };
  // Of two sums, whose terms are factors_[first] to [second] and from there to [end], and of a number. Within
  // the terms, it would be rounded differently for each pair, and a square might fall below 0.
  struct Product {
    size_t first, second, end;
    double factor = 1;
  };

  RowKind run(std::span<const int> code);
  bool isConstant(size_t place) const;
  void scale(size_t place, double factor);
  void removeTerms(size_t place);
  void addConstant(size_t place, double constant) {
    double& sum = stack_[place].constant;
    sum = settledSum(sum + constant, std::abs(sum) + std::abs(constant));
  }
  bool multiply();
  bool sumProducts(int count, int factors);
  void multiplyOut();
  void mergeTerms();

  std::span<const double> numbers_, outcomes_;
  int columns_;
  bool rowIsRandom_ = false;
  std::vector<Value> stack_;
  std::vector<Product> multiplied_;
  std::vector<LinearTerm> factors_;
  std::vector<double> arguments_;
};

}  // namespace karst::nimba
