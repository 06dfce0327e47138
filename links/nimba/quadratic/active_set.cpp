#include "links/nimba/quadratic/active_set.h"

#include <algorithm>
#include <cmath>

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {
namespace {

constexpr double BROKEN = 1e-7;      // relative to a row's limit
constexpr double ROUNDING = 1e-10;   // relative to the terms of a sum
constexpr double DEPENDENT = 1e-22;  // relative to the length of the constraint
constexpr int MOST_STEPS = 10000;

}  // namespace

ActiveSet::ActiveSet(const QuadraticProblem& problem, std::vector<double> lower, std::vector<double> upper)
    : problem_(&problem),
      columns_(problem.columns),
      lower_(std::move(lower)),
      upper_(std::move(upper)),
      x_(problem.minimum),
      value_(problem.least),
      basis_(problem.root),
      triangle_(static_cast<size_t>(columns_) * columns_),
      isBinding_(2 * columns_ + problem.rows.size()) {}

// Rounding errors of large terms count as 0.
double ActiveSet::slackOf(int constraint) const {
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
  return std::abs(sum) <= ROUNDING * largest ? 0 : sum;
}

// The constraint's direction in terms of the basis.
void ActiveSet::rotate(int constraint, std::vector<double>& rotated) const {
  rotated.resize(columns_);
  countWork(1e-9 * columns_ * columns_);
  for (int k = 0; k < columns_; ++k) {
    const double* direction = basis_.data() + static_cast<size_t>(k) * columns_;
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

int ActiveSet::mostBroken() const {
  const int constraints = 2 * columns_ + static_cast<int>(problem_->rows.size());
  int worst = -1;
  double most = BROKEN;
  for (int i = 0; i < constraints; ++i) {
    // The unconstrained minimum may have huge values; bounds lead back exactly, so they come before rows.
    if (i == 2 * columns_ && worst >= 0) return worst;
    const double limit = i < columns_       ? lower_[i]
                         : i < 2 * columns_ ? upper_[i - columns_]
                                            : problem_->rows[i - 2 * columns_].limit;
    if (isInfinite(limit)) continue;
    if (isBinding_[i]) continue;  // violated by rounding errors only
    const double broken = -slackOf(i) / (i < 2 * columns_ ? 1 : std::max(1.0, std::abs(limit)));
    if (broken <= most) continue;
    most = broken;
    worst = i;
  }
  return worst;
}

// Farkas' lemma: whether the constraint and the binding ones, weighted so that they cancel out, ask for more
// than the bounds allow.
bool ActiveSet::contradicts(int constraint, const std::vector<double>& priceWay) const {
  std::vector<double> sums(columns_), sizes(columns_);
  double wanted = 0, size = 0;
  const auto add = [&](int which, double weight) {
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
  for (size_t k = 0; k < binding_.size(); ++k) add(binding_[k], -priceWay[k]);
  for (int j = 0; j < columns_; ++j) {
    const double bound = sums[j] > 0 ? upper_[j] : lower_[j];
    if (std::abs(sums[j]) <= ROUNDING * sizes[j]) continue;
    if (isInfinite(bound)) return false;
    wanted -= sums[j] * bound;
    size += std::abs(sums[j] * bound);
  }
  return wanted > ROUNDING * size;
}

ActiveSet::End ActiveSet::solve(double cutoff) {
  std::vector<double> rotated, way(columns_), priceWay;
  for (int steps = 0; value_ < cutoff; ++steps) {
    const int broken = mostBroken();
    if (broken < 0) return End::Optimal;
    double price = 0;
    for (;; ++steps) {
      if (steps > MOST_STEPS) return End::Lost;
      const int bound = static_cast<int>(binding_.size());
      rotate(broken, rotated);
      double free = 0, length = 0;
      for (int k = 0; k < columns_; ++k) {
        length += rotated[k] * rotated[k];
        if (k >= bound) free += rotated[k] * rotated[k];
      }
      const bool canMove = free > DEPENDENT * length;
      priceWay.assign(rotated.begin(), rotated.begin() + bound);
      for (int k = bound - 1; k >= 0; --k) {
        priceWay[k] /= triangle(k, k);
        for (int i = 0; i < k; ++i) priceWay[i] -= triangle(i, k) * priceWay[k];
      }
      // Ratio test: how far until a dual falls to 0?
      double most = INFINITY;
      int leaving = -1;
      for (int k = 0; k < bound; ++k)
        if (priceWay[k] > 1e-12 && prices_[k] / priceWay[k] < most) {
          most = prices_[k] / priceWay[k];
          leaving = k;
        }
      const double full = canMove ? -slackOf(broken) / free : INFINITY;
      const double step = std::min(most, full);
      if (std::isinf(step)) return contradicts(broken, priceWay) ? End::Infeasible : End::Lost;
      if (canMove) {
        std::fill(way.begin(), way.end(), 0.0);
        for (int k = bound; k < columns_; ++k) {
          const double* direction = basis_.data() + static_cast<size_t>(k) * columns_;
          for (int j = 0; j < columns_; ++j) way[j] += rotated[k] * direction[j];
        }
        for (int j = 0; j < columns_; ++j)
          if (!isBinding_[j] && !isBinding_[columns_ + j]) x_[j] += step * way[j];
        value_ += step * free * (step / 2 + price);
      }
      // A dual that rounding leaves below 0 would turn the next step round.
      for (int k = 0; k < bound; ++k) prices_[k] = std::max(prices_[k] - step * priceWay[k], 0.0);
      price += step;
      if (step == full) {
        if (!bind(broken, rotated, price)) return End::Lost;
        if (broken < 2 * columns_)  // exactly, since a long step leaves rounding errors
          x_[broken % columns_] = broken < columns_ ? lower_[broken] : upper_[broken - columns_];
        break;
      }
      release(leaving);
      if (value_ >= cutoff) return End::TooHigh;
    }
  }
  return End::TooHigh;
}

// Givens rotations of the free directions, so that only the first of them leaves the new constraint.
bool ActiveSet::bind(int constraint, const std::vector<double>& rotated, double price) {
  const int place = static_cast<int>(binding_.size());
  std::vector<double> column = rotated;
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
  if (place >= columns_ || column[place] == 0) return false;
  for (int k = 0; k <= place; ++k) triangle(k, place) = column[k];
  binding_.push_back(constraint);
  isBinding_[constraint] = true;
  prices_.push_back(price);
  return true;
}

void ActiveSet::release(int place) {
  const int bound = static_cast<int>(binding_.size());
  isBinding_[binding_[place]] = false;
  binding_.erase(binding_.begin() + place);
  prices_.erase(prices_.begin() + place);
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

double ActiveSet::stiffness(int column) const {
  double free = 0;
  for (int k = static_cast<int>(binding_.size()); k < columns_; ++k) {
    const double part = basis_[static_cast<size_t>(k) * columns_ + column];
    free += part * part;
  }
  return free > 0 ? 0.5 / free : NB_INFINITY;
}

}  // namespace karst::nimba
