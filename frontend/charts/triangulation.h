#pragma once

#include <QPoint>
#include <array>
#include <span>
#include <vector>

namespace karst::charts {

/// Points of a triangulation lie on a lattice of whole numbers from 0 to here: finer than any screen, and
/// small enough that every test of it is exact.
constexpr int LATTICE = (1 << 14) - 1;

/// The Delaunay triangulation: triangles whose circles hold no other point, counterclockwise. The points are
/// distinct and sorted by x, then y; there are no triangles when all lie on one line.
std::vector<std::array<int, 3>> triangulate(std::span<const QPoint> points);

}  // namespace karst::charts
