#pragma once

#include <memory>
#include <utility>
#include <vector>

namespace karst::nimba {

enum class ConeKind {
  Zero,  // nothing but 0: equations
  Nonnegative,
  SecondOrder,   // the first number is at least the Euclidean norm of the others
  Semidefinite,  // a symmetric matrix, see matrixPlace
};

// The place of a symmetric matrix's element (i >= j) in its vector; off-diagonal ones are multiplied by the
// square root of 2.
inline int matrixPlace(int i, int j) {
  return i * (i + 1) / 2 + j;
}

// A cone, and the two points in it that an interior-point method scales it by: the slacks of the rows and
// their duals. Newton steps satisfy: slack step + W * dual step = -target, where `applyScaling`
// multiplies by W.
class ScaledCone {
 public:
  // size: of the vector; for a matrix its order.
  static std::unique_ptr<ScaledCone> create(ConeKind kind, int size);
  virtual ~ScaledCone() = default;

  int size() const { return size_; }
  virtual int degree() const = 0;  // slack times dual, where both are the unit
  virtual void setUnit(double* point) const = 0;

  // Updates the scaling to two points; false where one of them isn't inside the cone.
  virtual bool scale(const double* slack, const double* dual) = 0;
  virtual void applyScaling(double* step) const = 0;

  // Mehrotra's corrector: the target of a step after which slacks and duals have products of size `mean`,
  // with the second-order terms of the predictor's steps. For the predictor, mean and steps are 0.
  virtual void getTarget(double mean, const double* slackStep, const double* dualStep,
                         double* target) const = 0;
  // The longest step that keeps both points in the cone.
  virtual double longestStep(const double* slackStep, const double* dualStep) const = 0;

 protected:
  explicit ScaledCone(int size) : size_(size) {}

 private:
  int size_;
};

// A cone with a sparse W: each but the semidefinite one.
class SparseCone : public ScaledCone {
 public:
  // Where the lower triangle of W has entries, and their values. A long second-order cone has two auxiliary
  // rows behind its own, which make a sparse matrix of a dense one: W is what is left when they are
  // eliminated. Taken alone, the first is negative and the second positive.
  virtual bool hasAuxiliaryRows() const { return false; }
  virtual std::vector<std::pair<int, int>> scalingPlaces() const = 0;
  virtual void getScaling(double* entries) const = 0;

 protected:
  using ScaledCone::ScaledCone;
};

}  // namespace karst::nimba
