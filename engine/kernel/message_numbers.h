#pragma once

namespace karst::msg {

/// The number of every message, by its name: msg::NoModel is 5.
enum Message : int {
#define MESSAGE(number, name, ...) name = number,
#define MESSAGE_IF MESSAGE
#define MESSAGE_ONCE MESSAGE
#define NO_TEXT(number, name) name = number,
#define ALSO(...)
#define ALSO_IF(...)
#include "engine/kernel/messages.def"
#undef MESSAGE
#undef MESSAGE_IF
#undef MESSAGE_ONCE
#undef NO_TEXT
#undef ALSO
#undef ALSO_IF
};

}  // namespace karst::msg
