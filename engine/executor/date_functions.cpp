/*
 * Computes the date operations by converting between a standard time and its calendar parts.
 * Arguments that can't be converted give no value but a violation, which grows more negative the
 * further they are from a reference point.
 */
#include "engine/executor/date_functions.h"

#include <cmath>

#include "engine/kernel/kernel.h"

namespace karst {
namespace {

constexpr unsigned ALL = ~0u;

NumericResult fromParts(KSTTYPE& ks, const double* part) {
  constexpr int wholeParts = 5;
  double outside = 0;
  bool whole = true;
  for (int k = 0; k <= wholeParts; ++k) {
    // The distances of the six parts from 1 are summed and negated: 3, 1, 1, 1, 1, 1 gives -2.
    outside -= std::abs(part[k] - 1);
    // The first five parts must be whole and small enough for the int conversion below; the sixth
    // may have a fraction.
    whole = whole &&
            (k == wholeParts || (part[k] == std::trunc(part[k]) && std::abs(part[k]) < LARGEST_CAPACITY));
  }
  DateTime date{};
  if (whole) date = {int(part[0]), int(part[1]), int(part[2]), int(part[3]), int(part[4]), part[5]};
  double result = 0;
  if (whole && standardTimeOf(ks, date, result)) return {result};
  return {0, outside, ALL};
}

double partOf(const DateTime& date, Op op) {
  switch (op) {
    case Op::STM2YR:
      return date.year;
    case Op::STM2MON:
      return date.month;
    case Op::STM2DAY:
      return date.day;
    case Op::STM2HR:
      return date.hour;
    case Op::STM2MIN:
      return date.minute;
    case Op::STM2SEC:
      return date.second;
    default:
      return weekdayOf(date);
  }
}

}  // namespace

NumericResult dateFunction(KSTTYPE& ks, Op op, const double* arguments) {
  if (op == Op::STMNOW) return {standardTimeNow(ks)};
  if (op == Op::YMD2STM) return fromParts(ks, arguments);
  DateTime date{};
  if (!dateOfStandardTime(ks, arguments[0], date)) return {0, -std::abs(arguments[0]), ALL};
  return {partOf(date, op)};
}

}  // namespace karst
