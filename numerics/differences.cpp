/*
 * Computes first and second derivatives of a numeric function, through its own slopes when it has
 * them and they succeed, otherwise through weighted sums of nearby values. For each argument that
 * varies, a stencil of offsets and weights is chosen first; the sums then step that argument in a
 * shared copy of the arguments and put it back. Second derivatives form a packed lower triangle,
 * with the pair (i, j), j <= i, at i * (i + 1) / 2 + j. Results that are not finite become 0 and
 * turn the outcome false.
 */
#include <algorithm>
#include <cmath>
#include <vector>

#include "numerics/functions.h"

namespace karst {

namespace {

// With points at 0 a sum comes to 0, so an argument without a usable stencil gets slope 0.
struct Stencil {
  int points = 0;
  double offset[5], first[5], second[5];
};

// The classic series hold some working values in single precision and need wide steps.
constexpr double STEP = 1e-3, COARSE_STEP = 1e-2, RAMP_STEP = 0.05;

Stencil central(double h) {
  return {5,
          {-2 * h, -h, 0, h, 2 * h},
          {1 / (12 * h), -8 / (12 * h), 0, 8 / (12 * h), -1 / (12 * h)},
          {-1 / (12 * h * h), 16 / (12 * h * h), -30 / (12 * h * h), 16 / (12 * h * h), -1 / (12 * h * h)}};
}

// To one side; h may be below 0.
Stencil sided(double h) {
  return {4,
          {0, h, 2 * h, 3 * h},
          {-11 / (6 * h), 18 / (6 * h), -9 / (6 * h), 2 / (6 * h)},
          {2 / (h * h), -5 / (h * h), 4 / (h * h), -1 / (h * h)}};
}

class Differences {
 public:
  Differences(const NumericFunction& f, const double* args, int count) : f(f), at(args, args + count) {}

  Stencil stencilFor(int i) {
    const double x = at[i];
    if (f.jumps >> i & 1) return {};
    if (f.ramps >> i & 1) {
      // Stay within the ramp between two whole numbers; on a whole number take the one above.
      const double part = x - std::floor(x), room = std::min(part, 1 - part);
      // The outermost central points lie 2h away, so half the room keeps them from crossing a
      // whole number: at 2.06 h is 0.03 and they reach 2 and 2.12. At 2.02 there is too little
      // room, and the points run up to 2.17 instead.
      return room >= RAMP_STEP ? central(std::min(room / 2, RAMP_STEP))
                               : sided(part > 0.5 ? -RAMP_STEP : RAMP_STEP);
    }
    const double step = f.slopes ? STEP : COARSE_STEP;
    const double wide = step * std::max(std::fabs(x), 1.0), narrow = step * std::fabs(x);
    // A step in proportion to x suits small arguments, but for |x| up to 0.001 it would become too
    // short, so the wide one takes over.
    const double first = narrow > 1e-3 * step ? narrow : wide;
    for (const Stencil& s :
         {central(wide), central(first), sided(wide), sided(-wide), sided(narrow), sided(-narrow)}) {
      // At x = 0 the narrow steps are 0 and their weights infinite, which rules them out here.
      if (std::isfinite(s.first[0]) && fits(i, s)) return s;
    }
    return {};
  }

  double first(int i, const Stencil& s) {
    return sum(i, s, s.first, [&] { return f.value(at.data(), static_cast<int>(at.size())).value; });
  }
  double second(int i, const Stencil& s) {
    return sum(i, s, s.second, [&] { return f.value(at.data(), static_cast<int>(at.size())).value; });
  }
  double mixed(int i, const Stencil& si, int j, const Stencil& sj) {
    return sum(i, si, si.first, [&] { return first(j, sj); });
  }

 private:
  const NumericFunction& f;
  std::vector<double> at;

  // inner() reads the moved argument from `at`, which lets mixed() nest first() inside. x is put
  // back from a copy, since subtracting the offset could leave a rounding error.
  template <class Inner>
  double sum(int i, const Stencil& s, const double* weights, Inner inner) {
    const double x = at[i];
    double total = 0;
    for (int k = 0; k < s.points; k++) {
      at[i] = x + s.offset[k];
      if (weights[k] != 0) total += weights[k] * inner();
    }
    at[i] = x;
    return total;
  }

  bool fits(int i, const Stencil& s) {
    const double x = at[i];
    bool all = true;
    for (int k = 0; k < s.points && all; k++) {
      at[i] = x + s.offset[k];
      all = f.value(at.data(), static_cast<int>(at.size())).ok();
    }
    at[i] = x;
    return all;
  }
};

bool varies(unsigned varying, int i) {
  return i >= 32 || varying >> i & 1;
}

void takeDifferences(const NumericFunction& f, const double* args, int count, unsigned varying, double* first,
                     double* second) {
  Differences d(f, args, count);
  std::vector<Stencil> stencils(count);
  for (int i = 0; i < count; i++) {
    if (!varies(varying, i)) continue;
    stencils[i] = d.stencilFor(i);
    first[i] = d.first(i, stencils[i]);
    if (!second) continue;
    double* row = second + i * (i + 1) / 2;
    row[i] = d.second(i, stencils[i]);
    for (int j = 0; j < i; j++) {
      // Stencils of lower arguments were chosen in earlier rounds; where one is empty, the 0 from
      // differentiate() stays.
      if (stencils[j].points > 0) row[j] = d.mixed(i, stencils[i], j, stencils[j]);
    }
  }
}

}  // namespace

bool differentiate(const NumericFunction& f, const double* args, int count, double* first, double* second,
                   unsigned varying) {
  const std::size_t pairs = second ? std::size_t(count) * (count + 1) / 2 : 0;
  std::fill_n(first, count, 0);
  std::fill_n(second, pairs, 0);
  if (!f.value(args, count).ok()) return false;
  if (!f.slopes || !f.slopes(args, count, varying, first, second))
    takeDifferences(f, args, count, varying, first, second);

  bool finite = true;
  const auto check = [&](double& x) {
    if (std::isfinite(x)) return;
    x = 0;
    finite = false;
  };
  std::for_each_n(first, count, check);
  std::for_each_n(second, pairs, check);
  return finite;
}

}  // namespace karst
