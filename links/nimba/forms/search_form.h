#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

// A linear problem in a form in which the preprocessing of the tree search loses no solution. Columns and
// rows keep their places.
class SearchForm {
 public:
  explicit SearchForm(const ModelData& problem);

  const ModelData& data() const { return data_; }
  // Makes values of these columns values of the problem's own; NaN stays NaN.
  void restore(std::vector<double>& values) const;

 private:
  struct Row {
    char type;
    double rhs;
    std::vector<LinearTerm> terms;
  };
  // A column that can satisfy these rows at no cost, however large the others are. Its value comes last.
  struct Filler {
    int column;
    char type;
    double lower, upper;
    std::vector<Row> rows;
  };

  void removeUnlockedColumns();
  void scaleToFractionalCosts();

  ModelData data_;
  std::vector<double> unit_;     // a column's value in the problem is this times that in data_
  std::vector<Filler> fillers_;  // each may depend on those behind it
};

}  // namespace karst::nimba
