#include <sys/mman.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <memory>

#include "engine/commands/commands.h"
#include "engine/engine.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/kernel/version.h"
#include "engine/solver/solver.h"

namespace karst {

namespace {

constexpr std::int64_t WORDS_PER_MEGABYTE = 262144;
constexpr std::int64_t SMALLEST_POOL = 64000;

void printBanner(KSTTYPE& ks) {
  writeLine(ks, versionText(SYSTEM_NAME, {18, 0, 0, 56}, BUILD_DATE));
  writeBlank(ks);
  const SolverLibraryVersion library = solverLibraryVersion();
  writeLine(ks, "  NIMBA API " + library.version + " (" + library.build + ")");
  writeBlank(ks);
  writeLine(ks, "  This program comes without any warranty, as far as the law permits.");
  writeLine(ks, "  Check a solution before you act on it.");
  writeLine(ks, "  The solvers behind it are free software under licenses of their own.");
}

/// The pool has pages of its own: the heap may be kept for what the solver takes.
struct Unmap {
  std::size_t bytes = 0;
  void operator()(int* words) const { munmap(words, bytes); }
};
using Pool = std::unique_ptr<int, Unmap>;

Pool allocate(std::int64_t words) {
  const std::size_t bytes = static_cast<std::size_t>(words) * sizeof(int);
  void* const place = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
  return Pool(place == MAP_FAILED ? nullptr : static_cast<int*>(place), Unmap{bytes});
}

/// Whether so many words can be had now.
bool canAllocate(std::int64_t words) {
  return allocate(words) != nullptr;
}

/// The words asked for, or nine tenths of the most that can be had; 0 when that is too little.
std::int64_t affordableWords(std::int64_t wanted) {
  if (!canAllocate(SMALLEST_POOL)) return 0;
  if (canAllocate(wanted)) return wanted;
  std::int64_t possible = SMALLEST_POOL, impossible = wanted;
  while (impossible - possible > 10000) {
    const std::int64_t middle = (possible + impossible) / 2;
    (canAllocate(middle) ? possible : impossible) = middle;
  }
  return possible * 9 / 10;
}

/// A large model touches all of its memory soon: fewer, larger pages save a third of the time. A small one
/// never gets beyond the beginning, which stays as it is.
void useLargePages(int* words, std::int64_t count) {
  constexpr std::uintptr_t page = 2 << 20;
  const auto first = (reinterpret_cast<std::uintptr_t>(words) + 2 * page - 1) / page * page;
  const auto last = reinterpret_cast<std::uintptr_t>(words + count) / page * page;
  if (last > first) madvise(reinterpret_cast<void*>(first), last - first, MADV_HUGEPAGE);
}

Pool makePool(KSTTYPE& ks) {
  const std::int64_t wanted = integerOption(ks, opt::MXMEMB) * WORDS_PER_MEGABYTE;
  const std::int64_t words = affordableWords(std::min<std::int64_t>(wanted, LARGEST_CAPACITY)) / 8 * 8;
  Pool pool = words > 0 ? allocate(words) : Pool();
  if (pool == nullptr) return pool;
  useLargePages(pool.get(), words);
  ks.objects->pool = pool.get();
  ks.blocks.total = static_cast<int>(words);
  startPool(ks);
  return pool;
}

void runCommands(KSTTYPE& ks, int host) {
  createSolverEnvironment(ks);
  openStartUpFile(ks);
  runCommandPrompt(ks, host);
  dropCompiledModel(ks);
}

}  // namespace

int KARST(KSTTYPE& ks, int host) {
  if (ks.self != &ks) INIT(ks);
  if (ks.objects == nullptr) ks.objects = new EngineObjects;  // a second run keeps the options of the first
  printBanner(ks);
  if (readConfiguration(ks).faulty) showMessage(ks, msg::FaultyConfiguration);
  ks.io.inputUnit = ks.io.terminalUnit;

  const Pool pool = makePool(ks);
  if (pool != nullptr) runCommands(ks, host);
  endEngine(ks);
  return pool != nullptr;
}

}  // namespace karst
