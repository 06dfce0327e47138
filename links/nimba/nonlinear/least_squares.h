#pragma once

#include "links/nimba/model.h"

namespace karst::nimba {

// Linear least squares: the minimum of an objective that is a sum of squares of linear expressions, whatever
// rows and limits say. Solved by an orthogonal factorisation of the expressions as they are written:
// multiplied out, a trend over the years 2015 to 2024 loses all its digits. Empty for other objectives.
// Columns outside of it stay where `point` has them.
std::vector<double> leastSquares(const ModelData& data, std::vector<double> point);

}  // namespace karst::nimba
