#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

// Adds columns and rows behind those of a problem; the matrix is rebuilt once at the end.
class Extension {
 public:
  explicit Extension(ModelData& data) : data_(data), columnsBefore_(data.columns), rowsBefore_(data.rows) {}

  int addColumn(char type, double lower, double upper, double cost = 0);
  int addBinary() { return addColumn('B', 0, 1); }
  void addRow(char type, double rhs, std::vector<LinearTerm> terms);
  // To a row that the problem had before, which has no such column yet.
  void addTerm(int row, LinearTerm term) { terms_.emplace_back(row, term); }
  void finish();

 private:
  ModelData& data_;
  int columnsBefore_, rowsBefore_;
  std::vector<std::vector<LinearTerm>> rows_;
  std::vector<std::pair<int, LinearTerm>> terms_;  // by row
};

}  // namespace karst::nimba
