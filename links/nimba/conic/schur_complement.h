#pragma once

#include <memory>
#include <vector>

#include "links/nimba/conic/cone_program.h"
#include "links/nimba/conic/semidefinite_cone.h"
#include "links/nimba/conic/symmetric_factors.h"

namespace karst::nimba {

// A cone and where its rows begin.
struct PlacedCone {
  int first;
  std::unique_ptr<ScaledCone> cone;
};

// The right-hand sides of the equations below.
struct StepTask {
  std::vector<double> top, bottom, target;
};

// The Newton equations of the interior-point method, for a step of the columns' values and of the
// rows' duals:
//
//   P values + A' duals = top
//   A values - W duals  = bottom + target,    W: the cones' scaling, see ScaledCone
//
// A semidefinite matrix has as many rows as elements, and W is dense there. These rows are eliminated, in the
// way that leaves fewer equations: together with elements that are columns of their own, so that one is left
// for each condition on them; or, led by duals, as sums that the columns behind the matrix make.
// Where the objective has the elements' squares, these go with them, see SemidefiniteCone.
class SchurComplement {
 public:
  // Keeps references to both, and tells the matrices' cones how they are eliminated.
  SchurComplement(const ConeProgram& program, const std::vector<PlacedCone>& cones);

  // Of the cones' present scaling.
  bool factorize();
  bool solve(const StepTask& task, double allowedError, std::vector<double>& values,
             std::vector<double>& duals);

 private:
  struct Matrix {
    int first;  // row
    SemidefiniteCone* cone;
    bool isLedByDuals = false;
    double weight = 0;        // of the elements' squares in the objective, where all are columns of their own
    std::vector<int> column;  // of each element that is one of its own, else -1
    std::vector<double> coefficient;  // of that column in the element's row
    std::vector<int> places;          // of the conditions' duals, or of the columns, among the unknowns
    std::vector<MatrixCondition> conditions;
  };

  struct Other {
    int first;
    const SparseCone* cone;
    size_t entries;  // in the lower triangle of its W
  };
  // The rows of the program's matrix.
  using Rows = std::vector<std::vector<LinearTerm>>;

  void eliminate(const PlacedCone& placed, const Rows& rows);
  // Of the matrix with `size` rows from `first` on.
  bool isOwn(int column, int first, int size) const;
  double sharedWeight(int first, int size, const Rows& rows) const;
  void findConditions(Matrix& matrix, const Rows& rows) const;

  // Values and duals, and the residuals of the unknowns' equations with them.
  struct Step {
    std::vector<double> values, duals, residual;
    void add(double factor, const Step& other);
  };
  // Solves as if the squares of all elements of a matrix had one weight.
  bool solveWithEqualWeights(const StepTask& task, double allowedError, Step& step);
  bool correctWeights(double allowedError, Step& sum);
  // Computes the eliminated unknowns from the others.
  void complete(const std::vector<double>& unknowns, const StepTask& task, Step& step);
  void completeMatrix(const Matrix& matrix, const std::vector<double>& unknowns, const StepTask& task,
                      Step& step);
  void computeResidual(const StepTask& task, Step& step);

  const ConeProgram& program_;
  std::vector<Matrix> matrices_;
  std::vector<Other> others_;
  std::vector<int> placeOfColumn_, placeOfRow_;  // among the unknowns, -1 for what is eliminated
  std::vector<bool> isTaken_;                    // columns that no further matrix can eliminate
  std::vector<double> square_;                   // of each column that stands in no other quadratic term
  // Columns whose squares weigh less than their matrix' weight, and by how much; negative for those that
  // weigh more.
  std::vector<LinearTerm> unequalWeights_;
  int unknowns_ = 0;
  size_t firstScalingEntry_ = 0;  // of the factors' values: those that the cones change
  std::unique_ptr<SymmetricFactors> factors_;

  const StepTask nothing_;
  // Space to work in.
  std::vector<double> change_, turned_, above_;
  Step step_;
  std::vector<Step> corrections_;
};

}  // namespace karst::nimba
