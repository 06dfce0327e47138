#include "links/nimba/forms/extension.h"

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

void Extension::finish() {
  SparseMatrix& matrix = data_.matrix;
  std::vector<int> added(data_.columns);
  for (const auto& row : rows_)
    for (const LinearTerm& term : row) ++added[term.column];
  for (const auto& [row, term] : terms_) ++added[term.column];
  SparseMatrix wider;
  wider.start.assign(data_.columns + 1, 0);
  for (int j = 0; j < data_.columns; ++j)
    wider.start[j + 1] =
        wider.start[j] + added[j] + (j < columnsBefore_ ? matrix.start[j + 1] - matrix.start[j] : 0);
  wider.row.resize(wider.start.back());
  wider.value.resize(wider.start.back());
  std::vector<int> next(wider.start.begin(), wider.start.end() - 1);
  const auto place = [&](int column, int row, double value) {
    wider.row[next[column]] = row;
    wider.value[next[column]++] = value;
  };
  for (int j = 0; j < columnsBefore_; ++j)
    for (int k = matrix.start[j]; k < matrix.start[j + 1]; ++k) place(j, matrix.row[k], matrix.value[k]);
  for (const auto& [row, term] : terms_) place(term.column, row, term.coefficient);
  for (size_t i = 0; i < rows_.size(); ++i)
    for (const LinearTerm& term : rows_[i])
      place(term.column, rowsBefore_ + static_cast<int>(i), term.coefficient);
  matrix = std::move(wider);
}

}  // namespace karst::nimba
