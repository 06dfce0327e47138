/*
 * Draws a stratified sample and then lessens the correlation that its coordinates have by chance.
 * spreadSample fills one array, point after point, and ChanceCorrelation works on it in place
 * through a table of normal scores of the same shape. Within a coordinate the values stay the same
 * and just change points, so the strata remain covered.
 */
#include "links/nimba/stochastic/spread_sample.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "links/nimba/stochastic/marginal.h"
#include "numerics/random.h"

namespace karst::nimba {
namespace {

// A small sample is correlated by chance. The normal scores are freed of that by the triangular factor of
// their correlations, and the points take the order that the new scores have.
class ChanceCorrelation {
 public:
  ChanceCorrelation(std::vector<double>& sample, size_t points, size_t coordinates)
      : sample_(sample), points_(points), width_(coordinates), scores_(sample.size()) {}

  void remove() {
    std::transform(sample_.begin(), sample_.end(), scores_.begin(), normalQuantile);
    // Each column is freed of the earlier ones, which have length 1 by then, so the product with
    // them is exactly the share to take out. The sample is not touched until all columns are done.
    for (size_t k = 0; k < width_; ++k) {
      for (size_t earlier = 0; earlier < k; ++earlier) takeOut(earlier, k);
      const double size = std::sqrt(product(k, k));
      // Almost nothing is left of a column that depends on earlier ones, and dividing by its
      // length would blow up rounding errors. The sample then stays as drawn. For 100 points the
      // limit is 1e-5; the negation also catches NaN.
      if (!(size > 1e-6 * std::sqrt(static_cast<double>(points_)))) return;
      for (size_t i = 0; i < points_; ++i) scores_[i * width_ + k] /= size;
    }
    for (size_t k = 0; k < width_; ++k) reorder(k);
  }

 private:
  double product(size_t a, size_t b) const {
    double sum = 0;
    for (size_t i = 0; i < points_; ++i) sum += scores_[i * width_ + a] * scores_[i * width_ + b];
    return sum;
  }
  void takeOut(size_t earlier, size_t k) {
    const double shared = product(earlier, k);
    for (size_t i = 0; i < points_; ++i) scores_[i * width_ + k] -= shared * scores_[i * width_ + earlier];
  }
  // Values 0.7, 0.2, 0.5 with scores -1, 0, 1 become 0.2, 0.5, 0.7.
  void reorder(size_t k) {
    std::vector<double> values(points_);
    std::vector<size_t> order(points_);
    for (size_t i = 0; i < points_; ++i) values[i] = sample_[i * width_ + k];
    std::sort(values.begin(), values.end());
    std::iota(order.begin(), order.end(), size_t{0});
    std::stable_sort(order.begin(), order.end(),
                     [&](size_t a, size_t b) { return scores_[a * width_ + k] < scores_[b * width_ + k]; });
    for (size_t rank = 0; rank < points_; ++rank) sample_[order[rank] * width_ + k] = values[rank];
  }

  std::vector<double>& sample_;
  size_t points_, width_;
  std::vector<double> scores_;
};

}  // namespace

std::vector<double> spreadSample(int points, int coordinates, int& seed) {
  std::vector<double> sample(static_cast<size_t>(points) * coordinates);
  // Without points or coordinates nothing is drawn and the seed stays.
  if (sample.empty()) return sample;
  fillStratified(points, coordinates, sample, seed);
  constexpr int mostCoordinates = 200;  // beyond, it would take too long
  // One coordinate has nothing to be correlated with. Two need at least 5 points.
  if (coordinates > 1 && coordinates <= mostCoordinates && points > 2 * coordinates)
    ChanceCorrelation(sample, points, coordinates).remove();
  return sample;
}

}  // namespace karst::nimba
