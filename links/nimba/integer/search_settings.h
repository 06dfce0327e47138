#pragma once

#include "links/nimba/integer/tree_search.h"

class CbcModel;

namespace karst::nimba {

// The model's parameters as the integer solver's command line.
std::vector<std::string> searchSettings(const NBmodel& model, SearchWay way, const RunWatch& watch);

// Sets what has no command: node selection, branching priorities and the branch that comes first. `tree` is
// about to begin.
void setBranchingRules(const NBmodel& model, const ModelData& data, CbcModel& tree);

}  // namespace karst::nimba
