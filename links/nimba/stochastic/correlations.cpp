/*
 * Turns the wanted correlations of random parameters into a triangular factor for correlating
 * their normal scores. The constructor works in a fixed order: it gathers and sorts the
 * parameters, finds the one marginal of each, translates every coefficient into a correlation of
 * scores and factorises the matrix of these. The first step that fails sets error_ and ends the
 * construction, so the factor is usable only when error_ is NB_OK.
 */
#include "links/nimba/stochastic/correlations.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace karst::nimba {
namespace {

// A parameter's value as a function of its normal score, with mean 0 and deviation 1 over the strata.
class ScoreCurve {
 public:
  explicit ScoreCurve(const Marginal& marginal) {
    // The clamp keeps the probability off 0 and 1, where an unbounded distribution has no finite
    // quantile.
    for (int i = 0; i <= CELLS; ++i)
      marginal.quantile(std::clamp(normalCumulative(scoreAt(i)), 1e-12, 1 - 1e-12), values_[i]);
    // Mean and deviation come from the same strata that correlationOfValues sums over, so its mean
    // product is a correlation without further scaling. A constant parameter has deviation 0 and
    // becomes a curve of zeros.
    double mean = 0, square = 0;
    for (const double score : strata()) mean += at(score) / STRATA;
    for (const double score : strata()) square += (at(score) - mean) * (at(score) - mean) / STRATA;
    const double deviation = std::sqrt(square);
    for (double& value : values_) value = deviation > 0 ? (value - mean) / deviation : 0;
  }

  double at(double score) const {
    // Interpolates between grid points: score 0.01 gives place 200.4, so cell 200 and 0.4 of the
    // way to the next value. Scores beyond the grid take its end values, and the 1e-9 keeps cell +
    // 1 within the array.
    const double place = std::clamp((score + WIDEST) / (2 * WIDEST) * CELLS, 0.0, CELLS - 1e-9);
    const int cell = static_cast<int>(place);
    return values_[cell] + (place - cell) * (values_[cell + 1] - values_[cell]);
  }

  static constexpr int STRATA = 64;
  // Scores in the middle of equally probable strata.
  static const std::vector<double>& strata() {
    static const std::vector<double> scores = [] {
      std::vector<double> made(STRATA);
      for (int i = 0; i < STRATA; ++i) made[i] = normalQuantile((i + 0.5) / STRATA);
      return made;
    }();
    return scores;
  }

 private:
  static constexpr int CELLS = 400;
  static constexpr double WIDEST = 5;
  static double scoreAt(int i) { return -WIDEST + 2 * WIDEST * i / CELLS; }
  double values_[CELLS + 1] = {};
};

// The correlation of two parameters whose scores have the correlation r.
double correlationOfValues(const ScoreCurve& first, const ScoreCurve& second, double r) {
  // The second score is r * shared + own * free, which has variance 1 and correlation r with the
  // first; r = 0.6 gives own = 0.8.
  const double own = std::sqrt(std::max(0.0, 1 - r * r));
  double sum = 0;
  for (const double shared : ScoreCurve::strata()) {
    double inner = 0;
    for (const double free : ScoreCurve::strata()) inner += second.at(r * shared + own * free);
    sum += first.at(shared) * inner;
  }
  return sum / (ScoreCurve::STRATA * ScoreCurve::STRATA);
}

// The scores' correlation that gives the values the wanted one; beyond 1 when none does.
double scoreCorrelation(int kind, const Marginal& a, const Marginal& b, double wanted) {
  // Rank correlations need no search and don't use the marginals: for 0.5, Kendall's gives about
  // 0.707 and Spearman's about 0.518.
  if (kind == NB_CORRELATION_KENDALL) return std::sin(std::numbers::pi / 2 * wanted);
  if (kind == NB_CORRELATION_SPEARMAN) return 2 * std::sin(std::numbers::pi / 6 * wanted);
  if (wanted == 0 || (a.isNormal() && b.isNormal())) return wanted;
  const ScoreCurve first(a), second(b);
  const double sign = wanted > 0 ? 1 : -1;
  const auto reached = [&](double size) { return sign * correlationOfValues(first, second, sign * size); };
  constexpr double tolerance = 0.005;  // for the error of the strata
  // At size 1 the values are as correlated as they can get in this direction. The 2 lies outside
  // the range of correlations, so the constructor refuses it.
  if (reached(1) + tolerance < std::abs(wanted)) return 2;
  double low = 0, high = 1;
  // Bisection, which relies on the reached correlation growing with the size. 25 halvings leave an
  // interval of about 3e-8; a target slightly above reached(1) but within the tolerance ends at 1.
  for (int step = 0; step < 25; ++step) {
    const double middle = (low + high) / 2;
    (reached(middle) < std::abs(wanted) ? low : high) = middle;
  }
  return sign * high;
}

}  // namespace

CorrelatedParameters::CorrelatedParameters(const StochasticData& data) {
  for (const ParameterCorrelation& one : data.correlations)
    for (const int parameter : {one.first, one.second}) {
      if (parameter < 0 || parameter >= static_cast<int>(data.parameterStage.size())) {
        error_ = NB_ERR_INDEX;
        return;
      }
      if (!contains(parameter)) parameters_.push_back(parameter);
    }
  // The factor is triangular, so a score depends on itself and those before it. Sorting by stage
  // thus keeps a parameter from depending on later stages. It must precede findMarginals, which
  // stores the marginals in this order.
  std::sort(parameters_.begin(), parameters_.end(), [&](int a, int b) {
    return std::pair(data.parameterStage[a], a) < std::pair(data.parameterStage[b], b);
  });
  if (!findMarginals(data)) {
    error_ = NB_ERR_ARGUMENT;
    return;
  }
  std::vector<double> scores(static_cast<size_t>(count()) * count());
  for (int i = 0; i < count(); ++i) scores[static_cast<size_t>(i) * count() + i] = 1;
  for (const ParameterCorrelation& one : data.correlations) {
    const auto placeOf = [&](int parameter) {
      return std::find(parameters_.begin(), parameters_.end(), parameter) - parameters_.begin();
    };
    const size_t i = placeOf(one.first), j = placeOf(one.second);
    // The 2 stays for a parameter paired with itself and for a coefficient that is NaN or outside
    // -1 to 1. The negated test below also catches a NaN.
    double r = 2;
    if (i != j && std::abs(one.coefficient) <= 1)
      r = scoreCorrelation(data.correlationKind, marginals_[i], marginals_[j], one.coefficient);
    if (!(std::abs(r) <= 1)) {
      error_ = NB_ERR_ARGUMENT;
      return;
    }
    scores[i * count() + j] = scores[j * count() + i] = r;
  }
  // Pairs that are possible one by one can contradict each other: 0.9, 0.9 and -0.9 among three
  // scores fail here.
  if (!factorise(std::move(scores))) error_ = NB_ERR_NOT_CONVEX;
}

bool CorrelatedParameters::contains(int parameter) const {
  return std::find(parameters_.begin(), parameters_.end(), parameter) != parameters_.end();
}

// A table with several parameters already determines their correlations, so these can't get others.
bool CorrelatedParameters::findMarginals(const StochasticData& data) {
  for (const int parameter : parameters_) {
    const size_t before = marginals_.size();
    for (const ParameterDistribution& one : data.distributions)
      if (one.parameter == parameter) marginals_.emplace_back(one);
    for (const OutcomeTable& table : data.tables)
      if (table.parameters == std::vector<int>{parameter}) marginals_.emplace_back(table);
    // Exactly one source is required; a parameter with none or with two is refused.
    if (marginals_.size() != before + 1) return false;
  }
  return true;
}

// Cholesky factorisation. False when the matrix isn't positive semidefinite.
bool CorrelatedParameters::factorise(std::vector<double> correlations) {
  constexpr double tolerance = 1e-9;
  const int n = count();
  factor_.assign(correlations.size(), 0.0);
  const auto at = [&](std::vector<double>& matrix, int i, int k) -> double& {
    return matrix[static_cast<size_t>(i) * n + k];
  };
  for (int k = 0; k < n; ++k)
    for (int i = k; i < n; ++i) {
      // What is left of the correlation after the columns before k. As i starts at k, the pivot is
      // set before the entries below it are divided by it.
      double rest = at(correlations, i, k);
      for (int m = 0; m < k; ++m) rest -= at(factor_, i, m) * at(factor_, k, m);
      const double pivot = i == k ? 0 : at(factor_, k, k);
      if (i == k) {
        if (rest < -tolerance) return false;
        // A zero pivot means that earlier scores determine this one fully, as with a correlation
        // of 1. The rest of its column must then vanish too, or the matrix isn't semidefinite.
        at(factor_, k, k) = rest > tolerance ? std::sqrt(rest) : 0;
      } else if (pivot > 0) {
        at(factor_, i, k) = rest / pivot;
      } else if (std::abs(rest) > 1e-6) {
        return false;
      }
    }
  return true;
}

}  // namespace karst::nimba
