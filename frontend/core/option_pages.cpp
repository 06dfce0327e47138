// Which options the dialog shows, and where. Limits and defaults come from the engine's own table.
#include "frontend/core/option_pages.h"

namespace karst {
namespace {

using Words = std::vector<OptionChoice>;

// A field without words or a label list: its value passes through OptionField as a plain integer.
// As in the other makers below, the last member, the need, stays empty until needs() fills it.
OptionField check(opt::Opt option, const char* label) {
  return {OptionField::Check, option, label, {}, {}};
}

/// The values of its entries are whole numbers in a row.
OptionField list(opt::Opt option, const char* label, int firstValue, std::vector<const char*> entries) {
  // The value of an entry is its place counted from firstValue, so inserting or moving an entry
  // changes what the ones behind it store. For MTMODE, which starts at -1, "Solver Decides" is -1,
  // "Off in Solver" is 0 and "Concurrent Only" is 4. Values with gaps, or in another order, can't
  // be given this way; they need explicit words as in buttons().
  Words choices;
  for (const char* entry : entries) choices.push_back({firstValue++, entry});
  return {OptionField::List, option, label, choices, {}};
}

// Each word carries its own value, so the order shown is free: FILFMT lists 1, 0, 2. The field has
// no label, so the title of its group has to say what is chosen; both uses stand alone in a titled
// group.
OptionField buttons(opt::Opt option, Words choices) {
  return {OptionField::Buttons, option, {}, choices, {}};
}

// Has no words, so the value is shown in digits. Typing an empty text or a start of "None" still
// reads as 0, which then has to be within the option's limits.
OptionField number(opt::Opt option, const char* label) {
  return {OptionField::Number, option, label, {}, {}};
}

// Words replace the digits of single values and can be typed as well, while other values stay
// numbers. BNPBLK shows "Off" for 0, "Specified" for 1 and "Row Names" for -1, but "2" for 2; one
// step up from "Specified" therefore gives "2". Typed text is matched against the words in their
// order, so two words with the same start would let the first one win.
OptionField stepped(opt::Opt option, const char* label, Words words = {}) {
  return {OptionField::SteppedNumber, option, label, words, {}};
}

// Words are used for showing the value but not for reading it: OptionField::read() passes the text
// of a real field straight to readRealField(). A word given here can thus be read back only if it
// is "None" with the value 0, as in NONE0, the one list passed at present.
OptionField real(opt::Opt option, const char* label, Words words = {}) {
  return {OptionField::Real, option, label, words, {}};
}

// For options where 0 is a number of its own and "none" something else. The integer part of the
// value tells the two apart, unlike in a real field with NONE0, where 0 itself is shown as "None".
OptionField realOrNone(opt::Opt option, const char* label) {
  return {OptionField::RealOrNone, option, label, {}, {}};
}

// Ties a field to another option, which comes first in the call; the field's own option is inside
// the third argument. The field is a copy, so it can be wrapped directly around one of the makers
// above.
OptionField needs(opt::Opt option, int atLeast, OptionField field) {
  // Records the condition without testing it. The least value is included: a field with {LCORES,
  // 3} has its need met at 3 and 4, not at 2.
  field.need = {option, atLeast};
  return field;
}

// Names for the third part of a group, so that the table below needs no bare numbers.
constexpr int ONE_COLUMN = 1, TWO_COLUMNS = 2, THREE_COLUMNS = 3;
// The fourth part of a group. Parts are given by position, so a group that wants it must spell out
// its columns too, even if there is just one.
constexpr bool BESIDE = true;

// For options whose 0 means that there is no value or limit. Where another number has that
// meaning, the option brings its own words, as SPMAXS does with -1.
const Words NONE0 = {{0, "None"}};
// The three lists below go to list(), so the place of an entry is its stored value. This one is
// used from 0: "Solver Decides" is 0 and "Barrier" is 3.
const std::vector<const char*> LINEAR_SOLVERS = {"Solver Decides", "Primal", "Dual", "Barrier"};
// Has the same values as the list above and differs in the text of entry 0.
const std::vector<const char*> BRANCH_SOLVERS = {"KARST Decides", "Primal", "Dual", "Barrier"};
// Used from 1, as no entry leaves the choice to the solver: "Primal1" is 1 and "Primal2" is 4.
// Core 1 has a list of its own that ends at 3, with the same values up to there.
const std::vector<const char*> RACE_SOLVERS = {"Primal1", "Dual", "Barrier", "Primal2"};

// clang-format off
std::vector<OptionPage> makePages() {
  using namespace opt;
  // A page is a title, a number and its groups; a group is a title, its fields and, if wanted,
  // columns and BESIDE. Where entries show digits, the first value makes digits and stored value
  // agree: DBGLVL starts at 1 for "1-Min", PRBLVL at 0 because "Solver Decides" precedes "1 -
  // None", and LCORES at 1, so "Off" is 1 and "2" is 2. The needs rely on these values: with
  // LCORES at 3, the needs of cores 1 to 3 are met, that of core 4 isn't. BNPHEU needs BNPBLK at
  // 2, which "Off", "Specified" and "Row Names" all miss.
  return {
    {"Interface", 2919, {
      {"&General:", {
        check(ERRDLG, "Errors in Dialogs"),
        check(FILOUT, "Fill Out Ranges"),
        check(SPLASH, "Splash Screen"),
        list(TERSEO, "Output Level:", 0, {"Verbose", "Terse", "Errors Only", "Nothing"}),
        check(STABAR, "Status Bar"),
        check(STAWIN, "Status Window"),
        check(TOOLBR, "Toolbar")}, TWO_COLUMNS},
      {"&File Format:", {
        buttons(FILFMT, {{1, "kr4 (extended)"}, {0, "kst (text only)"}, {2, "ntx (NIMBA)"}})}, ONE_COLUMN, BESIDE},
      {"&Syntax Coloring", {
        number(SCLRLM, "Line Limit:"),
        number(SCLRDL, "Delay:"),
        check(PRNCLR, "Paren Match")}},
      {"Solution &Display:", {
        real(CUTOFF, "Show as 0:", NONE0),
        stepped(PRECIS, "Precision:")}, ONE_COLUMN, BESIDE},
      {"&Command Window:", {
        check(OROUTE, "Send Reports to Command Window"),
        check(ECHOIN, "Echo Input")}},
      {"Line Count Limits:", {
        stepped(WNLINE, "Maximum:"),
        stepped(WNTRIM, "Minimum:")}, ONE_COLUMN, BESIDE},
      {"Page Size Limits:", {
        stepped(LENPAG, "Length:", NONE0),
        stepped(LINLEN, "Width:", NONE0)}, ONE_COLUMN, BESIDE}}},

    {"General Solver", 2877, {
      {"&Multithreading:", {
        stepped(NTHRDS, "Threads:", {{0, "Max Available"}}),
        list(MTMODE, "Mode:", -1, {"Solver Decides", "Off in Solver", "Prefer Parallel", "Paralllel Only",
                                   "Prefer Concurrent", "Concurrent Only"})}},
      {"&Runtime Limits:", {
        stepped(ITRLIM, "Iterations:", NONE0),
        stepped(TIMLIM, "Time (sec):", NONE0)}, ONE_COLUMN, BESIDE},
      {"&Debugger:", {
        list(DBGLVL, "Output Level:", 1, {"1-Min", "2", "3", "4", "5", "6", "7", "8", "9", "10", "11", "12", "13",
                                          "14", "15-Max"}),
        list(DBGCLD, "Cold Start Solver:", 0, LINEAR_SOLVERS),
        list(DBGWRM, "Warm Start Solver:", 0, LINEAR_SOLVERS)}},
      {"@&SOLVE Time Limit:", {
        stepped(TATSLV, "Time (sec):", NONE0),
        check(KILLSC, "Kill scripts on limit")}, ONE_COLUMN, BESIDE},
      {"", {
        real(SCALEW, "Scaling Warning &Threshold:"),
        list(DUALCO, "Dua&l Computations:", 0, {"None", "Prices", "Prices & Ranges", "Prices, Opt Only"}),
        real(STARTP, "Default Starting &Point:"),
        stepped(SOLVLG, "Sol&ver Log Level:", NONE0)}},
      {"", {
        check(NONNEG, "Variables assumed &non-negative"),
        check(RCMPSN, "Use R/C format names for MPS I/O"),
        check(REPROD, "Favor reproducibility")}, ONE_COLUMN, BESIDE}}},

    {"Linear Solver", 2939, {
      {"", {
        list(SOLVEL, "&Method:", 0, {"Solver Decides", "Primal Simplex", "Dual Simplex", "Barrier"}),
        list(REDUCE, "Model &Reduction:", 0, {"Off", "On", "Solver Decides"}),
        stepped(REFRAQ, "&Basis Refactor Frequency:", {{0, "Solver Decides"}})}},
      {"", {
        real(ILFTOL, "&Initial Linear Feasibility Tol:"),
        real(FLFTOL, "&Final Linear Feasibility Tol:"),
        real(LOPTOL, "&Linear Optimality Tolerance:")}, ONE_COLUMN, BESIDE},
      {"&Pricing Strategies:", {
        list(PRIMPR, "Primal Solver:", 0, {"Solver Decides", "Devex", "Partial"}),
        list(DUALPR, "Dual Solver:", 0, {"Solver Decides", "Dantzig", "Steepest-edge", "Devex", "Approx Devex"})}},
      {"", {
        check(BCROSS, "&Barrier Crossover"),
        check(DECOMP, "Matrix D&ecomposition"),
        check(SCALEM, "&Scale Model")}, ONE_COLUMN, BESIDE},
      {"Multi-&Core:", {
        list(LCORES, "Cores to Use:", 1, {"Off", "2", "3", "4"}),
        needs(LCORES, 2, list(LCORE1, "Core 1:", 1, {"Primal1", "Dual", "Barrier"})),
        needs(LCORES, 2, list(LCORE2, "Core 2:", 1, RACE_SOLVERS)),
        needs(LCORES, 3, list(LCORE3, "Core 3:", 1, RACE_SOLVERS)),
        needs(LCORES, 4, list(LCORE4, "Core 4:", 1, RACE_SOLVERS))}, TWO_COLUMNS}}},

    {"Nonlinear Solver", 3015, {
      {"", {
        real(INFTOL, "&Initial Nonl Feasibility Tol:"),
        real(FNFTOL, "&Final Nonl Feasibility Tol:"),
        real(NOPTOL, "&Nonlinear Optimality Tol:"),
        stepped(ITRSLW, "S&low Progress Iteration Limit:"),
        list(NLPVER, "NLP Solver Version:", 3, {"Ver 3.0", "Ver. 4.0"})}},
      {"&Derivatives:", {
        list(DERCMP, "First Order:", 0, {"Solver Decides", "Backward Analytical", "Forward Analytical",
                                         "Central Differences", "Forward Differences"}),
        check(SECORD, "Use Second Order")}, ONE_COLUMN, BESIDE},
      {"&Strategies:", {
        check(NCRASH, "Crash Initial Solution 1"),
        check(LCRASH, "Crash Initial Solution 2"),
        check(USEQPR, "Quadratic Recognition"),
        check(SELCON, "Selective Constraint Eval"),
        check(NSLPDR, "SLP Directions"),
        check(NSLPSV, "SLP Solver"),
        check(NSTEEP, "Steepest Edge")}, TWO_COLUMNS}}},

    {"Integer Pre-Solver", 2915, {
      {"&Heuristics", {
        stepped(HEURIS, "Level:"),
        list(HEUCUT, "Cutoff Criterion:", 0, {"Solver Decides", "Time", "Iterations"}),
        stepped(HUMNTM, "Min Seconds:")}},
      {"", {
        list(PRBLVL, "&Probing Level:", 0, {"Solver Decides", "1 - None", "2 - Lowest", "3", "4", "5", "6",
                                            "7 - Highest"})}, ONE_COLUMN, BESIDE},
      {"Constraint &Cuts:", {
        list(CUTAPP, "Application:", 0, {"Root Only", "All Nodes", "Solver Decides"}),
        real(RCTLIM, "Relative Limit:")}},
      {"&Max Passes:", {
        stepped(MAXCTP, "Root:"),
        stepped(MAXCTR, "Tree:")}, ONE_COLUMN, BESIDE},
      {"&Types:", {
        check(BASCTS, "Basis"),
        check(COFCTS, "Coefficient Reduction"),
        check(DISCTS, "Disaggregation"),
        check(FLWCTS, "Flow Cover"),
        check(GCDCTS, "GCD"),
        check(GOMCTS, "Gomory"),
        check(GUBCTS, "GUB"),
        check(KNPCTS, "Knapsack Cover"),
        check(LATCTS, "Lattice"),
        check(LFTCTS, "Lifting"),
        check(OBJCTS, "Objective"),
        check(PLOCTS, "Plant Location")}, THREE_COLUMNS}}},

    {"Integer Solver", 2916, {
      {"&Branching:", {
        list(BRANDR, "Direction:", 0, {"Both", "Up", "Down"}),
        list(BRANPR, "Priority:", 0, {"KARST Decides", "Binary"})}},
      {"&LP Solver:", {
        list(REOPTB, "Warm Start:", 0, BRANCH_SOLVERS),
        list(REOPTX, "Cold Start:", 0, BRANCH_SOLVERS)}, ONE_COLUMN, BESIDE},
      {"&K-Best Solutions:", {
        stepped(KBESTS, "Number:")}, ONE_COLUMN, BESIDE},
      {"&Integrality:", {
        real(ABSINT, "Absolute Integrality:", NONE0),
        real(RELINT, "Relative Integrality:"),
        real(BIGMVL, "BigM Threshold:")}},
      {"O&ptimality:", {
        real(IPTOLA, "Absolute:"),
        real(IPTOLR, "Relative:"),
        number(TIM2RL, "Time to Relative:")}, ONE_COLUMN, BESIDE},
      {"&Tolerances:", {
        realOrNone(HURDLE, "Hurdle:"),
        list(NODESL, "Node Selection:", 0, {"KARST Decides", "Depth First", "Worst Bound", "Best Bound"}),
        number(STRONG, "Strong Branch:")}},
      {"Branch-and-Price Solver:", {
        stepped(BNPBLK, "Blocks:", {{0, "Off"}, {1, "Specified"}, {-1, "Row Names"}}),
        needs(BNPBLK, 2, list(BNPHEU, "Heuristic:", 1, {"GP1", "GP2"}))}, ONE_COLUMN, BESIDE}}},

    {"Global Solver", 2880, {
      {"&Global Solver Options:", {
        check(GLOBAL, "Use Global Solver")}},
      {"Variable Upper Bound:", {
        real(GLBVBD, "Value:"),
        list(GLBUBD, "Application:", 0, {"None", "All", "Selected"})}},
      {"Tolerances:", {
        real(GLBOPT, "Optimality:"),
        real(GLBDLT, "Delta:")}, ONE_COLUMN, BESIDE},
      {"Strategies:", {
        list(GLBBRN, "Branching:", 0, {"Abs Width", "Local Width", "Global Width", "Global Dist", "Abs Violation",
                                       "Rel Violation"}),
        list(GLBBXS, "Box Selection:", 0, {"Depth First", "Worst Bound"}),
        list(GLBREF, "Reformulation:", 0, {"None", "Low", "Medium", "High"})}},
      {"&Multistart Solver:", {
        stepped(MULTIS, "Attempts:", {{0, "Solver Decides"}, {1, "Off"}}),
        realOrNone(HRDLMS, "Multistart Hurdle:")}, ONE_COLUMN, BESIDE}}},

    {"Model Generator", 2992, {
      {"Generator &Memory Limit (MB):", {
        stepped(MXMEMB, "", NONE0)}},
      {"Unary Minus &Priority:", {
        buttons(UNARYM, {{0, "Low"}, {1, "High"}})}, ONE_COLUMN, BESIDE},
      {"", {
        list(SUBOUT, "Fi&xed Var Reduction:", 0, {"None", "Always", "Always, but linear only with global and multi",
                                                  "Linear rows only"}),
        list(MREGEN, "Mod&el Regeneration:", 0, {"Only when text changes",
                                                 "When text changes or with external references", "Always"})}},
      {"Lineari&zation:", {
        list(LNRISE, "&Degree:", 0, {"Solver Decides", "None", "Math Only", "Math and Logical"}),
        real(LNBIGM, "&Big M:"),
        real(LNDLTA, "Delt&a:")}},
      {"", {
        check(USEPNM, "Allow &unrestricted use of primitive set member names"),
        check(LINEAR, "Assume model is &linear"),
        check(CHKDUP, "Check for duplicate &names in data and model"),
        check(FORCEB, "Enforce bounds in CALC and DATA"),
        check(LOOPOP, "Loop optimization"),
        check(LOWMEM, "Minimize memor&y usage")}, ONE_COLUMN, BESIDE}}},

    {"SP Solver", 3141, {
      {"Sampling", {
        stepped(SPSMSZ, "Default Sample Size/Stage:"),
        stepped(SPSEED, "Random Generator Seed:"),
        check(SPSCON, "Sample Continuous Only")}},
      {"", {
        list(SPMTHD, "SP Solver Method:", 0, {"Solver Decides", "Deterministic Equivalent", "Nested Benders"}),
        stepped(SPMAXS, "Max Scenarios Limit:", {{-1, "None"}}),
        real(SPBIGM, "Big M Coefficient:"),
        check(SPEXPV, "Calculate all expected value statistics")}, ONE_COLUMN, BESIDE}}},
  };
}
// clang-format on

}  // namespace

// Callers share one constant table that lasts until the program ends, so references to its pages
// and fields stay valid.
const std::vector<OptionPage>& optionPages() {
  // Built at the first call, once, even if several threads ask at the same time. The word lists
  // above must exist by then, so the first call must not come from the initialization of a global
  // in another source file.
  static const std::vector<OptionPage> pages = makePages();
  return pages;
}

}  // namespace karst
