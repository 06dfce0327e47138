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

// A sum of a matrix's elements, by their places, times their coefficients.
using MatrixCondition = std::vector<std::pair<int, double>>;

// A cone, and the two points in it between which an interior method works: the slacks of the rows and their
// prices. Where both become the same, the scaled point, the method computes its steps.
class ScaledCone {
 public:
  // size: of the vector; for a matrix its order.
  static std::unique_ptr<ScaledCone> create(ConeKind kind, int size);
  virtual ~ScaledCone() = default;

  int size() const { return size_; }
  virtual int degree() const = 0;  // what the unit's product with itself comes to
  virtual void setUnit(double* point) const = 0;

  // Finds the scaling for two points; false where one of them isn't inside.
  virtual bool scale(const double* slack, const double* price) = 0;
  virtual void getScaledPoint(double* point) const = 0;
  virtual void scaleSlack(double* step) const = 0;
  virtual void scalePrice(double* step) const = 0;
  virtual void unscaleSlack(double* step) const = 0;

  // Turns a step of prices into one of slacks.
  virtual void turnPrice(double* step) const {
    scalePrice(step);
    unscaleSlack(step);
  }
  // The matrix that does so: where its lower triangle has entries, and
  // what they are. A cone with a helper writes one more row behind its own, which stands for a sum of many
  // others: the matrix is what is left when that row is eliminated.
  virtual bool hasHelper() const { return false; }
  virtual bool isMatrix() const { return false; }
  virtual std::vector<std::pair<int, int>> squarePlaces() const = 0;
  virtual void getSquare(double* entries) const = 0;
  // What these conditions make of that matrix C: the lower triangle of B C B', row by row, B having the
  // conditions as its rows. Only matrices have it.
  virtual void getSquare(const std::vector<MatrixCondition>& conditions, double* entries) const {}

  // In scaled terms: the cone's own product, its inverse at the scaled point, and how far a step may go from
  // there.
  virtual void multiply(const double* a, const double* b, double* product) const = 0;
  virtual void divideByPoint(double* step) const = 0;
  virtual double longestStep(const double* step) const = 0;

 protected:
  explicit ScaledCone(int size) : size_(size) {}

 private:
  int size_;
};

// Where a symmetric matrix's element (i >= j) stands in its vector; those beside the diagonal are kept times
// the square root of 2.
inline int matrixPlace(int i, int j) {
  return i * (i + 1) / 2 + j;
}

}  // namespace karst::nimba
