#pragma once

#include <array>
#include <cstdlib>
#include <string>

namespace karst {

enum class FastPath {
#define FAST_PATH(name, what, plain) name,
#include "fast_paths/fast_paths.def"
#undef FAST_PATH
  Count
};

#ifdef KARST_PLAIN_WAYS

inline std::array<bool, static_cast<int>(FastPath::Count)> enabledPaths() {
  const char* const text = std::getenv("KARST_PLAIN");
  const std::string plain = text == nullptr ? "" : "," + std::string(text) + ",";
  return {
#define FAST_PATH(name, what, way) plain != ",all," && plain.find("," #name ",") == plain.npos,
#include "fast_paths/fast_paths.def"
#undef FAST_PATH
  };
}

/// Whether a fast path is taken. In builds for tests the environment variable KARST_PLAIN names those that
/// aren't: "all", or names with commas between.
inline bool enabled(FastPath path) {
  static const auto paths = enabledPaths();
  return paths[static_cast<int>(path)];
}

#else

constexpr bool enabled(FastPath) {
  return true;
}

#endif

}  // namespace karst
