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

struct Distribution {
  int code;
  int parameters;
  int density, cumulative, inverse;  // operation codes of the numeric functions
};

constexpr Distribution DISTRIBUTIONS[] = {
    {701, 2, 187, 231, 209},  // binomial
    {704, 2, 191, 235, 213},  // negative binomial
    {705, 1, 188, 232, 210},  // geometric
    {706, 1, 192, 236, 214},  // Poisson
    {707, 1, 190, 234, 212},  // logarithmic
    {708, 3, 189, 233, 211},  // hypergeometric
    {801, 2, 171, 215, 193},  // beta
    {802, 2, 172, 216, 194},  // Cauchy
    {803, 1, 173, 217, 195},  // chi-square
    {804, 1, 174, 218, 196},  // exponential
    {805, 2, 175, 219, 197},  // F
    {806, 2, 176, 220, 198},  // gamma
    {807, 2, 177, 221, 199},  // Gumbel
    {808, 2, 178, 222, 200},  // Laplace
    {809, 2, 180, 224, 202},  // lognormal
    {810, 2, 179, 223, 201},  // logistic
    {811, 2, 181, 225, 203},  // normal
    {812, 2, 182, 226, 204},  // Pareto
    {814, 1, 183, 227, 205},  // Student t
    {815, 3, 184, 228, 206},  // triangular
    {816, 2, 185, 229, 207},  // uniform
    {817, 2, 186, 230, 208},  // Weibull
    {819, 3, 237, 239, 238},  // beta-binomial
    {820, 1, 240, 242, 241},  // symmetric stable
};

constexpr int DENSITY = 1, CUMULATIVE = 2, INVERSE = 3;

}  // namespace

struct NBsample {
  const Distribution* distribution;
  std::array<double, 3> parameters{};
};

extern "C" {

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
  if (!sample || index < 0 || index > 2 || std::isnan(value)) return NB_ERR_ARGUMENT;
  sample->parameters[index] = value;
  return 0;
}

int NBsampEvalDistr(NBsample* sample, int kind, double x, double* result) {
  if (!sample || !result || kind < DENSITY || kind > INVERSE || std::isnan(x)) return NB_ERR_ARGUMENT;
  const Distribution& d = *sample->distribution;
  int operation = kind == DENSITY ? d.density : kind == CUMULATIVE ? d.cumulative : d.inverse;
  const karst::NumericFunction* function = karst::findByOperation(operation);
  if (!function) return NB_ERR_NOT_BUILT;
  double arguments[4];
  std::copy_n(sample->parameters.begin(), d.parameters, arguments);
  arguments[d.parameters] = x;
  karst::NumericResult answer = function->value(arguments, d.parameters + 1);
  if (!answer.ok()) return NB_ERR_NUMERIC;
  *result = answer.value;
  return 0;
}

int NBsampDelete(NBsample** sample) {
  if (!sample || !*sample) return NB_ERR_ARGUMENT;
  delete *sample;
  *sample = nullptr;
  return 0;
}
}
