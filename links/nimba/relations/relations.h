#pragma once

#include <map>
#include <optional>
#include <vector>

#include "links/nimba/model.h"
#include "links/nimba/relations/univariate_function.h"

namespace karst::nimba {

struct RowFunction;

// By variable: the values that are left to it.
using Box = std::vector<Interval>;

// How one variable follows from others.
struct Relation {
  enum Kind : char {
    Sum,         // constant + terms
    Univariate,  // function(first)
    Product,     // first * second
    Quotient,    // first / second
    LogMean,     // logarithmic mean of first and second, a concave function of both
    Largest,     // of first and second
    Smallest,
    Choice,    // first != 0 ? second : third
    Sign,      // 1: first isn't below 0; 0: it isn't above. At 0 either will do.
    Zero,      // 1: first is 0
    Integral,  // wholeBelow(first)
  };
  Kind kind;
  int result;
  int first = -1, second = -1;
  int function = -1;
  int third = -1;
  double constant = 0;
  std::vector<LinearTerm> terms = {};
  // On one side of a choice: arguments without a value only mean that the choice goes the other way.
  bool optional = false;
};

// Numbers that lie closer than this below an integer count as that integer: else a violation within a row's
// tolerance would change the result by a whole step.
constexpr double JUMP = 2e-6;

inline double wholeBelow(double x) {
  return std::floor(x + JUMP);
}

struct BoundedRow {
  double low, high;
  std::vector<LinearTerm> terms;
  int settled = -1;  // an equation's only column that isn't integer: the others determine it exactly
};

// A node of a row's function, which is constant + coefficient * variable.
struct Origin {
  const RowFunction* function;
  int node;
  double constant, coefficient;
};

// Factorable reformulation: every operation in the problem's functions has an auxiliary variable, behind the
// model's columns, and equal operations share one. Rows and objective are linear in all these variables.
struct Relations {
  int columns = 0;  // of the problem that it was made from
  Box box;
  std::vector<bool> isIntegral;
  std::vector<Relation> relations;  // each behind those of its arguments
  std::vector<UnivariateFunction> functions;
  std::vector<BoundedRow> rows;
  std::vector<LinearTerm> objective;  // to be minimised
  double constant = 0;
  bool isComplete = true;         // else some points are left out, or some functions unknown
  std::map<int, Origin> origins;  // by variable, only where they are asked for

  int variables() const { return static_cast<int>(box.size()); }
  // Whether each relation comes behind those of its arguments, and no term is beyond the variables. For
  // assertions.
  bool isWellFormed() const;
};

// Nothing when the problem has a function that isn't understood. `data` is the problem to solve, `model` the
// one that it was written out from.
std::optional<Relations> makeRelations(const NBmodel& model, const ModelData& data);

// Which variables of the relations can be written as the functions that they stand for.
enum class Origins {
  None,
  Known,    // those that stand for one function
  Complete  // all in rows: a function that takes several variables becomes an unknown one
};

// The relations as the problem is written: rows keep their places, products of sums stay products, and a
// choice is one relation. An unknown function is a variable without a relation, and `isComplete` is false.
Relations relationsOf(const NBmodel& model, const ModelData& data, Origins origins = Origins::None);

// Each summand of the problem's functions as a row without limits, one function after the other.
Relations summandsOf(const NBmodel& model, const ModelData& data);

// The range that limits and sets allow for each column: a semicontinuous column may also be 0.
Box columnBounds(const ModelData& data);

// NaN outside its domain; with its slopes if wanted.
double logarithmicMean(double a, double b, double* slopes = nullptr);

// Computes the auxiliary variables from the columns. False where some have no value.
bool completeValues(const Relations& form, std::vector<double>& values);

}  // namespace karst::nimba
