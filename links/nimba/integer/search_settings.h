#pragma once

#include "links/nimba/integer/tree_search.h"

class CbcModel;

namespace karst::nimba {

// The model's parameters as the integer solver's command line.
std::vector<std::string> searchSettings(const NBmodel& model, SearchWay way, const RunWatch& watch);

// What has no command: which node and which column come first, and which branch. `tree` is about to begin.
void guideSearch(const NBmodel& model, const ModelData& data, CbcModel& tree);

}  // namespace karst::nimba
