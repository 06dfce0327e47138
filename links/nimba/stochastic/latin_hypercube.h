#pragma once

#include <vector>

namespace karst::nimba {

// A Latin hypercube sample: points in the unit cube, `coordinates` numbers each, one point behind the other.
// Every coordinate is spread evenly, and the coordinates are as good as uncorrelated. The seed moves on.
// However many threads there are, the sample is the same.
std::vector<double> latinHypercube(int points, int coordinates, int& seed, int threads = 1);

}  // namespace karst::nimba
