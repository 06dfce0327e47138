#pragma once

#include "links/nimba/forms/form.h"

namespace karst::nimba {

// Presolve by substitution: a free column that stands for the objective, as in "MIN = COST; COST = ...",
// gives way to what it stands for. So do the residuals of a fit, which are many more than what they depend
// on. What is left is often linear or convex, and then its optimum is proved.
//
// Rows and columns keep their places; equations that were used up hold nothing any more.
struct SubstitutedForm : Form {
  struct Definition {
    int row, column;
  };
  std::vector<Definition> definitions;  // each may build on those before it

  using Form::Form;
  // False when a column for the objective ends outside its bounds.
  bool takeSolution(NBmodel& given) override;
};

// Nothing when the model is linear or the objective has no such column.
std::optional<SubstitutedForm> substitutedForm(const NBmodel& model);

}  // namespace karst::nimba
