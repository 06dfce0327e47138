#pragma once

#include "links/nimba/forms/form.h"

namespace karst::nimba {

// Epigraph form, the same problem with fewer bends: a size, or the largest or smallest of several values,
// that only makes the objective worse or a row harder to keep becomes a column of its own, with rows that
// hold it beyond each of the values. What is left is often linear, and then its optimum is proved.
struct SmoothForm : Form {
  std::vector<int> source;   // by added row: the row whose bend it replaces, -1 = objective
  std::vector<int> relaxed;  // equations that lost a bend by becoming inequalities
  bool hasSteps = false;     // values that leap have made way for what they are worth at a point

  using Form::Form;
  // False when relaxed equations don't hold, or a value has leapt.
  bool takeSolution(NBmodel& given) override;
};

// Nothing when no bend can go. M = @MAX(...) may become M >= @MAX(...) if `relax` allows it: mostly M has its
// reasons to be small.
std::optional<SmoothForm> smoothForm(const NBmodel& model, bool relax);

// The same problem with distances as columns of their own: roots of quadratic terms that only make things
// worse. Nothing where there are none, or something else than quadratic terms is left.
std::optional<SmoothForm> distanceForm(const NBmodel& model);

// The same problem on the side of each step where the point is, at most a little away from it. Curves and
// bends may remain. Nothing where there are no steps.
std::optional<SmoothForm> formBeside(const NBmodel& model, const std::vector<double>& point);

}  // namespace karst::nimba
