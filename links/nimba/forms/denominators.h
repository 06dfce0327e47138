#pragma once

#include "links/nimba/forms/form.h"

namespace karst::nimba {

// What stands in a denominator, a logarithm or a root, and is kept on one side of 0 by rows, becomes a column
// with a limit there. Solvers may violate a row by a tolerance, behind which a quotient is as large as one
// likes; they never cross a column's limit.
//
// Rows and columns keep their places; the new columns and the equations that define them come behind.
struct DenominatorForm : Form {
  std::vector<int> owners;  // by new row: the row in which the column stands

  using Form::Form;
  bool postsolve(NBmodel& given) override;
};

// Nothing where there is no such value.
std::optional<DenominatorForm> denominatorForm(const NBmodel& model);

}  // namespace karst::nimba
