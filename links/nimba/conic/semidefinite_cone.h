#pragma once

#include "links/nimba/conic/scaled_cones.h"

namespace karst::nimba {

// A sum of a matrix's elements, by their places, times their coefficients.
using MatrixCondition = std::vector<std::pair<int, double>>;

// The cone of positive semidefinite matrices, with the scaling of Nesterov and Todd: it maps slacks and duals
// to the same diagonal matrix, and a step of duals dZ turns into T dZ T. Led by duals, the cone turns steps
// of slacks the other way, with the inverse of T.
//
// Where the objective has the elements' squares, as for the nearest correlation matrix, each costs
// weight * slack^2 / 2. The Newton equations then only give the sum of a dual's step and weight times the
// turned step. With the eigenvectors of T these sums can be separated element by element, which `turn` does.
class SemidefiniteCone : public ScaledCone {
 public:
  explicit SemidefiniteCone(int order);

  void leadByDuals() { isLedByDuals_ = true; }
  void weighSquares(double weight) { weight_ = weight; }

  int degree() const override { return order_; }
  void setUnit(double* point) const override;
  bool scale(const double* slack, const double* dual) override;
  void applyScaling(double* step) const override { turn(step); }
  void getTarget(double mean, const double* slackStep, const double* dualStep, double* target) const override;
  double longestStep(const double* slackStep, const double* dualStep) const override;

  void turn(double* step) const;
  // What the conditions make of the matrix C that turns steps: the lower triangle of B C B', row by row, B
  // having the conditions as its rows.
  void getScaling(const std::vector<MatrixCondition>& conditions, double* entries) const;

 private:
  using Matrix = std::vector<double>;  // column by column; of symmetric ones, the upper triangle may do
  struct Element {
    int i, j;
    double value;
  };
  // The matrix F X F times this factor: one, or a few that add up, are what a step X turns into.
  struct Part {
    Matrix side;
    double factor;
  };

  bool separateSquares();
  std::vector<Element> elementsOf(const MatrixCondition& condition) const;  // of both triangles
  double scalingEntry(const std::vector<Element>& a, const std::vector<Element>& b) const;
  // Of the step, scaled so that the point with this root is the unit matrix.
  double leastEigenvalue(const Matrix& root, const double* step) const;
  // factors' X factors and factors X factors', of a symmetric X.
  void bringIn(const Matrix& factors, const Matrix& x, Matrix& result) const;
  void bringBack(const Matrix& factors, const Matrix& x, Matrix& result) const;
  void unpack(const double* values, Matrix& upper) const;
  void pack(const Matrix& upper, double* values) const;

  const int order_;
  bool isLedByDuals_ = false;
  double weight_ = 0;
  Matrix slackRoot_, dualRoot_;      // R'R is the point, R the upper triangle
  std::vector<double> meeting_;      // the diagonal matrix
  Matrix dualFactor_, slackFactor_;  // lead there; T is the dual factor times itself, transposed
  std::vector<Part> parts_;
  Matrix directions_, shares_;  // the eigenvectors of T, and what becomes of a sum between two of them
  mutable Matrix step_, product_, symmetric_;  // space to work in
};

}  // namespace karst::nimba
