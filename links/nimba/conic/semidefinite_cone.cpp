/*
 * Does the matrix algebra of one semidefinite cone through BLAS and LAPACK. A successful `scale`
 * has to come first: it leaves the roots, factors and parts that turning, targets and step lengths
 * read. Steps arrive packed, are unpacked into an upper triangle and multiplied by a factor from
 * both sides; turned steps and targets are packed again. `getScaling` either turns a whole
 * condition or sums over single elements, whichever it reckons cheaper. Const methods too write to
 * step_, product_ and symmetric_, so two such calls on one cone must not overlap.
 */
#include "links/nimba/conic/semidefinite_cone.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

#include "links/nimba/lapack.h"

namespace karst::nimba {
namespace {

constexpr double UNLIMITED = std::numeric_limits<double>::infinity();
constexpr double SLOWNESS = 12;         // of sums over single elements relative to a product of matrices
constexpr double SMALLEST_PART = 1e-7;  // relative to the largest one

// Packed values hold an element off the diagonal times the root of two, so that a plain dot
// product counts both triangles: elements 3 and 5 are packed as 4.243 and 7.071, whose product is
// 30, twice 15.
const double HALF_ROOT = std::sqrt(0.5);

}  // namespace

SemidefiniteCone::SemidefiniteCone(int order)
    : ScaledCone(matrixPlace(order, 0)),
      order_(order),
      slackRoot_(order * order),
      dualRoot_(order * order),
      meeting_(order),
      step_(order * order),
      product_(order * order),
      symmetric_(order * order) {}

void SemidefiniteCone::setUnit(double* point) const {
  std::fill_n(point, size(), 0.0);
  for (int i = 0; i < order_; ++i) point[matrixPlace(i, i)] = 1;
}

// With the slack S = R'R and the dual Z, the eigenvectors Q of R Z R' give both factors: R'Q /
// sqrt(m) for duals and inverse(R) Q sqrt(m) for slacks, m being the roots of the eigenvalues. For
// order 1, S = 4 and Z = 1, m is 2 and the factors are 1.414 and 0.707. T is then 2, and T Z T is
// 4, the slack again.
bool SemidefiniteCone::scale(const double* slack, const double* dual) {
  unpack(slack, slackRoot_);
  unpack(dual, dualRoot_);
  int info = 0;
  for (Matrix* const root : {&slackRoot_, &dualRoot_}) {
    dpotrf_("U", &order_, root->data(), &order_, &info);
    if (info != 0) return false;  // not positive definite
  }
  // The eigenvalues of slack times dual, with eigenvectors in the terms in which the slack is the unit
  // matrix.
  const double one = 1, none = 0;
  // The copy is multiplied as a full matrix. This relies on the zeros below dualRoot_'s diagonal,
  // which stay from the constructor because `unpack` and dpotrf_ write the upper triangle only.
  product_ = dualRoot_;
  dtrmm_("R", "U", "T", "N", &order_, &order_, &one, slackRoot_.data(), &order_, product_.data(), &order_);
  Matrix vectors(product_.size());
  dgemm_("T", "N", &order_, &order_, &order_, &one, product_.data(), &order_, product_.data(), &order_, &none,
         vectors.data(), &order_);
  // Expects the smallest eigenvalue first. The negated comparison also turns away NaN, and zero
  // must not pass because the loop below divides by its root.
  if (!findEigenvectors(vectors, meeting_) || !(meeting_[0] > 0)) return false;

  slackFactor_ = dualFactor_ = vectors;
  dtrmm_("L", "U", "T", "N", &order_, &order_, &one, slackRoot_.data(), &order_, dualFactor_.data(), &order_);
  dtrsm_("L", "U", "N", "N", &order_, &order_, &one, slackRoot_.data(), &order_, slackFactor_.data(),
         &order_);
  for (int i = 0; i < order_; ++i) {
    meeting_[i] = std::sqrt(meeting_[i]);
    const double root = std::sqrt(meeting_[i]);
    for (int k = i * order_; k < (i + 1) * order_; ++k) {
      dualFactor_[k] /= root;
      slackFactor_[k] *= root;
    }
  }
  if (weight_ > 0) return separateSquares();
  const Matrix& factor = isLedByDuals_ ? slackFactor_ : dualFactor_;
  parts_.assign(1, {Matrix(product_.size()), 1});
  // Forms both triangles, since `scalingEntry` reads a side at any pair of indices.
  dgemm_("N", "T", &order_, &order_, &order_, &one, factor.data(), &order_, factor.data(), &order_, &none,
         parts_[0].side.data(), &order_);
  return true;
}

// Gets the eigenvectors of T without forming it: they are the left singular vectors of the dual
// factor, and the squared singular values are the eigenvalues.
bool SemidefiniteCone::separateSquares() {
  Matrix others(product_.size()), left = dualFactor_;
  directions_.resize(product_.size());
  shares_.resize(product_.size());
  std::vector<double> lengths(order_);
  std::vector<int> places(8 * order_);
  const int failed = withWork([&](double* space, int* length, int* info) {
    // Overwrites its input, hence the copy: `getTarget` still needs dualFactor_.
    dgesdd_("S", &order_, &order_, left.data(), &order_, lengths.data(), directions_.data(), &order_,
            others.data(), &order_, space, length, places.data(), info);
  });
  for (int i = 0; i < order_; ++i)
    for (int j = 0; j < order_; ++j) {
      // T X T multiplies the element between directions i and j by `turned`. If that is 6 and the
      // weight 0.5, a dual's step of 1 gives the sum 1 + 0.5 * 6 = 4, and the share 6 / 4 = 1.5
      // leads from this sum back to the turned step, 6.
      const double turned = lengths[i] * lengths[i] * lengths[j] * lengths[j];
      shares_[j + i * order_] = turned / (1 + weight_ * turned);
    }
  if (failed != 0) return false;

  // The matrix of the shares changes smoothly from one direction to the next, so it has a low numerical rank:
  // few of its eigenvectors matter.
  const double one = 1, none = 0;
  Matrix vectors = shares_;
  std::vector<double> values(order_);
  if (!findEigenvectors(vectors, values)) return false;
  // Eigenvalues of the shares can be negative, so the largest magnitude may stand at either end of
  // the sorted values.
  const double most = std::max(std::abs(values.front()), std::abs(values.back()));
  parts_.clear();
  for (int r = 0; r < order_; ++r) {
    // What is dropped here is missing from `scalingEntry` only; `turn` uses the shares in full.
    if (std::abs(values[r]) < SMALLEST_PART * most) continue;
    // Eigenvector v gives the side D diag(v) D', D being the directions. With order 2 and all
    // shares equal to s, one part remains: its factor is 2s and its side 0.707 times the unit
    // matrix, which together multiply a step by s.
    for (int i = 0; i < order_; ++i)
      for (int k = 0; k < order_; ++k)
        product_[k + i * order_] = directions_[k + i * order_] * vectors[i + r * order_];
    Part& part = parts_.emplace_back(Part{Matrix(product_.size()), values[r]});
    dgemm_("N", "T", &order_, &order_, &order_, &one, product_.data(), &order_, directions_.data(), &order_,
           &none, part.side.data(), &order_);
  }
  return true;
}

void SemidefiniteCone::turn(double* step) const {
  unpack(step, step_);
  if (weight_ > 0) {
    bringIn(directions_, step_, symmetric_);
    for (size_t k = 0; k < shares_.size(); ++k) symmetric_[k] *= shares_[k];
    bringBack(directions_, symmetric_, step_);
  } else {
    // The side is symmetric, so this is side X side.
    bringBack(parts_[0].side, step_, symmetric_);
    step_.swap(symmetric_);
  }
  pack(step_, step);
}

// In the factors' terms both points are the diagonal matrix m. The target there is m plus the
// solution Y of (m Y + Y m) / 2 = C - mean, C being the symmetric product of the two steps. With
// zero steps and a zero mean, the leading point itself comes out.
void SemidefiniteCone::getTarget(double mean, const double* slackStep, const double* dualStep,
                                 double* target) const {
  const double half = 0.5, none = 0;
  Matrix slacks(step_.size()), duals(step_.size());
  unpack(slackStep, step_);
  bringIn(slackFactor_, step_, slacks);
  unpack(dualStep, step_);
  bringIn(dualFactor_, step_, duals);
  dsyr2k_("U", "N", &order_, &order_, &half, slacks.data(), &order_, duals.data(), &order_, &none,
          symmetric_.data(), &order_);
  for (int i = 0; i < order_; ++i) {
    symmetric_[i + i * order_] -= mean;
    // Undoes the product with m, so the mean has to be subtracted before and m added after. On the
    // diagonal, m = 2, C = 0.5 and a mean of 1 give -0.5 / 2 + 2 = 1.75.
    for (int j = 0; j <= i; ++j) symmetric_[j + i * order_] *= 2 / (meeting_[i] + meeting_[j]);
    symmetric_[i + i * order_] += meeting_[i];
  }
  bringBack(isLedByDuals_ ? slackFactor_ : dualFactor_, symmetric_, step_);
  pack(step_, target);
}

// In terms where the point is the unit matrix, a step of length t leaves the least eigenvalue 1 +
// t * least. With least = -4 the boundary is reached at 0.25.
double SemidefiniteCone::longestStep(const double* slackStep, const double* dualStep) const {
  const double least = std::min(leastEigenvalue(slackRoot_, slackStep), leastEigenvalue(dualRoot_, dualStep));
  return least < 0 ? -1 / least : UNLIMITED;
}

double SemidefiniteCone::leastEigenvalue(const Matrix& root, const double* step) const {
  unpack(step, step_);
  const int kind = 1;
  int info = 0;
  // Needs the root as dpotrf_ left it, so the step is measured from the point last given to
  // `scale`.
  dsygst_(&kind, "U", &order_, step_.data(), &order_, root.data(), &order_, &info);
  std::vector<double> eigenvalues(order_);
  const int failed = withWork([&](double* space, int* length, int* info) {
    dsyev_("N", "U", &order_, step_.data(), &order_, eigenvalues.data(), space, length, info);
  });
  // The eigenvalues come in ascending order. A failure yields minus infinity, which `longestStep`
  // turns into a length of zero.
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
  const double product = 4.0 * order_ * order_ * order_ / SLOWNESS / static_cast<double>(parts_.size());
  std::vector<double> turned(size());
  for (size_t a = 0; a < order.size(); ++a) {
    const int r = order[a];
    // `left` still includes this condition, as it is paired with itself too. With 100 elements and
    // 1000 left, 100000 exceeds 9000 + 1000, so the matrix is turned.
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
      // The scaling is symmetric, so a pair met in sorted order can go to the lower triangle:
      // conditions 3 and 1 go to 3 * 4 / 2 + 1 = 7.
      entries[static_cast<size_t>(std::max(r, s)) * (std::max(r, s) + 1) / 2 + std::min(r, s)] = sum;
    }
  }
}

double SemidefiniteCone::scalingEntry(const std::vector<Element>& a, const std::vector<Element>& b) const {
  double sum = 0;
  for (const auto& [side, factor] : parts_)
    for (const Element& x : a)
      for (const Element& y : b)
        sum += factor * x.value * y.value * side[y.i + x.i * order_] * side[y.j + x.j * order_];
  return sum;
}

std::vector<SemidefiniteCone::Element> SemidefiniteCone::elementsOf(const MatrixCondition& condition) const {
  std::vector<Element> elements;
  for (const auto& [place, value] : condition) {
    // Inverts the triangular numbering; the loops correct a rounded root. Place 4 gives 2.37, thus
    // row 2, which begins at 3, and column 1.
    int i = static_cast<int>((std::sqrt(8.0 * place + 1) - 1) / 2);
    while (matrixPlace(i + 1, 0) <= place) ++i;
    while (matrixPlace(i, 0) > place) --i;
    const int j = place - matrixPlace(i, 0);
    if (i == j) {
      elements.push_back({i, i, value});
    } else {
      // One half of the packed root of two goes to each triangle.
      elements.push_back({i, j, value * HALF_ROOT});
      elements.push_back({j, i, value * HALF_ROOT});
    }
  }
  return elements;
}

// Leaves the elements below the diagonal as they were, so readers of the result must keep to the
// upper triangle.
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

// Reads only x's upper triangle but fills all of the result. The intermediate goes to product_, so
// no argument may be that matrix.
void SemidefiniteCone::bringIn(const Matrix& factors, const Matrix& x, Matrix& result) const {
  const double one = 1, none = 0;
  dsymm_("L", "U", &order_, &order_, &one, x.data(), &order_, factors.data(), &order_, &none, product_.data(),
         &order_);
  dgemm_("T", "N", &order_, &order_, &order_, &one, factors.data(), &order_, product_.data(), &order_, &none,
         result.data(), &order_);
}

void SemidefiniteCone::bringBack(const Matrix& factors, const Matrix& x, Matrix& result) const {
  const double one = 1, none = 0;
  dsymm_("R", "U", &order_, &order_, &one, x.data(), &order_, factors.data(), &order_, &none, product_.data(),
         &order_);
  dgemm_("N", "T", &order_, &order_, &order_, &one, product_.data(), &order_, factors.data(), &order_, &none,
         result.data(), &order_);
}

}  // namespace karst::nimba
