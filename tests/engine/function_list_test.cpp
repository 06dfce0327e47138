/*
 * Runs models made from the engine's own list of functions and checks what they print.
 * listedFunctions turns the included list into entries; for each one modelsFor picks the model
 * texts, variants spells out the optional parts and choices of the form, withArguments swaps
 * placeholders for usable words, and run solves the finished text in a fresh engine. The printed
 * text is then searched for a message and, where answerOf knows a value, for the number behind
 * '<'. A second test goes the other way, from the tokens of the language to the list, to find
 * functions that the list lacks.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <fstream>
#include <optional>
#include <regex>

#include "engine/commands/commands.h"
#include "engine/compiler/compiler.h"
#include "engine/compiler/token_table.h"
#include "engine/solver/solver.h"
#include "tests/engine/recording_charts.h"
#include "tests/engine/test_host.h"
#include "tests/own_folder.h"

// Every entry of the list of functions is pasted, as it stands, into a model that has given its words a
// meaning. The run must end without a message, and print the value where one is known. A new entry is tried
// in the model of its category; what that lacks makes the test fail.

using namespace karst;

namespace {

struct Entry {
  std::string category, form;
  // Cuts off what stands before the first '@', such as variables that take the results. A form
  // without '@' would make substr throw.
  std::string function() const { return form.substr(form.find('@')); }
};

std::vector<Entry> listedFunctions() {
  std::vector<Entry> entries;
  // Holds on from one CATEGORY line to the next, so an entry belongs to the heading above it.
  std::string category;
// The included list is a series of macro calls that these definitions turn into statements. LISTED
// means the same as PASTED here, so both kinds are tried.
#define CATEGORY(menu, heading) category = menu;
#define PASTED(form, purpose) entries.push_back({category, form});
#define LISTED PASTED
#include "engine/commands/function_list.def"
#undef CATEGORY
#undef PASTED
#undef LISTED
  return entries;
}

/// What stands for words that no model can give a meaning, or where only a plain number is allowed.
constexpr std::pair<const char*, const char*> ARGUMENTS[] = {
    {", ...", ""},
    {"submodel", "PLAN"},
    {"procedure", "POINT"},
    {"'chart type'", "'BAR'"},
    {"'format'", "'8.2f'"},
    {"'option'", "'ITRLIM'"},
    {"@NEWLINE( n", "@NEWLINE( 2"},
    {"@PRIORITY( x, n", "@PRIORITY( x, 1"},
    {"@BLOCKROW( block", "@BLOCKROW( 1"},
    {"@POINTER( n", "@POINTER( 1"},
    {"@CARD( 'set', x);", "@CARD( 'set', x); @CARD( 'set', 1);"},
    {"@CARD( 'set', n);", "@CARD( 'set', y); @CARD( 'set', 1);"},
};

// Opens a CALC section and leaves it open for VALUE or ROW to close. These strings are built in
// the order in which they stand, so each must come after those it is joined from, and MODELS after
// them all.
const std::string NUMBERS =
    "CALC: A = 2; B = 3; X = 1; Y = 3; X1 = 2; XN = 5; N = 10; P = 0.3; P1 = 0.2; PN = 0.8; U = 0.7; DF = 4;"
    "DF1 = 4; DF2 = 6; LOC = 0.1; SCALE = 0.5; RATE = 0.5; SHAPE = 2.5; POP = 20; GOOD = 7; SAMPLE = 5; MU = "
    "0.3;"
    "SIGMA = 0.6; R = 3; MEAN = 1.5; ALPHA = 1.5; LOW = 0; HIGH = 4; MODE = 1; BASE = 2; LOAD = 2; SERVERS = "
    "3;"
    "CUSTOMERS = 6; SEED = 7; COND = 1; TRUE = 4; FALSE = 5;";
// The angle brackets mark where the number starts in the printed text.
const std::string VALUE = "@WRITE('<', %, '>'); ENDCALC";
// Tries the function within a constraint instead of a calculation. RESULT is freed because some
// values are negative, such as -0.01464031 for @NORMINV.
const std::string ROW =
    "ENDCALC MIN = RESULT; RESULT = %; @FREE(RESULT); DATA: @TEXT() = @WRITE('<', RESULT, '>'); ENDDATA";

// H runs 6, 7, 8 and L runs 4, 3, 2, so H stays above L, with BASE = 5 between them. Each task
// ends one after it starts.
const std::string CHARTS =
    "SETS: SET / S1..S3 /: POINTS, A, X, Y, Z, SIZE, X1, Y1, X2, Y2, I, J, H, L;"
    "CREW / ANN BEN /; TASK(CREW, SET): START, END, MADE; ENDSETS CALC: BINS = 2; BASE = 5;"
    "@FOR(SET(K): POINTS(K) = K; A(K) = K; X(K) = K; Y(K) = K * K; Z(K) = 2; SIZE(K) = K; X1(K) = K; Y1(K) = "
    "1;"
    "X2(K) = K + 1; Y2(K) = 2; I(K) = 1; J(K) = K; H(K) = 5 + K; L(K) = 5 - K);"
    "@FOR(TASK(C, K): START(C, K) = K; END(C, K) = K + 1; MADE(C, K) = K); % ENDCALC";
const std::string OF_POINT = " ENDPROCEDURE CALC: XL = 1; XU = 2; YL = 3; YU = 4; % ENDCALC";

const std::string CHOICES =
    "DATA: LOWER = 2; UPPER = 4; N = 1; LOW = 2; HIGH = 4; COND = 0; ENDDATA MAX = X; [ROW] X <= 7.5;";

const std::string RANDOM =
    "DATA: A = 2; B = 3; N = 10; P = 0.3; DF = 4; DF1 = 4; DF2 = 6; LOC = 0.1; SCALE = 0.5; RATE = 0.5; "
    "SHAPE = 2.5;"
    "POP = 20; GOOD = 7; SAMPLE = 5; MU = 0.3; SIGMA = 0.6; R = 3; MEAN = 1.5; ALPHA = 1.5; LOW = 0; HIGH = "
    "4;"
    "MODE = 1; STAGE = 1; SIZE = 4; PROB = 0.5; CORR = 0.5; WEIGHT = 0; ENDDATA "
    "MIN = Z; [ROW] Z >= X + Y; @FREE(X); @FREE(Z);";
const std::string X_IS_RANDOM = "@SPSTGRNDV(1, X); ", X_IS_NORMAL = X_IS_RANDOM + "@SPDISTNORM(5, 1, X); ";
// Two outcomes of probability 0.5 with two values each, to match the shape (2, 2) that the models
// declare.
const std::string OUTCOMES = "@SPTABLEOUTC('TABLE', 0.5, 4, 5); @SPTABLEOUTC('TABLE', 0.5, 6, 7); ",
                  INSTANCE = "@SPTABLEINST('TABLE', 'INSTANCE'); ",
                  MEMBERS = "@SPTABLERNDV('INSTANCE', X1, XN);";
// X1 and XN get a stage but no distribution, which the table is to supply.
const std::string TABLE = "MIN = Z; Z >= X1 + XN; @SPSTGRNDV(1, X1); @SPSTGRNDV(1, XN); ";
// Solves PLAN before the paste, so that the entry finds scenarios to ask about, and leaves CALC
// open for the model to close.
const std::string SCENARIOS =
    "MIN = B; B >= C; @SPSTGRNDV(1, C); @SPDISTNORM(5, 1, C);"
    "SUBMODEL PLAN: MIN = Y; Y >= X; @SPSTGRNDV(1, X); @SPDISTNORM(5, 1, X); ENDSUBMODEL "
    "CALC: SCENARIO = 1; @SOLVE(PLAN); ";

struct Model {
  std::string place;  ///< a category, or how the entries begin that need another model than their category's
  std::string text;   ///< with % for what is pasted
  int message = 0;    ///< the one that shows here that all went as it should
};

// A place that stands twice has its entries tried in both texts, as for @TEXT on either side of an
// equals sign. Some texts are built for their answer. With 2 * X <= 7 and whole X the bound of
// @OBJBND is 2 * 3 = 6. @NEXTKBEST goes from X = 1, worth 2, to Y = 1, worth 1. @RELEASE frees the
// X that CALC had set to 2, and it rises to 3. PLAN of @DEBUG cannot satisfy both its rows.
const Model MODELS[] = {
    {"Charting", CHARTS},
    {"@CHARTPCURVE", "PROCEDURE POINT: Y = X * X;" + OF_POINT},
    {"@CHARTPCONTOUR", "PROCEDURE POINT: Z = X * Y;" + OF_POINT},
    {"@CHARTPSURFACE", "PROCEDURE POINT: Z = X * Y;" + OF_POINT},
    {"@CHARTSPACETIME",
     "SETS: CAR / RED /; TOWN / ROME OSLO /; SET(CAR, TOWN, TOWN) / RED ROME OSLO /: A, B; ENDSETS "
     "DATA: A = 1; B = 3; ENDDATA CALC: % ENDCALC"},

    {"Date",
     "CALC: STM = @YMD2STM(2027, 3, 1, 6, 30, 15); YR, MON, DAY, , HR, MIN, SEC = @STM2YMD(STM);" + VALUE},
    {"@STM2YMD", "CALC: STM = 86400; % @WRITE('<', DAY, '>'); ENDCALC"},

    {"Distributions", NUMBERS + VALUE},
    {"Distributions", NUMBERS + ROW},
    {"Probability", NUMBERS + VALUE},
    {"Probability", NUMBERS + ROW},
    {"@QRAND", "SETS: S / 1..5 /: A; ENDSETS DATA: SEED = 7; A = %; ENDDATA"},
    {"Financial", NUMBERS + VALUE},
    {"Financial", NUMBERS + ROW},
    {"Mathematical", NUMBERS + "X = 2.36; N = 1;" + VALUE},
    {"Mathematical", NUMBERS + "X = 2.36; N = 1;" + ROW},
    {"@FLOOR", NUMBERS + "X = -2.36;" + VALUE},
    {"@INT(", NUMBERS + "X = -2.36;" + VALUE},
    {"@INTEGRAL",
     "PROCEDURE POINT: Y = X * X; ENDPROCEDURE CALC: LOWER = 0; UPPER = 3; % @WRITE('<', Y, '>'); ENDCALC"},
    {"Trigonometric", NUMBERS + "X = 0.4;" + VALUE},
    {"Trigonometric", NUMBERS + "X = 0.4;" + ROW},
    {"@ACOSH", NUMBERS + "X = 2;" + VALUE},
    {"Other", NUMBERS + VALUE},
    {"Other", NUMBERS + ROW},

    {"Matrix",
     "SETS: I / 1..2 /: LR, LI; SQUARE(I, I): A, B, L, VR, VI, AINV, C, Q, R, T; ENDSETS "
     "DATA: A = 4 1 1 3; B = 1 2 3 4; ENDDATA CALC: % ENDCALC"},
    {"@REGRESS",
     "SETS: CASE / 1..4 /: Y, RES; CAUSE / 1..2 /: B; TABLE(CASE, CAUSE): X; ENDSETS "
     "DATA: X = 1 2 2 1 3 5 4 4; Y = 1 2 3 5; ENDDATA CALC: % ENDCALC"},
    {"@RANK",
     "SETS: S / 1..3 /: A1, AN, R; ENDSETS CALC: @FOR(S(K): A1(K) = 5 - K; AN(K) = 1); % "
     "@WRITE('<', R(1), '>'); ENDCALC"},
    {"@SORT",
     "SETS: S / 1..3 /: A1, AN, I; ENDSETS CALC: @FOR(S(K): A1(K) = 5 - K; AN(K) = 1); % "
     "@WRITE('<', I(1), '>'); ENDCALC"},

    {"External Files", "SETS: S / 1..3 /: A; ENDSETS DATA: A = %; ENDDATA"},
    {"@TEXT", "SETS: S / 1..3 /: A; ENDSETS DATA: A = %; ENDDATA"},
    {"@TEXT", "SETS: S / 1..3 /: A; ENDSETS DATA: A = 1 2 3; % = A; ENDDATA"},
    {"@READ", "SETS: S / 1..3 /: A; ENDSETS CALC: LINES = 1; A = %; ENDCALC"},
    // Workbooks, databases and R have tests with real ones. Here the entry leads as far as to what is
    // missing.
    {"@OLE", "SETS: S / 1..3 /: A; ENDSETS DATA: A = %; ENDDATA", 48},
    {"@ODBC", "SETS: S / 1..3 /: A; ENDSETS DATA: A = %; ENDDATA", 38},
    {"@R", ""},

    {"Programming",
     "MAX = X; X <= 3; SUBMODEL PLAN: MAX = Z; Z <= 4; ENDSUBMODEL "
     "PROCEDURE STATEMENTS: COND = 0; ENDPROCEDURE "
     "CALC: ID = 1029; VALUE = 5; COND = 1; @SOLVE(PLAN); % ENDCALC"},
    {"@BREAK", "CALC: @WHILE(1: %); ENDCALC"},
    {"@STOP", "CALC: % ENDCALC", 258},
    {"@DEBUG", "SUBMODEL PLAN: MAX = X; X + Y >= 3; X + Y <= 2; ENDSUBMODEL CALC: @SOLVE(PLAN); % ENDCALC",
     81},
    {"@GENXDET", SCENARIOS + "% ENDCALC"},
    {"@GENSCENE", SCENARIOS + "% ENDCALC"},
    {"@NEXTKBEST",
     "SUBMODEL PLAN: MAX = 2 * X + Y; X + Y <= 1; @BIN(X); @BIN(Y); ENDSUBMODEL "
     "CALC: @SET('KBESTS', 3); @SOLVE(PLAN); % @WRITE('<', Y, '>'); ENDCALC"},
    {"@RELEASE", "MAX = X; X <= 3; CALC: X = 2; % ENDCALC DATA: @TEXT() = @WRITE('<', X, '>'); ENDDATA"},
    {"Report",
     "SUBMODEL PLAN: MAX = 2 * X; [ROW] X <= 4; ENDSUBMODEL CALC: @SET('DUALCO', 2); @SOLVE(PLAN);" + VALUE},
    {"@OBJBND", "SUBMODEL PLAN: MAX = 2 * X; 2 * X <= 7; @GIN(X); ENDSUBMODEL CALC: @SOLVE(PLAN);" + VALUE},
    {"@TABLE", "SETS: SET / ANN BEN /: ATTRIBUTE; ENDSETS DATA: ATTRIBUTE = 1 2; @TEXT() = %; ENDDATA"},
    {"@TABLE",
     "SETS: SET / ANN BEN /: ATTRIBUTE; ENDSETS DATA: ATTRIBUTE = 1 2; ENDDATA CALC: @TEXT() = %; ENDCALC"},
    {"@WRITE", "SETS: SET / ANN BEN /; ENDSETS CALC: X = 3; COND = 1; % ENDCALC"},

    {"Set Handling", "SETS: SET / ANN MEMBER BEN /; ENDSETS CALC: INDEX = 4; LIMIT = 3;" + VALUE},
    {"@IN(", "SETS: P / 1..3 /; SET(P, P) / 2 3 /; ENDSETS CALC: I = 2; J = 3;" + VALUE},
    {"@INSERT",
     "SETS: P / 1..3 /; SET(P, P); ENDSETS CALC: I = 2; J = 3; % @WRITE('<', @SIZE(SET), '>'); ENDCALC"},
    {"@NULLSET", "SETS: P / 1..3 /; SET(P, P); ENDSETS CALC: % @WRITE('<', @SIZE(SET), '>'); ENDCALC"},
    {"Set Looping", "SETS: SET / 1..3 /: EXP; ENDSETS CALC: COND = 1; @FOR(SET(I): EXP(I) = I + 1);" + VALUE},
    {"@FOR(", "SETS: SET / 1..3 /; ENDSETS PROCEDURE EXP: A = 1; ENDPROCEDURE CALC: COND = 1; % ENDCALC"},

    {"Stochastic", RANDOM + X_IS_RANDOM + "%"},
    {"@SPSTGRNDV", RANDOM + "% @SPDISTNORM(5, 1, X);"},
    {"@SPSTGROW", RANDOM + X_IS_NORMAL + "%"},
    {"@SPSTGVAR", RANDOM + "@SPSTGRNDV(1, Y); @SPDISTNORM(5, 1, Y); X >= Y; %"},
    {"@SPSAMPSIZE", RANDOM + X_IS_NORMAL + "%"},
    {"@SPCORR", RANDOM + X_IS_NORMAL + "@SPSTGRNDV(1, Y); @SPDISTNORM(5, 1, Y); %"},
    {"@SPDISTTABLE",
     "SETS: S / 1..2 /: OUTCOMES, PROB; ENDSETS DATA: OUTCOMES = 4 6; PROB = 0.4 0.6; ENDDATA "
     "MIN = Z; Z >= RANDOMS; @SPSTGRNDV(1, RANDOMS); %"},
    {"@SPTABLESHAPE",
     "DATA: OUTCOMES = 2; VARIABLES = 2; ENDDATA " + TABLE + "% " + OUTCOMES + INSTANCE + MEMBERS},
    {"@SPTABLEOUTC",
     "MIN = Z; Z >= V + W; @SPSTGRNDV(1, V); @SPSTGRNDV(1, W); DATA: PROB = 0.5; X1 = 1; XN = 2; ENDDATA "
     "@SPTABLESHAPE('TABLE', 2, 2); % @SPTABLEOUTC('TABLE', 0.5, 6, 7); " +
         INSTANCE + "@SPTABLERNDV('INSTANCE', V, W);"},
    {"@SPTABLEINST", TABLE + "@SPTABLESHAPE('TABLE', 2, 2); " + OUTCOMES + "%" + MEMBERS},
    {"@SPTABLERNDV", TABLE + "@SPTABLESHAPE('TABLE', 2, 2); " + OUTCOMES + INSTANCE + "%"},
    {"@SPCHANCE( 'set', '", RANDOM + X_IS_NORMAL + "@BND(-9, Z, 9); % @SPCHANCE('set', ROW);"},
    {"@SPCHANCE( 'set', row", RANDOM + X_IS_NORMAL + "@SPCHANCE('set', '>=', 0.5); %"},
    {"@SPLOADSCENE", SCENARIOS + "% ENDCALC"},
    {"@SPM", SCENARIOS + VALUE},
    {"@SPNUMSCENE", SCENARIOS + VALUE},
    {"@SPPRBSCENE", SCENARIOS + VALUE},
    {"@SPSTDDEV", SCENARIOS + VALUE},

    {"Variable Domain", CHOICES + "%"},
    {"@POSD", "SETS: S / 1 2 /; T(S, S): MATRIX; ENDSETS MAX = MATRIX(1, 1); @FOR(T: MATRIX <= 1); %"},
    {"@WARN", CHOICES + "%"},
    {"@BLOCKROW", CHOICES + "%"},
    {"@USER", "CALC: X1 = 2; XN = 3;" + VALUE},
};

/// What functions say of the numbers above.
constexpr std::pair<const char*, double> ANSWERS[] = {
    {"@YMD2STM", 4012871415},
    {"@STM2YMD", 2},
    {"@STM2YR", 2027},
    {"@STM2MON", 3},
    {"@STM2DAY", 1},
    {"@STM2HR", 6},
    {"@STM2MIN", 30},
    {"@STM2SEC", 15},
    {"@STM2DWK", 1},
    {"@FPA", 1.9653169},
    {"@FPL", 0.01734153},
    {"@FLOOR", -2},
    {"@INT(", -3},
    {"@INTEGRAL", 9},
    {"@LMTD", 2.6672149},
    {"@LOGB", 1.2387869},
    {"@MOD", 2.36},
    {"@POW", 13.144256},
    {"@ROUND(", 2.4},
    {"@ROUNDDOWN", 2.3},
    {"@ROUNDUP", 2.4},
    {"@SMAX", 5},
    {"@SMIN", 2},
    {"@ATAN2", 1.4382448},
    {"@EXPOINV", 0.53501242},
    {"@MULTINV", 5},
    {"@NORMINV", -0.01464031},
    {"@PBN", 0.14930835},
    {"@PCX", 0.09020401},
    {"@PEB", 0.44444444},
    {"@PEL", 0.21052632},
    {"@PFD", 0.5248},
    {"@PFS", 1.5492026},
    {"@PHG", 0.40583075},
    {"@PPL", 0.72313016},
    {"@PPS", 0.5578254},
    {"@PSL", 0.08331547},
    {"@PTD", 0.81304952},
    {"@TRIAINV", 1.1017247},
    {"@UNIFINV", 1.2},
    {"@OBJBND", 6},
    {"@STATUS", 0},
    {"@STRLEN", 4},
    {"@NEXTKBEST", 1},
    {"@RELEASE", 3},
    {"@IN(", 1},
    {"@INDEX", 2},
    {"@INSERT", 1},
    {"@NULLSET", 0},
    {"@SIZE", 3},
    {"@WRAP", 1},
    {"@MAX", 4},
    {"@MIN", 2},
    {"@PROD", 24},
    {"@SUM", 9},
    {"@IF(", 4},
    {"@RANK", 3},
    {"@SORT", 3},
    {"@USER", 4},
};

// What the three functions of a distribution give for the arguments in NUMBERS. UNIF from LOW = 0
// to HIGH = 4 has 1/4 below X = 1, 0.7 * 4 = 2.8 as the inverse of U = 0.7, and the density 1/4.
// In a discrete distribution below includes X itself: GEOM has 0.3 + 0.21 = 0.51.
struct Distribution {
  const char* name;
  double below, inverse, density;
};
constexpr Distribution DISTRIBUTIONS[] = {
    {"BETA", 1, 0.50840475, 0},
    {"BINO", 0.14930835, 4, 0.12106082},
    {"BTBN", 0.17582418, 5, 0.10989011},
    {"CACY", 0.83858553, 0.46327126, 0.15014617},
    {"CHIS", 0.09020401, 4.878433, 0.15163266},
    {"EXPO", 0.39346934, 2.4079456, 0.30326533},
    {"FDST", 0.5248, 1.5512907, 0.41472},
    {"GAMM", 0.45058405, 1.5161075, 0.57590364},
    {"GEOM", 0.51, 3, 0.21},
    {"GMBL", 0.84764032, 0.61546522, 0.280228},
    {"HYPG", 0.40583075, 2, 0.32281992},
    {"LAPL", 0.91735056, 0.35541281, 0.16529889},
    {"LGST", 0.85814893, 0.52364894, 0.24345868},
    {"LOGN", 0.30853754, 1.8489914, 0.58677554},
    {"LOGR", 0.84110198, 1, 0.84110198},
    {"NEGB", 0.0837, 9, 0.0567},
    {"NORM", 0.8783275, 0.61464031, 0.33666448},
    {"POIS", 0.5578254, 2, 0.33469524},
    {"PRTO", 0.8232233, 0.80932229, 0.44194174},
    {"SMST", 0.75634202, 0.742848, 0.20203816},
    {"STUT", 0.81304952, 0.56864906, 0.21466253},
    {"TRIA", 0.25, 2.1026334, 0.5},
    {"UNIF", 0.25, 2.8, 0.25},
    {"WEIB", 0.99650651, 0.5385384, 0.049405399},
};

/// The form with and without each part in brackets, and with each of the choices that it leaves.
std::vector<std::string> variants(const std::string& form) {
  std::vector<std::string> found;
  // Each call settles one bracket, bar or brace and hands the new text back to variants, until
  // nothing is left to settle. F( a[, b[, c]]) thus gives F( a), F( a, b) and F( a, b, c).
  const auto add = [&](const std::string& text) {
    for (const std::string& variant : variants(text)) found.push_back(variant);
  };
  // It stands in for the bar while the form is taken apart, or the condition would be read as a
  // choice between two words. The last step puts the bar back.
  constexpr char condition = '\1';  // the '|' that begins the condition of a loop
  if (const std::size_t open = form.find('['); open != form.npos) {
    std::size_t close = open;
    // Finds the bracket that closes the first one, counting those nested within. Brackets must be
    // paired, or the loop runs past the end of the text.
    for (int depth = 0; depth += form[close] == '[' ? 1 : form[close] == ']' ? -1 : 0, depth > 0;) ++close;
    std::string part = form.substr(open + 1, close - open - 1);
    if (part.starts_with('|')) part[0] = condition;
    add(form.substr(0, open) + form.substr(close + 1));
    add(form.substr(0, open) + part + form.substr(close + 1));
  } else if (const std::size_t bar = form.find('|'); bar != form.npos) {
    // The two choices reach from the last space or parenthesis before the bar to the next
    // delimiter after it, so that F( a|b, c) gives F( a, c) and F( b, c). A delimiter must follow,
    // or substr throws. Of three choices the last comes up twice, which just repeats a run.
    const std::size_t begin = form.find_last_of(" (", bar) + 1, end = form.find_first_of("|,) ;", bar + 1);
    add(form.substr(0, bar) + form.substr(end));
    add(form.substr(0, begin) + form.substr(bar + 1));
  } else if (const std::size_t brace = form.find('{'); brace != form.npos) {
    const std::size_t end = form.find('}');
    // Steps over the separators: the choices within braces are single characters at every second
    // place.
    for (std::size_t at = brace + 1; at < end; at += 2)
      add(form.substr(0, brace) + form[at] + form.substr(end + 1));
  } else {
    found.push_back(form);
    std::ranges::replace(found.back(), condition, '|');
  }
  return found;
}

std::string withArguments(std::string text) {
  // The search goes on behind the inserted argument. The one for @CARD( 'set', x); contains that
  // very text, and searching it again would never end.
  for (const auto& [word, argument] : ARGUMENTS)
    for (std::size_t at = 0; (at = text.find(word, at)) != text.npos; at += std::string_view(argument).size())
      text.replace(at, std::string_view(word).size(), argument);
  return text;
}

/// What a run of the model prints.
std::string run(const std::string& model) {
  // Written anew, so that what an earlier run did to the file has no effect. It is closed at the
  // end of the statement, before the model can read its three numbers.
  std::ofstream("file") << "1 2 3\n";
  test::RecordingCharts charts;
  test::Engine engine;
  test::host.charts = &charts;
  test::host.answers = {"4"};
  loadModelText(engine.ks, model);
  runSolver(engine.ks, SolverOperation::Solve);
  deleteSolverEnvironment(engine.ks);
  return test::host.window;
}

/// The models in which an entry is tried: of the category, unless its function has some of its own.
std::vector<Model> modelsFor(const Entry& entry) {
  std::vector<Model> found;
  // The first pass compares with the function, the second with the category, which is reached only
  // if the first finds nothing.
  for (const bool own : {true, false}) {
    std::size_t longest = 0;
    // The longest fitting place wins: a longer one discards what was found, an equally long one is
    // added.
    for (const Model& model : MODELS) {
      if (!(own ? entry.function() : entry.category).starts_with(model.place) || model.place.size() < longest)
        continue;
      if (model.place.size() > longest) found.clear();
      longest = model.place.size();
      found.push_back(model);
    }
    if (!found.empty()) break;
  }
  return found;
}

std::optional<double> answerOf(const std::string& function) {
  // Two characters are skipped, so a name such as @PUNIFINV is split into UNIF and INV. An ending
  // other than CDF or INV stands for the density.
  for (const Distribution& d : DISTRIBUTIONS)
    if (function.substr(2, 4) == d.name)
      return function.substr(6, 3) == "CDF"   ? d.below
             : function.substr(6, 3) == "INV" ? d.inverse
                                              : d.density;
  // Prefixes that carry a parenthesis keep apart names that begin alike, such as @INT( and
  // @INTEGRAL. The models give @INT( and @FLOOR a negative X, -2.36, where they differ: -3 and -2.
  for (const auto& [name, answer] : ANSWERS)
    if (function.starts_with(name)) return answer;
  return {};
}

TEST(FunctionList, HoldsWhatWorksWhenItIsPasted) {
  const std::filesystem::path folder = std::filesystem::current_path();
  // run() writes its file by a relative path, so the test moves to a folder of its own and returns
  // at the end.
  std::filesystem::current_path(ownFolder());
  for (const Entry& entry : listedFunctions()) {
    const std::vector<Model> models = modelsFor(entry);
    EXPECT_FALSE(models.empty()) << "no model to try " << entry.form;
    for (const Model& model : models) {
      // With no text there is no % to replace, and the entry is not run.
      if (model.text.empty()) continue;
      for (const std::string& variant : variants(entry.form)) {
        std::string text = model.text;
        text.replace(text.find('%'), 1, withArguments(variant));
        const std::string printed = run(text);
        std::smatch found;
        // Finds the first message number, such as [81], or a warning up to the next '<'. Neither
        // may appear if the model expects no message; otherwise the number has to be the expected
        // one.
        const bool told = std::regex_search(printed, found, std::regex("\\[\\d+\\]|Warning: [^<]*"));
        EXPECT_EQ(told ? found.str() : "",
                  model.message == 0 ? "" : '[' + std::to_string(model.message) + ']')
            << entry.form << '\n'
            << text << '\n'
            << printed;
        // The variants of an entry must all give the same answer, be it in CALC or in a row.
        if (const std::optional<double> answer = answerOf(entry.function())) {
          const std::size_t at = printed.find('<');
          ASSERT_NE(at, printed.npos) << text << '\n' << printed;
          double value = 0;
          std::from_chars(&printed[at + 1], &printed.back(), value);
          // A millionth of the answer is allowed, but at least 1e-8, so that an answer of 0 leaves
          // some room.
          EXPECT_NEAR(value, *answer, 1e-6 * std::max(0.01, std::abs(*answer))) << text;
        }
      }
    }
  }
  std::filesystem::current_path(folder);
}

TEST(FunctionList, LeavesNoneOut) {
  // What the language knows only to say that it isn't there, and second names.
  constexpr std::string_view apart[] = {"@SYSTEM(",     "@RIM(",        "@IMPORT(",     "@WKX(",
                                        "@SPDISTSTPA(", "@SPDISTWLCX(", "@STM2YMDHMS(", "@BREAK("};
  // Holds the variants and not the bare forms, since a name may itself be spelled with brackets or
  // choices.
  std::string listed;
  for (const Entry& entry : listedFunctions())
    for (const std::string& variant : variants(entry.form)) listed += variant + '\n';
  for (int number = 1; number <= LAST_TOKEN; ++number) {
    const auto token = static_cast<Token>(number);
    const std::string_view text = infoOf(token).text;
    // Operators and other words are passed over, and so are functions that isBuilt turns down.
    const bool isFunction = text.starts_with('@') && isBuilt(token);
    // The listed text is searched for the name anywhere, while the names set apart have to match
    // as a whole, with their parenthesis.
    const bool isListed =
        listed.find(text) != listed.npos || std::ranges::find(apart, text) != std::end(apart);
    EXPECT_TRUE(isListed || !isFunction) << text;
  }
}

}  // namespace
