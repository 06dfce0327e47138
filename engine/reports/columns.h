#pragma once

#include <algorithm>
#include <string>
#include <string_view>

namespace karst {

/// Ends a text at the right end of its column; one that is too long stays whole.
inline std::string rightJustified(std::string_view text, std::size_t width) {
  return std::string(width - std::min(width, text.size()), ' ').append(text);
}

/// The same for a name, which is cut to its column.
inline std::string nameField(std::string_view name, std::size_t width) {
  return rightJustified(name.substr(0, width), width);
}

}  // namespace karst
