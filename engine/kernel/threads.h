#pragma once

#include "engine/kernel/state.h"

namespace karst {

/// Threads for every parallel region of the engine, after the NTHRDS option.
int threadCount(KSTTYPE& ks);
/// As many of the wanted threads as the system grants. OpenMP ends the program when it gets fewer than it
/// asks for.
int availableThreads(int wanted);

}  // namespace karst
