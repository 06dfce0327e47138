#pragma once

#include <functional>

#include "links/nimba/model.h"

namespace karst::nimba {

// The door through which every solution leaves the library. `search` fills in the model's solution; that is
// held against the model as it was handed in, at the values that readers see. Where it breaks a row, or the
// objective isn't what its formula gives, the model is searched once more without the forms and looks that
// make this faster, in the time that is left. A plan that breaks a row never gets out.
int searchThroughGate(NBmodel& model, const std::function<int(bool isPlain)>& search);

// By how much a plan may miss a row, beside the size of what that adds up.
double allowedMiss(const NBmodel& model);

// Says that a plan was refused: builds for tests end there.
void noteRefusal();

}  // namespace karst::nimba
