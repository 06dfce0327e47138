// Samplers evaluate the density, the cumulative probability or its inverse of one distribution. The
// arithmetic is that of the numeric functions which the modelling language offers.
#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>
#include <new>

#include "links/nimba/nimba.h"
#include "numerics/functions.h"

namespace {

// The functions of numbers, by the operation that each of them is.
enum Function : int {
// Each entry of functions.def becomes an enumerator with its operation as value. The other two
// macros are given the same form, so that their entries are included.
#define FUNCTION(name, arguments, token, operation, ...) name = operation,
#define FUNCTION_SHARING FUNCTION
#define FUNCTION_APART FUNCTION
#include "numerics/functions.def"
#undef FUNCTION
#undef FUNCTION_SHARING
#undef FUNCTION_APART
};

struct Distribution {
  int code;
  Function density, cumulative, inverse;
};

// The macro pastes names together: DISTRIBUTION(811, NORM) becomes {811, PNORMPDF, PNORMCDF,
// PNORMINV}. A name that lacks one of the three in functions.def doesn't compile.
constexpr Distribution DISTRIBUTIONS[] = {
#define DISTRIBUTION(code, name) \
  { code, P##name##PDF, P##name##CDF, P##name##INV }
    DISTRIBUTION(701, BINO), DISTRIBUTION(704, NEGB), DISTRIBUTION(705, GEOM), DISTRIBUTION(706, POIS),
    DISTRIBUTION(707, LOGR), DISTRIBUTION(708, HYPG), DISTRIBUTION(801, BETA), DISTRIBUTION(802, CACY),
    DISTRIBUTION(803, CHIS), DISTRIBUTION(804, EXPO), DISTRIBUTION(805, FDST), DISTRIBUTION(806, GAMM),
    DISTRIBUTION(807, GMBL), DISTRIBUTION(808, LAPL), DISTRIBUTION(809, LOGN), DISTRIBUTION(810, LGST),
    DISTRIBUTION(811, NORM), DISTRIBUTION(812, PRTO), DISTRIBUTION(814, STUT), DISTRIBUTION(815, TRIA),
    DISTRIBUTION(816, UNIF), DISTRIBUTION(817, WEIB), DISTRIBUTION(819, BTBN), DISTRIBUTION(820, SMST),
#undef DISTRIBUTION
};

// The range check in NBsampEvalDistr needs these to stay consecutive, from DENSITY to INVERSE.
constexpr int DENSITY = 1, CUMULATIVE = 2, INVERSE = 3;

}  // namespace

// The distribution points into the static table and isn't owned. Parameters are 0 until they are
// set.
struct NBsample {
  const Distribution* distribution;
  std::array<double, 3> parameters{};
};

extern "C" {

// Returns null for an unknown code or when memory runs out, with the reason in error, which may
// itself be null. The nothrow form keeps an allocation failure from leaving the C interface as an
// exception.
NBsample* NBsampCreate(NBenv* env, int distribution, int* error) {
  auto* found = std::find_if(std::begin(DISTRIBUTIONS), std::end(DISTRIBUTIONS),
                             [&](const Distribution& d) { return d.code == distribution; });
  int code = found == std::end(DISTRIBUTIONS) ? NB_ERR_ARGUMENT : 0;
  NBsample* sample = code ? nullptr : new (std::nothrow) NBsample{found};
  if (!code && !sample) code = NB_ERR_MEMORY;
  if (error) *error = code;
  return sample;
}

// Callers set all three parameters; those that the distribution lacks are kept and never read.
int NBsampSetDistrParam(NBsample* sample, int index, double value) {
  // NaN is refused, infinite values pass.
  if (!sample || index < 0 || index > 2 || std::isnan(value)) return NB_ERR_ARGUMENT;
  sample->parameters[index] = value;
  return 0;
}

int NBsampEvalDistr(NBsample* sample, int kind, double x, double* result) {
  if (!sample || !result || kind < DENSITY || kind > INVERSE || std::isnan(x)) return NB_ERR_ARGUMENT;
  const Distribution& d = *sample->distribution;
  const karst::NumericFunction& function = *karst::findByOperation(kind == DENSITY      ? d.density
                                                                   : kind == CUMULATIVE ? d.cumulative
                                                                                        : d.inverse);
  // The parameters come first and x last: with an argCount of 3, two parameters fill places 0 and
  // 1, and x goes to place 2. Three parameters and x are the most that fit.
  double arguments[4];
  std::copy_n(sample->parameters.begin(), function.argCount - 1, arguments);
  arguments[function.argCount - 1] = x;
  const karst::NumericResult answer = function.value(arguments, function.argCount);
  // On failure *result keeps its old value.
  if (!answer.ok()) return NB_ERR_NUMERIC;
  *result = answer.value;
  return 0;
}

// Takes the address of the handle to set it to null, so a second call with the same variable gets
// NB_ERR_ARGUMENT instead of freeing twice.
int NBsampDelete(NBsample** sample) {
  if (!sample || !*sample) return NB_ERR_ARGUMENT;
  delete *sample;
  *sample = nullptr;
  return 0;
}
}
