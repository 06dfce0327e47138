#pragma once

#include "frontend/charts/axis.h"
#include "frontend/charts/chart.h"

namespace karst::charts {

/// Heights over a plane, known at the points of a series: at every crossing of a grid, or anywhere.
class HeightField {
 public:
  explicit HeightField(const Series& points);

  /// Heights at columns times rows places between the ends of both ranges, row after row from the lowest x
  /// and y on; NaN outside the points.
  std::vector<double> sampled(int columns, int rows) const;

  Range x, y, z;

 private:
  struct Point {
    double x, y, z;
  };
  bool findGrid();
  std::vector<double> sampledGrid(int columns, int rows) const;
  std::vector<double> sampledTriangles(int columns, int rows) const;

  std::vector<Point> points_;
  std::vector<double> gridX_,
      gridY_;  ///< empty when the points are no grid; else they are sorted by y, then x
};

}  // namespace karst::charts
