/*
 * Finds the largest and smallest nonzero coefficient of the loaded matrix, with the row and
 * variable of each, and can warn when they lie too far apart. The scan works with the matrix's own
 * indexes and translates only the two places it has found.
 */
#include <cmath>

#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/reports/reports.h"
#include "engine/solver/loaded_matrix.h"

namespace karst {
namespace {

constexpr int RIGHT_HAND_SIDE = 0;

int engineVariable(KSTTYPE& ks, int column) {
  // Columns count from 0 and positions from 1: with 2 fixed variables, column 0 is at position 3.
  return column < ks.vars.explicitCount ? at(ks, ks.vars.slotAtPosition, ks.vars.fixedCount + 1 + column)
                                        : -1;
}

/// Whether a tiny number is what rounding has left of a difference, such as 0.3 - 0.2 - 0.1: then it has few
/// binary digits, and isn't a sign of badly chosen units.
bool isRemainder(double size) {
  constexpr double tiny = 1e-9, digits = 1 << 12;
  int exponent;
  // frexp gives a fraction from 0.5 up to 1, which times 4096 is whole only if 12 binary digits
  // are enough. 0.3 - 0.2 - 0.1 leaves a power of two, so the result is 2048; 1e-10 gives no whole
  // number.
  const double places = std::frexp(size, &exponent) * digits;
  return size < tiny && places == std::floor(places);
}

}  // namespace

CoefficientRange scanCoefficients(KSTTYPE& ks, bool warn) {
  CoefficientRange range{{0, -1, -1}, {ks.run.infinity, -1, -1}};
  const LoadedMatrix* const m = ks.objects->matrix.get();
  if (m == nullptr || m->columns < 1) return range;
  const auto compare = [&](double coefficient, int row, int column) {
    const double size = std::abs(coefficient);
    if (warn && isRemainder(size)) return;
    if (size > range.largest.size) range.largest = {size, row, column};
    if (size > 0 && size < range.smallest.size) range.smallest = {size, row, column};
  };
  constexpr int rhsColumn = -2;
  for (int row = 0; row < m->rows; ++row) compare(m->rhs[row], row, rhsColumn);
  // The last randomCount explicit columns are left out. Row -1 stands for the costs.
  for (int column = 0; column < ks.vars.explicitCount - ks.stochastic.randomCount; ++column) {
    compare(m->costs[column], -1, column);
    for (int k = m->start[column]; k < m->start[column + 1]; ++k) compare(m->value[k], m->row[k], column);
  }
  if (range.largest.size == 0) return range;
  for (CoefficientRange::Place* place : {&range.largest, &range.smallest}) {
    place->row = generatedRowOf(ks, place->row);
    place->variable = place->variable == rhsColumn ? RIGHT_HAND_SIDE : engineVariable(ks, place->variable);
  }
  const double limit = realOption(ks, opt::SCALEW);
  // Warns for a wide ratio or for a large number alone: with limit 1000, 5000 and 10 have a ratio
  // of only 500, but 5000 exceeds the limit.
  if (!warn || limit <= 0 ||
      (range.largest.size <= limit * range.smallest.size && range.largest.size <= limit))
    return range;
  ks.message.real1 = range.largest.size;
  ks.message.real2 = range.smallest.size;
  ks.message.number1 = range.largest.row;
  ks.message.number2 = range.largest.variable;
  ks.message.number3 = range.smallest.row;
  ks.message.number4 = range.smallest.variable;
  showMessage(ks, msg::PoorlyScaled);
  return range;
}

}  // namespace karst
