#pragma once

#include "links/nimba/integer/tree_search.h"

namespace karst::nimba {

// Whether a search by branching alone may be worth a try: a start of the large search takes longer than most
// models of this size need.
bool isSmall(const NBmodel& model);

// The same as searchTree for a small problem, with nothing but the linear solver: it needs no process of its
// own. Not finished when the problem turns out to be hard.
TreeResult searchSmall(NBmodel& model, const ModelData& data, const std::vector<unsigned char>& basis,
                       double cutoff, RunWatch& watch);

}  // namespace karst::nimba
