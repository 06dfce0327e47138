#pragma once

#include "links/nimba/forms/form.h"

namespace karst::nimba {

// Big-M form: binary columns tell which side of each breakpoint holds, so that what was piecewise linear is
// linear. A term that is convex and only penalised for being large, or concave and for being small, needs
// rows alone (epigraph form). Other functions stay as they are written.
struct BigMForm : Form {
  bool hasBinaries = false;  // of its own
  bool hasJumps = false;     // some term is discontinuous in a continuous column
  bool hasProducts = false;  // they have become columns of their own
  bool isEpigraph = false;   // without binary columns: each solution is one of the model

  using Form::Form;
  // Solves what the integer columns leave open once more, exactly: a binary that is off by 1e-9 lets through
  // 1e-9 times a large M, for which a fee may be due. False where the solution isn't worth in the model what
  // it is here.
  bool postsolve(NBmodel& given) override;
};

// Whether functions have kinks or jumps that a big-M form may replace.
bool hasPiecewiseLinearTerms(const NBmodel& model);

// Nothing where columns would need limits that they don't have. Without a gap,
// both sides of a jump hold at its place. With `relax`, a column that an equation defines may lie beyond its
// value where nothing gains by that.
std::optional<BigMForm> bigMForm(const NBmodel& model, double gap, bool relax);

// The same without binary columns: what needs them stays as it is written. Nothing where all does.
std::optional<BigMForm> epigraphForm(const NBmodel& model, bool relax);

// Epigraph form in which Euclidean norms are columns, too, so that all rows are quadratic: second-order
// cones. Nothing where there are none, or other functions stay.
std::optional<BigMForm> secondOrderConeForm(const NBmodel& model);

}  // namespace karst::nimba
