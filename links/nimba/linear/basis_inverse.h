#pragma once

#include <CoinFactorization.hpp>
#include <CoinIndexedVector.hpp>
#include <vector>

#include "links/nimba/model.h"

namespace karst::nimba {

// Solves with the basis of a linear problem, in time that grows with the nonzeros of the solution. Variables
// are the columns and then, one a row, its activity less its limit; the basis has as many of them as there
// are rows, each at a place.
class BasisInverse {
 public:
  BasisInverse(const SparseMatrix& matrix, int rows, const std::vector<char>& isBasic);

  bool exists() const { return exists_; }
  int variableAt(int place) const { return variables_[place]; }

  // How the variables of the basis, by place, move with the limit of a row.
  const CoinIndexedVector& column(int row);
  // How the variable at a place moves with the limits, by row.
  const CoinIndexedVector& row(int place);

 private:
  bool exists_ = false;
  std::vector<int> variables_;
  CoinFactorization factors_;
  CoinIndexedVector solution_, workspace_;
};

}  // namespace karst::nimba
