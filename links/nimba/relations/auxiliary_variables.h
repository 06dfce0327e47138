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

  void add(double factor, const LinearForm& part);
  LinearForm total();
};

Interval rangeOf(const LinearForm& a, const Box& box);

// Thrown for functions that no relation can stand for.
struct NotUnderstood {};

// Writes steps of functions as linear forms: a step that isn't linear gets a variable of its own in the
// factorable form, and equal steps share it.
class AuxiliaryVariables {
 public:
  using Steps = std::function<LinearForm(const LinearForm&)>;

  // Either as written, or as the relaxation of the global search needs it: products of sums are multiplied
  // out, and functions of one variable in a sum become one.
  AuxiliaryVariables(Relations& form, bool isAsWritten) : form_(form), isAsWritten_(isAsWritten) {}

  // Whether what follows stands on one side of a choice, see Relation.
  void setOptional(bool isOptional) { isOptional_ = isOptional; }

  static LinearForm variable(int index) { return {0, {{index, 1}}}; }
  // A value of which nothing is known.
  LinearForm unknown();
  // Constants without a value: no solution can need them.
  LinearForm undefined();
  // The variable of a relation's result; equal relations share it.
  LinearForm add(Relation relation);
  int variableOf(const LinearForm& given);
  // Functions of the same variable that stand in one sum and bend in different ways become one function: that
  // knows its valleys, where its parts only know their own.
  LinearForm joined(const LinearForm& form);
  LinearForm bend(const UnivariateFunction& curve, const LinearForm& argument);
  LinearForm power(const LinearForm& base, double exponent);
  LinearForm product(const LinearForm& a, const LinearForm& b);
  LinearForm productOf(int a, int b);
  LinearForm quotient(const LinearForm& a, const LinearForm& b);
  LinearForm logMean(const LinearForm& a, const LinearForm& b);
  LinearForm choice(const LinearForm& truth, const LinearForm& yes, const LinearForm& no);
  // Of the point (x, y), between -pi and pi: twice the one between the x axis and the point moved by its own
  // size. Where the angle jumps, that point is gone.
  LinearForm angle(const LinearForm& x, const LinearForm& y);

  // Powers with an exponent that varies. The logarithm serves those of positive numbers; negative ones have a
  // value where the exponent is whole.
  bool isWholeNumber(const LinearForm& a) const;
  bool mayBeNegative(const LinearForm& a) const;
  // The sum over all exponents, of which one is the right one.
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
  // The result of a curve over scale * variable + shift.
  struct PlainBend {
    int variable, curve;
    double scale = 1, shift = 0;
  };

  int addVariable(bool whole, Interval values);
  // What a relation gives for twice the same variable. The rows of its relaxation would name that twice.
  LinearForm ofEquals(const Relation& relation);
  // Powers of powers are one power, as long as that leaves the domain as it is.
  LinearForm powerOf(int base, double exponent);
  // Whether a decision turns a whole function on and off. Its range says more than those of its parts: a
  // square distance isn't below 0, but it has parts that are.
  bool isChosenFunction(const LinearForm& choice, const LinearForm& function) const;

  Relations& form_;
  const bool isAsWritten_;
  bool isOptional_ = false;
  std::map<std::tuple<Relation::Kind, int, int, int, int, bool>, int> known_;
  std::map<std::vector<std::pair<int, double>>, int> sums_;
  std::map<int, std::pair<int, double>> powers_;  // by result: base and exponent
  std::map<int, std::pair<int, int>> products_;
  std::map<int, PlainBend> bends_;  // by result
};

}  // namespace karst::nimba
