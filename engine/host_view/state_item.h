#pragma once

namespace karst {

/// The items of the state that hosts read and set by number.
enum class StateItem : int {
#define WORD(name, number, word) name = number,
#define REAL WORD
#define FIGURE WORD
#define OWN(name, number) name = number,
#include "engine/host_view/state_items.def"
};

}  // namespace karst
