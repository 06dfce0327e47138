/*
 * Finds the cheapest point of one block, trying the cheapest method first. Each call loads new
 * costs and bounds into the block's own copy of the problem, then tries the knapsack solver where
 * there is one, then the LP relaxation with Clp, and a HiGHS tree search only if the LP optimum is
 * fractional. An unbounded relaxation gives a ray instead of a point. An answer starts as Stopped
 * and changes only when a solver reaches a definite end.
 */
#include "links/nimba/branch_price/pricing.h"

#include <cmath>

#include "links/nimba/integer/mip_solver.h"
#include "links/nimba/linear/clp_model.h"
#include "links/nimba/rows/matrix.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

// The codes of ClpSimplex::status(). Others, such as a limit or an error, match no branch in
// solveLinear() and leave the answer Stopped.
enum ClpStatus { OPTIMAL = 0, INFEASIBLE = 1, UNBOUNDED = 2 };

// The block's constraints; its costs come with each pricing.
ModelData constraintsOf(const ModelData& whole, const Block& block) {
  std::vector<int> place(whole.rows, -1);
  ModelData part = partOf(whole, block.rows, block.columns, place);
  // The costs passed to solve() are to be minimised already, whatever the sense of the whole
  // problem.
  part.sense = 1;
  part.cost.assign(part.columns, 0.0);
  return part;
}

}  // namespace

// The knapsack is recognised from data_, which has to be built before it. The simplex gets the
// block's matrix once; later calls change only costs and bounds, so Clp can go on from its last
// basis.
PricingProblem::PricingProblem(NBmodel& model, const ModelData& whole, const Block& block)
    : columns_(block.columns),
      data_(constraintsOf(whole, block)),
      knapsack_(Knapsack::of(data_)),
      simplex_(std::make_unique<ClpSimplex>()) {
  simplex_->setLogLevel(0);
  fillSimplex(model, data_, *simplex_);
}

PricingProblem::Answer PricingProblem::solve(const std::vector<double>& cost,
                                             const std::vector<double>& lower,
                                             const std::vector<double>& upper, const ShallStop& shallStop) {
  for (size_t k = 0; k < columns_.size(); ++k) {
    data_.cost[k] = cost[columns_[k]];
    data_.lower[k] = lower[columns_[k]];
    data_.upper[k] = upper[columns_[k]];
  }
  Answer answer;
  // A block without a knapsack is treated like one too large for it, and both go to the LP.
  const auto end = knapsack_ ? knapsack_->solve(data_.cost, data_.lower, data_.upper, answer.values)
                             : Knapsack::End::TooLarge;
  if (end == Knapsack::End::TooLarge) return solveLinear(shallStop);
  answer.end = end == Knapsack::End::Solved ? End::Solved : End::Infeasible;
  for (size_t k = 0; k < columns_.size(); ++k) answer.bound += data_.cost[k] * answer.values[k];
  return answer;
}

bool PricingProblem::isIntegral(const std::vector<double>& values) const {
  for (size_t k = 0; k < values.size(); ++k)
    if (data_.columnType[k] != 'C' && !isNearInteger(values[k], REACHED)) return false;
  return true;
}

// The LP relaxation first: often its optimum is integral already, and it finds the rays.
PricingProblem::Answer PricingProblem::solveLinear(const ShallStop& shallStop) {
  for (size_t k = 0; k < columns_.size(); ++k)
    simplex_->setColumnBounds(static_cast<int>(k), solverBound(data_.lower[k]), solverBound(data_.upper[k]));
  std::copy(data_.cost.begin(), data_.cost.end(), simplex_->objective());
  simplex_->primal();
  Answer answer;
  if (simplex_->status() == INFEASIBLE) {
    answer.end = End::Infeasible;
  } else if (simplex_->status() == UNBOUNDED) {
    // Clp hands over the array, so it has to be freed here. Without a ray there is nothing to add
    // to the master, and the answer stays Stopped.
    const std::unique_ptr<double[]> ray(simplex_->unboundedRay());
    if (!ray) return answer;
    answer.end = End::Unbounded;
    answer.values.assign(ray.get(), ray.get() + columns_.size());
  } else if (simplex_->status() == OPTIMAL) {
    const double* values = simplex_->primalColumnSolution();
    answer.values.assign(values, values + columns_.size());
    if (!isIntegral(answer.values)) return searchTree(shallStop);
    // An integral optimum of the relaxation is optimal for the block too, so its objective is a
    // valid bound.
    answer.end = End::Solved;
    answer.bound = simplex_->objectiveValue();
  }
  return answer;
}

PricingProblem::Answer PricingProblem::searchTree(const ShallStop& shallStop) {
  Highs solver;
  fillMipSolver(data_, solver);
  MipAnswer found = runMipSolver(
      data_, solver,
      [&](int what, const std::string&, const HighsCallbackDataOut*, HighsCallbackDataIn* reply, void*) {
        if (what == kCallbackMipInterrupt) reply->user_interrupt = shallStop();
      });
  Answer answer;
  if (found.status == HighsModelStatus::kInfeasible) {
    answer.end = End::Infeasible;
  } else if (found.status == HighsModelStatus::kOptimal) {
    answer.end = End::Solved;
    answer.values = std::move(found.values);
    // HiGHS may stop within its gap, with the point slightly above what is proved. For 17 against
    // a dual bound of 16.998 the answer takes 16.998, as a bound set too high could prune the
    // optimum.
    answer.bound = std::min(solver.getInfo().mip_dual_bound, found.objective);
  }
  return answer;
}

}  // namespace karst::nimba
