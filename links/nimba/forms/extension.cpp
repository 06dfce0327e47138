/*
 * Appends columns and rows to a problem while its matrix stays as it was; finish() then merges the
 * old entries with the collected ones. Until that call the counts in the data run ahead of the
 * matrix.
 */
#include "links/nimba/forms/extension.h"

#include "links/nimba/rows/matrix.h"

namespace karst::nimba {

int Extension::addColumn(char type, double lower, double upper, double cost) {
  data_.columnType.push_back(type);
  data_.lower.push_back(lower);
  data_.upper.push_back(upper);
  data_.cost.push_back(cost);
  return data_.columns++;
}

void Extension::addRow(char type, double rhs, std::vector<LinearTerm> terms) {
  data_.rowType.push_back(type);
  data_.rhs.push_back(rhs);
  rows_.push_back(std::move(terms));
  ++data_.rows;
}

// New rows are numbered from rowsBefore_: with 5 old rows, the second new one is row 6. So rows
// must not be added past addRow meanwhile.
void Extension::finish() {
  data_.matrix = columnWise(data_.columns, [&](auto take) {
    const SparseMatrix& matrix = data_.matrix;
    for (int j = 0; j < columnsBefore_; ++j)
      for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k) take(matrix.row[k], j, matrix.value[k]);
    for (const auto& [row, term] : terms_) take(row, term.column, term.coefficient);
    for (size_t i = 0; i < rows_.size(); ++i)
      for (const LinearTerm& term : rows_[i])
        take(rowsBefore_ + static_cast<int>(i), term.column, term.coefficient);
  });
}

}  // namespace karst::nimba
