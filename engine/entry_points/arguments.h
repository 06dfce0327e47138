#pragma once

#include <algorithm>
#include <string>
#include <string_view>

#include "engine/karst.h"
#include "engine/kernel/state.h"

// How the arguments of the exported names become C++ ones.

namespace karst {

/// The engine in a host's record. Before INIT and after its end there is none: then each call gets a new
/// empty one, without memory and without a model.
KSTTYPE& of(KarstState* state);

/// Hosts pass -1 or 1 for true.
inline bool isTrue(const int* logical) {
  return (*logical & 1) != 0;
}
inline int logical(bool value) {
  return value ? -1 : 0;
}

/// What a host leaves out is an empty text.
inline const char* given(const char* text) {
  return text == nullptr ? "" : text;
}

/// A text may end before its length, with a NUL.
inline std::string textOf(const char* text, int length) {
  if (text == nullptr) return {};
  const std::string_view all(text, static_cast<std::size_t>(std::max(length, 0)));
  return std::string(all.substr(0, all.find('\0')));
}

/// Fills a host's buffer with what fits of a text; where there is room, a NUL follows. The number of
/// characters.
inline int copyText(std::string_view text, char* buffer, int room) {
  const std::size_t size = static_cast<std::size_t>(std::max(room, 0)), copied = text.copy(buffer, size);
  if (copied < size) buffer[copied] = '\0';
  return static_cast<int>(copied);
}

/// The same for a text that always ends with NUL.
inline int copyEndedText(std::string_view text, char* buffer, int room) {
  return copyText(text.substr(0, static_cast<std::size_t>(std::max(room - 1, 0))), buffer, room);
}

}  // namespace karst
