#pragma once

#include <functional>

#include "links/nimba/forms/form.h"

namespace karst::nimba {

// The model with its columns, rows and objective divided by units, so that none is far below 1: solvers and
// checks have tolerances for such numbers, but a model in metres, moles or farads may be about millionths.
//
// Units are powers of 2, so that nothing is rounded. Rows and columns keep their places.
struct NaturalUnits : Form {
  struct Units {
    std::vector<double> columns, rows;
    double objective;
  };
  const Units units;

  NaturalUnits(const NBmodel& given, Units of) : Form(given), units(std::move(of)) {}
  // Solves the given model in this form. Its callbacks get what they ask for in its own units.
  int solve(NBmodel& given, const std::function<int(NBmodel& model)>& solver);
  // Takes a solution of the given model.
  void presolve(const Solution& given);
  // Puts the form's solution into the units of the given model.
  Solution restored();
  bool postsolve(NBmodel& given) override;
};

// Nothing where no unit is small, nor for linear and conic models, whose solvers scale them, and external
// solvers.
std::optional<NaturalUnits> naturalUnits(const NBmodel& model);

}  // namespace karst::nimba
