#pragma once

#include <functional>
#include <memory>

#include "links/nimba/model.h"

namespace karst::nimba {

class ProblemEvaluation;

// The best solution of a model so far. This class alone decides what a solution is: a point that satisfies
// rows, limits and sets of the original model, with the objective that the model's formula gives there.
class Incumbent {
 public:
  explicit Incumbent(NBmodel& model);
  ~Incumbent();

  // Takes the point if it is a solution, and no worse than the one that is known.
  bool offer(const std::vector<double>& point);
  bool isEmpty() const { return best_.primal.empty(); }
  double objective() const { return best_.objective; }

  // Copies the point with its objective, slacks and violation to a solution, whose status, bound and duals
  // stay.
  void copyTo(Solution& solution) const;

 private:
  bool describe(Solution& point);
  bool evaluate(std::vector<double> values, Solution& point);

  NBmodel& model_;
  const bool isLinear_;
  std::unique_ptr<ProblemEvaluation> evaluation_;  // of nonlinear models
  Solution best_;
};

// Runs `search`, which fills in the model's solution, and checks that against the original model. If it
// violates a row, or its objective is worse than reported, the model is solved once more without
// reformulations (`isPlain`), in the time that is left. An infeasible solution is never returned.
int solveAndVerify(NBmodel& model, const std::function<int(bool isPlain)>& search);

// By how much a solution may violate a row, relative to the largest term in it.
double feasibilityTolerance(const NBmodel& model);

// Whether the values keep special ordered sets, semicontinuous limits and sets of different values.
bool keepsSets(const ModelData& data, const std::vector<double>& values);

// Builds for tests end here when a solution was refused.
void noteRefusal();

}  // namespace karst::nimba
