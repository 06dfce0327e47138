#pragma once

#include "links/nimba/integer/tree_search.h"

namespace karst::nimba {

// Whether plain branch and bound may be worth a try: the MIP solver takes longer to start than most models of
// this size need.
bool isSmall(const NBmodel& model);

// Does for a small problem what searchTree does, by plain branch and bound with the simplex method: it needs
// no child process. Not finished when the problem turns out to be hard.
TreeResult searchSmall(NBmodel& model, const ModelData& data, const std::vector<unsigned char>& basis,
                       double cutoff, RunWatch& watch);

}  // namespace karst::nimba
