#pragma once

#include <functional>
#include <map>
#include <tuple>

#include "links/nimba/relations/relations.h"

namespace karst::nimba {

// A constant and terms, by variable and without zeros.
struct LinearForm {
  double constant = 0;
  std::vector<LinearTerm> terms;

  bool isConstant() const { return terms.empty(); }
  bool isVariable() const { return constant == 0 && terms.size() == 1 && terms[0].coefficient == 1; }
};

LinearForm sum(const LinearForm& a, double factor, const LinearForm& b);
LinearForm scaled(double factor, const LinearForm& a);

// A sum of many parts, whose terms are sorted once: `sum` copies all that is there already.
struct LongSum {
  double constant = 0;
  std::vector<LinearTerm> terms = {};
  double size = std::abs(constant);  // of the constants in it

  void add(double factor, const LinearForm& part);
  LinearForm total();
};

Interval rangeOf(const LinearForm& a, const Box& box);

// Thrown for functions that can't be written as relations.
struct NotUnderstood {};

// Writes the operations of functions as linear forms: one that isn't linear gets an auxiliary variable in the
// factorable reformulation, and equal ones share it.
class AuxiliaryVariables {
 public:
  using Steps = std::function<LinearForm(const LinearForm&)>;

  // Either as written, or as the relaxation of the global search needs it: products of sums are multiplied
  // out, and functions of one variable in a sum become one.
  AuxiliaryVariables(Relations& form, bool isAsWritten) : form_(form), isAsWritten_(isAsWritten) {}

  // Whether the next operations belong to one branch of a choice, see Relation.
  void setOptional(bool isOptional) { isOptional_ = isOptional; }

  static LinearForm variable(int index) { return {0, {{index, 1}}}; }
  // A variable for an unknown value, which makes the relations incomplete.
  LinearForm unknown();
  // A constant without a value: unless it is optional, there is no solution.
  LinearForm undefined();
  // The variable of a relation's result; equal relations share it.
  LinearForm add(Relation relation);
  int variableOf(const LinearForm& given);
  // Functions of the same variable in one sum, some convex and some concave, become one function: its
  // relaxation is tighter than the sum of theirs.
  LinearForm joined(const LinearForm& form);
  LinearForm univariate(const UnivariateFunction& curve, const LinearForm& argument);
  LinearForm power(const LinearForm& base, double exponent);
  LinearForm product(const LinearForm& a, const LinearForm& b);
  LinearForm productOf(int a, int b);
  LinearForm quotient(const LinearForm& a, const LinearForm& b);
  LinearForm logMean(const LinearForm& a, const LinearForm& b);
  LinearForm choice(const LinearForm& truth, const LinearForm& yes, const LinearForm& no);
  // The angle of the point (x, y), by the half-angle formula: twice the one between the x axis and the point
  // moved by its own size. Where the angle jumps, that point is the origin, which has none.
  LinearForm angle(const LinearForm& x, const LinearForm& y);

  // Powers with a variable exponent: by the logarithm for positive bases; negative ones have a value for
  // integer exponents only.
  bool isWholeNumber(const LinearForm& a) const;
  bool mayBeNegative(const LinearForm& a) const;
  // A sum over all integer exponents, each power times a binary that is 1 for the right one.
  LinearForm wholePower(const LinearForm& base, const LinearForm& exponent);

  // Functions with jumps
  LinearForm wholeOf(const LinearForm& a);
  // steps(x), and -steps(-x) below 0.
  LinearForm signedSteps(const LinearForm& a, const Steps& steps);
  LinearForm rounded(const std::vector<LinearForm>& a, const Steps& steps);

  // Conditions, 1 or 0
  LinearForm order(const LinearForm& above, const LinearForm& below);
  LinearForm equality(const LinearForm& a, const LinearForm& b);
  LinearForm truth(const LinearForm& a);
  bool isTruth(int index) const;

 private:
  // A univariate function of scale * variable + shift.
  struct UnivariateTerm {
    int variable, curve;
    double scale = 1, shift = 0;
  };

  int addVariable(bool whole, Interval values);
  // The result of a relation whose two arguments are the same variable. The rows of its relaxation would name
  // that twice.
  LinearForm ofEquals(const Relation& relation);
  // Powers of powers are one power, as long as that leaves the domain as it is.
  LinearForm powerOf(int base, double exponent);
  // Whether a binary is multiplied with a whole function. The function's range is tighter than those of its
  // terms: a squared distance isn't negative, but some of its terms are.
  bool isChosenFunction(const LinearForm& choice, const LinearForm& function) const;

  Relations& form_;
  const bool isAsWritten_;
  bool isOptional_ = false;
  std::map<std::tuple<Relation::Kind, int, int, int, int, bool>, int> known_;
  std::map<std::vector<std::pair<int, double>>, int> sums_;
  std::map<decltype(std::declval<UnivariateFunction>().key()), int> functions_;
  std::map<int, std::pair<int, double>> powers_;  // by result: base and exponent
  std::map<int, std::pair<int, int>> products_;
  std::map<int, UnivariateTerm> univariateTerms_;  // by result
};

}  // namespace karst::nimba
