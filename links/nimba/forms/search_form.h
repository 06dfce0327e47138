#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

// A linear problem in a form in which the preprocessing of the tree search loses no solution: some continuous
// columns have another unit.
class SearchForm {
 public:
  explicit SearchForm(const ModelData& problem);

  const ModelData& data() const { return data_; }
  // Makes values of these columns values of the problem's own; NaN stays NaN.
  void restore(std::vector<double>& values) const;

 private:
  ModelData data_;
  std::vector<double> unit_;  // a column's value in the problem is this times that in data_
};

}  // namespace karst::nimba
