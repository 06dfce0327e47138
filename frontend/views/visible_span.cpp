/*
 * Moves, resizes and narrows the range of places in view, and clamps the result to 1 up to
 * `total`.
 */
#include "frontend/views/visible_span.h"

#include <algorithm>

namespace karst {

void VisibleSpan::move(int steps) {
  const int shown = count();
  first = std::clamp(first + steps, 1, std::max(total - shown + 1, 1));
  last = std::min(first + shown - 1, total);
}

void VisibleSpan::zoom(bool in, int offset, int size) {
  const int shown = count();
  // Both results are even, and each step changes the count by at least one: 10 places become 4 or
  // 16. From 3, zooming in gives 0, which the lines below raise to a single place.
  const int wanted =
      in ? std::min(shown - 1, shown / 2) / 2 * 2 : (std::max(shown + 1, 3 * shown / 2) + 1) / 2 * 2;
  const int centre = int(static_cast<long long>(offset) * shown / std::max(size, 1)) + first;
  first = centre - wanted / 2;
  last = std::max(first + wanted - 1, first);
  if (first < 1) {
    first = 1;
    last = std::max(wanted, 1);
  }
  if (last > total) {
    last = total;
    first = std::clamp(total - wanted + 1, 1, total);
  }
}

void VisibleSpan::pick(double from, double to) {
  const int start = first, shown = count();
  // `last` is settled first because it bounds `first`. Picking 0.25 to 0.5 of places 1 to 100
  // gives 26 to 51.
  last = std::clamp(int(start + to * shown), 1, total);
  first = std::clamp(int(start + from * shown), 1, last);
}

}  // namespace karst
