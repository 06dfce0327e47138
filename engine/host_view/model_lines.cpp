/*
 * Copies a range of lines from the model's text for a host; a bad range or a hidden model gives an
 * empty string.
 */
#include "engine/host_view/host_view.h"
#include "engine/kernel/kernel.h"

namespace karst {

std::string linesForHost(KSTTYPE& ks, int first, int last) {
  if (first < 1 || first > last || last > ks.model.lineCount || ks.model.hidden != 0) return {};
  const View<int> start = view(ks, ks.model.lineStart);
  const char* const text = view(ks, ks.model.text).data();
  std::string lines;
  lines.reserve(start[last + 1] - start[first] + 2 * (last - first + 1));
  // Starts count from 1, hence the - 1. A line ends where the next begins, so the table has an
  // entry after the last line.
  for (int i = first; i <= last; ++i)
    lines.append(text + start[i] - 1, static_cast<std::size_t>(start[i + 1] - start[i])).append("\r\n");
  return lines;
}

}  // namespace karst
