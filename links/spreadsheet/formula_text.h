#pragma once

#include <string>
#include <string_view>

namespace karst {

/// A formula as it reads when it is copied to a cell so many rows and columns further on: references without
/// '$' move along.
std::string movedFormula(std::string_view formula, int rows, int columns);

}  // namespace karst
