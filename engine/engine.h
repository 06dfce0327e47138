#pragma once

#include "engine/kernel/state.h"

// The top of the engine: its start, its end, and the program that it is without a host of its own.

namespace karst {

/// Gives every word of a record its start value; an engine that the record still holds is ended first.
void INIT(KSTTYPE& ks);
int KARST(KSTTYPE& ks, int host);     ///< the engine as a program of its own; 0 = no memory for its pool
void endEngine(KSTTYPE& ks);          ///< frees what INIT and the runs hung on the record
void wipeHiddenText(KSTTYPE& ks);     ///< from the host's memory, before the engine ends
bool holdsEngine(const KSTTYPE& ks);  ///< whether INIT has run, and no end since

}  // namespace karst
