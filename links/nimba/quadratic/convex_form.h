#pragma once

#include <optional>

#include "links/nimba/model.h"
#include "links/nimba/rows/nonlinear.h"

namespace karst::nimba {

// A convex problem, written as a linear one plus convex functions of few columns. Each function has an
// epigraph variable for its value, which tangents bound from below: they are linear rows.
//
// Perspective reformulation: where a binary turns a column off (Z = 0 forces W = 0), the cost W^2 may be
// counted as W^2/Z. At integral Z it is the same, between them it is higher, so that far fewer branches are
// needed. So may any other convex function.
struct ConvexForm {
  struct Term {
    int row;  // that it belongs to, -1 = objective
    std::vector<int> columns;
    RowFunction function;         // of these columns, as they lie there; rows want it small
    double least = -NB_INFINITY;  // its lower bound
    int decision = -1;            // the binary column that turns all of them off, if any
    double offValue = 0;          // at which it does
    double offCost = 0;           // the function's value then
  };
  // Is minimised and has no constant. Further columns and rows stand behind the problem's own, the epigraph
  // variables at the end.
  ModelData data;
  std::vector<Term> terms;
  std::vector<std::vector<LinearTerm>> sums;  // of the further columns but the epigraph variables

  // Values of the problem's own columns, with those of the further ones up to the epigraph variables.
  std::vector<double> complete(std::vector<double> values) const;
};

// `data` is the problem, `model` the one that it was written out from; the objective is scaled. Nothing where
// the problem is of another kind, too large or not known to be convex.
std::optional<ConvexForm> convexForm(NBmodel& model, const ModelData& data, double scale);

}  // namespace karst::nimba
