#pragma once

#include <QStringList>
#include <string_view>

#include "frontend/core/engine_calls.h"

namespace karst {

// The names of a compiled model's objects, in the engine's order.

QStringList namesOfSets(EngineCalls& engine);
QStringList namesOfAttributes(EngineCalls& engine);
QStringList namesOfRows(EngineCalls& engine);
QStringList namesOfVariables(EngineCalls& engine);         ///< those without a set
QStringList namesOfDecidedVariables(EngineCalls& engine);  ///< only those that the solver gives a value

/// Texts that each end with NUL, as the engine hands over lists of names; missing ones are empty.
QStringList splitTexts(std::string_view texts, int count);

}  // namespace karst
