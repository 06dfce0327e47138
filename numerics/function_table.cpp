#include <array>

#include "numerics/distribution_entries.h"
#include "numerics/domains.h"
#include "numerics/random.h"

// Boost leaves a value unset on a path that its own error policy cuts off.
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"

namespace karst {

namespace {

using namespace numerics;

// ---- functions over any number of arguments

template <auto pick>
NumericResult picked(const double* a, int count) {
  return count > 0 ? finished(a[pick(a, count)]) : outside(-1, kAll);
}
template <auto pick>
bool pickedSlopes(const double* a, int count, unsigned, double* first, double*) {
  first[pick(a, count)] = 1;
  return true;
}

int largest(const double* a, int count) {
  return static_cast<int>(std::max_element(a, a + count) - a);
}
int smallest(const double* a, int count) {
  return static_cast<int>(std::min_element(a, a + count) - a);
}

// Inverse of a discrete distribution: p, then chances, then as many values.
int multipleInversePlace(const double* a, int count) {
  const int chances = (count - 1) / 2;
  int k = 0;
  for (double sum = 0; k < chances && sum < a[0];) sum += a[++k];
  return chances + std::max(k, 1);
}
NumericResult multipleInverse(const double* a, int count) {
  if (count < 2) return outside(-1, kAll);
  if (!(a[0] >= 0 && a[0] <= 1)) return outside(-std::fabs(a[0] - 0.5), 1);
  const int chances = (count - 1) / 2;
  double sum = 0;
  for (int k = 1; k <= chances && sum < a[0]; k++) {
    if (!(a[k] >= 0 && a[k] <= 1)) return outside(-std::fabs(a[k] - 0.5), k < 32 ? 1u << k : 0);
    sum += a[k];
  }
  return finished(a[multipleInversePlace(a, count)]);
}
bool multipleInverseSlopes(const double* a, int count, unsigned, double* first, double*) {
  first[multipleInversePlace(a, count)] = 1;
  return true;
}

// ---- the classic probability functions: a penalty says how far outside the arguments lie

template <int N, auto function>
NumericResult classicValue(const double* a, int) {
  if (!finite(a, N)) return outside(-1, kAll);
  const Saturated s = function(a);
  if (s.value <= -kTiny) return {0, s.value - 1, kAll, s.offset};
  NumericResult r = finished(s.value);
  r.saturation = s.offset;
  return r;
}

template <int N, auto function>
constexpr NumericFunction classic(int operation, int scalarCode, const char* name, unsigned ramps) {
  return {operation, scalarCode, name, N, classicValue<N, function>, nullptr, 0, ramps};
}

Saturated poisson(const double* a) {
  const PoissonValues v = PPSFN(a[0], a[1]);
  return {v.cumulative, v.offset};
}
Saturated poissonLoss(const double* a) {
  const PoissonValues v = PPSFN(a[0], a[1]);
  return {v.loss, v.offset};
}
Saturated erlangLoss(const double* a) {
  return PELFN(a[0], a[1]);
}
Saturated erlangDelay(const double* a) {
  return PEBFN(a[0], a[1]);
}
Saturated binomial(const double* a) {
  return PBNFN(a[1], a[0], a[2]);
}
Saturated hypergeometric(const double* a) {
  return PHGFN(a[0], a[1], a[2], a[3]);
}
Saturated finiteSource(const double* a) {
  return PFSFN(a[1], a[2], a[0]);
}

// Wrong parameters make the result undefined, but are no fault of the statement.
constexpr NumericFunction lenient(NumericFunction f) {
  f.declared = nullptr;
  return f;
}

// Where operations share a scalar code, the first one stands for it.
// clang-format off
constexpr NumericFunction table[] = {
    // Operators
    formula<1>(21, 1017, "-", anywhere, [](const auto* a) { return -a[0]; }),
    stepped<1>(22, 1014, "#NOT#", anywhere, [](const double* a) { return a[0] == 0; }),
    formula<2>(31, 1001, "+", anywhere, [](const auto* a) { return a[0] + a[1]; }),
    formula<2>(32, 1002, "-", anywhere, [](const auto* a) { return a[0] - a[1]; }),
    formula<2>(33, 1003, "*", anywhere, [](const auto* a) { return a[0] * a[1]; }),
    formula<2>(34, 1004, "/", quotientDomain, [](const auto* a) { return a[0] / a[1]; }),
    formula<2>(35, 1005, "^", powerDomain, [](const auto* a) { return power(a[0], a[1]); }),
    stepped<2>(36, 1006, "#EQ#", anywhere, [](const double* a) { return a[0] == a[1]; }),
    stepped<2>(37, 1007, "#NE#", anywhere, [](const double* a) { return a[0] != a[1]; }),
    stepped<2>(38, 1008, "#LE#", anywhere, [](const double* a) { return a[0] <= a[1]; }),
    stepped<2>(39, 1009, "#GE#", anywhere, [](const double* a) { return a[0] >= a[1]; }),
    stepped<2>(40, 1010, "#LT#", anywhere, [](const double* a) { return a[0] < a[1]; }),
    stepped<2>(41, 1011, "#GT#", anywhere, [](const double* a) { return a[0] > a[1]; }),
    stepped<2>(42, 1012, "#AND#", anywhere, [](const double* a) { return a[0] != 0 && a[1] != 0; }),
    stepped<2>(43, 1013, "#OR#", anywhere, [](const double* a) { return a[0] != 0 || a[1] != 0; }),
    {75, 1058, "@SMAX(", -1, picked<largest>, pickedSlopes<largest>},
    {76, 1057, "@SMIN(", -1, picked<smallest>, pickedSlopes<smallest>},
    {44, 1058, "@MAX(", 2, picked<largest>, pickedSlopes<largest>},
    {45, 1057, "@MIN(", 2, picked<smallest>, pickedSlopes<smallest>},

    // Elementary functions
    formula<1>(51, 1018, "@ABS(", anywhere, [](const auto* a) { return fabs(a[0]); }),
    formula<1>(52, 1023, "@SIN(", anywhere, [](const auto* a) { return sin(a[0]); }),
    formula<1>(53, 1024, "@COS(", anywhere, [](const auto* a) { return cos(a[0]); }),
    formula<1>(54, 1025, "@TAN(", anywhere, [](const auto* a) { return tan(a[0]); }),
    formula<1>(55, 1021, "@LOG(", logDomain, [](const auto* a) { return log(a[0]); }),
    formula<1>(56, 1030, "@EXP(", expDomain, [](const auto* a) {
      return plain(a[0]) <= -kLogInfinity ? Number<decltype(a)>(0.0) : exp(a[0]);
    }),
    formula<1>(81, 1019, "@SQRT(", rootDomain, [](const auto* a) { return sqrt(a[0]); }),
    formula<2>(82, 1005, "@POW(", powerDomain, [](const auto* a) { return power(a[0], a[1]); }),
    formula<1>(83, 1077, "@SQR(", anywhere, [](const auto* a) { return a[0] * a[0]; }),
    formula<1>(108, 1020, "@LOG10(", logDomain, [](const auto* a) {
      return withValue(log(a[0]) * M_LOG10E, std::log10(plain(a[0])));
    }),
    {109, 1022, "@PI(", 0, [](const double*, int) { return NumericResult{M_PI}; }},
    formula<2>(110, 1026, "@ATAN2(", atan2Domain, [](const auto* a) { return atan2(a[1], a[0]); }),
    formula<1>(111, 1027, "@ATAN(", anywhere, [](const auto* a) { return atan(a[0]); }),
    formula<1>(112, 1028, "@ASIN(", arcDomain, [](const auto* a) { return asin(a[0]); }),
    formula<1>(113, 1029, "@ACOS(", arcDomain, [](const auto* a) { return acos(a[0]); }),
    formula<1>(120, 1078, "@SINH(", anywhere, [](const auto* a) { return sinh(a[0]); }),
    formula<1>(121, 1079, "@COSH(", anywhere, [](const auto* a) { return cosh(a[0]); }),
    formula<1>(122, 1080, "@TANH(", anywhere, [](const auto* a) { return tanh(a[0]); }),
    formula<1>(123, 1081, "@ASINH(", anywhere, [](const auto* a) { return asinh(a[0]); }),
    formula<1>(124, 1082, "@ACOSH(", acoshDomain, [](const auto* a) { return acosh(a[0]); }),
    formula<1>(125, 1083, "@ATANH(", atanhDomain, [](const auto* a) { return atanh(a[0]); }),
    formula<2>(126, 1084, "@LOGB(", logBaseDomain, [](const auto* a) { return log(a[0]) / log(a[1]); }),
    formula<2>(332, 1182, "@SIGNPOWER(", signPowerDomain, [](const auto* a) {
      return plain(a[0]) < 0 ? -power(Number<decltype(a)>(-a[0]), a[1]) : power(a[0], a[1]);
    }),

    // Choice, signs and rounding
    formula<3>(80, 1034, "@IF(", anywhere, [](const auto* a) {
      return plain(a[0]) < 0 || plain(a[0]) > 0 ? a[1] : a[2];
    }),
    stepped<1>(71, 1038, "@SIGN(", saturating, [](const double* a) { return (a[0] > 0) - (a[0] < 0); }),
    stepped<1>(72, 1039, "@FLOOR(", anywhere, [](const double* a) { return INTFN(a[0]); }),
    stepped<1>(296, 1089, "@INT(", anywhere, [](const double* a) { return wholeBelow(a[0]); }),
    stepped<2>(297, 1163, "@ROUND(", anywhere, [](const double* a) { return ROUNDFN(a[0], a[1]); }),
    stepped<2>(298, 1164, "@ROUNDUP(", anywhere, [](const double* a) { return ROUNDUPFN(a[0], a[1]); }),
    stepped<2>(299, 1165, "@ROUNDDOWN(", anywhere, [](const double* a) { return ROUNDDOWNFN(a[0], a[1]); }),
    formula<2>(74, 1048, "@WRAP(", wrapDomain, [](const auto* a) {
      return remainder(a[0], a[1], wrapped(plain(a[0]), plain(a[1])));
    }),
    formula<2>(84, 1031, "@MOD(", modDomain, [](const auto* a) {
      return remainder(a[0], a[1], MODFN(plain(a[0]), plain(a[1])));
    }),
    stepped<1>(77, 1053, "@RAND(", anywhere, [](const double* a) { return RANDFN(a[0]); }),

    // Finance and heat exchange
    formula<2>(57, 1040, "@FPA(", annuityDomain, [](const auto* a) { return annuity(a[0], a[1]); }),
    formula<2>(58, 1041, "@FPL(", annuityDomain, [](const auto* a) { return exp(-a[1] * log1p(a[0])); }),
    formula<2>(330, 1178, "@LMTD(", logMeanDomain, [](const auto* a) { return logMean(a[0], a[1]); }),
    formula<2>(331, 1179, "@RLMTD(", logMeanDomain, [](const auto* a) { return 1.0 / logMean(a[0], a[1]); }),

    // Probability and queues, by the classic series
    formula<1>(59, 1035, "@PSN(", saturating, [](const auto* a) { return PSNFN(a[0]); }),
    formula<1>(60, 1036, "@PSL(", anywhere, [](const auto* a) { return standardNormalLoss(a[0]); }),
    formula<1>(70, 1037, "@LGM(", logGammaDomain, [](const auto* a) { return LGMFN(a[0]); }),
    classic<3, binomial>(61, 1167, "@PBN(", 0b110),
    classic<2, erlangLoss>(62, 1042, "@PEL(", 0b10),
    classic<2, erlangDelay>(63, 1043, "@PEB(", 0b10),
    classic<2, poisson>(64, 1044, "@PPS(", 0b10),
    classic<2, poissonLoss>(65, 1045, "@PPL(", 0b10),
    classic<3, finiteSource>(66, 1050, "@PFS(", 0b110),
    classic<4, hypergeometric>(73, 1052, "@PHG(", 0b1100),
    cumulative<StudentT, 2>(67, 1046, "@PTD("),
    cumulative<ChiSquare, 2>(68, 1047, "@PCX("),
    lenient(cumulative<FisherF, 3>(69, 1051, "@PFD(")),

    // Inverse distributions with the probability first
    formula<1>(107, 1088, "@NORMSINV(", probabilityDomain, [](const auto* a) { return NORMSINVFN(a[0]); }),
    formula<1>(114, 1064, "@NORMSDENS(", anywhere, [](const auto* a) {
      return 0.3989422804014327 * exp(-(a[0] * a[0]) / 2.0);
    }),
    formula<3>(115, 1065, "@NORMINV(", normalInverseDomain, [](const auto* a) {
      return a[2] * NORMSINVFN(a[0]) + a[1];
    }),
    formula<4>(116, 1066, "@TRIAINV(", triangularInverseDomain, [](const auto* a) {
      const Number<decltype(a)> limits[] = {a[1], a[3], a[2]};
      return Triangular::inverse(limits, a[0]);
    }),
    formula<2>(117, 1067, "@EXPOINV(", exponentialInverseDomain, [](const auto* a) {
      return plain(a[0]) == 1 ? -a[1] * std::log(1e-11) : -a[1] * log1p(-a[0]);
    }),
    formula<3>(118, 1068, "@UNIFINV(", uniformInverseDomain, [](const auto* a) {
      return a[1] + a[0] * (a[2] - a[1]);
    }),
    {119, 1069, "@MULTINV(", -1, multipleInverse, multipleInverseSlopes},

    // Distributions
    density<Beta, 3>(171, 1139, "@PBETAPDF("),
    density<Cauchy, 3>(172, 1141, "@PCACYPDF("),
    density<ChiSquare, 2>(173, 1142, "@PCHISPDF("),
    density<Exponential, 2>(174, 1143, "@PEXPOPDF("),
    density<FisherF, 3>(175, 1144, "@PFDSTPDF("),
    density<Gamma, 3>(176, 1145, "@PGAMMPDF("),
    density<Gumbel, 3>(177, 1147, "@PGMBLPDF("),
    density<Laplace, 3>(178, 1149, "@PLAPLPDF("),
    density<Logistic, 3>(179, 1151, "@PLGSTPDF("),
    density<Lognormal, 3>(180, 1152, "@PLOGNPDF("),
    density<Normal, 3>(181, 1154, "@PNORMPDF("),
    density<Pareto, 3>(182, 1155, "@PPRTOPDF("),
    density<StudentT, 2>(183, 1157, "@PSTUTPDF("),
    density<Triangular, 4>(184, 1158, "@PTRIAPDF("),
    density<Uniform, 3>(185, 1159, "@PUNIFPDF("),
    density<Weibull, 3>(186, 1160, "@PWEIBPDF("),
    density<Binomial, 3>(187, 1140, "@PBINOPDF("),
    density<Geometric, 2>(188, 1146, "@PGEOMPDF("),
    density<Hypergeometric, 4>(189, 1148, "@PHYPGPDF("),
    density<Logarithmic, 2>(190, 1150, "@PLOGRPDF("),
    density<NegativeBinomial, 3>(191, 1153, "@PNEGBPDF("),
    density<Poisson, 2>(192, 1156, "@PPOISPDF("),
    density<BetaBinomial, 4>(237, 1170, "@PBTBNPDF("),
    density<SymmetricStable, 2>(240, 1172, "@PSMSTPDF("),

    inverse<Beta, 3>(193, 1101, "@PBETAINV("),
    inverse<Cauchy, 3>(194, 1104, "@PCACYINV("),
    inverse<ChiSquare, 2>(195, 1105, "@PCHISINV("),
    inverse<Exponential, 2>(196, 1136, "@PEXPOINV("),
    inverse<FisherF, 3>(197, 1107, "@PFDSTINV("),
    inverse<Gamma, 3>(198, 1109, "@PGAMMINV("),
    inverse<Gumbel, 3>(199, 1113, "@PGMBLINV("),
    inverse<Laplace, 3>(200, 1116, "@PLAPLINV("),
    inverse<Logistic, 3>(201, 1120, "@PLGSTINV("),
    inverse<Lognormal, 3>(202, 1122, "@PLOGNINV("),
    inverse<Normal, 3>(203, 1134, "@PNORMINV("),
    inverse<Pareto, 3>(204, 1127, "@PPRTOINV("),
    inverse<StudentT, 2>(205, 1129, "@PSTUTINV("),
    inverse<Triangular, 4>(206, 1135, "@PTRIAINV("),
    inverse<Uniform, 3>(207, 1137, "@PUNIFINV("),
    inverse<Weibull, 3>(208, 1133, "@PWEIBINV("),
    inverse<Binomial, 3>(209, 1102, "@PBINOINV("),
    inverse<Geometric, 2>(210, 1111, "@PGEOMINV("),
    inverse<Hypergeometric, 4>(211, 1114, "@PHYPGINV("),
    inverse<Logarithmic, 2>(212, 1118, "@PLOGRINV("),
    inverse<NegativeBinomial, 3>(213, 1124, "@PNEGBINV("),
    inverse<Poisson, 2>(214, 1128, "@PPOISINV("),
    inverse<BetaBinomial, 4>(238, 1169, "@PBTBNINV("),
    inverse<SymmetricStable, 2>(241, 1173, "@PSMSTINV("),

    cumulative<Beta, 3>(215, 1100, "@PBETACDF("),
    cumulative<Cauchy, 3>(216, 1103, "@PCACYCDF("),
    cumulative<ChiSquare, 2>(217, 1047, "@PCHISCDF("),
    cumulative<Exponential, 2>(218, 1106, "@PEXPOCDF("),
    cumulative<FisherF, 3>(219, 1051, "@PFDSTCDF("),
    cumulative<Gamma, 3>(220, 1108, "@PGAMMCDF("),
    cumulative<Gumbel, 3>(221, 1112, "@PGMBLCDF("),
    cumulative<Laplace, 3>(222, 1115, "@PLAPLCDF("),
    cumulative<Logistic, 3>(223, 1119, "@PLGSTCDF("),
    cumulative<Lognormal, 3>(224, 1121, "@PLOGNCDF("),
    cumulative<Normal, 3>(225, 1125, "@PNORMCDF("),
    cumulative<Pareto, 3>(226, 1126, "@PPRTOCDF("),
    cumulative<StudentT, 2>(227, 1046, "@PSTUTCDF("),
    cumulative<Triangular, 4>(228, 1130, "@PTRIACDF("),
    cumulative<Uniform, 3>(229, 1131, "@PUNIFCDF("),
    cumulative<Weibull, 3>(230, 1132, "@PWEIBCDF("),
    cumulative<Binomial, 3>(231, 1049, "@PBINOCDF("),
    cumulative<Geometric, 2>(232, 1110, "@PGEOMCDF("),
    cumulative<Hypergeometric, 4>(233, 1052, "@PHYPGCDF("),
    cumulative<Logarithmic, 2>(234, 1117, "@PLOGRCDF("),
    cumulative<NegativeBinomial, 3>(235, 1123, "@PNEGBCDF("),
    cumulative<Poisson, 2>(236, 1044, "@PPOISCDF("),
    cumulative<BetaBinomial, 4>(239, 1168, "@PBTBNCDF("),
    cumulative<SymmetricStable, 2>(242, 1171, "@PSMSTCDF("),
};
// clang-format on

constexpr int kOperations = 335, kFirstScalarCode = 1000, kScalarCodes = 183;

constexpr auto byOperation = [] {
  std::array<const NumericFunction*, kOperations> index{};
  for (const NumericFunction& f : table) index[f.operation] = &f;
  return index;
}();
constexpr auto byScalarCode = [] {
  std::array<const NumericFunction*, kScalarCodes> index{};
  for (const NumericFunction& f : table) {
    auto& place = index[f.scalarCode - kFirstScalarCode];
    if (!place) place = &f;
  }
  return index;
}();

}  // namespace

std::span<const NumericFunction> numericFunctions() {
  return table;
}

const NumericFunction* findByOperation(int operation) {
  return operation > 0 && operation < kOperations ? byOperation[operation] : nullptr;
}

const NumericFunction* findByScalarCode(int scalarCode) {
  const bool known = scalarCode >= kFirstScalarCode && scalarCode < kFirstScalarCode + kScalarCodes;
  return known ? byScalarCode[scalarCode - kFirstScalarCode] : nullptr;
}

RefusedArgument refusedArgument(const NumericFunction& f, const double* args, unsigned known) {
  if (!f.declared) return {};
  const auto isKnown = [known](int i) { return i < 0 || (known >> i & 1); };
  const int p = f.declared->probability;
  if (p >= 0 && isKnown(p) && !(args[p] >= 0 && args[p] <= 1)) return {p};
  for (const ParameterRule& r : f.declared->rules) {
    if (r.aboutPoint && !f.declared->strict) continue;
    if (isKnown(r.argument) && isKnown(r.other) && r.refuses(args)) return {r.argument, r.outsideDomain};
  }
  return {};
}

}  // namespace karst
