#pragma once

#include <functional>
#include <span>
#include <vector>

#include "links/nimba/model.h"
#include "numerics/functions.h"

namespace karst::nimba {

// A value inside a row's function. Columns are places in RowFunction::columns.
struct ExpressionNode {
  enum Kind : char { Number, Column, Sum, Product, Choice, Function, User };
  Kind kind;
  double constant = 0;           // Number and Sum
  int column = 0;                // Column
  int firstTerm = 0, terms = 0;  // Sum: its linear part
  int firstArgument = 0, arguments = 0;
  unsigned varying = 0;  // Function: bit i = argument i is no constant
  const NumericFunction* function = nullptr;
};

struct Argument {
  int node;
  double coefficient;  // in a Sum
};

// One summand of a row's function: a run of nodes, its value is the last one.
struct Summand {
  double coefficient;
  int firstNode, endNode;
  int firstDirection, endDirection;
};

// Differentiating along `column` gives the second derivatives of `entries`.
struct Direction {
  struct Entry {
    int other;  // column
    int place;  // in RowFunction::pairs
  };
  int column;
  std::vector<Entry> entries;
};

struct ColumnPair {
  int first, second;  // first >= second
};

// The nonlinear part of a row, as a sum of small functions, each of few columns.
struct RowFunction {
  int row = -1;                    // -1 = objective
  std::vector<int> columns;        // on which it depends, rising
  std::vector<LinearTerm> linear;  // terms in these columns that stand alone
  std::vector<Summand> summands;
  std::vector<ExpressionNode> nodes;
  std::vector<LinearTerm> terms;
  std::vector<Argument> arguments;
  std::vector<Direction> directions;
  std::vector<ColumnPair> pairs;  // where second derivatives may differ from 0
  bool secondDerivatives = true;  // false: too many to keep
};

// Whether a product's factors are the same value.
inline bool isSquare(const RowFunction& function, const ExpressionNode& product) {
  const int a = function.arguments[product.firstArgument].node,
            b = function.arguments[product.firstArgument + 1].node;
  const ExpressionNode &first = function.nodes[a], &second = function.nodes[b];
  return a == b || (first.kind == ExpressionNode::Column && second.kind == ExpressionNode::Column &&
                    first.column == second.column);
}

// Rows that are neither linear nor quadratic. What such a row has in columns that it uses only linearly
// stands in the matrix like the terms of any other row.
struct Nonlinear {
  std::vector<RowFunction> functions;  // the objective first, then by row
};

// None where all rows are linear or quadratic.
inline std::span<const RowFunction> rowFunctions(const NBmodel& model) {
  return model.nonlinear ? std::span(model.nonlinear->functions) : std::span<const RowFunction>();
}

// The function of a row, null when it has none.
const RowFunction* functionOf(const Nonlinear& nonlinear, int row);

// Some of a function's summands, in the columns that they need. Second derivatives are still to be found.
RowFunction partOf(const RowFunction& whole, std::span<const Summand> summands);

// Fills pairs and directions of a function whose nodes and summands are there.
void findSecondDerivatives(RowFunction& function);

// Computes functions and their derivatives; one evaluator for each thread. Values of columns are those of the
// whole model.
class FunctionEvaluator {
 public:
  // The user function's value; NaN when it fails.
  using UserFunction = std::function<double(std::span<const double>)>;
  // Calculations compare exactly, rows forgive rounding errors, see `compare`.
  explicit FunctionEvaluator(UserFunction user, bool comparesExactly = false)
      : user_(std::move(user)), comparesExactly_(comparesExactly) {}

  // NaN outside the function's domain.
  double value(const RowFunction& function, const double* columns);
  // By how much rounding may have changed that value.
  double roundingError(const RowFunction& function, const double* columns);
  // Also the slope in each of function.columns. False outside the domain.
  bool gradient(const RowFunction& function, const double* columns, double& value,
                std::vector<double>& slopes);
  // Whether a slope in the last gradient was infinite, as that of a root at 0; it counts as 0 there.
  bool wasUpright() const { return upright_; }
  // Adds weight times the second derivatives to `curvature`, which goes by function.pairs.
  bool hessian(const RowFunction& function, const double* columns, double weight,
               std::vector<double>& curvature);

 private:
  void evaluate(const RowFunction& function, const double* columns);
  double largestPart(const RowFunction& function, int node, const double* columns) const;
  void differentiateNodes(const RowFunction& function, bool second);
  void differentiateUser(int count, double* first, double* second);
  void spreadAdjoints(const RowFunction& function, const Summand& summand);
  void differentiateAlong(const RowFunction& function, const Summand& summand, int column);

  UserFunction user_;
  bool comparesExactly_;
  std::vector<double> values_, adjoints_, tangents_, adjointTangents_;  // by node
  std::vector<double> partials_;                                        // by argument
  std::vector<double> seconds_;                                         // a packed triangle for each node
  std::vector<size_t> secondStart_;                                     // where it begins
  std::vector<double> input_, slopes_;
  bool upright_ = false;
};

}  // namespace karst::nimba
