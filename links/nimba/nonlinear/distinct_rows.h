#pragma once

#include "links/nimba/rows/evaluation.h"

namespace karst::nimba {

// The rows that an interior method has to see. It needs room on both sides of each row, and finds none
// between an equation that is there twice, or is written as two inequalities. So linear rows that are
// multiples of each other become one, rows of a single column its bounds, and rows in which nothing can move
// are left out.
class DistinctRows {
 public:
  DistinctRows(const ModelData& data, const ProblemEvaluation& evaluation);

  struct Limit {
    double value;
    int row = -1;       // that sets it; -1 for a column's own bound
    double factor = 1;  // that row is so many times the one that stands for it
  };
  struct Row {
    int row;
    Limit lower, upper;
  };

  std::vector<Row> rows;
  std::vector<Limit> lower, upper;  // of the columns
  std::vector<int> places;          // of these rows in the Jacobian

  int equations() const;
  int freeColumns() const;
  // The multipliers of all rows from those of the distinct ones, at a solution.
  std::vector<double> multipliersOf(ProblemEvaluation& evaluation, const std::vector<double>& values,
                                    const std::vector<double>& multipliers) const;

 private:
  void boundColumn(int row, char type, int column, double coefficient, double rhs);

  int allRows_;
};

}  // namespace karst::nimba
