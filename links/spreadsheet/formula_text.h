#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace karst {

/// A formula as it reads when it is copied to a cell so many rows and columns further on: references without
/// '$' move along.
std::string movedFormula(std::string_view formula, int rows, int columns);

/// The cells, ranges and names that a formula reads, with their sheets: "A1", "Plan!A:B", "COST". Nothing
/// when it may read others, too.
std::optional<std::vector<std::string>> formulaOperands(std::string_view formula);

}  // namespace karst
