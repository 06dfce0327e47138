#include <string>

#include "engine/karst.h"
#include "engine/kernel/host.h"
#include "engine/kernel/state.h"

// Sets that a model exchanges with its host through @POINTER.

namespace karst {

bool GETPTRNAMES(KSTTYPE& ks, int index, int capacity, std::span<char> names, int& count, int& needed) {
  const int nameWidth = sizeof(Name);
  return ::GETPTRNAMES(&ks.run.hostArea, &index, &capacity, &nameWidth, names.data(), &count, &needed) <= 0;
}

bool PUTPTRSET(KSTTYPE& ks, int index, std::string_view members) {
  const int length = static_cast<int>(members.size());
  return ::PUTPTRSET(&ks.run.hostArea, &index, &length, std::string(members).c_str()) <= 0;
}

}  // namespace karst
