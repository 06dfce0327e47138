#pragma once

#include <string_view>

#include "engine/kernel/state.h"

// The face of reports: the solution report, the values as it shows them, and the model's title.

namespace karst {

// --- the solution report

/// Writes the solution: all values, or (full false) nonzero variables and binding rows only. `names` holds
/// patterns of names, empty = all. `messages`: also say why there is nothing to show.
void OUTSOL(KSTTYPE& ks, bool full, std::string_view header = {}, std::string_view names = {},
            bool messages = true);
void writeModelCounts(KSTTYPE& ks);  ///< the block of class and counts at its head

struct ReportValue {
  double value;
  double dual;  ///< reduced cost, or dual price
};
ReportValue reportedVariable(KSTTYPE& ks, int slot, bool tolerance);
ReportValue reportedRow(KSTTYPE& ks, int row, bool tolerance);  ///< slack or surplus, as reports show it
double zeroBelowCutoff(KSTTYPE& ks, double number);  ///< 0 for what is smaller than the option CUTOFF

bool TSTOPT(KSTTYPE& ks);  ///< the solution in hand belongs to the model text now held

// --- title, patterns, coefficients

enum class TitleForm { Report, SolverFile, ModelText };
int setTitle(KSTTYPE& ks, std::string_view text);  ///< a pool status
std::string_view GETTITLE(KSTTYPE& ks);            ///< good until blocks move
void printTitle(KSTTYPE& ks, TitleForm form);

/// Whether any of the patterns, separated by single blanks, matches a name; true without patterns.
bool matchesPatterns(std::string_view patterns, std::string_view name);

struct CoefficientRange {
  struct Place {
    double size;
    int row;       ///< -1 = nothing was found
    int variable;  ///< 0 = the right-hand side
  };
  Place largest, smallest;
};
/// `warn`: message 205 about a badly scaled model.
CoefficientRange scanCoefficients(KSTTYPE& ks, bool warn);

}  // namespace karst
