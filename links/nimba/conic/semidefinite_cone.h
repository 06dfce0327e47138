#pragma once

#include "links/nimba/conic/scaled_cones.h"

namespace karst::nimba {

// A sum of a matrix's elements, by their places, times their coefficients.
using MatrixCondition = std::vector<std::pair<int, double>>;

// The cone of positive semidefinite matrices, with the HKM direction (Helmberg, Kojima, Monteiro): with
// slacks S and duals Z, a step of duals turns into the symmetric part of S dZ / Z. Led by duals, the cone
// has the dual HKM direction instead, where a step of slacks turns into that of Z dS / S.
class SemidefiniteCone : public ScaledCone {
 public:
  explicit SemidefiniteCone(int order);

  void leadByDuals() { isLedByDuals_ = true; }
  bool isLedByDuals() const override { return isLedByDuals_; }

  int order() const { return order_; }
  int degree() const override { return order_; }
  void setUnit(double* point) const override;
  bool scale(const double* slack, const double* dual) override;
  void applyScaling(double* step) const override { turn(step); }
  void applyInverseScaling(double* step) const { turn(step); }
  void getTarget(double mean, const double* slackStep, const double* dualStep, double* target) const override;
  double longestStep(const double* slackStep, const double* dualStep) const override;

  // What the conditions make of the matrix C that turns steps: the lower triangle of B C B', row by row, B
  // having the conditions as its rows.
  void getScaling(const std::vector<MatrixCondition>& conditions, double* entries) const;

 protected:
  using Matrix = std::vector<double>;  // column by column; of symmetric ones, the upper triangle may do
  struct Element {
    int i, j;
    double value;
  };

  // Finds the Cholesky factors of both points; false where one isn't positive definite.
  bool findRoots(const double* slack, const double* dual);
  void unpack(const double* values, Matrix& upper) const;
  void pack(const Matrix& upper, double* values) const;
  void mirror(Matrix& upper) const;

  const int order_;
  Matrix slackRoot_, dualRoot_;                // R'R is the point, R the upper triangle
  mutable Matrix step_, product_, symmetric_;  // space to work in

 private:
  virtual void turn(double* step) const;
  // How many products add up to a single element of C.
  virtual int productsInElement() const { return 1; }
  virtual double scalingEntry(const std::vector<Element>& a, const std::vector<Element>& b) const;
  std::vector<Element> elementsOf(const MatrixCondition& condition) const;  // of both triangles
  // The symmetric part of product_ times inverse_.
  void packProduct(double* values) const;
  // Of the step, scaled so that the point with this root is the unit matrix.
  double leastEigenvalue(const Matrix& root, const double* step) const;

  bool isLedByDuals_ = false;
  Matrix leader_, inverse_;  // the point that leads, and the inverse of the other
};

}  // namespace karst::nimba
