// Counts of a list of values in bins of equal width.
#include <algorithm>
#include <cmath>
#include <vector>

#include "links/nimba/runs/guarded_call.h"

namespace {

// Bounds the memory for the two work arrays and, in the automatic case, isn't needed, as the rule
// below gives few bins.
constexpr int MOST_BINS = 1000000;

// Sturges' rule: right for the small samples that people chart.
int chosenBins(int n) {
  // 100 values give 1 + ceil(6.64) = 8 bins, a single value gives 1.
  return 1 + int(std::ceil(std::log2(double(n))));
}

int countInBins(int n, const double* values, const double* weights, double low, double high, int* bins,
                int* counts, double* probabilities, double* densities, double* midpoints, double* leftEdges,
                double* rightEdges) {
  // `bins` is read and written: 0 or less asks for an automatic number, which is handed back
  // through it.
  if (n < 1 || !values || !bins || *bins > MOST_BINS) return NB_ERR_ARGUMENT;
  // All input is checked before anything is written. Weights may be 0, but not negative.
  for (int i = 0; i < n; ++i)
    if (!std::isfinite(values[i]) || (weights && !(weights[i] >= 0 && std::isfinite(weights[i]))))
      return NB_ERR_ARGUMENT;
  // Two zeros stand for the range of the data, so the limits needn't be known beforehand.
  if (low == 0 && high == 0) {
    auto [least, most] = std::minmax_element(values, values + n);
    low = *least, high = *most;
  }
  // The difference of two finite limits can still overflow, and the width is computed from it. NaN
  // limits fail the first comparison.
  if (!(low <= high) || !std::isfinite(high - low)) return NB_ERR_ARGUMENT;
  bool onePoint = low == high;
  // Half a unit to each side: a single value 5 gets the range 4.5 to 5.5.
  if (onePoint) low -= 0.5, high += 0.5;
  if (*bins <= 0) *bins = onePoint ? 1 : chosenBins(n);
  int last = *bins - 1;
  double width = (high - low) / *bins;

  std::vector<int> found(*bins);
  std::vector<double> weight(*bins);
  double total = 0;
  for (int i = 0; i < n; ++i) {
    // Values outside the range are left out of `total` too, so the probabilities refer to the
    // values inside it.
    if (values[i] < low || values[i] > high) continue;
    // The last bin holds its right edge too.
    int bin = std::clamp(int((values[i] - low) / width), 0, last);
    double w = weights ? weights[i] : 1;
    // The counts ignore the weights; only probabilities and densities use them.
    ++found[bin];
    weight[bin] += w;
    total += w;
  }
  for (int k = 0; k <= last; ++k) {
    // The total is 0 when no value lies in the range or all weights there are 0; the shares are
    // then 0 instead of NaN.
    double share = total > 0 ? weight[k] / total : 0, left = low + k * width;
    if (counts) counts[k] = found[k];
    if (probabilities) probabilities[k] = share;
    if (densities) densities[k] = share / width;
    if (midpoints) midpoints[k] = left + width / 2;
    if (leftEdges) leftEdges[k] = left;
    // The last edge is `high` itself, free of the rounding in low + k * width.
    if (rightEdges) rightEdges[k] = k == last ? high : low + (k + 1) * width;
  }
  return 0;
}

}  // namespace

extern "C" int NBgetHistogram(NBmodel* model, int n, const double* values, const double* weights, double low,
                              double high, int* bins, int* counts, double* probabilities, double* densities,
                              double* midpoints, double* leftEdges, double* rightEdges) {
  return karst::nimba::guardedCall([&] {
    return countInBins(n, values, weights, low, high, bins, counts, probabilities, densities, midpoints,
                       leftEdges, rightEdges);
  });
}
