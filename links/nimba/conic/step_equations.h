#pragma once

#include <memory>
#include <vector>

#include "links/nimba/conic/cone_program.h"
#include "links/nimba/conic/symmetric_factors.h"

namespace karst::nimba {

// A cone and where its rows begin.
struct PlacedCone {
  int first;
  std::unique_ptr<ScaledCone> cone;
};

// The linear equations behind each step of the interior method, for a step of the columns' values and one of
// the rows' prices:
//
//   P values + A' prices = top
//   A values - W prices  = bottom,    W: what the cones make of prices, see ScaledCone
//
// A semidefinite matrix has as many rows as elements, and W joins each with each. Where its elements are
// columns of their own, these rows and columns are eliminated: what is left has one row for each condition on
// the elements.
class StepEquations {
 public:
  // Keeps references to both.
  StepEquations(const ConeProgram& program, const std::vector<PlacedCone>& cones);

  // Of the cones' present scaling.
  bool factorize();
  // Solves nearly: a little has been added to the diagonal.
  bool solve(const std::vector<double>& top, const std::vector<double>& bottom, std::vector<double>& values,
             std::vector<double>& prices);

 private:
  // A semidefinite matrix that is eliminated.
  struct Matrix {
    const PlacedCone* placed;
    std::vector<int> column;          // of each element, -1 when it is constant
    std::vector<double> coefficient;  // of that column in the element's row
    std::vector<int> places;          // of the conditions' prices among the unknowns
    std::vector<MatrixCondition> conditions;
  };

  void findMatrices();
  void findConditions(Matrix& matrix);
  // W times the prices of the matrix's rows.
  std::vector<double> slacksOf(const Matrix& matrix, const std::vector<double>& prices) const;

  const ConeProgram& program_;
  const std::vector<PlacedCone>& cones_;
  std::vector<Matrix> matrices_;
  std::vector<const PlacedCone*> others_;
  std::vector<int> placeOfColumn_, placeOfRow_;  // among the unknowns, -1 for what is eliminated
  int unknowns_ = 0;
  size_t firstSquare_ = 0;  // of the factors' values: those that the cones change
  std::unique_ptr<SymmetricFactors> factors_;
};

}  // namespace karst::nimba
