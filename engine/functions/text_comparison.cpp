/*
 * Compares two texts character by character, with wildcards allowed in either one.
 */
#include "engine/compiler/compiler.h"
#include "engine/functions/functions.h"

namespace karst {

int compareTexts(std::string_view first, std::string_view second) {
  for (std::size_t i = 0; i < first.size(); ++i) {
    // The second text is used up first, as with ABC against AB.
    if (i == second.size()) return 1;
    if (first[i] == '*' || second[i] == '*') return 0;
    if (first[i] == '%' || second[i] == '%') continue;
    const unsigned char a = upperCase(first[i]), b = upperCase(second[i]);
    if (a != b) return a < b ? -1 : 1;
  }
  return first.size() == second.size() ? 0 : -1;
}

}  // namespace karst
