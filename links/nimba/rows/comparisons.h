#pragma once

#include <vector>

#include "links/nimba/rows/nonlinear.h"

namespace karst::nimba {

bool isComparison(int code);
bool comparesNumbers(int code);  // or tells a sign, which compares with 0

// A comparison in a row, with a tolerance for rounding errors, since 1.1 * 3 isn't 3.3 for a machine. `size`
// is that of the largest number that went into either side.
double compare(int code, double left, double right, double size);

// @MOD or @WRAP in a row: 0 or 1 in place of a value that only rounding keeps below the next jump.
bool isRemainder(int code);
double settledRemainder(int code, double value, double divisor, double size);

// Calculations compare exactly. Moves columns by a last digit where a formula in them would give another
// value than the same one in a row.
void agreeWithCalculations(NBmodel& model, std::vector<double>& point);

}  // namespace karst::nimba
