/*
 * Copies the model's text and line starts into one pool block and later tells whether the model
 * still has exactly that text. copyModelText puts the characters first and the starts behind them,
 * and isPresentText compares the counts and then both parts in that layout.
 */
#include <algorithm>
#include <cstdint>
#include <span>

#include "engine/kernel/kernel.h"

namespace karst {
namespace {

/// Behind the characters a copy holds where the lines begin: the same characters may be other lines.
std::span<const char> lineStarts(KSTTYPE& ks) {
  if (ks.model.lineCount < 1) return {};
  const int* const first = view(ks, ks.model.lineStart).data();
  // The start behind the last line is left out: it is the text length plus 1, and the length is
  // compared on its own.
  return {reinterpret_cast<const char*>(first), ks.model.lineCount * sizeof(int)};
}

int textLength(KSTTYPE& ks) {
  return ks.model.lineCount < 1 ? 0 : at(ks, ks.model.lineStart, ks.model.lineCount + 1) - 1;
}

}  // namespace

std::string_view modelLineText(KSTTYPE& ks, int line) {
  const View<int> start = view(ks, ks.model.lineStart);
  return {view(ks, ks.model.text).data() + start[line] - 1,
          static_cast<std::size_t>(start[line + 1] - start[line])};
}

bool copyModelText(KSTTYPE& ks, TextCopy& copy) {
  const int length = textLength(ks);
  const std::int64_t bytes = length + std::int64_t(lineStarts(ks).size());
  // An empty model asks for one byte too, because isPresentText takes handle 0 to mean that there
  // is no copy.
  if (resize(ks, copy.text, std::max<std::int64_t>(bytes, 1)) != POOL_DONE) {
    release(ks, copy);
    return false;
  }
  char* const target = view(ks, copy.text).data();
  if (length > 0) std::copy_n(view(ks, ks.model.text).data(), length, target);
  std::ranges::copy(lineStarts(ks), target + length);
  copy.length = length;
  copy.lineCount = ks.model.lineCount;
  return true;
}

bool isPresentText(KSTTYPE& ks, const TextCopy& copy) {
  const int length = textLength(ks);
  if (copy.text.handle == 0 || copy.length != length || copy.lineCount != ks.model.lineCount) return false;
  const char* const old = view(ks, copy.text).data();
  if (length == 0) return true;
  return std::equal(old, old + length, view(ks, ks.model.text).data()) &&
         std::ranges::equal(lineStarts(ks), std::span(old + length, lineStarts(ks).size()));
}

void release(KSTTYPE& ks, TextCopy& copy) {
  release(ks, copy.text);
  copy.length = copy.lineCount = 0;
}

}  // namespace karst
