#pragma once

#include <memory>
#include <utility>
#include <vector>

namespace karst::nimba {

enum class ConeKind {
  Zero,  // nothing but 0: equations
  Nonnegative,
  SecondOrder,   // the first number is at least the length of the others
  Semidefinite,  // a symmetric matrix, see matrixPlace
};

// Where a symmetric matrix's element (i >= j) stands in its vector; those beside the diagonal are kept times
// the square root of 2.
inline int matrixPlace(int i, int j) {
  return i * (i + 1) / 2 + j;
}

// A cone, and the two points in it between which an interior method works: the slacks of the rows and their
// prices. The steps of both hang together: slacks + turned prices = -target.
class ScaledCone {
 public:
  // size: of the vector; for a matrix its order.
  static std::unique_ptr<ScaledCone> create(ConeKind kind, int size);
  virtual ~ScaledCone() = default;

  int size() const { return size_; }
  virtual int degree() const = 0;  // what the unit's product with itself comes to
  virtual void setUnit(double* point) const = 0;

  // Goes to two points; false where one of them isn't inside.
  virtual bool scale(const double* slack, const double* price) = 0;
  virtual void turnPrice(double* step) const = 0;

  // The target of a step to where slacks and prices have products of this size, when these steps have shown
  // how their products bend. Where nothing bends and the products go to 0, it is the slacks: or the prices,
  // for a cone that is led by them, whose target stands on the other side: prices + turned slacks = -target.
  virtual void getTarget(double mean, const double* slackStep, const double* priceStep,
                         double* target) const = 0;
  virtual bool isLedByPrices() const { return false; }
  // How far both steps may go.
  virtual double longestStep(const double* slackStep, const double* priceStep) const = 0;

 protected:
  explicit ScaledCone(int size) : size_(size) {}

 private:
  int size_;
};

// A cone that turns prices by a matrix with few entries: each but the semidefinite one.
class SparseCone : public ScaledCone {
 public:
  // Where the matrix's lower triangle has entries, and what they are. A cone with helpers writes two more
  // rows behind its own, which stand for sums of many others: the matrix is what is left when those are
  // eliminated. Taken alone, the first is negative and the second positive.
  virtual bool hasHelpers() const { return false; }
  virtual std::vector<std::pair<int, int>> squarePlaces() const = 0;
  virtual void getSquare(double* entries) const = 0;

 protected:
  using ScaledCone::ScaledCone;
};

}  // namespace karst::nimba
