/*
 * Exchanges a range of lines in the stored text for others. The size is reckoned first, then the
 * kept and the new lines are copied in order into fresh blocks, and only after that are the old
 * blocks given up, so a failure leaves the model as it was. Each line is known by its start,
 * counted from 1, and one more start behind the last line gives that line's end.
 */
#include <algorithm>
#include <string>

#include "engine/compiler/compiler.h"
#include "engine/kernel/kernel.h"

namespace karst {

bool replaceLines(KSTTYPE& ks, int first, int last, std::span<const std::string> lines) {
  ModelText& model = ks.model;
  // With last = first - 1 nothing is removed and the lines are inserted before `first`.
  const int removed = last - first + 1;
  const std::int64_t count = std::int64_t{model.lineCount} - removed + std::ssize(lines);
  const auto startOf = [&](int line) { return at(ks, model.lineStart, line); };
  // Reckoned in 64 bits, so that too large a text is caught by the comparison below and doesn't
  // overflow an int.
  std::int64_t size = startOf(model.lineCount + 1) - (startOf(last + 1) - startOf(first));
  for (const std::string& line : lines) size += std::ssize(line);

  // The present text stays until the new one is complete.
  Block<char> text{};
  Block<int> lineStart{};
  if (size >= LARGEST_CAPACITY || resizeInPool(ks, text, size) != POOL_DONE ||
      resizeInPool(ks, lineStart, count + 2) != POOL_DONE) {
    release(ks, text);
    release(ks, lineStart);
    return false;
  }
  const View<int> oldStart = view(ks, model.lineStart), newStart = view(ks, lineStart);
  const char* const oldText = view(ks, model.text).data();
  char* const newText = view(ks, text).data();
  int written = 0, place = 1;
  const auto add = [&](std::string_view line) {
    // Places count from 1 but the pointer from 0.
    std::ranges::copy(line, newText + place - 1);
    newStart[++written] = place;
    place += static_cast<int>(line.size());
  };
  const auto keep = [&](int from, int to) {
    for (int i = from; i <= to; ++i)
      add({oldText + oldStart[i] - 1, static_cast<std::size_t>(oldStart[i + 1] - oldStart[i])});
  };
  keep(1, first - 1);
  for (const std::string& line : lines) add(line);
  keep(last + 1, model.lineCount);
  // The end mark, without which the last line would have no length.
  newStart[written + 1] = place;

  release(ks, model.text);
  release(ks, model.lineStart);
  model.text = text;
  model.lineStart = lineStart;
  model.lineCount = written;
  return true;
}

}  // namespace karst
