#include "links/nimba/rows/table_bends.h"

namespace karst::nimba {
namespace {

// Functions of one argument.
struct Shape {
  int code;
  bool firstConvex;
  std::vector<double> bends = {};
  Interval domain = {}, values = {};
};
const Shape kShapes[] = {
    {1020, false, {}, {0, kUnlimited}},                                      // @LOG10
    {1027, true, {0}, {}, {-1.5707963267948968, 1.5707963267948968}},        // @ATAN
    {1028, false, {0}, {-1, 1}, {-1.5707963267948968, 1.5707963267948968}},  // @ASIN
    {1029, true, {0}, {-1, 1}, {0, 3.1415926535897936}},                     // @ACOS
    {1078, false, {0}},                                                      // @SINH
    {1079, true, {}, {}, {1, kUnlimited}},                                   // @COSH
    {1080, true, {0}, {}, {-1, 1}},                                          // @TANH
    {1081, true, {0}},                                                       // @ASINH
    {1082, false, {}, {1, kUnlimited}, {0, kUnlimited}},                     // @ACOSH
    {1083, false, {0}, {-1, 1}},                                             // @ATANH
    {1035, true, {0}, {}, {0, 1}},                                           // @PSN
    {1036, true, {}, {}, {0, kUnlimited}},                                   // @PSL
    {1037, true, {}, {0, kUnlimited}},                                       // @LGM
    {1088, false, {0.5}, {0, 1}},                                            // @NORMSINV
    {1064, true, {-1, 1}, {}, {0, 0.4}},                                     // @NORMSDENS
};

// Densities with a hill on a plain: they bend downwards only between two places. Parameters come first.
struct Density {
  int parameters, code;
  std::pair<double, double> (*between)(const double* p);
};
std::pair<double, double> aroundGammaTop(double shape, double scale) {
  const double top = shape - 1;
  if (!(top > 0)) return {std::nan(""), 0};  // it begins with a jump
  return {scale * std::max(top - std::sqrt(top), 0.0), scale * (top + std::sqrt(top))};
}
std::pair<double, double> around(double middle, double distance) {
  return {middle - distance, middle + distance};
}
const Density kDensities[] = {
    {2, 1141, [](const double* p) { return around(p[0], p[1] / std::sqrt(3)); }},  // Cauchy
    {1, 1142, [](const double* p) { return aroundGammaTop(p[0] / 2, 2); }},        // chi-square
    {2, 1145, [](const double* p) { return aroundGammaTop(p[0], p[1]); }},         // gamma
    {2, 1147,
     [](const double* p) {
       const double far = p[1] * std::log((3 + std::sqrt(5)) / 2);
       return around(p[0], far);
     }},                                                                                         // Gumbel
    {2, 1151, [](const double* p) { return around(p[0], p[1] * std::log(2 + std::sqrt(3))); }},  // logistic
    {2, 1152,
     [](const double* p) {
       const auto [low, high] = around(p[0] - 1.5 * p[1] * p[1], p[1] / 2 * std::sqrt(p[1] * p[1] + 4));
       return std::pair(std::exp(low), std::exp(high));
     }},                                                                                 // lognormal
    {2, 1154, [](const double* p) { return around(p[0], p[1]); }},                       // normal
    {1, 1157, [](const double* p) { return around(0, std::sqrt(p[0] / (p[0] + 2))); }},  // Student's t
    {3, 1158, [](const double* p) { return std::pair(p[0], p[1]); }},                    // triangular
    {2, 1160,
     [](const double* p) {
       const double k = p[0], middle = 3 * (k - 1), distance = std::sqrt((k - 1) * (5 * k - 1));
       if (!(k > 1)) return std::pair(std::nan(""), 0.0);
       const auto at = [&](double z) { return p[1] * std::pow(std::max(z, 0.0) / (2 * k), 1 / k); };
       return std::pair(at(middle - distance), at(middle + distance));
     }},  // Weibull
};

// Continuous distributions with one hill: up to its top the cumulative probability bends upwards, from there
// on downwards, and the inverse does the opposite. Parameters come first, the point or the probability last.
struct Hill {
  int parameters, cumulative, inverse;
  double (*top)(const double* p);
};
const Hill kHills[] = {
    {2, 1100, 1101,
     [](const double* p) {
       return p[0] <= 1 && p[1] <= 1 ? std::nan("")  // a valley, or flat
              : p[0] <= 1            ? 0.0
              : p[1] <= 1            ? 1.0
                                     : (p[0] - 1) / (p[0] + p[1] - 2);
     }},                                                                       // beta
    {2, 1103, 1104, [](const double* p) { return p[0]; }},                     // Cauchy
    {1, 1047, 1105, [](const double* p) { return std::max(p[0] - 2, 0.0); }},  // chi-square
    {1, 1106, 1136, [](const double*) { return 0.0; }},                        // exponential
    {2, 1051, 1107, [](const double* p) { return std::max(p[0] - 2, 0.0) / p[0] * p[1] / (p[1] + 2); }},  // F
    {2, 1108, 1109, [](const double* p) { return std::max(p[0] - 1, 0.0) * p[1]; }},  // gamma
    {2, 1112, 1113, [](const double* p) { return p[0]; }},                            // Gumbel
    {2, 1115, 1116, [](const double* p) { return p[0]; }},                            // Laplace
    {2, 1119, 1120, [](const double* p) { return p[0]; }},                            // logistic
    {2, 1121, 1122, [](const double* p) { return std::exp(p[0] - p[1] * p[1]); }},    // lognormal
    {2, 1125, 1134, [](const double* p) { return p[0]; }},                            // normal
    {2, 1126, 1127, [](const double* p) { return p[1]; }},                            // Pareto
    {1, 1046, 1129, [](const double*) { return 0.0; }},                               // Student's t
    {3, 1130, 1135, [](const double* p) { return p[2]; }},                            // triangular
    {2, 1131, 1137, [](const double* p) { return (p[0] + p[1]) / 2; }},               // uniform
    {2, 1132, 1133,
     [](const double* p) {
       return p[0] <= 1 ? 0 : p[1] * std::pow((p[0] - 1) / p[0], 1 / p[0]);
     }},  // Weibull
};

}  // namespace

std::optional<TableBends> bendsOf(const NumericFunction& function, const std::vector<double>& arguments,
                                  int place) {
  if (arguments.size() == 1) {
    for (const Shape& shape : kShapes)
      if (shape.code == function.scalarCode)
        return TableBends{shape.firstConvex, shape.bends, shape.domain, shape.values};
    return {};
  }
  constexpr int signPower = 1182;
  if (function.scalarCode == signPower && place == 0 && arguments[1] > 0)
    return TableBends{arguments[1] < 1, {0}};
  if (place + 1 != static_cast<int>(arguments.size())) return {};
  for (const Density& density : kDensities)
    if (density.code == function.scalarCode && density.parameters == place) {
      const auto [from, to] = density.between(arguments.data());
      if (std::isnan(from)) return {};
      return TableBends{true, {from, to}, {}, {0, kUnlimited}};
    }
  for (const Hill& hill : kHills) {
    const bool inverse = hill.inverse == function.scalarCode;
    if ((!inverse && hill.cumulative != function.scalarCode) || hill.parameters != place) continue;
    std::vector<double> at = arguments;
    at[place] = hill.top(arguments.data());
    if (std::isnan(at[place])) return {};
    if (!inverse) return TableBends{true, {at[place]}, {}, {0, 1}};
    const NumericResult below = findByScalarCode(hill.cumulative)->value(at.data(), place + 1);
    if (!below.ok()) return {};
    return TableBends{false, {below.value}, {0, 1}};
  }
  return {};
}

}  // namespace karst::nimba
