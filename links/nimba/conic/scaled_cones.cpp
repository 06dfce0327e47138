#include "links/nimba/conic/scaled_cones.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>

#include "links/nimba/calculations/lapack.h"

namespace karst::nimba {
namespace {

constexpr int LONG_CONE = 16;  // from here on a helper costs less than the whole matrix
constexpr double ENDLESS = std::numeric_limits<double>::infinity();

class ZeroCone : public ScaledCone {
 public:
  explicit ZeroCone(int size) : ScaledCone(size) {}
  int degree() const override { return 0; }
  void setUnit(double* point) const override { clear(point); }
  bool scale(const double*, const double*) override { return true; }
  void getScaledPoint(double* point) const override { clear(point); }
  void scaleSlack(double* step) const override { clear(step); }
  void scalePrice(double* step) const override { clear(step); }
  void unscaleSlack(double* step) const override { clear(step); }
  std::vector<std::pair<int, int>> squarePlaces() const override { return {}; }
  void getSquare(double*) const override {}
  void multiply(const double*, const double*, double* product) const override { clear(product); }
  void divideByPoint(double* step) const override { clear(step); }
  double longestStep(const double*) const override { return ENDLESS; }

 private:
  void clear(double* values) const { std::fill_n(values, size(), 0.0); }
};

class NonnegativeCone : public ScaledCone {
 public:
  explicit NonnegativeCone(int size) : ScaledCone(size), weight_(size), point_(size) {}
  int degree() const override { return size(); }
  void setUnit(double* point) const override { std::fill_n(point, size(), 1.0); }

  bool scale(const double* slack, const double* price) override {
    for (int i = 0; i < size(); ++i) {
      if (!(slack[i] > 0 && price[i] > 0)) return false;
      weight_[i] = std::sqrt(slack[i] / price[i]);
      point_[i] = std::sqrt(slack[i] * price[i]);
    }
    return true;
  }
  void getScaledPoint(double* point) const override { std::copy(point_.begin(), point_.end(), point); }
  void scaleSlack(double* step) const override {
    for (int i = 0; i < size(); ++i) step[i] /= weight_[i];
  }
  void scalePrice(double* step) const override {
    for (int i = 0; i < size(); ++i) step[i] *= weight_[i];
  }
  void unscaleSlack(double* step) const override { scalePrice(step); }

  std::vector<std::pair<int, int>> squarePlaces() const override {
    std::vector<std::pair<int, int>> places;
    for (int i = 0; i < size(); ++i) places.emplace_back(i, i);
    return places;
  }
  void getSquare(double* entries) const override {
    for (int i = 0; i < size(); ++i) entries[i] = weight_[i] * weight_[i];
  }

  void multiply(const double* a, const double* b, double* product) const override {
    for (int i = 0; i < size(); ++i) product[i] = a[i] * b[i];
  }
  void divideByPoint(double* step) const override {
    for (int i = 0; i < size(); ++i) step[i] /= point_[i];
  }
  double longestStep(const double* step) const override {
    double most = ENDLESS;
    for (int i = 0; i < size(); ++i)
      if (step[i] < 0) most = std::min(most, -point_[i] / step[i]);
    return most;
  }

 private:
  std::vector<double> weight_, point_;
};

class SecondOrderCone : public ScaledCone {
 public:
  explicit SecondOrderCone(int size) : ScaledCone(size), direction_(size), point_(size) {}
  int degree() const override { return 1; }
  void setUnit(double* point) const override {
    std::fill_n(point, size(), 0.0);
    point[0] = 1;
  }

  bool scale(const double* slack, const double* price) override {
    const double s = height(slack), z = height(price);
    if (!(s > 0 && z > 0 && slack[0] > 0 && price[0] > 0)) return false;
    const double inner = std::inner_product(slack, slack + size(), price, 0.0) / (s * z);
    const double factor = 1 / std::sqrt(2 * (1 + inner));
    for (int i = 0; i < size(); ++i)
      direction_[i] = factor * (slack[i] / s + (i == 0 ? price[i] : -price[i]) / z);
    // The direction has height 1; rounding must not take it away.
    direction_[0] = std::sqrt(
        1 + std::inner_product(direction_.begin() + 1, direction_.end(), direction_.begin() + 1, 0.0));
    factor_ = std::sqrt(s / z);
    std::copy_n(price, size(), point_.data());
    scalePrice(point_.data());
    return true;
  }
  void getScaledPoint(double* point) const override { std::copy(point_.begin(), point_.end(), point); }
  void scaleSlack(double* step) const override { turn(step, -1, 1 / factor_); }
  void scalePrice(double* step) const override { turn(step, 1, factor_); }
  void unscaleSlack(double* step) const override { scalePrice(step); }

  // 2 ww' - J, times the factor's square: short as it is, long as -J and a helper for ww'.
  bool hasHelper() const override { return size() >= LONG_CONE; }
  std::vector<std::pair<int, int>> squarePlaces() const override {
    std::vector<std::pair<int, int>> places;
    for (int i = 0; i < size(); ++i)
      for (int j = hasHelper() ? i : 0; j <= i; ++j) places.emplace_back(i, j);
    for (int i = 0; hasHelper() && i <= size(); ++i) places.emplace_back(size(), i);
    return places;
  }
  void getSquare(double* entries) const override {
    const double square = factor_ * factor_;
    const auto reflection = [](int i) { return i == 0 ? -1 : 1; };
    if (hasHelper()) {
      for (int i = 0; i < size(); ++i) *entries++ = square * reflection(i);
      for (int i = 0; i < size(); ++i) *entries++ = std::sqrt(2.0) * factor_ * direction_[i];
      *entries = -1;
      return;
    }
    for (int i = 0; i < size(); ++i)
      for (int j = 0; j <= i; ++j)
        *entries++ = square * (2 * direction_[i] * direction_[j] + (i == j ? reflection(i) : 0));
  }

  void multiply(const double* a, const double* b, double* product) const override {
    const double inner = std::inner_product(a, a + size(), b, 0.0), a0 = a[0], b0 = b[0];
    for (int i = 1; i < size(); ++i) product[i] = a0 * b[i] + b0 * a[i];
    product[0] = inner;
  }
  void divideByPoint(double* step) const override {
    const double square = height(point_.data());
    const double first = (point_[0] * step[0] - tail(point_.data(), step)) / (square * square);
    for (int i = 1; i < size(); ++i) step[i] = (step[i] - first * point_[i]) / point_[0];
    step[0] = first;
  }
  double longestStep(const double* step) const override {
    // The height's square along the step: a t^2 + 2 b t + c.
    const double a = step[0] * step[0] - tail(step, step);
    const double b = point_[0] * step[0] - tail(point_.data(), step);
    const double c = height(point_.data()) * height(point_.data());
    const double root = b * b - a * c;
    if (root < 0 || (a >= 0 && b >= 0)) return ENDLESS;
    const double sum = -(b + std::copysign(std::sqrt(root), b));
    double most = ENDLESS;
    for (const double t : {a != 0 ? sum / a : ENDLESS, sum != 0 ? c / sum : ENDLESS})
      if (t > 0) most = std::min(most, t);
    return most;
  }

 private:
  double tail(const double* a, const double* b) const {
    return std::inner_product(a + 1, a + size(), b + 1, 0.0);
  }
  // How far inside the point is; NaN outside.
  double height(const double* point) const {
    const double length = std::sqrt(tail(point, point));
    return std::sqrt((point[0] - length) * (point[0] + length));
  }
  void turn(double* step, double sign, double factor) const {
    const double inner = tail(direction_.data(), step);
    const double share = sign * step[0] + inner / (1 + direction_[0]);
    step[0] = factor * (direction_[0] * step[0] + sign * inner);
    for (int i = 1; i < size(); ++i) step[i] = factor * (step[i] + share * direction_[i]);
  }

  double factor_ = 1;
  std::vector<double> direction_, point_;
};

// Square matrices, column by column.
using Matrix = std::vector<double>;

class SemidefiniteCone : public ScaledCone {
 public:
  explicit SemidefiniteCone(int order)
      : ScaledCone(order * (order + 1) / 2),
        order_(order),
        point_(order),
        spread_(order * order),
        gather_(order * order) {}
  bool isMatrix() const override { return true; }
  int degree() const override { return order_; }
  void setUnit(double* point) const override {
    std::fill_n(point, size(), 0.0);
    for (int i = 0; i < order_; ++i) point[matrixPlace(i, i)] = 1;
  }

  bool scale(const double* slack, const double* price) override {
    Matrix slackRoot = unpacked(slack), priceRoot = unpacked(price);
    if (!takeRoot(slackRoot) || !takeRoot(priceRoot)) return false;
    Matrix between = product(priceRoot, 'T', slackRoot, 'N'), left(between.size()), right(between.size());
    std::vector<int> work(8 * order_);
    const int failed = withWork([&](double* space, int* length, int* info) {
      dgesdd_("A", &order_, &order_, between.data(), &order_, point_.data(), left.data(), &order_,
              right.data(), &order_, space, length, work.data(), info);
    });
    if (failed != 0 || !(point_.back() > 0)) return false;
    spread_ = product(slackRoot, 'N', right, 'T');
    gather_ = product(left, 'T', priceRoot, 'T');
    for (int j = 0; j < order_; ++j)
      for (int i = 0; i < order_; ++i) {
        spread_[i + j * order_] /= std::sqrt(point_[j]);
        gather_[i + j * order_] /= std::sqrt(point_[i]);
      }
    square_ = product(spread_, 'N', spread_, 'T');
    return true;
  }
  void getScaledPoint(double* point) const override {
    std::fill_n(point, size(), 0.0);
    for (int i = 0; i < order_; ++i) point[matrixPlace(i, i)] = point_[i];
  }
  void scaleSlack(double* step) const override { surround(gather_, 'N', 'T', step); }
  void scalePrice(double* step) const override { surround(spread_, 'T', 'N', step); }
  void unscaleSlack(double* step) const override { surround(spread_, 'N', 'T', step); }
  void turnPrice(double* step) const override { surround(square_, 'N', 'N', step); }

  std::vector<std::pair<int, int>> squarePlaces() const override {
    std::vector<std::pair<int, int>> places;
    for (int i = 0; i < size(); ++i)
      for (int j = 0; j <= i; ++j) places.emplace_back(i, j);
    return places;
  }
  void getSquare(double* entries) const override {
    const auto at = [&](int i, int j) { return square_[i + j * order_]; };
    for (int i = 0; i < order_; ++i)
      for (int j = 0; j <= i; ++j)
        for (int k = 0; k <= i; ++k)
          for (int l = 0; l <= (k == i ? j : k); ++l)
            *entries++ = (i == j ? std::sqrt(0.5) : 1) * (k == l ? std::sqrt(0.5) : 1) *
                         (at(i, k) * at(j, l) + at(i, l) * at(j, k));
  }

  void getSquare(const std::vector<MatrixCondition>& conditions, double* entries) const override {
    std::vector<Elements> all;
    for (const MatrixCondition& condition : conditions) all.push_back(elementsOf(condition));
    for (size_t r = 0; r < all.size(); ++r) {
      const Matrix turned = surrounded(all[r]);
      for (size_t s = 0; s <= r; ++s) {
        double sum = 0;
        for (const Element& element : all[s]) sum += element.value * turned[element.i + element.j * order_];
        *entries++ = sum;
      }
    }
  }

  void multiply(const double* a, const double* b, double* result) const override {
    Matrix both = product(unpacked(a), 'N', unpacked(b), 'N');
    for (int i = 0; i < order_; ++i)
      for (int j = 0; j <= i; ++j) both[i + j * order_] = (both[i + j * order_] + both[j + i * order_]) / 2;
    pack(both, result);
  }
  void divideByPoint(double* step) const override {
    for (int i = 0; i < order_; ++i)
      for (int j = 0; j <= i; ++j) step[matrixPlace(i, j)] *= 2 / (point_[i] + point_[j]);
  }
  double longestStep(const double* step) const override {
    Matrix relative = unpacked(step);
    for (int j = 0; j < order_; ++j)
      for (int i = 0; i < order_; ++i) relative[i + j * order_] /= std::sqrt(point_[i] * point_[j]);
    std::vector<double> eigenvalues(order_);
    const int failed = withWork([&](double* space, int* length, int* info) {
      dsyev_("N", "L", &order_, relative.data(), &order_, eigenvalues.data(), space, length, info);
    });
    if (failed != 0) return 0;
    return eigenvalues[0] < 0 ? -1 / eigenvalues[0] : ENDLESS;
  }

 private:
  // Of a symmetric matrix, both triangles.
  struct Element {
    int i, j;
    double value;
  };
  using Elements = std::vector<Element>;

  Elements elementsOf(const MatrixCondition& condition) const {
    Elements elements;
    for (const auto& [place, value] : condition) {
      int i = static_cast<int>((std::sqrt(8.0 * place + 1) - 1) / 2);
      while (matrixPlace(i + 1, 0) <= place) ++i;
      while (matrixPlace(i, 0) > place) --i;
      const int j = place - matrixPlace(i, 0);
      if (i == j) {
        elements.push_back({i, i, value});
      } else {
        elements.push_back({i, j, value * std::sqrt(0.5)});
        elements.push_back({j, i, value * std::sqrt(0.5)});
      }
    }
    return elements;
  }

  // The matrix of these elements between two of square_: by the elements where they are few.
  Matrix surrounded(const Elements& elements) const {
    const Matrix& g = square_;
    Matrix result(g.size());
    if (elements.size() < 2 * static_cast<size_t>(order_)) {
      for (const auto& [i, j, value] : elements)
        for (int l = 0; l < order_; ++l) {
          const double factor = value * g[l + j * order_];
          for (int k = 0; k < order_; ++k) result[k + l * order_] += factor * g[k + i * order_];
        }
      return result;
    }
    for (const auto& [i, j, value] : elements) result[i + j * order_] += value;
    return product(product(g, 'N', result, 'N'), 'N', g, 'N');
  }

  Matrix unpacked(const double* values) const {
    Matrix whole(order_ * order_);
    for (int i = 0; i < order_; ++i)
      for (int j = 0; j <= i; ++j)
        whole[i + j * order_] = whole[j + i * order_] =
            values[matrixPlace(i, j)] * (i == j ? 1 : std::sqrt(0.5));
    return whole;
  }
  void pack(const Matrix& whole, double* values) const {
    for (int i = 0; i < order_; ++i)
      for (int j = 0; j <= i; ++j)
        values[matrixPlace(i, j)] = whole[i + j * order_] * (i == j ? 1 : std::sqrt(2.0));
  }
  Matrix product(const Matrix& a, char formA, const Matrix& b, char formB) const {
    const double one = 1, none = 0;
    Matrix result(order_ * order_);
    dgemm_(&formA, &formB, &order_, &order_, &order_, &one, a.data(), &order_, b.data(), &order_, &none,
           result.data(), &order_);
    return result;
  }
  void surround(const Matrix& by, char before, char behind, double* step) const {
    pack(product(product(by, before, unpacked(step), 'N'), 'N', by, behind), step);
  }
  // The lower triangle whose product with its transpose is the matrix.
  bool takeRoot(Matrix& matrix) const {
    int info = 0;
    dpotrf_("L", &order_, matrix.data(), &order_, &info);
    for (int j = 1; j < order_; ++j) std::fill_n(matrix.begin() + j * order_, j, 0.0);
    return info == 0;
  }

  const int order_;
  std::vector<double> point_;  // the scaled point is a diagonal matrix
  Matrix square_;              // spread_ times its transpose
  Matrix spread_, gather_;     // lead from the scaled point to the slack, and back; inverse to each other
};

}  // namespace

std::unique_ptr<ScaledCone> ScaledCone::create(ConeKind kind, int size) {
  switch (kind) {
    case ConeKind::Zero:
      return std::make_unique<ZeroCone>(size);
    case ConeKind::Nonnegative:
      return std::make_unique<NonnegativeCone>(size);
    case ConeKind::SecondOrder:
      return std::make_unique<SecondOrderCone>(size);
    case ConeKind::Semidefinite:
      return std::make_unique<SemidefiniteCone>(size);
  }
  return nullptr;
}

}  // namespace karst::nimba
