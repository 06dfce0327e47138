#pragma once

#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "engine/kernel/state.h"

namespace karst {

/// What @TABLE shows, and how.
struct TableLayout {
  int set;
  int place;               ///< of the attribute among those of the set; 0 = the set itself
  std::vector<int> order;  ///< the index position shown in each place: first those down, then those across
  int across;              ///< how many run across

  bool operator==(const TableLayout&) const = default;
};

struct TableArgument {
  enum Kind { Attribute, Set, Number, Other } kind;
  double value = 0;  ///< the number, or that of the object
};
/// The layout that the arguments of @TABLE ask for; none when they are no such request.
std::optional<TableLayout> tableLayout(KSTTYPE& ks, std::span<const TableArgument> arguments);
TableLayout usualLayout(KSTTYPE& ks, int set, int place);  ///< without further arguments

enum class TableStatus { Written, TooManyDimensions, TooWide };

/// Values of an attribute, or marks for the members of a set, with names of members beside and above them.
/// `line` gets one line after the other, blank ones between pages.
TableStatus writeTable(KSTTYPE& ks, const TableLayout& layout, const std::function<void(std::string)>& line);
/// The same to where output goes now; `lines` counts them.
TableStatus showTable(KSTTYPE& ks, const TableLayout& layout, int& lines);

}  // namespace karst
