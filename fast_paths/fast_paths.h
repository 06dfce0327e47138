#pragma once

#include <array>
#include <cstdlib>
#include <string>

namespace karst {

enum class ShortWay {
#define SHORT_WAY(name, what, plain) name,
#include "fast_paths/fast_paths.def"
#undef SHORT_WAY
  Count
};

#ifdef KARST_PLAIN_WAYS

inline std::array<bool, static_cast<int>(ShortWay::Count)> waysTaken() {
  const char* const text = std::getenv("KARST_PLAIN");
  const std::string plain = text == nullptr ? "" : "," + std::string(text) + ",";
  return {
#define SHORT_WAY(name, what, way) plain != ",all," && plain.find("," #name ",") == plain.npos,
#include "fast_paths/fast_paths.def"
#undef SHORT_WAY
  };
}

/// Whether a short way is taken. In builds for tests the environment variable KARST_PLAIN names those that
/// aren't: "all", or names with commas between.
inline bool taken(ShortWay way) {
  static const auto ways = waysTaken();
  return ways[static_cast<int>(way)];
}

#else

constexpr bool taken(ShortWay) {
  return true;
}

#endif

}  // namespace karst
