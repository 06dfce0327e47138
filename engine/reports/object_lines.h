#pragma once

#include <functional>
#include <span>
#include <string>
#include <vector>

#include "engine/reports/object_table.h"

namespace karst {

struct ColumnHead {
  std::string text;
  int columns = 1;  ///< so many side by side share it
};

/// Gives `line` the lines that show objects side by side, heads first; a row that is wider than the page goes
/// on in further lines. How many lines the heads take.
int writeObjectLines(KSTTYPE& ks, const ObjectTable& table, std::span<const ColumnHead> heads,
                     const std::function<void(const std::string&)>& line);

}  // namespace karst
