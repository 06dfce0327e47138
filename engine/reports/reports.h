#pragma once

#include <string_view>

#include "engine/kernel/state.h"

namespace karst {

// --- the solution report

/// Writes the solution: all values, or (full false) nonzero variables and binding rows only. `names` holds
/// patterns of names, empty = all. `messages`: also say why there is nothing to show.
void OUTSOL(KSTTYPE& ks, bool full, std::string_view header = {}, std::string_view names = {},
            bool messages = true);

struct ReportValue {
  double value;
  double dual;  ///< reduced cost, or dual price in the sign that reports use
};
ReportValue GETVARVALS(KSTTYPE& ks, int slot);
ReportValue GETROWVALS(KSTTYPE& ks, int row);  ///< slack or surplus, dual price

bool TSTOPT(KSTTYPE& ks);               ///< the solution in hand belongs to the model text now held
void copyTextForSolution(KSTTYPE& ks);  ///< the solution in hand belongs to the present text from now on

// --- title, patterns, scan

int SETTITLE(KSTTYPE& ks, std::string_view text);
std::string_view GETTITLE(KSTTYPE& ks);
bool MATCHWORDS(std::string_view patterns, std::string_view name);  ///< true for an empty list
void SCANCOEFS(KSTTYPE& ks, bool warn);  ///< largest and smallest coefficient; warns about poor scaling

}  // namespace karst
