#pragma once

#include <optional>

#include "links/nimba/model.h"
#include "links/nimba/rows/row_terms.h"

namespace karst::nimba {

// A convex quadratic objective under linear rows, written as a linear problem plus squares of single columns:
// a tangent of each square is a linear row then.
//
// Where a decision turns a column off (Z = 0 forces W = 0), the cost W^2 may be counted as W^2/Z: at whole
// numbers it is the same, between them it is higher, so that far fewer decisions have to be tried. What can
// be taken out of the diagonal of a matrix for such columns is taken out.
struct SquareForm {
  struct Square {
    int column;
    double weight;        // in terms of minimising
    int decision = -1;    // the binary column that turns the column off, if any
    double offValue = 0;  // at which it does
  };
  ModelData data;  // further columns and rows stand behind the problem's own
  std::vector<Square> squares;
  std::vector<std::vector<LinearTerm>> sums;  // what each further column stands for

  // Values of the problem's own columns, with those of the further ones.
  std::vector<double> complete(std::vector<double> values) const;
};

// Nothing where the problem is of another kind, too large or not convex.
std::optional<SquareForm> squareForm(const ModelData& data);

}  // namespace karst::nimba
