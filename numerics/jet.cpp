/*
 * Wraps Boost's digamma and trigamma in two plain functions, so jet.h does without Boost's
 * headers.
 */
#include "numerics/jet.h"

#include <boost/math/special_functions/digamma.hpp>
#include <boost/math/special_functions/trigamma.hpp>

namespace karst::numerics {

double digamma(double x) {
  return boost::math::digamma(x);
}

double trigamma(double x) {
  return boost::math::trigamma(x);
}

}  // namespace karst::numerics
