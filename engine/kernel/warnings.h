#pragma once

#include "engine/kernel/state.h"

namespace karst {

enum class Warning {
#define WARNING(name, place, text) name,
#include "engine/kernel/warnings.def"
#undef WARNING
};

/// Warns where the language reads something else than most users mean. A warning stops nothing and has no
/// error code; sessions that want to see only errors and results (TERSEO 2 and more) go without.
void showWarning(KSTTYPE& ks, Warning warning);

}  // namespace karst
