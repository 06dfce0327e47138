/*
 * Gathers the columns of the basis as triplets, factorizes them once and then answers each query
 * by solving with a unit vector. Both queries write to the same vectors, so a result holds only
 * until the next call. They need a basis that exists.
 */
#include "links/nimba/linear/basis_inverse.h"

#include <algorithm>

namespace karst::nimba {

BasisInverse::BasisInverse(const SparseMatrix& matrix, int rows, const std::vector<char>& isBasic) {
  const int columns = static_cast<int>(matrix.start.size()) - 1;
  std::vector<int> basics, row, place;
  std::vector<double> value;
  const auto add = [&](int entryRow, double entry) {
    row.push_back(entryRow);
    place.push_back(static_cast<int>(basics.size()));
    value.push_back(entry);
  };
  for (int i = 0; i < rows; ++i)  // the factorization wants them first
    if (isBasic[columns + i]) {
      add(i, factors_.slackValue());
      basics.push_back(columns + i);
    }
  for (int j = 0; j < columns; ++j)
    if (isBasic[j]) {
      for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k) add(matrix.row[k], matrix.value[k]);
      basics.push_back(j);
    }
  // Too few or too many variables make no square matrix, so exists_ stays false.
  if (static_cast<int>(basics.size()) != rows) return;
  if (rows == 0) {
    exists_ = true;
    return;
  }
  std::vector<int> placeOf(rows);
  // Leaves room for fill-in of the factors: 5 entries in 3 rows get 13 places.
  const int entries = static_cast<int>(value.size()), room = 2 * entries + rows;
  exists_ = factors_.factorize(rows, rows, entries, room, room, row.data(), place.data(), value.data(),
                               placeOf.data()) == 0;
  if (!exists_) return;
  factors_.goSparse();
  variables_.resize(rows);
  // Pivoting reorders the basis, so the variable gathered as number k ends up at placeOf[k].
  for (int k = 0; k < rows; ++k) variables_[placeOf[k]] = basics[k];
  const int size = rows + factors_.maximumPivots();
  solution_.reserve(size);
  workspace_.reserve(size);
}

const CoinIndexedVector& BasisInverse::column(int row) {
  solution_.clear();
  solution_.insert(row, 1);
  factors_.updateColumn(&workspace_, &solution_);
  return solution_;
}

const CoinIndexedVector& BasisInverse::row(int place) {
  solution_.clear();
  solution_.insert(place, 1);
  factors_.updateColumnTranspose(&workspace_, &solution_);
  return solution_;
}

}  // namespace karst::nimba
