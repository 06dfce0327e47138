/*
 * Scales a semidefinite cone whose elements' squares carry a weight, so that a step can be turned
 * by one multiplication per pair of directions. `scale` must succeed before the rest is used: from
 * the roots of slack and dual it derives the factors, then the directions with their shares, and
 * from these `findParts` builds a short sum of matrix products. `turn` works with the shares
 * themselves, `scalingEntry` with the parts, and `getTarget` with the factors and meeting_. They
 * work in shared scratch matrices, apart from `scalingEntry`, which only reads.
 */
#include "links/nimba/conic/squared_matrix_cone.h"

#include <algorithm>
#include <cmath>

#include "links/nimba/calculations/lapack.h"

namespace karst::nimba {
namespace {

constexpr double SMALLEST_PART = 1e-7;  // relative to the largest one

}  // namespace

SquaredMatrixCone::SquaredMatrixCone(int order, double weight)
    : SemidefiniteCone(order), weight_(weight), meeting_(order), shares_(order * order) {}

bool SquaredMatrixCone::scale(const double* slack, const double* dual) {
  if (!findRoots(slack, dual)) return false;
  const double one = 1, none = 0;
  const int size = order_ * order_;
  // The eigenvalues of slack times dual, with eigenvectors in the terms in which the slack is the unit
  // matrix.
  product_ = dualRoot_;
  // Gives the dual's root times the slack's root transposed. The product of this matrix with
  // itself below is therefore symmetric, and its eigenvalues are those of slack times dual.
  dtrmm_("R", "U", "T", "N", &order_, &order_, &one, slackRoot_.data(), &order_, product_.data(), &order_);
  Matrix vectors(size);
  dgemm_("T", "N", &order_, &order_, &order_, &one, product_.data(), &order_, product_.data(), &order_, &none,
         vectors.data(), &order_);
  // A zero or NaN in front ends the scaling here, before anything is divided by its root.
  if (!findEigenvectors(vectors, meeting_) || !(meeting_[0] > 0)) return false;

  slackFactor_ = dualFactor_ = vectors;
  dtrmm_("L", "U", "T", "N", &order_, &order_, &one, slackRoot_.data(), &order_, dualFactor_.data(), &order_);
  dtrsm_("L", "U", "N", "N", &order_, &order_, &one, slackRoot_.data(), &order_, slackFactor_.data(),
         &order_);
  // An eigenvalue of 16 gives meeting_ 4 and `root` 2: the dual factor's column is halved and the
  // slack factor's doubled, so that each factor takes its own point to the same diagonal value 4.
  for (int i = 0; i < order_; ++i) {
    meeting_[i] = std::sqrt(meeting_[i]);
    const double root = std::sqrt(meeting_[i]);
    for (int k = i * order_; k < (i + 1) * order_; ++k) {
      dualFactor_[k] /= root;
      slackFactor_[k] *= root;
    }
  }

  // T is the dual factor times itself, transposed.
  Matrix others(size), left = dualFactor_;
  directions_.resize(size);
  std::vector<double> lengths(order_);
  std::vector<int> places(8 * order_);
  const int failed = withWork([&](double* space, int* length, int* info) {
    // Works on the copy `left`, because dualFactor_ is needed again for targets.
    dgesdd_("S", &order_, &order_, left.data(), &order_, lengths.data(), directions_.data(), &order_,
            others.data(), &order_, space, length, places.data(), info);
  });
  for (int i = 0; i < order_; ++i)
    for (int j = 0; j < order_; ++j) {
      const double turned = lengths[i] * lengths[i] * lengths[j] * lengths[j];
      // Stays below 1 / weight_ however large `turned` grows: with weight 2, a `turned` of 100
      // gives 100 / 201, just under 0.5.
      shares_[j + i * order_] = turned / (1 + weight_ * turned);
    }
  return failed == 0 && findParts();
}

// The matrix of the shares changes smoothly from one direction to the next, so it has a low numerical rank:
// few of its eigenvectors matter.
bool SquaredMatrixCone::findParts() {
  const double one = 1, none = 0;
  Matrix vectors = shares_;
  std::vector<double> values(order_);
  if (!findEigenvectors(vectors, values)) return false;
  // Takes both ends, as the sorted eigenvalues may include negative ones of large magnitude.
  const double most = std::max(std::abs(values.front()), std::abs(values.back()));
  parts_.clear();
  for (int r = 0; r < order_; ++r) {
    if (std::abs(values[r]) < SMALLEST_PART * most) continue;
    // Scales each direction by its entry in the eigenvector; the product with the directions
    // transposed then makes a symmetric side.
    for (int i = 0; i < order_; ++i)
      for (int k = 0; k < order_; ++k)
        product_[k + i * order_] = directions_[k + i * order_] * vectors[i + r * order_];
    Part& part = parts_.emplace_back(Part{Matrix(order_ * order_), values[r]});
    dgemm_("N", "T", &order_, &order_, &order_, &one, product_.data(), &order_, directions_.data(), &order_,
           &none, part.side.data(), &order_);
  }
  return true;
}

// Takes the sum of a dual's step and the weighted turned step, and overwrites it with the turned
// step alone.
void SquaredMatrixCone::turn(double* sum) const {
  unpack(sum, step_);
  bringIn(directions_, step_, symmetric_);
  for (size_t k = 0; k < shares_.size(); ++k) symmetric_[k] *= shares_[k];
  bringBack(directions_, symmetric_, step_);
  pack(step_, sum);
}

// Equals the trace of A F B F, summed over the parts with their factors, F being the side. Both
// lists must hold the elements of both triangles.
double SquaredMatrixCone::scalingEntry(const std::vector<Element>& a, const std::vector<Element>& b) const {
  double sum = 0;
  for (const auto& [side, factor] : parts_)
    for (const Element& x : a)
      for (const Element& y : b)
        sum += factor * x.value * y.value * side[y.i + x.i * order_] * side[y.j + x.j * order_];
  return sum;
}

void SquaredMatrixCone::getTarget(double mean, const double* slackStep, const double* dualStep,
                                  double* target) const {
  const double half = 0.5, none = 0;
  Matrix slacks(step_.size()), duals(step_.size());
  unpack(slackStep, step_);
  bringIn(slackFactor_, step_, slacks);
  unpack(dualStep, step_);
  bringIn(dualFactor_, step_, duals);
  // Fills the upper triangle only, which is all that the loop below and `bringBack` read.
  dsyr2k_("U", "N", &order_, &order_, &half, slacks.data(), &order_, duals.data(), &order_, &none,
          symmetric_.data(), &order_);
  for (int i = 0; i < order_; ++i) {
    symmetric_[i + i * order_] -= mean;
    // Dividing by the mean of the two diagonal values solves for the symmetric product with the
    // diagonal matrix: values 1 and 3 turn an element 6 into 6 * 2 / 4 = 3.
    for (int j = 0; j <= i; ++j) symmetric_[j + i * order_] *= 2 / (meeting_[i] + meeting_[j]);
    symmetric_[i + i * order_] += meeting_[i];
  }
  // Brings the diagonal matrix back to the slack, so the target is in the slack's terms.
  bringBack(dualFactor_, symmetric_, step_);
  pack(step_, target);
}

// Computes factors' X factors. `result` may be `x`, which has been read before the second product
// writes, but not `factors` or product_.
void SquaredMatrixCone::bringIn(const Matrix& factors, const Matrix& x, Matrix& result) const {
  const double one = 1, none = 0;
  dsymm_("L", "U", &order_, &order_, &one, x.data(), &order_, factors.data(), &order_, &none, product_.data(),
         &order_);
  dgemm_("T", "N", &order_, &order_, &order_, &one, factors.data(), &order_, product_.data(), &order_, &none,
         result.data(), &order_);
}

// The opposite way, factors X factors'; it undoes `bringIn` where the factors are orthogonal, as
// directions_ are.
void SquaredMatrixCone::bringBack(const Matrix& factors, const Matrix& x, Matrix& result) const {
  const double one = 1, none = 0;
  dsymm_("R", "U", &order_, &order_, &one, x.data(), &order_, factors.data(), &order_, &none, product_.data(),
         &order_);
  dgemm_("N", "T", &order_, &order_, &order_, &one, product_.data(), &order_, factors.data(), &order_, &none,
         result.data(), &order_);
}

}  // namespace karst::nimba
