#pragma once

#include <optional>

#include "links/nimba/rows/nonlinear.h"

namespace karst::nimba {

// A place in a sparse matrix.
struct Position {
  int row, column;
  bool operator==(const Position&) const = default;
  auto operator<=>(const Position&) const = default;
};

// The model's own function behind user codes.
FunctionEvaluator::UserFunction userFunction(NBmodel& model);

// Computes a whole problem for the nonlinear solvers, which minimise: linear, quadratic and nonlinear terms
// together, the objective times the sense. All functions give false where the problem can't be computed;
// errorRow then names the first row that failed.
class ProblemEvaluation {
 public:
  ProblemEvaluation(NBmodel& model, const ModelData& data);

  bool objective(const double* x, double& value);
  // The rounding error of that value, which may be all that is left where large terms cancel out.
  double objectiveError(const double* x);
  // A quadratic objective as it was written, if its terms multiplied out are so large that rounding hides the
  // value. False if they aren't, or the original isn't known.
  bool objectiveAsWritten(const double* x, double& value, double& error);
  bool objectiveGradient(const double* x, double* slopes);
  bool rows(const double* x, double* values);
  bool jacobian(const double* x, double* values);
  // Whether a slope is infinite there, for which gradients give 0.
  bool hasInfiniteSlope(const double* x);
  // Lower triangle of the second derivatives of weight * objective + the rows, each times its multiplier.
  bool hessian(const double* x, double weight, const double* multipliers, double* values);

  const std::vector<Position>& jacobianPlaces() const { return jacobianPlaces_; }
  const std::vector<Position>& hessianPlaces() const { return hessianPlaces_; }
  bool hasHessian() const { return hasHessian_; }
  // Rows without nonlinear or quadratic terms.
  const std::vector<bool>& linearRows() const { return linearRows_; }
  int errorRow() const { return errorRow_; }

 private:
  struct FunctionPlaces {
    const RowFunction* function;
    std::vector<int> slopes;      // in the Jacobian, for each of its columns
    std::vector<int> curvatures;  // in the Hessian, for each of its pairs
  };

  void place();

  const ModelData& data_;
  FunctionEvaluator evaluator_;
  std::vector<FunctionPlaces> functions_;
  std::vector<Position> jacobianPlaces_, hessianPlaces_;
  std::vector<double> jacobianBase_;                                // its linear part
  std::vector<int> slopePlaces1_, slopePlaces2_, curvaturePlaces_;  // by quadratic term
  std::vector<bool> linearRows_;
  bool hasHessian_ = true;
  int errorRow_ = -2;
  std::vector<double> slopes_, curvature_;
};

// The linearisation of a problem at a point, of which solution.primal and solution.slack are known. Nothing
// where it can't be computed there.
std::optional<ModelData> tangentProblem(const ModelData& data, ProblemEvaluation& evaluation,
                                        const Solution& point);

}  // namespace karst::nimba
