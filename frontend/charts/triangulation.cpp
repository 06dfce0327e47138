#include "frontend/charts/triangulation.h"

#include <algorithm>
#include <cassert>
#include <cstdint>
#include <utility>

namespace karst::charts {

namespace {

using Wide = std::int64_t;

/// Above 0 when c lies to the left of the line from a to b.
Wide turn(QPoint a, QPoint b, QPoint c) {
  return Wide(b.x() - a.x()) * (c.y() - a.y()) - Wide(b.y() - a.y()) * (c.x() - a.x());
}

/// Whether p lies inside the circle through a, b and c, which turn left.
bool isInCircle(QPoint a, QPoint b, QPoint c, QPoint p) {
  const QPoint u = a - p, v = b - p, w = c - p;
  const auto square = [](QPoint q) { return Wide(q.x()) * q.x() + Wide(q.y()) * q.y(); };
  const auto cross = [](QPoint q, QPoint r) { return Wide(q.x()) * r.y() - Wide(q.y()) * r.x(); };
  return square(u) * cross(v, w) + square(v) * cross(w, u) + square(w) * cross(u, v) > 0;
}

/// Delaunay triangulation by edge flips (Lawson): adds point after point from left to right, each of them
/// outside the hull of those before. Edge e of triangle e / 3 starts at a corner; its twin runs the other way
/// in the neighbour, -1 on the hull. Around the hull the triangles lie to the left.
class Triangulation {
 public:
  explicit Triangulation(std::span<const QPoint> points)
      : points_(points), next_(points.size()), previous_(points.size()), hullEdge_(points.size()) {
    assert(std::ranges::is_sorted(
        points, [](QPoint a, QPoint b) { return std::pair(a.x(), a.y()) <= std::pair(b.x(), b.y()); }));
    const int count = static_cast<int>(points.size());
    int first = 2;  // the first point beside the line through those before it
    while (first < count && turn(points[0], points[1], points[first]) == 0) ++first;
    if (first >= count) return;
    start(first);
    for (int p = first + 1; p < count; ++p) insert(p);
  }

  std::vector<std::array<int, 3>> triangles() const {
    std::vector<std::array<int, 3>> result;
    for (std::size_t e = 0; e < corner_.size(); e += 3)
      result.push_back({corner_[e], corner_[e + 1], corner_[e + 2]});
    return result;
  }

 private:
  static int following(int edge) { return edge % 3 == 2 ? edge - 2 : edge + 1; }
  static int preceding(int edge) { return edge % 3 == 0 ? edge + 2 : edge - 1; }

  void link(int edge, int twin) {
    twin_[edge] = twin;
    if (twin < 0)
      hullEdge_[corner_[edge]] = edge;
    else
      twin_[twin] = edge;
  }

  int add(int a, int b, int c) {
    const int edge = static_cast<int>(corner_.size());
    corner_.insert(corner_.end(), {a, b, c});
    twin_.insert(twin_.end(), {-1, -1, -1});
    return edge;
  }

  void join(int from, int to) {
    next_[from] = to;
    previous_[to] = from;
  }

  /// A fan from the first points, which lie on one line, to the one beside it.
  void start(int tip) {
    const bool left = turn(points_[0], points_[1], points_[tip]) > 0;
    int neighbour = -1;
    for (int k = 0; k + 1 < tip; ++k) {
      const int from = left ? k : tip - 1 - k, to = left ? k + 1 : tip - 2 - k;
      const int edge = add(from, to, tip);
      link(edge, -1);
      link(edge + 1, -1);
      link(edge + 2, neighbour);
      neighbour = edge + 1;
      join(from, to);
    }
    join(left ? tip - 1 : 0, tip);
    join(tip, left ? 0 : tip - 1);
  }

  bool sees(int point, int from) const {
    return turn(points_[from], points_[next_[from]], points_[point]) < 0;
  }

  void insert(int point) {
    int first = point - 1, last = first;
    while (sees(point, previous_[first])) first = previous_[first];
    while (sees(point, last)) last = next_[last];
    int neighbour = -1;
    for (int from = first; from != last; from = next_[from]) {
      const int opposite = hullEdge_[from];
      const int edge = add(from, point, next_[from]);
      link(edge + 2, opposite);
      link(edge, neighbour);
      link(edge + 1, -1);
      neighbour = edge + 1;
      suspects_.push_back(edge + 2);
    }
    join(first, point);
    join(point, last);
    flipSuspects();
  }

  /// Flips each edge whose neighbour's far corner lies in the triangle's circle.
  void flipSuspects() {
    while (!suspects_.empty()) {
      const int edge = suspects_.back(), twin = twin_[edge];
      suspects_.pop_back();
      if (twin < 0) continue;
      const int before = preceding(edge), beforeTwin = preceding(twin);
      const int tip = corner_[before], far = corner_[beforeTwin];
      if (!isInCircle(points_[corner_[edge]], points_[corner_[twin]], points_[tip], points_[far])) continue;
      const int outer = twin_[before], outerTwin = twin_[beforeTwin];
      corner_[edge] = far;
      corner_[twin] = tip;
      link(edge, outerTwin);
      link(twin, outer);
      link(before, beforeTwin);
      suspects_.push_back(edge);
      suspects_.push_back(following(twin));
    }
  }

  std::span<const QPoint> points_;
  std::vector<int> corner_, twin_;
  std::vector<int> next_, previous_, hullEdge_;  ///< of each point on the hull
  std::vector<int> suspects_;
};

}  // namespace

std::vector<std::array<int, 3>> triangulate(std::span<const QPoint> points) {
  return points.size() < 3 ? std::vector<std::array<int, 3>>() : Triangulation(points).triangles();
}

}  // namespace karst::charts
