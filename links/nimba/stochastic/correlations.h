#pragma once

#include <cstddef>
#include <vector>

#include "links/nimba/stochastic/marginal.h"

namespace karst::nimba {

// Correlated random parameters by the NORTA method (a Gaussian copula): each is a function of a normal score,
// and the scores' correlations give the parameters those of the model. The parameters come in the order of
// their stages.
class CorrelatedParameters {
 public:
  explicit CorrelatedParameters(const StochasticData& data);

  // 0, or the code of what makes the correlations impossible.
  int error() const { return error_; }

  int count() const { return static_cast<int>(parameters_.size()); }
  int parameter(int i) const { return parameters_[i]; }
  const Marginal& marginal(int i) const { return marginals_[i]; }
  bool contains(int parameter) const;
  // Cholesky factor of the scores' correlations: the weight of the independent score k in the score i, 0 for
  // k > i.
  double factor(int i, int k) const { return factor_[static_cast<std::size_t>(i) * count() + k]; }

 private:
  bool findMarginals(const StochasticData& data);
  bool factorise(std::vector<double> correlations);

  int error_ = NB_OK;
  std::vector<int> parameters_;
  std::vector<Marginal> marginals_;
  std::vector<double> factor_;
};

}  // namespace karst::nimba
