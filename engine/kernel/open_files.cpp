/*
 * Manages a fixed set of file slots, numbered from 1. The array order holds every slot number
 * once: the first inUse entries are the open files, oldest first, and the free slots follow.
 * Taking a slot moves that border up by one, and closing rotates the slot to just behind it.
 * closeAllFileSlots also puts the numbers into order, which the other functions rely on.
 */
#include <strings.h>

#include <algorithm>
#include <filesystem>
#include <numeric>

#include "engine/kernel/kernel.h"

namespace karst {

namespace {

/// Closes a file; its slot becomes the next one to be taken.
void freeSlot(KSTTYPE& ks, int slot) {
  OpenFiles& files = ks.files;
  closeUnit(ks, slot);
  ks.objects->dataFiles[slot].reset();
  if (files.lastTaken == slot) files.lastTaken = 0;
  if (files.dataFile == slot) files.dataFile = 0;
  // The slot must be in use. Closing 1 while 1, 2, 3 are open leaves 2, 3 open and 1 next in line.
  short* const used = std::find(files.order, files.order + files.inUse, slot);
  std::rotate(used, used + 1, files.order + files.inUse);
  --files.inUse;
}

}  // namespace

void closeAllFileSlots(KSTTYPE& ks) {
  OpenFiles& files = ks.files;
  while (files.inUse > 0) freeSlot(ks, files.order[files.inUse - 1]);
  std::iota(files.order, files.order + FILE_SLOTS, 1);
  files.lastTaken = files.dataFile = 0;
  files.includes = 1;
}

int takeFileSlot(KSTTYPE& ks, std::string_view name, std::FILE* stream) {
  OpenFiles& files = ks.files;
  // On 0 the stream has not been stored and remains the caller's to close.
  if (files.inUse == FILE_SLOTS || name.size() >= FILE_NAME_LENGTH) return 0;
  const int slot = files.order[files.inUse++];
  files.name[slot - 1][name.copy(files.name[slot - 1], FILE_NAME_LENGTH - 1)] = '\0';
  ks.objects->streams[slot] = stream;
  files.lastTaken = slot;
  return slot;
}

int findFileSlot(KSTTYPE& ks, std::string_view name) {
  const std::string wanted(name);
  const OpenFiles& files = ks.files;
  const auto newest = [&](auto sameName) {
    for (int i = files.inUse - 1; i >= 0; --i)
      if (sameName(files.name[files.order[i] - 1])) return static_cast<int>(files.order[i]);
    return 0;
  };
  const int slot = newest([&](const char* open) { return wanted == open; });
  std::error_code error;
  // A file that exists under exactly this name must not be mistaken for an open one that differs
  // in case.
  if (slot != 0 || std::filesystem::exists(wanted, error)) return slot;
  return newest([&](const char* open) { return strcasecmp(wanted.c_str(), open) == 0; });
}

void closeFileSlot(KSTTYPE& ks, int slot) {
  if (ks.objects->streams[slot] != nullptr) freeSlot(ks, slot);
}

// Closes the newest files first until mark is the newest; if mark isn't open, all are closed.
void closeFileSlotsAfter(KSTTYPE& ks, int mark) {
  OpenFiles& files = ks.files;
  files.dataFile = 0;
  while (files.inUse > 0 && files.order[files.inUse - 1] != mark) freeSlot(ks, files.order[files.inUse - 1]);
  files.lastTaken = files.inUse > 0 ? mark : 0;
}

}  // namespace karst
