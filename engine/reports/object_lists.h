#pragma once

#include <span>
#include <vector>

#include "engine/reports/object_lines.h"

namespace karst {

/// Objects of the model with all that is known of them, for lists and tables of a host's outline.
struct ObjectList {
  std::vector<ColumnHead> heads;
  ObjectTable table;
};

/// The members of a set, and beside them the values of its attributes.
ObjectList listMembers(KSTTYPE& ks, int set, bool values);
/// Variables by slot, with their values; `details`: also reduced cost, bounds, type and class.
ObjectList listVariables(KSTTYPE& ks, std::span<const int> slots, bool details);
/// Generated rows with their slacks; `details`: also dual price, type and class.
ObjectList listRows(KSTTYPE& ks, std::span<const int> rows, bool details);

/// The set whose name begins a text, which may go on with its indices; 0 = none.
int setNamed(KSTTYPE& ks, std::string_view text);

}  // namespace karst
