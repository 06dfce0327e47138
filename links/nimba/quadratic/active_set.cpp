/*
 * Minimises a convex quadratic function by making violated constraints binding one at a time.
 * solve takes the worst one, expresses it in the basis and steps until it holds or the dual of a
 * binding one falls to 0; activate and deactivate then update the factors. The first
 * active_.size() columns of basis_ belong to the binding constraints and the others are free,
 * while triangle_ holds the binding ones as an upper triangle in the order of active_. These,
 * duals_ and isActive_ have to change together. The state outlasts solve, so a later call goes on
 * from it.
 */
#include "links/nimba/quadratic/active_set.h"

#include <algorithm>
#include <cmath>

#include "links/nimba/runs/run_watch.h"
#include "links/nimba/tolerances.h"

namespace karst::nimba {
namespace {

constexpr double VIOLATED = 1e-7;    // relative to a row's limit
constexpr double OUTSIDE = 1e-9;     // a binary at -1e-7 would let much through rows X <= 1E6*Z
constexpr double ROUNDING = 1e-10;   // relative to the terms of a sum
constexpr double DEPENDENT = 1e-22;  // relative to the length of the constraint
constexpr int MOST_STEPS = 10000;

}  // namespace

// Keeps a pointer to the problem, which has to outlive this object and its copies. No constraint
// binds at first, and so all columns of the root are free directions.
ActiveSet::ActiveSet(const QuadraticProblem& problem, std::vector<double> lower, std::vector<double> upper)
    : problem_(&problem),
      columns_(problem.columns),
      lower_(std::move(lower)),
      upper_(std::move(upper)),
      x_(problem.minimum),
      value_(problem.least),
      basis_(problem.root),
      triangle_(static_cast<size_t>(columns_) * columns_),
      isActive_(2 * columns_ + problem.rows.size()) {}

// Rounding errors of large terms count as 0.
double ActiveSet::slackOf(int constraint) const {
  // Negative means violated, for all three sorts of constraints.
  double sum, largest = 0;
  if (constraint < 2 * columns_) {
    const int column = constraint % columns_;
    largest = std::abs(x_[column]);
    sum = constraint < columns_ ? x_[column] - lower_[column] : upper_[column] - x_[column];
  } else {
    const QuadraticProblem::Row& row = problem_->rows[constraint - 2 * columns_];
    sum = -row.limit;
    for (const auto& [column, coefficient] : row.terms) {
      const double term = coefficient * x_[column];
      sum += term;
      largest = std::max(largest, std::abs(term));
    }
  }
  // Terms of 1e6 and -1e6 that leave 5e-5 count as 0, since the margin there is 1e-4.
  return std::abs(sum) <= ROUNDING * largest ? 0 : sum;
}

// The constraint's direction in terms of the basis.
void ActiveSet::rotate(int constraint, std::vector<double>& rotated) const {
  rotated.resize(columns_);
  countWork(1e-9 * columns_ * columns_);
  for (int k = 0; k < columns_; ++k) {
    const double* direction = basis_.data() + static_cast<size_t>(k) * columns_;
    // A bound's direction has a single entry, 1 or -1, so one entry of each basis column is
    // enough; only rows need a sum.
    if (constraint < columns_) {
      rotated[k] = direction[constraint];
    } else if (constraint < 2 * columns_) {
      rotated[k] = -direction[constraint - columns_];
    } else {
      rotated[k] = 0;
      for (const auto& [column, coefficient] : problem_->rows[constraint - 2 * columns_].terms)
        rotated[k] += coefficient * direction[column];
    }
  }
}

// Returns -1 if nothing is violated beyond the tolerances, which solve takes for the optimum.
int ActiveSet::mostViolated() const {
  const int constraints = 2 * columns_ + static_cast<int>(problem_->rows.size());
  int worst = -1;
  double most = OUTSIDE;
  for (int i = 0; i < constraints; ++i) {
    // The unconstrained minimum may have huge values; bounds lead back exactly, so they come before rows.
    if (i == 2 * columns_) {
      if (worst >= 0) return worst;
      most = VIOLATED;
    }
    const double limit = i < columns_       ? lower_[i]
                         : i < 2 * columns_ ? upper_[i - columns_]
                                            : problem_->rows[i - 2 * columns_].limit;
    if (isInfinite(limit)) continue;
    if (isActive_[i]) continue;  // violated by rounding errors only
    const double violated = -slackOf(i) / (i < 2 * columns_ ? 1 : scaleOf(limit));
    if (violated <= most) continue;
    most = violated;
    worst = i;
  }
  return worst;
}

// Farkas' lemma: whether the constraint and the binding ones, weighted so that they cancel out, ask for more
// than the bounds allow.
bool ActiveSet::provesInfeasibility(int constraint, const std::vector<double>& dualStep) const {
  std::vector<double> sums(columns_), sizes(columns_);
  double wanted = 0, size = 0;
  const auto add = [&](int which, double weight) {
    // Bounds are left out here because the loop over the columns below accounts for them. Rows may
    // be left out, too: rows with positive weights still add up to a valid row.
    if (which < 2 * columns_ || weight <= 0) return;
    const QuadraticProblem::Row& row = problem_->rows[which - 2 * columns_];
    wanted += weight * row.limit;
    size += std::abs(weight * row.limit);
    for (const auto& [column, coefficient] : row.terms) {
      sums[column] += weight * coefficient;
      sizes[column] += std::abs(weight * coefficient);
    }
  };
  add(constraint, 1);
  // As the new constraint's dual grows by 1, the binding ones' change by -dualStep, which gives
  // their weights.
  for (size_t k = 0; k < active_.size(); ++k) add(active_[k], -dualStep[k]);
  for (int j = 0; j < columns_; ++j) {
    // The most that the weighted sum can reach within the bounds. For X + Y >= 5 with upper bounds
    // of 2, 5 - 2 - 2 = 1 remains wanted, which proves infeasibility. An infinite bound allows any
    // value, so it proves nothing.
    const double bound = sums[j] > 0 ? upper_[j] : lower_[j];
    if (std::abs(sums[j]) <= ROUNDING * sizes[j]) continue;
    if (isInfinite(bound)) return false;
    wanted -= sums[j] * bound;
    size += std::abs(sums[j] * bound);
  }
  return wanted > ROUNDING * size;
}

ActiveSet::End ActiveSet::solve(double cutoff) {
  std::vector<double> rotated, primalStep(columns_), dualStep;
  // The value only rises, so at the cutoff the search may end with constraints still violated.
  for (int steps = 0; value_ < cutoff; ++steps) {
    const int violated = mostViolated();
    if (violated < 0) return End::Optimal;
    // The dual of the entering constraint, which grows over several partial steps.
    double dual = 0;
    for (;; ++steps) {
      if (steps > MOST_STEPS) return End::Lost;
      const int bound = static_cast<int>(active_.size());
      rotate(violated, rotated);
      double free = 0, length = 0;
      for (int k = 0; k < columns_; ++k) {
        length += rotated[k] * rotated[k];
        if (k >= bound) free += rotated[k] * rotated[k];
      }
      // Without a notable part in the free directions, the constraint depends on the binding ones.
      // Then x can't move towards it, and only the duals change until one of the binding ones
      // leaves.
      const bool canMove = free > DEPENDENT * length;
      dualStep.assign(rotated.begin(), rotated.begin() + bound);
      // Back substitution: how the binding constraints combine to the new one's part in their
      // directions.
      for (int k = bound - 1; k >= 0; --k) {
        dualStep[k] /= triangle(k, k);
        for (int i = 0; i < k; ++i) dualStep[i] -= triangle(i, k) * dualStep[k];
      }
      // Ratio test: how far until a dual falls to 0?
      double most = INFINITY;
      int leaving = -1;
      for (int k = 0; k < bound; ++k)
        if (dualStep[k] > 1e-12 && duals_[k] / dualStep[k] < most) {
          most = duals_[k] / dualStep[k];
          leaving = k;
        }
      // The constraint gains `free` per unit of step: a slack of -3 with 2 needs a step of 1.5.
      // From a dual of 0, the value then rises by 1.5 * 2 * 0.75 = 2.25.
      const double full = canMove ? -slackOf(violated) / free : INFINITY;
      const double step = std::min(most, full);
      if (std::isinf(step)) return provesInfeasibility(violated, dualStep) ? End::Infeasible : End::Lost;
      if (canMove) {
        std::fill(primalStep.begin(), primalStep.end(), 0.0);
        for (int k = bound; k < columns_; ++k) {
          const double* direction = basis_.data() + static_cast<size_t>(k) * columns_;
          for (int j = 0; j < columns_; ++j) primalStep[j] += rotated[k] * direction[j];
        }
        // Columns at a binding bound stay exactly there; their computed step is only rounding
        // error.
        for (int j = 0; j < columns_; ++j)
          if (!isActive_[j] && !isActive_[columns_ + j]) x_[j] += step * primalStep[j];
        value_ += step * free * (step / 2 + dual);
      }
      // A dual that rounding leaves below 0 would turn the next step round.
      for (int k = 0; k < bound; ++k) duals_[k] = std::max(duals_[k] - step * dualStep[k], 0.0);
      dual += step;
      // An exact comparison works, as `step` is a copy of one of the two. On a tie the constraint
      // becomes binding and none leaves.
      if (step == full) {
        if (!activate(violated, rotated, dual)) return End::Lost;
        if (violated < 2 * columns_)  // exactly, since a long step leaves rounding errors
          x_[violated % columns_] = violated < columns_ ? lower_[violated] : upper_[violated - columns_];
        break;
      }
      // After a partial step the same constraint is tried again with one fewer in its way, and
      // keeps the dual gathered so far.
      deactivate(leaving);
      if (value_ >= cutoff) return End::TooHigh;
    }
  }
  return End::TooHigh;
}

// Givens rotations of the free directions, so that only the first of them leaves the new constraint.
bool ActiveSet::activate(int constraint, const std::vector<double>& rotated, double dual) {
  const int place = static_cast<int>(active_.size());
  std::vector<double> column = rotated;
  // From the last direction forward, each rotation moves one entry into its neighbour: 3 and 4
  // become 5 and 0. Only free directions turn, in which the binding constraints have no part, so
  // their columns of the triangle stay valid.
  for (int k = columns_ - 1; k > place; --k) {
    const double length = std::hypot(column[k - 1], column[k]);
    if (column[k] == 0) continue;
    const double cosine = column[k - 1] / length, sine = column[k] / length;
    column[k - 1] = length;
    column[k] = 0;
    double* one = basis_.data() + static_cast<size_t>(k - 1) * columns_;
    double* other = one + columns_;
    for (int j = 0; j < columns_; ++j) {
      const double a = one[j], b = other[j];
      one[j] = cosine * a + sine * b;
      other[j] = cosine * b - sine * a;
    }
  }
  // A 0 on the diagonal would be divided by in solve.
  if (place >= columns_ || column[place] == 0) return false;
  for (int k = 0; k <= place; ++k) triangle(k, place) = column[k];
  active_.push_back(constraint);
  isActive_[constraint] = true;
  duals_.push_back(dual);
  return true;
}

void ActiveSet::deactivate(int place) {
  const int bound = static_cast<int>(active_.size());
  isActive_[active_[place]] = false;
  active_.erase(active_.begin() + place);
  duals_.erase(duals_.begin() + place);
  // The columns behind the gap move up, each with one entry below the diagonal. A rotation of two
  // neighbouring rows removes it and has to turn the basis as well. At the end, the last of the
  // bound directions is free.
  for (int k = place; k + 1 < bound; ++k) {
    for (int i = 0; i <= k + 1; ++i) triangle(i, k) = triangle(i, k + 1);
    const double length = std::hypot(triangle(k, k), triangle(k + 1, k));
    if (length == 0) continue;
    const double cosine = triangle(k, k) / length, sine = triangle(k + 1, k) / length;
    triangle(k, k) = length;
    triangle(k + 1, k) = 0;
    for (int later = k + 2; later < bound; ++later) {
      const double a = triangle(k, later), b = triangle(k + 1, later);
      triangle(k, later) = cosine * a + sine * b;
      triangle(k + 1, later) = cosine * b - sine * a;
    }
    double* one = basis_.data() + static_cast<size_t>(k) * columns_;
    double* other = one + columns_;
    for (int j = 0; j < columns_; ++j) {
      const double a = one[j], b = other[j];
      one[j] = cosine * a + sine * b;
      other[j] = cosine * b - sine * a;
    }
  }
}

// For H = 2 and no binding constraint, `free` is 0.5 and the result 1, as the value rises by the
// square of the distance. A column without free directions can't move, hence infinity.
double ActiveSet::stiffness(int column) const {
  double free = 0;
  for (int k = static_cast<int>(active_.size()); k < columns_; ++k) {
    const double part = basis_[static_cast<size_t>(k) * columns_ + column];
    free += part * part;
  }
  return free > 0 ? 0.5 / free : NB_INFINITY;
}

}  // namespace karst::nimba
