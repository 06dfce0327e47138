#pragma once

#include <optional>

#include "links/nimba/model.h"

namespace karst::nimba {

// Presolve by substitution: a free column that stands for the objective, as in "MIN = COST; COST = ...",
// gives way to what it stands for. So do the residuals of a fit, which are many more than what they depend
// on. What is left is often linear or convex, and then its optimum is proved.
//
// Rows and columns keep their places; equations that were used up hold nothing any more.
struct SubstitutedForm {
  struct Definition {
    int row, column;
  };
  NBmodel model;
  std::vector<Definition> definitions;  // each may build on those before it
};

// Nothing when the model is linear or the objective has no such column.
std::optional<SubstitutedForm> substitutedForm(const NBmodel& model);

// Gives the solution of the explicit form to the model that it was made from. False when a column for the
// objective ends outside its bounds.
bool takeSolution(SubstitutedForm& form, NBmodel& model);

}  // namespace karst::nimba
