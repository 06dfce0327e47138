#pragma once

#include <memory>
#include <vector>

namespace karst::nimba {

// Factors a sparse symmetric matrix, whatever the signs of its eigenvalues. The caller holds the lock for
// SharedState::NonlinearAlgebra.
class SymmetricFactors {
 public:
  // Where the entries of one triangle stand, counted from 0. Entries at the same place add up.
  SymmetricFactors(int size, const std::vector<int>& rows, const std::vector<int>& columns);
  ~SymmetricFactors();

  std::vector<double> values;  // of the entries, in their order

  // To be called before the first factorization of a matrix that has factors in any order: chooses one that
  // keeps them sparse and stays with it, whatever the values are. Tells each row's place in it and how many
  // operations a factorization takes. False when memory is short.
  bool takeAnyPivots(std::vector<int>& placeOf, double& work);

  // Of the present values; false when the matrix is singular or memory is short.
  bool factorize();
  int negativePivots() const;
  // Puts the solution in the place of the right-hand side. False when it isn't finite.
  bool solve(std::vector<double>& rhs);

 private:
  struct Solver;
  bool run(int job);

  std::vector<int> rows_, columns_;
  std::unique_ptr<Solver> solver_;
  bool analysed_ = false;
};

}  // namespace karst::nimba
