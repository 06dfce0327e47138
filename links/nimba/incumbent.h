#pragma once

#include <functional>
#include <memory>

#include "links/nimba/model.h"

namespace karst::nimba {

class ProblemEvaluation;

// The best solution of a model so far. It alone says what a solution is: a point that keeps the rows, limits
// and sets of the model as it was given, worth what the objective's formula gives there.
class Incumbent {
 public:
  explicit Incumbent(NBmodel& model);
  ~Incumbent();

  // Takes the point if it is a solution, and no worse than the one that is known.
  bool offer(const std::vector<double>& point);
  bool isEmpty() const { return best_.primal.empty(); }
  double objective() const { return best_.objective; }

  // Gives the point and its own figures to a solution; its status, bound and dual values stay.
  void copyTo(Solution& solution) const;

 private:
  bool describe(Solution& point);
  bool evaluate(std::vector<double> values, Solution& point);

  NBmodel& model_;
  const bool isLinear_;
  std::unique_ptr<ProblemEvaluation> evaluation_;  // of nonlinear models
  Solution best_;
};

// Runs `search`, which fills in the model's solution, and checks that against the model as it was given. If
// it violates a row, or is worth less than the search said, the model is solved once more without
// reformulations
// (`isPlain`), in the time that is left. An infeasible solution is never returned.
int solveAndVerify(NBmodel& model, const std::function<int(bool isPlain)>& search);

// By how much a solution may violate a row, relative to the largest term in it.
double feasibilityTolerance(const NBmodel& model);

// Whether the values keep special ordered sets, semicontinuous limits and sets of different values.
bool keepsSets(const ModelData& data, const std::vector<double>& values);

// Builds for tests end here when a solution was refused.
void noteRefusal();

}  // namespace karst::nimba
