#pragma once

#include "engine/generator/scalar_model.h"
#include "engine/kernel/state.h"

// What both ways of handing rows to the solver library share.

namespace karst {

/// The objective leads the rows that no equation has fixed.
void putObjectiveFirst(KSTTYPE& ks);
/// Types and bounds of the solver's columns, with one more for a dummy row.
void buildColumns(KSTTYPE& ks, ScalarModel& model);

/// Hands the rows over one by one, so that only one row's code is in memory: for models that are linear.
/// Returns the number of the message that tells what is wrong, its arguments being set; 0 = done.
int loadLinearRows(KSTTYPE& ks, ScalarModel& model);

}  // namespace karst
