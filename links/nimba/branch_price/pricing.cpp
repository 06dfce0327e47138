#include "links/nimba/branch_price/pricing.h"

#include <CbcEventHandler.hpp>
#include <CbcModel.hpp>
#include <CglGomory.hpp>
#include <CglKnapsackCover.hpp>
#include <CglMixedIntegerRounding2.hpp>
#include <CglProbing.hpp>
#include <OsiClpSolverInterface.hpp>
#include <cmath>

#include "links/nimba/linear/clp_model.h"
#include "links/nimba/rows/matrix.h"

namespace karst::nimba {
namespace {

enum ClpStatus { OPTIMAL = 0, INFEASIBLE = 1, UNBOUNDED = 2 };
constexpr double INTEGRALITY = 1e-6;

class Stopper : public CbcEventHandler {
 public:
  explicit Stopper(const PricingProblem::ShallStop& shallStop) : shallStop_(&shallStop) {}
  CbcAction event(CbcEvent) override { return (*shallStop_)() ? stop : noAction; }
  CbcEventHandler* clone() const override { return new Stopper(*this); }

 private:
  const PricingProblem::ShallStop* shallStop_;
};

// The block's constraints; its costs come with each pricing.
ModelData constraintsOf(const ModelData& whole, const Block& block) {
  std::vector<int> place(whole.rows, -1);
  ModelData part = partOf(whole, block.rows, block.columns, place);
  part.sense = 1;
  part.cost.assign(part.columns, 0.0);
  return part;
}

}  // namespace

PricingProblem::PricingProblem(NBmodel& model, const ModelData& whole, const Block& block)
    : columns_(block.columns),
      data_(constraintsOf(whole, block)),
      knapsack_(Knapsack::of(data_)),
      simplex_(std::make_unique<ClpSimplex>()),
      cost_(columns_.size()),
      lower_(columns_.size()),
      upper_(columns_.size()) {
  simplex_->setLogLevel(0);
  fillSimplex(model, data_, *simplex_);
}

PricingProblem::Answer PricingProblem::solve(const std::vector<double>& cost,
                                             const std::vector<double>& lower,
                                             const std::vector<double>& upper, const ShallStop& shallStop) {
  for (size_t k = 0; k < columns_.size(); ++k) {
    cost_[k] = cost[columns_[k]];
    lower_[k] = lower[columns_[k]];
    upper_[k] = upper[columns_[k]];
  }
  Answer answer;
  const auto end =
      knapsack_ ? knapsack_->solve(cost_, lower_, upper_, answer.values) : Knapsack::End::TooLarge;
  if (end == Knapsack::End::TooLarge) return solveLinear(shallStop);
  answer.end = end == Knapsack::End::Solved ? End::Solved : End::Infeasible;
  for (size_t k = 0; k < columns_.size(); ++k) answer.bound += cost_[k] * answer.values[k];
  return answer;
}

bool PricingProblem::isIntegral(const std::vector<double>& values) const {
  for (size_t k = 0; k < values.size(); ++k)
    if (data_.columnType[k] != 'C' && std::abs(values[k] - std::round(values[k])) > INTEGRALITY) return false;
  return true;
}

// The LP relaxation first: often its optimum is integral already, and it finds the rays.
PricingProblem::Answer PricingProblem::solveLinear(const ShallStop& shallStop) {
  for (size_t k = 0; k < columns_.size(); ++k)
    simplex_->setColumnBounds(static_cast<int>(k), solverBound(lower_[k]), solverBound(upper_[k]));
  std::copy(cost_.begin(), cost_.end(), simplex_->objective());
  simplex_->primal();
  Answer answer;
  if (simplex_->status() == INFEASIBLE) {
    answer.end = End::Infeasible;
  } else if (simplex_->status() == UNBOUNDED) {
    const std::unique_ptr<double[]> ray(simplex_->unboundedRay());
    if (!ray) return answer;
    answer.end = End::Unbounded;
    answer.values.assign(ray.get(), ray.get() + columns_.size());
  } else if (simplex_->status() == OPTIMAL) {
    const double* values = simplex_->primalColumnSolution();
    answer.values.assign(values, values + columns_.size());
    if (!isIntegral(answer.values)) return searchTree(shallStop);
    answer.end = End::Solved;
    answer.bound = simplex_->objectiveValue();
  }
  return answer;
}

PricingProblem::Answer PricingProblem::searchTree(const ShallStop& shallStop) {
  OsiClpSolverInterface solver(simplex_.get(), false);
  solver.messageHandler()->setLogLevel(0);
  for (size_t k = 0; k < columns_.size(); ++k)
    if (data_.columnType[k] != 'C') solver.setInteger(static_cast<int>(k));
  CbcModel tree(solver);
  tree.setLogLevel(0);
  tree.solver()->messageHandler()->setLogLevel(0);
  const Stopper stopper(shallStop);
  tree.passInEventHandler(&stopper);
  CglProbing probing;
  CglGomory gomory;
  CglKnapsackCover covers;
  CglMixedIntegerRounding2 rounding;
  constexpr int atTop = -99;
  for (CglCutGenerator* cuts : std::initializer_list<CglCutGenerator*>{&probing, &gomory, &covers, &rounding})
    tree.addCutGenerator(cuts, atTop);
  tree.setAllowableGap(1e-9);
  tree.branchAndBound();
  Answer answer;
  if (shallStop()) return answer;
  if (tree.isProvenInfeasible()) {
    answer.end = End::Infeasible;
  } else if (const double* best = tree.bestSolution(); best && tree.isProvenOptimal()) {
    answer.end = End::Solved;
    answer.values.assign(best, best + columns_.size());
    answer.bound = std::min(tree.getBestPossibleObjValue(), tree.getObjValue());
  }
  return answer;
}

}  // namespace karst::nimba
