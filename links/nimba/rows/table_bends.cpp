/*
 * Tells where a function of the table turns from convex to concave or back along one argument, the
 * others being fixed. bendsOf() looks up functions of one argument in SHAPES; for others it tries
 * the signed power, the functions of counts, the densities and then the distributions with their
 * inverses. The tables hold formulas that compute the inflection points from the parameters, which
 * stand before the point in the argument list. Where no entry fits or a formula gives NaN, the
 * result is empty.
 */
#include "links/nimba/rows/table_bends.h"

#include "numerics/scalar_codes.h"

namespace karst::nimba {
namespace {

using enum ScalarCode;

// Functions of one argument.
struct Shape {
  int code;
  // The curvature left of the first bend, or everywhere in the domain if there are no bends; it
  // changes at each bend.
  bool firstConvex;
  std::vector<double> bends = {};
  Interval domain = {}, values = {};
};
// The bounds for pi and half of pi are rounded outwards in the last digit, and 0.4 lies just above
// the normal density's top of about 0.3989, so function values stay inside.
const Shape SHAPES[] = {
    {LOG10, false, {}, {0, UNLIMITED}},
    {ATAN, true, {0}, {}, {-1.5707963267948968, 1.5707963267948968}},
    {ASIN, false, {0}, {-1, 1}, {-1.5707963267948968, 1.5707963267948968}},
    {ACOS, true, {0}, {-1, 1}, {0, 3.1415926535897936}},
    {SINH, false, {0}},
    {COSH, true, {}, {}, {1, UNLIMITED}},
    {TANH, true, {0}, {}, {-1, 1}},
    {ASINH, true, {0}},
    {ACOSH, false, {}, {1, UNLIMITED}, {0, UNLIMITED}},
    {ATANH, false, {0}, {-1, 1}},
    {PSN, true, {0}, {}, {0, 1}},
    {PSL, true, {}, {}, {0, UNLIMITED}},
    {LGM, true, {}, {0, UNLIMITED}},
    {NORMSINV, false, {0.5}, {0, 1}},
    {NORMSDENS, true, {-1, 1}, {}, {0, 0.4}},
};

// Unimodal densities: they are concave only between their two inflection points. Parameters come first.
struct Density {
  // The number of parameters is also the place of the point among the arguments.
  int parameters, code;
  // Gives the lower and the upper inflection point; NaN as the first means that the density
  // doesn't have this shape.
  std::pair<double, double> (*between)(const double* p);
};
std::pair<double, double> aroundGammaTop(double shape, double scale) {
  const double top = shape - 1;
  if (!(top > 0)) return {std::nan(""), 0};  // it begins with a jump
  // A shape of 5 and a scale of 2 give 2 * (4 - 2) = 4 and 2 * (4 + 2) = 12. Up to a shape of 2
  // the lower point would not be above 0, so the concave part begins at 0.
  return {scale * std::max(top - std::sqrt(top), 0.0), scale * (top + std::sqrt(top))};
}
std::pair<double, double> around(double middle, double distance) {
  return {middle - distance, middle + distance};
}
const Density DENSITIES[] = {
    {2, EP_CCDENS, [](const double* p) { return around(p[0], p[1] / std::sqrt(3)); }},  // Cauchy
    {1, EP_CXDENS, [](const double* p) { return aroundGammaTop(p[0] / 2, 2); }},        // chi-square
    {2, EP_GADENS, [](const double* p) { return aroundGammaTop(p[0], p[1]); }},         // gamma
    {2, EP_GUDENS,
     [](const double* p) {
       // With t = exp(-z) for the standardised point z, the second derivative is 0 where t * t -
       // 3t + 1 = 0. The two roots are reciprocals, so both points are equally far from the middle
       // although the density is skewed.
       const double far = p[1] * std::log((3 + std::sqrt(5)) / 2);
       return around(p[0], far);
     }},  // Gumbel
    {2, EP_LGTDENS,
     [](const double* p) { return around(p[0], p[1] * std::log(2 + std::sqrt(3))); }},  // logistic
    {2, EP_LGNMDENS,
     [](const double* p) {
       // Computed for the logarithm of the point first: the parameters 0 and 1 give about -2.618
       // and -0.382, hence points near 0.073 and 0.682.
       const auto [low, high] = around(p[0] - 1.5 * p[1] * p[1], p[1] / 2 * std::sqrt(p[1] * p[1] + 4));
       return std::pair(std::exp(low), std::exp(high));
     }},                                                                                     // lognormal
    {2, EP_NRMDENS, [](const double* p) { return around(p[0], p[1]); }},                     // normal
    {1, EP_TDENS, [](const double* p) { return around(0, std::sqrt(p[0] / (p[0] + 2))); }},  // Student's t
    {3, EP_TRIADENS, [](const double* p) { return std::pair(p[0], p[1]); }},                 // triangular
    {2, EP_WBDENS,
     [](const double* p) {
       // The points are found for z, the k-th power of the point over its scale, as (middle ±
       // distance) / (2k). For k = 2 that is 0 and 1.5, so the upper point is the scale times the
       // root of 1.5. Below k = 2 the lower z is negative and at() raises it to 0.
       const double k = p[0], middle = 3 * (k - 1), distance = std::sqrt((k - 1) * (5 * k - 1));
       if (!(k > 1)) return std::pair(std::nan(""), 0.0);
       const auto at = [&](double z) { return p[1] * std::pow(std::max(z, 0.0) / (2 * k), 1 / k); };
       return std::pair(at(middle - distance), at(middle + distance));
     }},  // Weibull
};

// Unimodal continuous distributions: up to the mode the cumulative probability is convex, from there on
// concave, and the inverse does the opposite. Parameters come first, the point or the probability last.
struct Hill {
  int parameters, cumulative, inverse;
  // The mode, at which the cumulative probability bends; NaN where there is no single one.
  double (*top)(const double* p);
};
const Hill HILLS[] = {
    {2, EP_PBT, EP_PBTINV,
     [](const double* p) {
       return p[0] <= 1 && p[1] <= 1 ? std::nan("")  // U-shaped, or flat
              : p[0] <= 1            ? 0.0
              : p[1] <= 1            ? 1.0
                                     : (p[0] - 1) / (p[0] + p[1] - 2);
     }},                                                                           // beta
    {2, EP_PCC, EP_PCCINV, [](const double* p) { return p[0]; }},                  // Cauchy
    {1, PCX, EP_PCXINV, [](const double* p) { return std::max(p[0] - 2, 0.0); }},  // chi-square
    {1, EP_EXPN, EP_EXPNINV, [](const double*) { return 0.0; }},                   // exponential
    {2, PFD, EP_PFDINV,
     [](const double* p) { return std::max(p[0] - 2, 0.0) / p[0] * p[1] / (p[1] + 2); }},    // F
    {2, EP_PGA, EP_PGAINV, [](const double* p) { return std::max(p[0] - 1, 0.0) * p[1]; }},  // gamma
    {2, EP_PGU, EP_PGUINV, [](const double* p) { return p[0]; }},                            // Gumbel
    {2, EP_PLA, EP_PLAINV, [](const double* p) { return p[0]; }},                            // Laplace
    {2, EP_LGT, EP_LGTINV, [](const double* p) { return p[0]; }},                            // logistic
    {2, EP_LGNM, EP_LGNMINV, [](const double* p) { return std::exp(p[0] - p[1] * p[1]); }},  // lognormal
    {2, EP_NRM, EP_NRMINV, [](const double* p) { return p[0]; }},                            // normal
    {2, EP_PPT, EP_PPTINV, [](const double* p) { return p[1]; }},                            // Pareto
    {1, PTD, EP_PTDINV, [](const double*) { return 0.0; }},                                  // Student's t
    {3, EP_TRIAN, EP_TRIANINV, [](const double* p) { return p[2]; }},                        // triangular
    {2, EP_UNIFM, EP_UNIFMINV, [](const double* p) { return (p[0] + p[1]) / 2; }},           // uniform
    {2, EP_PWB, EP_PWBINV,
     [](const double* p) {
       // Up to a shape of 1 the density falls from the start, so the bend lies at 0 and the
       // distribution is concave from there on.
       return p[0] <= 1 ? 0 : p[1] * std::pow((p[0] - 1) / p[0], 1 / p[0]);
     }},  // Weibull
};

// Functions of a load and a number of servers, spares or events: linear between two integers. An inflection
// point that is listed twice is a jump or a kink between two convex pieces.
std::optional<TableBends> bendsOfCounts(int code, double load) {
  if (code == PEL) return TableBends{true, {}, {0, UNLIMITED}, {0, 1}};
  if (code == PEB) return TableBends{true, {load, load}, {0, UNLIMITED}, {0, 1}};
  if (code == PPL) return TableBends{true, {}, {}, {0, UNLIMITED}};
  // For a load of 3.7 the bends are 0, 0 and 3: convex on both sides of the jump at 0, concave
  // from 3 on.
  if (code == PPS) return TableBends{true, {0, 0, std::floor(load)}, {}, {0, 1}};
  return {};
}

}  // namespace

std::optional<TableBends> bendsOf(const NumericFunction& function, const std::vector<double>& arguments,
                                  int place) {
  if (arguments.size() == 1) {
    for (const Shape& shape : SHAPES)
      if (shape.code == function.scalarCode)
        return TableBends{shape.firstConvex, shape.bends, shape.domain, shape.values};
    return {};
  }
  // Below 0 the signed power mirrors its right side: an exponent of 0.5 makes it convex there and
  // concave above, an exponent of 2 the other way round.
  if (function.scalarCode == EP_SIGNPOWER && place == 0 && arguments[1] > 0)
    return TableBends{arguments[1] < 1, {0}};
  // From here on only the last argument can vary, as the tables take those before it for
  // parameters.
  if (place + 1 != static_cast<int>(arguments.size())) return {};
  if (arguments.size() == 2 && arguments[0] >= 0)
    if (const std::optional<TableBends> known = bendsOfCounts(function.scalarCode, arguments[0]))
      return known;
  // Comparing the number of parameters with `place` also makes sure that the formula reads only
  // arguments that are there.
  for (const Density& density : DENSITIES)
    if (density.code == function.scalarCode && density.parameters == place) {
      const auto [from, to] = density.between(arguments.data());
      if (std::isnan(from)) return {};
      return TableBends{true, {from, to}, {}, {0, UNLIMITED}};
    }
  for (const Hill& hill : HILLS) {
    const bool inverse = hill.inverse == function.scalarCode;
    if ((!inverse && hill.cumulative != function.scalarCode) || hill.parameters != place) continue;
    std::vector<double> at = arguments;
    at[place] = hill.top(arguments.data());
    if (std::isnan(at[place])) return {};
    if (!inverse) return TableBends{true, {at[place]}, {}, {0, 1}};
    // The inverse bends at the probability that belongs to the mode: for a normal distribution
    // with mean 5, the mode is 5 and the bend is at 0.5. The result is dereferenced at once, so
    // each cumulative code in HILLS must be one that findByScalarCode() knows.
    const NumericResult below = findByScalarCode(hill.cumulative)->value(at.data(), place + 1);
    if (!below.ok()) return {};
    return TableBends{false, {below.value}, {0, 1}};
  }
  return {};
}

}  // namespace karst::nimba
