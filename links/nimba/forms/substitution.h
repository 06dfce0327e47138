#pragma once

#include "links/nimba/forms/form.h"

namespace karst::nimba {

// Presolve by substitution: a column of the objective that one nonlinear equation defines, as in
// "MIN = COST; COST = ...", is replaced by its definition. So are the residuals of a fit, as in
// "MIN = @SUM(OBS: E^2)", which are many more than its parameters. What is left is often convex, and then its
// optimum is proved.
//
// Rows and columns keep their places; the equations that were used become empty rows.
struct SubstitutedForm : Form {
  using Form::Form;
  // False when a column for the objective ends outside its bounds.
  bool postsolve(NBmodel& given) override;
};

// Nothing when the model is linear or the objective has no such column.
std::optional<SubstitutedForm> substitutedForm(const NBmodel& model);

}  // namespace karst::nimba
