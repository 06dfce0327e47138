#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace karst {

/// A text in lines of at most `width` characters, parted at blanks where that is possible. Those after the
/// first begin with `margin` blanks, or half the width.
std::vector<std::string> foldedLines(std::string_view text, std::size_t width, std::size_t margin);

}  // namespace karst
