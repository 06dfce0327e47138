/*
 * Asks the host for names or hands it the members of a set. Both calls run inside callHost, which
 * turns an exception of the callback into a stopped run.
 */
#include <string>

#include "engine/bind_shared/call_host.h"
#include "engine/karst.h"
#include "engine/kernel/host.h"

// Sets that a model exchanges with its host through @POINTER.

namespace karst {

bool GETPTRNAMES(KSTTYPE& ks, int index, int capacity, std::span<char> names, int& count, int& needed) {
  const int nameWidth = sizeof(Name);
  // Stays 1 when the callback throws, so an exception counts as a refusal.
  int refused = 1;
  callHost(ks, [&] {
    refused = ::GETPTRNAMES(&ks.run.hostArea, &index, &capacity, &nameWidth, names.data(), &count, &needed);
  });
  return refused <= 0;
}

bool PUTPTRSET(KSTTYPE& ks, int index, std::string_view members) {
  const int length = static_cast<int>(members.size());
  int refused = 1;
  callHost(ks,
           [&] { refused = ::PUTPTRSET(&ks.run.hostArea, &index, &length, std::string(members).c_str()); });
  return refused <= 0;
}

}  // namespace karst
