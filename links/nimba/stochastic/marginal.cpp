/*
 * Gives quantiles of a single random parameter, from steps or from a library sampler. Tables and
 * distributions without spread become steps with rising cumulative probabilities; other
 * distributions get a sampler, which is asked for its inverse. `quantile` looks at the steps
 * first.
 */
#include "links/nimba/stochastic/marginal.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

namespace karst::nimba {
namespace {

constexpr int NORMAL = 811, TRIANGULAR = 815, UNIFORM = 816, INVERSE = 3;

// Samplers refuse distributions without spread, which are a single value: the first argument.
bool isConstant(const ParameterDistribution& distribution) {
  const std::vector<double>& arguments = distribution.arguments;
  if (arguments.size() < 2) return false;
  if (distribution.code == NORMAL) return arguments[1] == 0;
  return (distribution.code == UNIFORM || distribution.code == TRIANGULAR) && arguments[0] == arguments[1];
}

}  // namespace

// With erfc, small probabilities survive: at z = -10, 1 + erf would round to 0.
double normalCumulative(double z) {
  return 0.5 * std::erfc(-z / std::numbers::sqrt2);
}

double normalQuantile(double probability) {
  static const Marginal standard(ParameterDistribution{0, NORMAL, {0, 1}});
  double value = 0;
  standard.quantile(probability, value);
  return value;
}

Marginal::Marginal(const ParameterDistribution& distribution) : isNormal_(distribution.code == NORMAL) {
  // A normal distribution without spread still counts as normal, though it has one step and no
  // sampler.
  if (isConstant(distribution)) {
    steps_.push_back({distribution.arguments[0], 1});
    return;
  }
  int error = 0;
  sampler_ = NBsampCreate(nullptr, distribution.code, &error);
  for (size_t i = 0; sampler_ && i < distribution.arguments.size(); ++i)
    NBsampSetDistrParam(sampler_, static_cast<int>(i), distribution.arguments[i]);
}

Marginal::Marginal(const OutcomeTable& table) {
  for (size_t i = 0; i < table.values.size(); ++i)
    steps_.push_back({table.values[i], table.probabilities[i]});
  // Sorting has to come before the sums. Probabilities 0.2, 0.5 and 0.3 then become 0.2, 0.7 and
  // 1.
  std::sort(steps_.begin(), steps_.end(), [](const Step& a, const Step& b) { return a.value < b.value; });
  for (size_t i = 1; i < steps_.size(); ++i) steps_[i].cumulative += steps_[i - 1].cumulative;
}

Marginal::Marginal(Marginal&& other) noexcept
    : sampler_(std::exchange(other.sampler_, nullptr)),
      isNormal_(other.isNormal_),
      steps_(std::move(other.steps_)) {}

Marginal::~Marginal() {
  if (sampler_) NBsampDelete(&sampler_);
}

int Marginal::quantile(double probability, double& value) const {
  if (!steps_.empty()) {
    // The search leaves out the last step, which takes whatever is left, even if rounding keeps
    // its sum below 1.
    const auto found = std::find_if(steps_.begin(), steps_.end() - 1,
                                    [&](const Step& step) { return probability <= step.cumulative; });
    value = found->value;
    return NB_OK;
  }
  if (!sampler_) return NB_ERR_ARGUMENT;
  if (const int code = NBsampEvalDistr(sampler_, INVERSE, probability, &value)) return code;
  // An unbounded distribution has infinite quantiles at 0 and 1, which end as an error.
  return std::isfinite(value) ? int{NB_OK} : int{NB_ERR_NUMERIC};
}

}  // namespace karst::nimba
