#pragma once

#include <vector>

namespace karst::nimba {

// A Latin hypercube sample: points in the unit cube, `coordinates` numbers each, one point behind the other.
// Each coordinate is stratified, and the coordinates are nearly uncorrelated. Updates the seed. The sample
// doesn't depend on the number of threads.
std::vector<double> latinHypercube(int points, int coordinates, int& seed, int threads = 1);

}  // namespace karst::nimba
