/*
 * Ties each distribution's declaring operation to its report name, its solver code and a check of
 * its parameters. Looking up an operation gives a type number, which is the entry's place in one
 * constant table, and that number fetches the whole entry again. The checks share a convention:
 * the place of the first parameter that doesn't fit, counted from 0, or -1 when all fit.
 */
#include "engine/stochastic/distribution_types.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>
#include <iterator>

#include "engine/kernel/block.h"

namespace karst {
namespace {

// The conditions stand in parameter order, so {true, false, false} gives 1: the earliest misfit is
// the one reported.
int firstFalse(std::initializer_list<bool> fits) {
  const auto wrong = std::find(fits.begin(), fits.end(), false);
  return wrong == fits.end() ? -1 : static_cast<int>(wrong - fits.begin());
}

// Accepts whole numbers from 0 up with a little rounding noise: 3.0000005 passes, 3.5 doesn't. NaN
// fails the comparisons.
bool isCount(double x) {
  return std::trunc(x) >= 0 && x <= LARGEST_CAPACITY && std::abs(x - std::trunc(x)) <= 1e-6;
}
bool isProbability(double x) {
  return x >= 0 && x <= 1;
}

using P = const double*;

int onePositive(P p) {
  return firstFalse({p[0] > 0});
}
int bothPositive(P p) {
  return firstFalse({p[0] > 0, p[1] > 0});
}
int positiveScale(P p) {
  return firstFalse({true, p[1] > 0});
}
// Refuses its type whatever the numbers are, by blaming parameter 0.
int notThere(P) {
  return 0;
}

// An entry's place is its type number, so reordering the table renumbers the types.
constexpr DistributionType TYPES[] = {
    {Op::SPDSTNRM, "SPDISTNORM", "NORMAL", 2, 811,
     [](P p) {
       return firstFalse({true, p[1] >= 0});
     }},
    {Op::SPDSTUNIF, "SPDISTUNIF", "UNIFORM", 2, 816,
     [](P p) {
       return firstFalse({true, p[0] <= p[1]});
     }},
    {Op::SPDSTTRIA, "SPDISTTRIA", "TRIANG", 3, 815,
     [](P p) {
       // The order is low end, high end, peak: 0, 10, 4 fits, while 0, 10, 12 gives 2 because the
       // peak lies outside.
       return firstFalse({true, p[0] <= p[1], p[0] <= p[2] && p[2] <= p[1]});
     }},
    {Op::SPDSTBINO, "SPDISTBINO", "BINOMIAL", 2, 701,
     [](P p) {
       return firstFalse({isCount(p[0]), isProbability(p[1])});
     }},
    {Op::SPDSTPOIS, "SPDISTPOIS", "POISSON", 1, 706, onePositive},
    {Op::SPDSTCHIS, "SPDISTCHIS", "CHI-SQ", 1, 803, onePositive},
    {Op::SPDSTEXPO, "SPDISTEXPO", "EXPO", 1, 804, onePositive},
    {Op::SPDSTFDIST, "SPDISTFDST", "F-DIST", 2, 805, bothPositive},
    {Op::SPDSTGEOM, "SPDISTGEOM", "GEOM", 1, 705, [](P p) { return firstFalse({isProbability(p[0])}); }},
    {Op::SPDSTHYPRGEO, "SPDISTHYPG", "HYPGEOM", 3, 708,
     [](P p) {
       // The later two counts are parts of the first, so neither may exceed it.
       return firstFalse({isCount(p[0]), isCount(p[1]) && p[0] >= p[1], isCount(p[2]) && p[0] >= p[2]});
     }},
    {Op::SPDSTSTUDT, "SPDISTSTUT", "STU-T", 1, 814, onePositive},
    {Op::SPDSTNEGBINO, "SPDISTNEGB", "NEGBINOM", 2, 704,
     [](P p) {
       return firstFalse({p[0] >= 0, isProbability(p[1])});
     }},
    {Op::SPDSTLOGR, "SPDISTLOGR", "LOGARITH", 1, 707, [](P p) { return firstFalse({p[0] > 0 && p[0] < 1}); }},
    {Op::SPDSTBETA, "SPDISTBETA", "BETA", 2, 801, bothPositive},
    {Op::SPDSTCAUCHY, "SPDISTCACY", "CAUCHY", 2, 802, positiveScale},
    {Op::SPDSTGAMMA, "SPDISTGAMM", "GAMMA", 2, 806, bothPositive},
    {Op::SPDSTGUMBEL, "SPDISTGMBL", "GUMBEL", 2, 807, positiveScale},
    {Op::SPDSTLAPLACE, "SPDISTLAPL", "LAPLACE", 2, 808, positiveScale},
    {Op::SPDSTLOGNORM, "SPDISTLOGN", "LOGNORM", 2, 809, positiveScale},
    {Op::SPDSTLOGIST, "SPDISTLGST", "LOGISTIC", 2, 810, positiveScale},
    {Op::SPDSTPARETO, "SPDISTPRTO", "PARETO", 2, 812, bothPositive},
    {Op::SPDSTSTBLPAR, "SPDISTSTPA", "STBL PAR", 1, 813, notThere},
    {Op::SPDSTWEIBUL, "SPDISTWEIB", "WEIBULL", 2, 817, bothPositive},
    {Op::SPDSTWILCOX, "SPDISTWLCX", "WILCOX", 1, 818, notThere},
    {Op::SPDSTBTBN, "SPDISTBTBN", "BETA-BIN", 3, 819,
     [](P p) {
       return firstFalse({isCount(p[0]), p[1] > 0, p[2] > 0});
     }},
    {Op::SPDSTSMST, "SPDISTSMST", "SYM STBL", 1, 820,
     [](P p) { return firstFalse({p[0] >= 0.2 && p[0] <= 2}); }},
};

}  // namespace

// There is no range check, so the -1 of distributionTypeOf must be caught before it gets here.
const DistributionType& distributionType(int type) {
  return TYPES[type];
}

int distributionTypeOf(Op operation) {
  const auto found = std::ranges::find(TYPES, operation, &DistributionType::operation);
  return found == std::end(TYPES) ? -1 : static_cast<int>(found - TYPES);
}

}  // namespace karst
