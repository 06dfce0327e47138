#include "links/nimba/conic/semidefinite_cone.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

#include "links/nimba/calculations/lapack.h"

namespace karst::nimba {
namespace {

constexpr double UNLIMITED = std::numeric_limits<double>::infinity();
constexpr double SLOWNESS = 12;  // of sums over single elements relative to a product of matrices
constexpr int SMALL_ORDER = 30;  // up to here, all eigenvalues cost less than the search for the least one
constexpr int MOST_DIRECTIONS = 60, DIRECTIONS_BETWEEN_LOOKS = 5;  // of that search,
constexpr double NEAR_ENOUGH = 0.01;                               // and the error that it may leave

const double HALF_ROOT = std::sqrt(0.5);

// Approaches the least eigenvalue of a symmetric matrix from above, and gives a little less: Lanczos' method.
// `apply` multiplies a vector by the matrix.
template <class Apply>
double searchLeastEigenvalue(int order, Apply apply) {
  std::vector<std::vector<double>> directions;
  std::vector<double> next(order), diagonal, beside;
  for (int i = 0; i < order; ++i) next[i] = 1 + std::sin(i);
  double length = std::sqrt(std::inner_product(next.begin(), next.end(), next.begin(), 0.0));
  for (;;) {
    for (double& x : next) x /= length;
    directions.push_back(next);
    apply(next);
    diagonal.push_back(0);
    for (int round = 0; round < 2; ++round)  // rounding leaves something of old directions
      for (const std::vector<double>& old : directions) {
        const double share = std::inner_product(next.begin(), next.end(), old.begin(), 0.0);
        for (int i = 0; i < order; ++i) next[i] -= share * old[i];
        if (&old == &directions.back()) diagonal.back() += share;
      }
    length = std::sqrt(std::inner_product(next.begin(), next.end(), next.begin(), 0.0));
    const int count = static_cast<int>(directions.size());
    const bool isLast = count == std::min(order, MOST_DIRECTIONS) || !(length > 1e-12);
    if (isLast || count % DIRECTIONS_BETWEEN_LOOKS == 0) {
      std::vector<double> values = diagonal, off = beside, vectors(count * count), work(2 * count);
      off.push_back(0);
      int info = 0;
      dstev_("V", &count, values.data(), off.data(), vectors.data(), &count, work.data(), &info);
      if (info != 0) return -UNLIMITED;
      const double error = length * std::abs(vectors[count - 1]);
      if (isLast || error < NEAR_ENOUGH * std::max(1.0, std::abs(values[0]))) return values[0] - error;
    }
    beside.push_back(length);
  }
}

}  // namespace

SemidefiniteCone::SemidefiniteCone(int order)
    : ScaledCone(matrixPlace(order, 0)),
      order_(order),
      slackRoot_(order * order),
      dualRoot_(order * order),
      step_(order * order),
      product_(order * order),
      symmetric_(order * order),
      leader_(order * order),
      inverse_(order * order) {}

void SemidefiniteCone::setUnit(double* point) const {
  std::fill_n(point, size(), 0.0);
  for (int i = 0; i < order_; ++i) point[matrixPlace(i, i)] = 1;
}

bool SemidefiniteCone::findRoots(const double* slack, const double* dual) {
  unpack(slack, slackRoot_);
  unpack(dual, dualRoot_);
  int info = 0;
  for (Matrix* const root : {&slackRoot_, &dualRoot_}) {
    dpotrf_("U", &order_, root->data(), &order_, &info);
    if (info != 0) return false;
  }
  return true;
}

bool SemidefiniteCone::scale(const double* slack, const double* dual) {
  if (!findRoots(slack, dual)) return false;
  unpack(isLedByDuals_ ? dual : slack, leader_);
  mirror(leader_);
  int info = 0;
  inverse_ = isLedByDuals_ ? slackRoot_ : dualRoot_;
  dpotri_("U", &order_, inverse_.data(), &order_, &info);
  mirror(inverse_);
  return info == 0;
}

void SemidefiniteCone::turn(double* step) const {
  const double one = 1, none = 0;
  unpack(step, step_);
  dsymm_("R", "U", &order_, &order_, &one, step_.data(), &order_, leader_.data(), &order_, &none,
         product_.data(), &order_);
  packProduct(step);
}

void SemidefiniteCone::getTarget(double mean, const double* slackStep, const double* dualStep,
                                 double* target) const {
  const double one = 1;
  Matrix leading(step_.size());
  unpack(isLedByDuals_ ? dualStep : slackStep, leading);
  mirror(leading);
  unpack(isLedByDuals_ ? slackStep : dualStep, step_);
  std::fill(product_.begin(), product_.end(), 0.0);
  for (int i = 0; i < order_; ++i) product_[i + i * order_] = -mean;
  dsymm_("R", "U", &order_, &order_, &one, step_.data(), &order_, leading.data(), &order_, &one,
         product_.data(), &order_);
  packProduct(target);
  for (int i = 0; i < order_; ++i)
    for (int j = 0; j <= i; ++j)
      target[matrixPlace(i, j)] += leader_[j + i * order_] * (i == j ? 1 : 1 / HALF_ROOT);
}

double SemidefiniteCone::longestStep(const double* slackStep, const double* dualStep) const {
  const double least = std::min(leastEigenvalue(slackRoot_, slackStep), leastEigenvalue(dualRoot_, dualStep));
  return least < 0 ? -1 / least : UNLIMITED;
}

double SemidefiniteCone::leastEigenvalue(const Matrix& root, const double* step) const {
  const double one = 1, none = 0;
  const int next = 1;
  unpack(step, step_);
  if (order_ > SMALL_ORDER) {
    std::vector<double> turned(order_);
    return searchLeastEigenvalue(order_, [&](std::vector<double>& x) {
      dtrsv_("U", "N", "N", &order_, root.data(), &order_, x.data(), &next);
      dsymv_("U", &order_, &one, step_.data(), &order_, x.data(), &next, &none, turned.data(), &next);
      dtrsv_("U", "T", "N", &order_, root.data(), &order_, turned.data(), &next);
      x.swap(turned);
    });
  }
  const int kind = 1;
  int info = 0;
  dsygst_(&kind, "U", &order_, step_.data(), &order_, root.data(), &order_, &info);
  std::vector<double> eigenvalues(order_);
  const int failed = withWork([&](double* space, int* length, int* info) {
    dsyev_("N", "U", &order_, step_.data(), &order_, eigenvalues.data(), space, length, info);
  });
  return failed == 0 ? eigenvalues[0] : -UNLIMITED;
}

void SemidefiniteCone::getScaling(const std::vector<MatrixCondition>& conditions, double* entries) const {
  std::vector<std::vector<Element>> elements;
  size_t left = 0;
  for (const MatrixCondition& condition : conditions)
    left += elements.emplace_back(elementsOf(condition)).size();
  std::vector<int> order(conditions.size());
  std::iota(order.begin(), order.end(), 0);
  std::sort(order.begin(), order.end(),
            [&](int r, int s) { return elements[r].size() > elements[s].size(); });

  // Begins with the longest conditions: for these it may pay to turn the whole matrix once, from which all
  // others take what they need. For the rest, single elements cost less.
  const double product = 4.0 * order_ * order_ * order_ / SLOWNESS / productsInElement();
  std::vector<double> turned(size());
  for (size_t a = 0; a < order.size(); ++a) {
    const int r = order[a];
    const bool isTurned = static_cast<double>(elements[r].size()) * left > product + left;
    left -= elements[r].size();
    if (isTurned) {
      std::fill(turned.begin(), turned.end(), 0.0);
      for (const auto& [place, value] : conditions[r]) turned[place] += value;
      turn(turned.data());
    }
    for (size_t b = a; b < order.size(); ++b) {
      const int s = order[b];
      double sum = 0;
      if (isTurned)
        for (const auto& [place, value] : conditions[s]) sum += value * turned[place];
      else
        sum = scalingEntry(elements[r], elements[s]);
      entries[static_cast<size_t>(std::max(r, s)) * (std::max(r, s) + 1) / 2 + std::min(r, s)] = sum;
    }
  }
}

double SemidefiniteCone::scalingEntry(const std::vector<Element>& a, const std::vector<Element>& b) const {
  double sum = 0;
  for (const Element& x : a)
    for (const Element& y : b)
      sum += x.value * y.value * leader_[y.i + x.i * order_] * inverse_[y.j + x.j * order_];
  return sum;
}

std::vector<SemidefiniteCone::Element> SemidefiniteCone::elementsOf(const MatrixCondition& condition) const {
  std::vector<Element> elements;
  for (const auto& [place, value] : condition) {
    int i = static_cast<int>((std::sqrt(8.0 * place + 1) - 1) / 2);
    while (matrixPlace(i + 1, 0) <= place) ++i;
    while (matrixPlace(i, 0) > place) --i;
    const int j = place - matrixPlace(i, 0);
    if (i == j) {
      elements.push_back({i, i, value});
    } else {
      elements.push_back({i, j, value * HALF_ROOT});
      elements.push_back({j, i, value * HALF_ROOT});
    }
  }
  return elements;
}

void SemidefiniteCone::unpack(const double* values, Matrix& upper) const {
  for (int i = 0; i < order_; ++i) {
    double* const column = &upper[i * order_];
    for (int j = 0; j < i; ++j) column[j] = *values++ * HALF_ROOT;
    column[i] = *values++;
  }
}

void SemidefiniteCone::pack(const Matrix& upper, double* values) const {
  for (int i = 0; i < order_; ++i) {
    const double* const column = &upper[i * order_];
    for (int j = 0; j < i; ++j) *values++ = column[j] / HALF_ROOT;
    *values++ = column[i];
  }
}

void SemidefiniteCone::mirror(Matrix& upper) const {
  for (int i = 0; i < order_; ++i)
    for (int j = 0; j < i; ++j) upper[i + j * order_] = upper[j + i * order_];
}

void SemidefiniteCone::packProduct(double* values) const {
  const double half = 0.5, none = 0;
  dsyr2k_("U", "N", &order_, &order_, &half, product_.data(), &order_, inverse_.data(), &order_, &none,
          symmetric_.data(), &order_);
  pack(symmetric_, values);
}

}  // namespace karst::nimba
