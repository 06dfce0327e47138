#pragma once

#include <functional>

namespace karst::numerics {

// The point above 0 at which a probability that rises or falls with it has the given size; 0 or infinite when
// it lies beyond all numbers.
double pointOfTail(const std::function<double(double)>& probability, double size, bool rising);

}  // namespace karst::numerics
