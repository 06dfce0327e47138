/*
 * Turns the number of a start into a point between the bounds, by scaling one row of a Latin
 * hypercube sample to the range of each column.
 */
#include "links/nimba/nonlinear/multistart.h"

#include <cmath>

#include "links/nimba/stochastic/latin_hypercube.h"

namespace karst::nimba {
namespace {

constexpr int TOGETHER = 9;  // points that are spread together

}  // namespace

std::vector<double> multistartPoint(const ModelData& data, int number) {
  const int width = data.columns + 1;
  // Numbers 0 to 8 share seed 1 and 9 to 17 seed 2; number 11 is thus row 2 of the second sample.
  int seed = 1 + number / TOGETHER;
  const std::vector<double> sample = latinHypercube(TOGETHER, width, seed);
  const double* part = sample.data() + static_cast<size_t>(number % TOGETHER) * width;
  // The extra last coordinate sets the range where a bound is missing: 0.5 gives 10^1.5, about 32.
  const double reach = std::pow(10, 3 * part[data.columns]);
  std::vector<double> start(data.columns);
  for (int j = 0; j < data.columns; ++j) {
    const bool fromBelow = !isInfinite(data.lower[j]), fromAbove = !isInfinite(data.upper[j]);
    double low = data.lower[j], high = data.upper[j];
    if (!fromBelow) low = fromAbove ? high - reach : -reach;
    if (!fromAbove) high = fromBelow ? low + reach : reach;
    start[j] = low + part[j] * (high - low);
  }
  return start;
}

}  // namespace karst::nimba
