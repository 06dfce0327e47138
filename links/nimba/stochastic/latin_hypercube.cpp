/*
 * Draws a stratified sample and lowers the correlations between its coordinates. Coordinate k of
 * point i stands at i * coordinates + k. The correction works in place and only exchanges values
 * of one coordinate between points, so each coordinate keeps exactly the values drawn for it and
 * thus its strata.
 */
#include "links/nimba/stochastic/latin_hypercube.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "links/nimba/runs/parallel.h"
#include "links/nimba/stochastic/marginal.h"
#include "numerics/random.h"

namespace karst::nimba {
namespace {

// Iman and Conover's method: removes the correlations that a small sample has by chance. Its normal scores
// are orthogonalised, and the points take the order of the new scores.
class ChanceCorrelation {
 public:
  ChanceCorrelation(std::vector<double>& sample, size_t points, size_t coordinates, int threads)
      : sample_(sample),
        points_(points),
        width_(coordinates),
        threads_(threads),
        scores_(coordinates, std::vector<double>(points)) {}

  void remove() {
    const int width = static_cast<int>(width_);
    inParallel(width, threads_, [&](int k, int) {
      for (size_t i = 0; i < points_; ++i) scores_[k][i] = normalQuantile(sample_[i * width_ + k]);
    });
    // Gram-Schmidt: the earlier scores must already have length 1 when a later one is freed of
    // them, so this loop can't run in parallel.
    for (size_t k = 0; k < width_; ++k) {
      for (size_t earlier = 0; earlier < k; ++earlier) orthogonalise(scores_[earlier], scores_[k]);
      const double size = std::sqrt(product(scores_[k], scores_[k]));
      // Almost nothing is left of this coordinate, so its direction would be mere rounding error.
      // The sample hasn't been changed yet and stays as it was drawn.
      if (!(size > 1e-6 * std::sqrt(static_cast<double>(points_)))) return;
      for (double& score : scores_[k]) score /= size;
    }
    // Sorting space for each thread, used again for all coordinates it handles.
    std::vector<std::vector<Scored>> orders(threads_, std::vector<Scored>(points_));
    inParallel(width, threads_, [&](int k, int thread) { reorder(k, orders[thread]); });
  }

 private:
  using Scored = std::pair<double, int>;

  static double product(const std::vector<double>& a, const std::vector<double>& b) {
    return std::inner_product(a.begin(), a.end(), b.begin(), 0.0);
  }
  static void orthogonalise(const std::vector<double>& earlier, std::vector<double>& later) {
    const double shared = product(earlier, later);
    for (size_t i = 0; i < later.size(); ++i) later[i] -= shared * earlier[i];
  }
  // The point with the lowest score gets the lowest value, and so on. Scores 0.1, -0.5, 0.3 with
  // values 0.9, 0.2, 0.4 give the points 0.4, 0.2, 0.9. The scores move into order first, so that
  // values can take the sample's numbers.
  void reorder(size_t k, std::vector<Scored>& order) {
    std::vector<double>& values = scores_[k];
    for (size_t i = 0; i < points_; ++i) {
      order[i] = {values[i], static_cast<int>(i)};
      values[i] = sample_[i * width_ + k];
    }
    std::sort(values.begin(), values.end());
    std::sort(order.begin(), order.end());
    for (size_t rank = 0; rank < points_; ++rank) sample_[order[rank].second * width_ + k] = values[rank];
  }

  std::vector<double>& sample_;
  size_t points_, width_;
  int threads_;
  std::vector<std::vector<double>> scores_;  // by coordinate
};

}  // namespace

std::vector<double> latinHypercube(int points, int coordinates, int& seed, int threads) {
  std::vector<double> sample(static_cast<size_t>(points) * coordinates);
  if (sample.empty()) return sample;
  fillStratified(points, coordinates, sample, seed);
  constexpr int mostCoordinates = 200;  // beyond, it would take too long
  // A single coordinate has nothing to correlate with, and the points must outnumber the
  // coordinates more than twice: 10 coordinates need at least 21 points.
  if (coordinates > 1 && coordinates <= mostCoordinates && points > 2 * coordinates)
    ChanceCorrelation(sample, points, coordinates, threads).remove();
  return sample;
}

}  // namespace karst::nimba
