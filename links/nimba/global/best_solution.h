#pragma once

#include "links/nimba/nonlinear/local_solver.h"
#include "links/nimba/relations/relations.h"

namespace karst::nimba {

// The best solution that was found, and the way to find more: local searches from promising points.
class BestSolution {
 public:
  // `data` is the problem to solve, `form` what it was taken apart to; solutions are kept with its columns.
  BestSolution(const NBmodel& model, const ModelData& data, const Relations& form);

  // In terms of minimising, without the model's constant; infinite while there is no solution.
  double objective() const { return objective_; }

  // Takes the point as it is, if it keeps all rows.
  bool offer(NBmodel& model, std::vector<double> values);
  // Takes what another search has found, if it is better.
  void join(const BestSolution& other);
  // Looks for a solution near the point; whole numbers are rounded first. Gives the local solver's status.
  int searchFrom(NBmodel& model, RunWatch& watch, const std::vector<double>& point,
                 Effort effort = Effort::Quick);

  // The newest solution if there is one that nobody has asked for yet.
  bool takeNews(Solution& solution);
  const Solution& solution() const { return best_; }

 private:
  bool keep(NBmodel& model, Solution found);
  bool isFeasible(const Solution& found) const;
  bool isBeforeJump(std::vector<double> values) const;
  bool settleColumns(std::vector<double>& values) const;

  const ModelData& data_;
  const Relations& form_;
  const double tolerance_;
  bool continuous_ = false;  // some columns are no decisions
  double objective_;
  Solution best_;
  bool isNews_ = false;
};

}  // namespace karst::nimba
