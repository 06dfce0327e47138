#pragma once

#include <vector>

#include "links/nimba/nimba.h"
#include "links/nimba/stochastic_data.h"

namespace karst::nimba {

double normalCumulative(double z);
double normalQuantile(double probability);

// The marginal distribution of one random parameter, by its quantiles.
class Marginal {
 public:
  explicit Marginal(const ParameterDistribution& distribution);
  explicit Marginal(const OutcomeTable& table);  // of one parameter
  ~Marginal();
  Marginal(Marginal&& other) noexcept;
  Marginal& operator=(Marginal&&) = delete;

  // Gives 0 or the code of what is wrong with the distribution.
  int quantile(double probability, double& value) const;
  bool isNormal() const { return isNormal_; }

 private:
  struct Step {
    double value, cumulative;
  };
  NBsample* sampler_ = nullptr;
  bool isNormal_ = false;
  std::vector<Step> steps_;  // of a table, by rising value
};

}  // namespace karst::nimba
