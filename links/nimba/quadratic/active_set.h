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
  std::vector<double> minimum;  // where the function has its least value, whatever the rows say
  double least = 0;             // that value

  struct Row {  // at least `limit`
    std::vector<std::pair<int, double>> terms;
    double limit;
  };
  std::vector<Row> rows;
};

// The optimum between bounds, found by an active-set method, that of Goldfarb and Idnani: from the least
// value on, one broken row or bound after the other is repaired, and the value only rises. So a copy can go
// on from here when a bound moves, and the search can leave as soon as the value is too high.
class ActiveSet {
 public:
  enum class End { Optimal, TooHigh, Infeasible, Lost };

  ActiveSet(const QuadraticProblem& problem, std::vector<double> lower, std::vector<double> upper);

  // Bounds may be moved inwards, to where the column isn't now.
  void setLower(int column, double value) { lower_[column] = value; }
  void setUpper(int column, double value) { upper_[column] = value; }
  double lower(int column) const { return lower_[column]; }
  double upper(int column) const { return upper_[column]; }

  End solve(double cutoff);

  double value() const { return value_; }
  const std::vector<double>& values() const { return x_; }
  // By how much the value rises at least for each square of a column's way, as long as what binds goes on
  // binding.
  double stiffness(int column) const;

 private:
  // Constraints by number: lower bounds, upper bounds, rows.
  double slackOf(int constraint) const;
  void rotate(int constraint, std::vector<double>& rotated) const;
  int mostBroken() const;
  bool contradicts(int constraint, const std::vector<double>& priceWay) const;
  bool bind(int constraint, const std::vector<double>& rotated, double price);
  void release(int place);
  double& triangle(int row, int column) { return triangle_[static_cast<size_t>(column) * columns_ + row]; }

  const QuadraticProblem* problem_;
  int columns_;
  std::vector<double> lower_, upper_, x_;
  double value_;
  std::vector<double> basis_;     // by columns; those behind the binding constraints are free directions
  std::vector<double> triangle_;  // binding constraints in terms of the basis
  std::vector<int> binding_;
  std::vector<bool> isBinding_;
  std::vector<double> prices_;
};

}  // namespace karst::nimba
