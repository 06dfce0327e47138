#pragma once

#include <algorithm>
#include <string>
#include <string_view>

#include "engine/karst.h"
#include "engine/kernel/state.h"

// How the arguments of the exported names become C++ ones.

namespace karst {

inline KSTTYPE& of(KarstState* state) {
  return *reinterpret_cast<KSTTYPE*>(state);
}

/// Hosts pass -1 or 1 for true.
inline bool isTrue(const int* logical) {
  return (*logical & 1) != 0;
}
inline int logical(bool value) {
  return value ? -1 : 0;
}

/// A text may end before its length, with a NUL.
inline std::string textOf(const char* text, int length) {
  const std::string_view all(text, static_cast<std::size_t>(std::max(length, 0)));
  return std::string(all.substr(0, all.find('\0')));
}

}  // namespace karst
