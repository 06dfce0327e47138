#pragma once

#include <utility>
#include <vector>

#include "links/nimba/model.h"

namespace karst::nimba {

// A convex quadratic function under linear rows and bounds: x'Hx/2 + c'x, to be minimised.
struct QuadraticProblem {
  int columns = 0;
  std::vector<double> cost;
  std::vector<double> root;     // the inverse of H's triangular factor, by columns: J J' is the inverse of H
  std::vector<double> minimum;  // the unconstrained minimum
  double least = 0;             // that value

  struct Row {  // at least `limit`
    std::vector<std::pair<int, double>> terms;
    double limit;
  };
  std::vector<Row> rows;
};

// The optimum between bounds, found by the dual active-set method of Goldfarb and Idnani: from the
// unconstrained minimum on, one violated row or bound after the other is made binding, and the value only
// rises. So a copy can start warm from here when a bound moves, and the search can leave as soon as the value
// passes the cutoff.
class ActiveSet {
 public:
  enum class End { Optimal, TooHigh, Infeasible, Lost };

  ActiveSet(const QuadraticProblem& problem, std::vector<double> lower, std::vector<double> upper);

  // Bounds may be tightened, also beyond the column's present value.
  void setLower(int column, double value) { lower_[column] = value; }
  void setUpper(int column, double value) { upper_[column] = value; }
  double lower(int column) const { return lower_[column]; }
  double upper(int column) const { return upper_[column]; }

  End solve(double cutoff);

  double value() const { return value_; }
  const std::vector<double>& values() const { return x_; }
  // How much the value rises at least when the column moves, per square of the distance, as long as the
  // binding constraints stay binding.
  double stiffness(int column) const;

 private:
  // Constraints by number: lower bounds, upper bounds, rows.
  double slackOf(int constraint) const;
  void rotate(int constraint, std::vector<double>& rotated) const;
  int mostViolated() const;
  bool provesInfeasibility(int constraint, const std::vector<double>& dualStep) const;
  bool activate(int constraint, const std::vector<double>& rotated, double dual);
  void deactivate(int place);
  double& triangle(int row, int column) { return triangle_[static_cast<size_t>(column) * columns_ + row]; }

  const QuadraticProblem* problem_;
  int columns_;
  std::vector<double> lower_, upper_, x_;
  double value_;
  std::vector<double> basis_;     // by columns; those behind the binding constraints are free directions
  std::vector<double> triangle_;  // binding constraints in terms of the basis
  std::vector<int> active_;
  std::vector<bool> isActive_;
  std::vector<double> duals_;
};

}  // namespace karst::nimba
