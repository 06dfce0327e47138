#include <algorithm>

#include "engine/kernel/kernel.h"

namespace karst {
namespace {

int textLength(KSTTYPE& ks) {
  return ks.model.lineCount < 1 ? 0 : at(ks, ks.model.lineStart, ks.model.lineCount + 1) - 1;
}

}  // namespace

bool copyModelText(KSTTYPE& ks, TextCopy& copy) {
  const int length = textLength(ks);
  if (resize(ks, copy.text, std::max(length, 1)) != POOL_DONE) {
    release(ks, copy);
    return false;
  }
  if (length > 0) std::copy_n(view(ks, ks.model.text).data(), length, view(ks, copy.text).data());
  copy.length = length;
  copy.lineCount = ks.model.lineCount;
  return true;
}

bool isPresentText(KSTTYPE& ks, const TextCopy& copy) {
  const int length = textLength(ks);
  if (copy.text.handle == 0 || copy.length != length || copy.lineCount != ks.model.lineCount) return false;
  const char* const old = view(ks, copy.text).data();
  return length == 0 || std::equal(old, old + length, view(ks, ks.model.text).data());
}

void release(KSTTYPE& ks, TextCopy& copy) {
  release(ks, copy.text);
  copy.length = copy.lineCount = 0;
}

}  // namespace karst
