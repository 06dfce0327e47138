/*
 * Draws uniform numbers from a Lehmer generator and builds stratified samples from them. The
 * caller owns the state, and each draw advances it, so the order of the draws determines the
 * samples. Stratified points are made in batches: the strata are chosen to fit the rows left, and
 * what does not fit goes to the next batch.
 */
#include "numerics/random.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace karst {

namespace {

constexpr std::int64_t MODULUS = 2147483647;

std::int32_t nextState(std::int32_t s) {
  // Amounts to one multiplier of 742938285; the 64-bit products cannot overflow.
  return static_cast<std::int32_t>(s * std::int64_t{21309} % MODULUS * 34865 % MODULUS);
}

// How many strata each dimension gets, so that their product comes as near to `room` as it can.
std::int64_t spreadStrata(std::vector<std::int64_t>& strata, std::int64_t room) {
  std::fill(strata.begin(), strata.end(), 1);
  if (strata.size() == 1) return strata[0] = room;
  std::int64_t cells = 1;
  for (bool grown = true; grown;) {
    grown = false;
    for (auto& s : strata) {
      const std::int64_t more = cells / s * (s + 1);
      if (more > room) continue;
      s++;
      cells = more;
      grown = true;
    }
  }
  // Trades a stratum of the second dimension for two of the first if that fills more room: for 10
  // points, 3 x 3 = 9 becomes 5 x 2 = 10.
  if (strata[1] > 2) {
    const std::int64_t more = cells / (strata[0] * strata[1]) * (strata[0] + 2) * (strata[1] - 1);
    if (more <= room && more > cells) {
      strata[0] += 2;
      strata[1] -= 1;
      cells = more;
    }
  }
  return cells;
}

}  // namespace

double uniformRandom(std::int32_t& state) {
  state = nextState(state);
  return state * 4.656612875e-10;
}

double randomFrom(double x) {
  const double size = std::fabs(x), digits = std::isfinite(size) ? size - std::floor(size) : 0;
  const auto state = static_cast<std::int64_t>(digits * 2147483648.0);
  // States 0 and 2147483647 would yield 0 for ever, so 1 replaces them; whole numbers and
  // infinities also start from 1.
  return nextState(state < 1 || state > 2147483646 ? 1 : static_cast<std::int32_t>(state)) * 0x1p-31;
}

void fillStratified(int n, int d, std::span<double> out, std::int32_t& state) {
  if (n <= 0 || d <= 0) return;
  std::vector<std::int64_t> strata(d);
  std::vector<double> fine(n);
  double* batch = out.data();
  for (std::int64_t left = n; left > 0;) {
    const std::int64_t cells = spreadStrata(strata, left);
    std::int64_t block = 1;  // rows in a run that share their coarse stratum
    for (int k = 0; k < d; k++) {
      for (std::int64_t t = 0; t < cells; t++)
        fine[t] = (static_cast<double>(t) + uniformRandom(state)) / cells;
      // Each coarse stratum owns this many consecutive fine values. With 2 x 2 strata the rows
      // take 0, 1, 0, 1 in the first dimension and 0, 0, 1, 1 in the second, so each combination
      // occurs once.
      const std::int64_t size = cells / strata[k];
      std::int64_t row = 0;
      for (std::int64_t active = size; active > 0; active -= block) {
        for (std::int64_t j = 0; j < strata[k]; j++) {
          double* stratum = fine.data() + j * size;
          for (std::int64_t r = active; r > active - block; r--) {
            // Draws without replacement: the last unused value fills the gap, and the next draw
            // covers one place less.
            const auto pick = static_cast<std::int64_t>(uniformRandom(state) * r);
            batch[row++ * d + k] = stratum[pick];
            stratum[pick] = stratum[r - 1];
          }
        }
      }
      block *= strata[k];
    }
    left -= cells;
    batch += cells * d;
  }
}

}  // namespace karst
