#pragma once

#include "engine/kernel/state.h"

// The top of the engine: its start, its end, and the program that it is without a host of its own.

namespace karst {

void INIT(KSTTYPE& ks);            ///< gives every word of a record its start value
int KARST(KSTTYPE& ks, int host);  ///< the engine as a program of its own; 0 = no memory for its pool
void endEngine(KSTTYPE& ks);       ///< frees what INIT and the runs hung on the record

}  // namespace karst
