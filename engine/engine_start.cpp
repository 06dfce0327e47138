#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "engine/commands/commands.h"
#include "engine/engine.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/several_models.h"
#include "engine/solver/solver.h"
#include "links/nimba/nimba.h"

namespace karst {

namespace {

constexpr int PLATFORM = 13;

void clear(void* first, void* end) {
  std::memset(first, 0, static_cast<std::size_t>(static_cast<char*>(end) - static_cast<char*>(first)));
}

/// Clears all but the arrays of the block table and the names of open files. They are most of the record, and
/// no entry is read before it is written.
void clearRecord(KSTTYPE& ks) {
  clear(&ks, ks.blocks.start);
  clear(&ks.blocks.total, ks.blocks.size);
  clear(&ks.blocks.freeHandleHead, ks.files.name);
  clear(ks.files.order, &ks + 1);
}

/// Where the program has closed its standard output, the next file that is opened would take its place, and
/// get all that is printed. What stands there now fails as the closed one did.
void guardStandardFiles() {
  for (int file = STDIN_FILENO; file <= STDERR_FILENO; ++file) {
    if (fcntl(file, F_GETFD) >= 0 || errno != EBADF) continue;
    const int placed = open("/dev/null", file == STDIN_FILENO ? O_WRONLY : O_RDONLY);
    if (placed > STDERR_FILENO) close(placed);  // another thread was faster
  }
}

}  // namespace

bool holdsEngine(const KSTTYPE& ks) {
  return ks.self == &ks && ks.objects != nullptr;
}

void INIT(KSTTYPE& ks) {
  guardStandardFiles();
  endEngine(ks);
  clearRecord(ks);
  ks.self = &ks;
  ks.objects = new EngineObjects;

  ks.run.infinity = LARGEST_NUMBER;
  ks.run.minusInfinity = -LARGEST_NUMBER;
  ks.run.busy = -1;
  ks.run.startTime = steadySeconds();

  ks.blocks.handleCount = BLOCK_HANDLES;
  ks.io.platformCode = PLATFORM;
  ks.line.limit = 800;
  ks.line.prompt[COMMAND_PROMPT.copy(ks.line.prompt, 2)] = '\0';
  ks.line.commentCharacter = '!';
  ks.line.fileMarker = '~';

  ks.message.lastNumber = -1;

  restoreDefaults(ks);
  beginEmptyModel(ks);
  closeAllFileSlots(ks);
}

void wipeHiddenText(KSTTYPE& ks) {
  if (!ks.objects->heldHiddenText || ks.objects->pool == nullptr) return;
  std::fill_n(ks.objects->pool, ks.blocks.total, 0);
  clear(&ks.reader, &ks.reader + 1);
  clear(&ks.capture, &ks.capture + 1);
  std::ranges::fill(ks.line.text, ' ');
  std::ranges::fill(ks.line.asTyped, ' ');
}

void endEngine(KSTTYPE& ks) {
  if (!holdsEngine(ks)) return;
  closeCommandFiles(ks);
  RVRTOUT(ks);
  while (ks.io.divertDepth > 0) endDiversion(ks);
  closeAllFileSlots(ks);
  deleteSolverEnvironment(ks);
  forgetWaitingModels(ks);
  freeLargeBlocks(ks);
  delete ks.objects;
  ks.objects = nullptr;
}

}  // namespace karst
