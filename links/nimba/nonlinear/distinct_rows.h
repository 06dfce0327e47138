#pragma once

#include "links/nimba/rows/evaluation.h"

namespace karst::nimba {

// The rows that the interior-point method gets. It fails on equations that occur twice or are written as two
// inequalities, since there is no interior between them. So linear rows that are multiples of each other are
// merged, rows with a single column become its bounds, and rows with fixed columns only are left out.
class DistinctRows {
 public:
  DistinctRows(const ModelData& data, const ProblemEvaluation& evaluation);

  struct Limit {
    double value;
    int row = -1;       // that sets it; -1 for a column's own bound
    double factor = 1;  // that row is this multiple of the one that replaces it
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
  // Makes a row with one term a bound of its column; false where that leaves no value.
  bool boundColumn(int row, char type, const LinearTerm& term, double rhs);

  int allRows_;
};

}  // namespace karst::nimba
