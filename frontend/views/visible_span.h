#pragma once

namespace karst {

/// The rows of a matrix that are in view, or its columns: places from 1 to `total`.
struct VisibleSpan {
  int total = 0;
  int first = 1, last = 0;

  static VisibleSpan whole(int total) { return {total, 1, total}; }

  int count() const { return last - first + 1; }
  bool isWhole() const { return count() >= total; }

  void move(int steps);  ///< as far as there is something to see
  /// Half as many, or half as many again, around what lies at `offset` of `size` pixels.
  void zoom(bool in, int offset, int size);
  void pick(double from, double to);  ///< a part of what is in view, from 0 to 1
};

}  // namespace karst
