/*
 * Builds the table of scalar operations from the definition list during compilation and tells how
 * many operand words follow a code. The table is indexed by distance from the first code, so the
 * codes must be distinct and without gaps.
 */
#include "numerics/scalar_codes.h"

namespace karst {
namespace {

constexpr auto buildTable() {
  constexpr std::int8_t N = -1, Never = -2;
  using enum ScalarOperands;
  std::array<ScalarOperation, LAST_SCALAR_CODE - FIRST_SCALAR_CODE + 1> table{};
  const auto add = [&](int code, const ScalarOperation& operation) {
    // An empty listed name marks a free slot. A throw reached in constant evaluation stops the
    // build, so neither error can appear at run time.
    if (!table[code - FIRST_SCALAR_CODE].listed.empty()) throw "two operations have the same code";
    table[code - FIRST_SCALAR_CODE] = operation;
  };
#define SCALAR_CODE(identifier, code, listed, text, arguments, operands) \
  add(code, {listed, text, arguments, operands});
#include "numerics/scalar_codes.def"
#undef SCALAR_CODE
  for (const ScalarOperation& operation : table)
    if (operation.listed.empty()) throw "a code without an operation";
  return table;
}

}  // namespace

constinit const std::array<ScalarOperation, LAST_SCALAR_CODE - FIRST_SCALAR_CODE + 1> SCALAR_TABLE =
    buildTable();

std::size_t countScalarOperands(int code, std::span<const int> following) {
  if (!isScalarCode(code)) return 0;
  switch (SCALAR_TABLE[code - FIRST_SCALAR_CODE].operands) {
    case ScalarOperands::None:
      return 0;
    case ScalarOperands::Marker:
      return !following.empty() && following[0] == static_cast<int>(ScalarMarker::OpenGroup) ? 3 : 1;
    case ScalarOperands::Products:
      return 2;
    case ScalarOperands::Semidefinite:
      // Dimension 3 with 2 variables takes 2 + 3 * 2 = 8 words. If the count itself is cut off,
      // only the two leading words are reported.
      return 2 + (following.size() > 1 && following[1] > 0 ? 3 * std::size_t(following[1]) : 0);
    default:
      return 1;
  }
}

}  // namespace karst
