#pragma once

#include <initializer_list>
#include <string>
#include <utility>
#include <vector>

#include "engine/kernel/state.h"

namespace karst {

/// What an export did, for its report.
struct ExportSummary {
  std::vector<std::pair<std::string, std::string>> destination;  ///< caption and text
  std::string partsCaption;                                      ///< of how many ranges or columns there are
  std::vector<std::string> parts;
  std::vector<std::pair<std::string, int>> counts;
};
/// Nothing is shown when output is terse.
void writeExportSummary(KSTTYPE& ks, const ExportSummary& summary);

}  // namespace karst
