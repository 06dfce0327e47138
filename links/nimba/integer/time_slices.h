#pragma once

#include <functional>

#include "links/nimba/runs/run_watch.h"

namespace karst::nimba {

// Solves the model as long as it may work and leaves what it found there. Gives 0 or the code of what stopped
// it.
using TimedSearch = std::function<int(double work)>;

// Time slicing: several methods search for the same optimum in turn, each time for longer, until one ends,
// since the fastest isn't known beforehand. Each starts from the incumbent. That one counts as a local
// optimum once turns of `patience` seconds bring nothing better.
int searchInTimeSlices(NBmodel& model, RunWatch& watch, double patience, std::vector<TimedSearch> ways);

}  // namespace karst::nimba
