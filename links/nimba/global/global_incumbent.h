#pragma once

#include "links/nimba/nonlinear/local_solver.h"
#include "links/nimba/relations/relations.h"
#include "links/nimba/rows/evaluation.h"

namespace karst::nimba {

// The incumbent of a global search, and local searches from promising points that improve it.
class GlobalIncumbent {
 public:
  // `data` is the problem to solve, `form` its factorable reformulation; solutions have the columns of
  // `data`.
  GlobalIncumbent(NBmodel& model, const ModelData& data, const Relations& form);

  // In terms of minimising, without the model's constant; infinite while there is no solution.
  double objective() const { return objective_; }

  // Takes the point as it is, if it is feasible and better.
  bool offer(std::vector<double> values);
  // Takes what another search has found, if it is better.
  void join(const GlobalIncumbent& other);
  // Runs the local solver from the point, with the integer columns rounded and fixed. Gives its status.
  int searchFrom(NBmodel& model, RunWatch& watch, const std::vector<double>& point,
                 Effort effort = Effort::Quick);

  // Gives the incumbent if it has changed since the last call.
  bool takeNews(Solution& solution);
  const Solution& solution() const { return best_; }

 private:
  bool keep(Solution found);
  bool isFeasible(const Solution& found) const;
  bool isBeforeJump(std::vector<double> values) const;
  bool settleColumns(std::vector<double>& values) const;

  const ModelData& data_;
  const Relations& form_;
  ProblemEvaluation evaluation_;
  const double tolerance_;
  bool continuous_ = false;  // some columns aren't integer
  double objective_;
  Solution best_;
  bool isNews_ = false;
};

}  // namespace karst::nimba
