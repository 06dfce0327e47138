#pragma once

namespace karst::msg {

/// The number of every message, by its name: msg::NoModel is 5.
enum Message : int {
#include "message_names.inc"  // written from messages.def by the build
};

}  // namespace karst::msg
