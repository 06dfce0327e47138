#pragma once

#include <vector>

#include "engine/kernel/state.h"

// Declarations about the solver's columns beside types and bounds. Each routine returns the number of the
// message that tells what is wrong, its arguments being set; 0 = done.

namespace karst {

struct ScalarModel;

int loadVariableSets(KSTTYPE& ks);    ///< SOS, CARD and ALLDIFF sets
int loadSemicontinuous(KSTTYPE& ks);  ///< variables that are 0 or between bounds

/// ALLDIFF sets hold variables with known values as columns of the solver's model; this gives the values back
/// their state of before.
void releaseFixedMembers(KSTTYPE& ks);

/// The slots of a matrix' elements, by an attribute that @POSD has named.
std::vector<int> matrixElements(KSTTYPE& ks, int attribute);

/// Adds to the scalar model the rows that make the @POSD matrices positive semidefinite.
int addSemidefiniteRows(KSTTYPE& ks, ScalarModel& model);

}  // namespace karst
