#pragma once

#include "links/nimba/forms/form.h"

namespace karst::nimba {

// Big-M form: binary columns tell which side of each bend or jump holds, so that what was piecewise linear is
// linear. Where a function is convex and everything gains by a smaller value, or the other way round, rows
// alone do (epigraph form).
struct BigMForm : Form {
  std::vector<int> relaxed;  // equations of which only one side is held, or none
  bool hasBinaries = false;  // of its own
  bool hasJumps = false;     // some values leap where a column with fractions passes a place
  bool hasProducts = false;  // they have become columns of their own

  using Form::Form;
  // Solves what the integer columns leave open once more, exactly: a binary that is off by 1e-9 lets through
  // 1e-9 times a large M, for which a fee may be due. False where the solution isn't worth in the model what
  // it is here.
  bool takeSolution(NBmodel& given) override;
};

// Nothing where columns would need limits that they don't have, or something else is curved. Without a gap,
// both sides of a jump hold at its place. With `relax`, a column that an equation defines may lie beyond its
// value where nothing gains by that.
std::optional<BigMForm> bigMForm(const NBmodel& model, double gap, bool relax);

}  // namespace karst::nimba
