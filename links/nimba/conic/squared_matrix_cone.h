#pragma once

#include "links/nimba/conic/semidefinite_cone.h"

namespace karst::nimba {

// A semidefinite matrix whose elements cost weight * slack^2 / 2 each, as in the nearest correlation matrix.
// It uses the scaling of Nesterov and Todd, which maps slacks and duals to the same diagonal matrix; there a
// step of duals dZ turns into T dZ T. The Newton equations only give the sum of a dual's step and weight
// times the turned step. With the eigenvectors of T these sums can be separated element by element, which
// applyScaling does.
class SquaredMatrixCone : public SemidefiniteCone {
 public:
  SquaredMatrixCone(int order, double weight);

  bool scale(const double* slack, const double* dual) override;
  void getTarget(double mean, const double* slackStep, const double* dualStep, double* target) const override;

 private:
  // The matrix F X F times this factor: a few of them add up to what a sum turns into.
  struct Part {
    Matrix side;
    double factor;
  };

  void turn(double* sum) const override;
  int productsInElement() const override { return static_cast<int>(parts_.size()); }
  double scalingEntry(const std::vector<Element>& a, const std::vector<Element>& b) const override;
  bool findParts();
  // factors' X factors and factors X factors', of a symmetric X.
  void bringIn(const Matrix& factors, const Matrix& x, Matrix& result) const;
  void bringBack(const Matrix& factors, const Matrix& x, Matrix& result) const;

  const double weight_;
  std::vector<double> meeting_;      // the diagonal matrix
  Matrix dualFactor_, slackFactor_;  // lead there
  Matrix directions_;                // the eigenvectors of T,
  Matrix shares_;                    // and what becomes of a sum between two of them
  std::vector<Part> parts_;
};

}  // namespace karst::nimba
