#pragma once

#include <memory>
#include <vector>

namespace karst::nimba {

// Factors a sparse quasidefinite matrix: some rows, taken alone, are positive definite and the others
// negative definite. Any order of pivots does, so the sparsest is taken, and their signs are known. The
// caller holds the lock for SharedState::NonlinearAlgebra.
class SymmetricFactors {
 public:
  // Where the entries of one triangle stand, counted from 0. Entries at the same place add up.
  SymmetricFactors(const std::vector<int>& rows, const std::vector<int>& columns,
                   std::vector<bool> isPositive);
  ~SymmetricFactors();

  std::vector<double> values;  // of the entries, in their order

  // Of the present values; false when memory is short.
  bool factorize();
  // How many pivots are negative, also among those that should be positive.
  int negativePivots() const;
  // Puts the solution in the place of the right-hand side. False when it isn't finite.
  bool solve(std::vector<double>& rhs);

 private:
  // The lower triangle L and the diagonal D of LDL', for matrices whose factors stay so sparse that blocks
  // don't pay.
  struct Sparse {
    std::vector<int> placeOf;               // of each row in the order of the pivots
    std::vector<int> start, column, entry;  // the matrix row by row up to the diagonal, in that order
    std::vector<int> parent;                // where a column's first entry in L stands, -1 for none
    std::vector<int> first, row;            // L column by column
    std::vector<double> factor, diagonal, sign;
    int negativePivots = 0;
  };
  struct Blocks;  // the library's, for all others

  bool plan();
  void planSparse(std::vector<int> placeOf);
  void factorizeSparse();
  void solveSparse(std::vector<double>& rhs) const;

  const int size_;
  const std::vector<int> rows_, columns_;
  const std::vector<bool> isPositive_;
  std::unique_ptr<Blocks> blocks_;
  std::unique_ptr<Sparse> sparse_;
};

}  // namespace karst::nimba
