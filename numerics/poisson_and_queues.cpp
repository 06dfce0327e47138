/*
 * Computes Poisson probabilities with their expected loss, the chances of loss and delay at a
 * group of servers, and the mean state of a queue with finite sources. The sums give a likely
 * state the weight 1, extend to both sides by the ratios of neighbouring states until the terms
 * fade, and divide by the total, so that no factorial or large power is needed. Very large
 * arguments go to normal or limiting formulas instead. Impossible loads and server counts come
 * back as negative penalties that grow with the violation.
 */
#include <algorithm>
#include <cmath>

#include "numerics/classic_probability.h"

namespace karst::numerics {

namespace {

constexpr double TWO_31 = 2147483648.0;
constexpr double ERLANG_CUTOFF = 1e-14f;

// Chances of a loaded system relative to a common unit: of n busy servers, of n + 1, and of all states up to
// n.
struct ErlangSeries {
  double full = 0, next = 0, sum = 0;
  bool vanished = false;  // n lies so far above the load that its chance is nothing
};

// State min(trunc(load), n) has the weight 1; the first loop climbs from there to n, the second
// descends toward 0. With load 2 and 3 servers, full is 2/3, next 1/3 and sum 19/6, so the loss is
// 4/19.
ErlangSeries erlangSeries(double load, double servers) {
  ErlangSeries s;
  const double start = std::trunc(load), n = std::trunc(servers);
  s.sum = s.full = 1;
  for (double k = start + 1; k <= n; k++) {
    if (s.full <= ERLANG_CUTOFF) {
      s.vanished = true;
      return s;
    }
    s.full *= load / k;
    s.sum += s.full;
  }
  s.next = s.full * load / (n + 1);
  double term = 1;
  for (double j = std::min(start, n); j >= 1 && term > ERLANG_CUTOFF; j--) {
    term *= j / load;
    s.sum += term;
  }
  return s;
}

double erlangPenalty(double load, double servers) {
  return 10 * std::min(servers, 0.0) + 10 * std::min(load, 0.0);
}

double normalLoss(double load, double z) {
  const double below = normalProbability(z);
  // Far below the load both parts of the quotient vanish, and practically every arrival is lost.
  return below <= ERLANG_CUTOFF ? 1 : std::exp(-z * z / 2) / (std::sqrt(load) * 2.5066282749176025 * below);
}

}  // namespace

PoissonValues poissonProbability(double mean, double x) {
  if (mean < 0) return {1000 * mean - 0.5, 1000 * mean - 0.5};
  if (x < 0) return {0, mean - x};
  if (mean == 0) return {1, 0};

  const float deviation = std::sqrt(static_cast<float>(mean));
  const double z = (x - mean) / deviation;
  if (z >= 6 && mean > 6) return {1, 0};
  if (z <= -5) return {0, mean - x};
  const auto top = static_cast<float>(mean + 6 * deviation);
  if (top > 0x1p30f) return {normalProbability(z), deviation * standardNormalLoss(z)};

  // Chances relative to that of the mode; `next` is that of the whole number above x.
  const double mode = std::trunc(mean), i = std::trunc(x), last = std::trunc(top + 6);
  if (i > last) return {1, 0};  // single precision would leave a loss that grows with x
  double sum = 1, below = i >= mode, shortfall = i >= mode ? static_cast<float>(x - mode) : 0;
  float next = i + 1 == mode;
  const auto add = [&](double k, double term) {
    sum += term;
    if (k <= i) {
      below += term;
      shortfall += static_cast<float>(x - k) * term;
    } else if (k == i + 1) {
      next = static_cast<float>(term);
    }
  };
  constexpr double cutoff = 1e-11f;
  double term = 1;
  // With mean 2 and x = 1, states 1 and 0 get the weights 1 and 0.5 beside the mode's 1. The total
  // of 3.69 then makes the probability 1.5 / 3.69 = 0.406.
  for (double k = mode - 1; k >= 0 && term > cutoff; k--) add(k, term *= (k + 1) / mean);
  term = 1;
  for (double k = mode + 1; k <= last && term > cutoff; k++) add(k, term *= mean / k);
  // A fractional x takes its share of the next chance: 2.5 adds half of that of 3. The expected
  // excess over x equals mean - x plus the expected shortfall, and the maximum removes a negative
  // rounding error.
  return {(below + next * (x - i)) / sum, std::max(0.0, mean - x + shortfall / sum)};
}

double probabilityOfLoss(double load, double servers) {
  const double penalty = erlangPenalty(load, servers);
  if (penalty < 0) return penalty;
  if (load <= 0) return 0;
  if (servers > 6 || load >= TWO_31) {
    const double z = (servers - load) / std::sqrt(load);
    if (z >= 6) return 0;
    if (servers >= TWO_31 || load >= TWO_31) return normalLoss(load, z);
  }
  const ErlangSeries s = erlangSeries(load, servers);
  if (s.vanished) return 0;
  const double part = servers - std::trunc(servers);
  // Interpolates between n and n + 1 servers, where state n + 1 joins the sum. Load 2 with 2.5
  // servers gives the average of 0.4 and 0.211.
  return (1 - part) * s.full / s.sum + part * s.next / (s.next + s.sum);
}

double probabilityOfDelay(double load, double servers) {
  const double penalty = erlangPenalty(load, servers);
  if (penalty < 0) return penalty;
  // Such a queue never settles, so every arrival waits. Below this line use is less than 1, which
  // the divisions by 1 - use need.
  if (load >= servers) return 1;
  const double use = load / servers;
  if (servers > 6) {
    if (load <= 0) return 0;
    const double z = (servers - load) / std::sqrt(load);
    if (z >= 6) return 0;
    if (servers >= TWO_31) {
      const double loss = std::min(1.0, normalLoss(load, z));
      return loss / (1 - use * (1 - loss));
    }
  }
  const ErlangSeries s = erlangSeries(load, servers);
  if (s.vanished) return 0;
  // Each waiting customer multiplies the weight of the full state by use, a geometric series. Load
  // 1 with 2 servers has full 0.5, waiting 0.5 and sum 2.5, hence 1 / 3.
  const double waiting = s.full * use / (1 - use), part = servers - std::trunc(servers);
  return ((1 - part) * s.full + waiting) / (s.sum + waiting);
}

namespace {

// Expected state of the chain with p(k + 1) / p(k) = load * (1 - k / sources) / min(k + 1, servers), summed
// from a state near the middle.
double finiteSourceMean(double servers, double sources, double load, double start) {
  start = std::min(start, std::trunc(sources));
  const double last = sources >= 32767 ? 32767 : std::trunc(sources - 1) + 1;
  double sum = 1, weighted = start, term = 1;
  for (double k = start; k < sources && k < last && term >= 1e-12; k++) {
    term *= load * (1 - k / sources) / std::min(k + 1, servers);
    sum += term;
    weighted += (k + 1) * term;
  }
  term = 1;
  for (double k = start - 1; k >= 0 && term >= 1e-12; k--) {
    term *= std::min(k + 1, servers) / ((1 - k / sources) * load);
    if (std::isinf(term)) return k;  // next to no load: this state has all the weight
    sum += term;
    weighted += k * term;
  }
  return weighted / sum;
}

}  // namespace

double finiteSourceQueue(double servers, double sources, double load) {
  const double penalty = (servers < 1 ? 100 * servers - 101 : 0) - (sources < 0 ? 1000 * (1 - sources) : 0) -
                         (load < 0 ? 1000 * (1 - load) : 0);
  if (penalty < 0) return penalty;
  double mean = sources > 0 ? load / (load / sources + 1) : 0;
  if (servers >= sources) return mean;
  // Arrivals, load * (1 - mean / sources), cannot exceed what the servers finish, so the mean is
  // at least this.
  if (load > 0) mean = std::max(mean, (1 - servers / load) * sources);
  if (mean <= servers && servers >= mean + 4 * std::sqrt(static_cast<float>(mean))) return mean;
  if (mean > servers + 25 && load * (1 / servers - 1 / sources) > 15) return mean;
  if (servers > 32700 || mean > 32766) return mean;  // the chain below ends at state 32767

  const double start = std::trunc(mean + 1), s = std::trunc(servers);
  const double n = sources > 32700 ? sources : std::trunc(sources);
  const auto sPart = static_cast<float>(servers - s), nPart = static_cast<float>(sources - n);
  const auto at = [&](int ds, int dn) { return finiteSourceMean(s + ds, n + dn, load, start); };
  const double low = at(0, 0), high = sPart > 0 && nPart > 0 ? at(1, 1) : 0;
  // Interpolates over a triangle of whole-number corners, stepping first in the argument with the
  // larger fraction. Parts of 0.5 and 0.25 weigh low, side and high by 0.5, 0.25 and 0.25. A
  // corner that was not computed has the weight 0.
  if (sPart >= nPart) {
    const double side = sPart > 0 ? at(1, 0) : 0;
    return low + sPart * (side - low) + nPart * (high - side);
  }
  const double side = at(0, 1);
  return low + nPart * (side - low) + sPart * (high - side);
}

}  // namespace karst::numerics
