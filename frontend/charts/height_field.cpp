/*
 * Estimates heights on a regular raster from scattered or gridded points. The constructor keeps
 * the drawable points, takes them into the ranges x, y and z and lets findGrid() decide which way
 * sampled() goes: a spline if gridX_ is filled, flat triangles if it is empty. The grid way relies
 * on the order that findGrid() gives points_, as it computes an index from row and column.
 */
#include "frontend/charts/height_field.h"

#include <algorithm>
#include <array>

#include "frontend/charts/triangulation.h"

namespace karst::charts {

HeightField::HeightField(const Series& points) {
  for (std::size_t i = 0; i < points.x.size(); ++i) {
    if (!isDrawable(points.x[i]) || !isDrawable(points.y[i]) || !isDrawable(points.z[i])) continue;
    points_.push_back({points.x[i], points.y[i], points.z[i]});
    x.take(points.x[i]);
    y.take(points.y[i]);
    z.take(points.z[i]);
  }
  // findGrid() may have filled both lists before it gave up, and sampled() takes a filled gridX_
  // for a grid.
  if (!findGrid()) gridX_.clear(), gridY_.clear();
}

bool HeightField::findGrid() {
  // After this a full grid lies row by row: with 3 columns, point 4 is in column 1 of row 1. The
  // first row supplies the columns and each new y a row, and the points are then checked against
  // both.
  std::ranges::stable_sort(points_,
                           [](const Point& a, const Point& b) { return a.y != b.y ? a.y < b.y : a.x < b.x; });
  for (const Point& point : points_) {
    if (gridY_.empty() || gridY_.back() != point.y) gridY_.push_back(point.y);
    if (gridY_.size() == 1) gridX_.push_back(point.x);
  }
  const std::size_t columns = gridX_.size();
  if (columns < 2 || gridY_.size() < 2 || columns * gridY_.size() != points_.size()) return false;
  for (std::size_t i = 0; i < points_.size(); ++i)
    if (points_[i].x != gridX_[i % columns] || points_[i].y != gridY_[i / columns]) return false;
  // Two equal columns would make a cell of no width, by which neighboursAlong() divides.
  return std::ranges::adjacent_find(gridX_) == gridX_.end();
}

std::vector<double> HeightField::sampled(int columns, int rows) const {
  return gridX_.empty() ? sampledTriangles(columns, rows) : sampledGrid(columns, rows);
}

namespace {

/// The four lines of a grid around a place, and the weights of a Catmull-Rom spline through their values.
struct Neighbours {
  std::array<std::size_t, 4> line;
  std::array<double, 4> weight;
};

std::vector<Neighbours> neighboursAlong(const std::vector<double>& grid, int count) {
  std::vector<Neighbours> result;
  const std::size_t last = grid.size() - 1;
  std::size_t cell = 0;
  for (int k = 0; k < count; ++k) {
    const double at = grid.front() + (grid.back() - grid.front()) * k / std::max(count - 1, 1);
    while (cell + 1 < last && at > grid[cell + 1]) ++cell;
    const double t = std::clamp((at - grid[cell]) / (grid[cell + 1] - grid[cell]), 0.0, 1.0);
    // At the border the missing outer line is replaced by the outermost one. The weights add up to
    // 1: halfway, at t = 0.5, they are -0.0625, 0.5625, 0.5625 and -0.0625.
    Neighbours n{{cell == 0 ? 0 : cell - 1, cell, cell + 1, std::min(cell + 2, last)},
                 {((2 - t) * t - 1) * t / 2, ((3 * t - 5) * t * t + 2) / 2, ((4 - 3 * t) * t + 1) * t / 2,
                  (t - 1) * t * t / 2}};
    result.push_back(n);
  }
  return result;
}

}  // namespace

std::vector<double> HeightField::sampledGrid(int columns, int rows) const {
  const std::vector<Neighbours> across = neighboursAlong(gridX_, columns), up = neighboursAlong(gridY_, rows);
  std::vector<double> heights;
  heights.reserve(static_cast<std::size_t>(columns) * rows);
  std::vector<double> line(gridX_.size());
  for (const Neighbours& row : up) {
    for (std::size_t i = 0; i < line.size(); ++i) {
      line[i] = 0;
      for (int k = 0; k < 4; ++k) line[i] += row.weight[k] * points_[row.line[k] * line.size() + i].z;
    }
    for (const Neighbours& column : across) {
      double height = 0;
      for (int k = 0; k < 4; ++k) height += column.weight[k] * line[column.line[k]];
      // The negative weights can carry the spline past the known heights.
      heights.push_back(std::clamp(height, z.low, z.high));
    }
  }
  return heights;
}

/// Flat triangles between the points.
std::vector<double> HeightField::sampledTriangles(int columns, int rows) const {
  std::vector<double> heights(static_cast<std::size_t>(columns) * rows, NAN);
  // Points that share one x or one y span no triangle, and onLattice() would divide by 0.
  if (points_.empty() || x.size() == 0 || y.size() == 0) return heights;

  struct Placed {
    QPoint at;
    double z;
  };
  std::vector<Placed> placed;
  const auto onLattice = [](double value, const Range& range) {
    return static_cast<int>(std::lround((value - range.low) / range.size() * LATTICE));
  };
  for (const Point& p : points_) placed.push_back({{onLattice(p.x, x), onLattice(p.y, y)}, p.z});
  std::ranges::sort(placed, [](const Placed& a, const Placed& b) {
    return a.at.x() != b.at.x() ? a.at.x() < b.at.x() : a.at.y() < b.at.y();
  });
  // The sort has brought equal places together, which unique() needs. Duplicates go before corners
  // is filled, so an index from triangulate() fits placed as well.
  const auto same = std::ranges::unique(placed, {}, &Placed::at);
  placed.erase(same.begin(), same.end());
  std::vector<QPoint> corners;
  for (const Placed& p : placed) corners.push_back(p.at);

  const double cellX = static_cast<double>(LATTICE) / std::max(columns - 1, 1);
  const double cellY = static_cast<double>(LATTICE) / std::max(rows - 1, 1);
  for (const auto& [i, j, k] : triangulate(corners)) {
    const QPointF a = corners[i], b = corners[j], c = corners[k];
    // Twice the area, negative for one sense of rotation; the weights below change sign with it,
    // so the sign cancels.
    const double area = (b.x() - a.x()) * (c.y() - a.y()) - (b.y() - a.y()) * (c.x() - a.x());
    const auto [left, right] = std::minmax({a.x(), b.x(), c.x()});
    const auto [low, high] = std::minmax({a.y(), b.y(), c.y()});
    for (int row = static_cast<int>(std::ceil(low / cellY)); row * cellY <= high && row < rows; ++row)
      for (int column = static_cast<int>(std::ceil(left / cellX));
           column * cellX <= right && column < columns; ++column) {
        // Samples on an edge shared by two triangles might miss both by rounding; a slack of a
        // billionth lets them in.
        const double px = column * cellX, py = row * cellY, slack = -1e-9;
        const double weightB = ((px - a.x()) * (c.y() - a.y()) - (py - a.y()) * (c.x() - a.x())) / area;
        const double weightC = ((b.x() - a.x()) * (py - a.y()) - (b.y() - a.y()) * (px - a.x())) / area;
        if (weightB < slack || weightC < slack || weightB + weightC > 1 - slack) continue;
        heights[static_cast<std::size_t>(row) * columns + column] =
            placed[i].z + weightB * (placed[j].z - placed[i].z) + weightC * (placed[k].z - placed[i].z);
      }
  }
  return heights;
}

}  // namespace karst::charts
