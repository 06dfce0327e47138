/*
 * Creates the engine's record, gives it a memory pool, and reads and sets its integer options. The
 * constructor allocates and initialises the record; takeMemory then finds out how many bytes can
 * be had, allocates them and tells the engine their number before INTMEM. Until that first
 * succeeds, the pool passed to the engine is null.
 */
#include "frontend/core/engine_host.h"

#include <sys/mman.h>

#include <algorithm>
#include <cstdlib>
#include <new>

namespace karst {

namespace {

constexpr std::int64_t MEGABYTE = 1 << 20, WORD = sizeof(KarstPool);
constexpr std::int64_t SMALLEST_POOL = 64000, MOST_WORDS = 2147483640;
constexpr std::int64_t LEFT_FOR_OTHERS = 512000;
constexpr std::size_t LARGE_PAGE = 2 << 20;

void* allocate(std::int64_t bytes) {
  // Rounded up to whole large pages, as aligned_alloc wants a multiple of the alignment: 64000
  // bytes take one page of 2 MB.
  const std::size_t pages = (static_cast<std::size_t>(bytes) + LARGE_PAGE - 1) / LARGE_PAGE;
  void* const memory = std::aligned_alloc(LARGE_PAGE, pages * LARGE_PAGE);
  // A large model touches all of its memory soon: large pages save a third of the time.
  if (memory != nullptr) madvise(memory, pages * LARGE_PAGE, MADV_HUGEPAGE);
  return memory;
}

bool canAllocate(std::int64_t bytes) {
  void* const memory = allocate(bytes);
  std::free(memory);
  return memory != nullptr;
}

/// The bytes asked for, or the most that can be had when something is left for others; 0 = too little.
std::int64_t affordableBytes(std::int64_t wanted) {
  if (canAllocate(wanted)) return wanted;
  // Halves the gap between a size that can be had and one that can't, down to 10000 bytes. Each
  // trial is freed at once.
  std::int64_t possible = 0, impossible = wanted;
  while (impossible - possible > 10000) {
    const std::int64_t middle = (possible + impossible) / 2;
    (canAllocate(middle) ? possible : impossible) = middle;
  }
  // If the search ends at 50000003, 49488003 remain and are cut to 49488000, a multiple of 8. If
  // it ends at 500000, the result is negative and becomes 0.
  const std::int64_t bytes = (possible - LEFT_FOR_OTHERS) / 8 * 8;
  return bytes < SMALLEST_POOL ? 0 : bytes;
}

}  // namespace

void EngineHost::Free::operator()(void* memory) const {
  std::free(memory);
}

EngineHost::EngineHost(WindowCalls& windows, RunStatus& status)
    : windows(windows),
      status(status),
      output(windows, [this] { return calls.integerItem(StateItem::OROUTE) != 0; }),
      record(std::malloc(static_cast<std::size_t>(SIZEOFKSTTYPE()))),
      calls{nullptr, static_cast<KarstState*>(record.get()), output, values} {
  if (record == nullptr) throw std::bad_alloc();
  // Callbacks find the host through this pointer, so it is set before INIT.
  current_ = this;
  INIT(calls.state);
  const int ofCommands = 0;  // the one that it begins with
  COMMANDMODEL(calls.state, &ofCommands);
}

EngineHost::~EngineHost() {
  // The engine's own releases need the record and the pool, which the unique_ptrs free only after
  // this body.
  RLSCOMPANDGEN(calls.pool, calls.state);
  FREELIBRARY(calls.state);
  DELETENIMBA(calls.state);
  current_ = nullptr;
}

bool EngineHost::takeMemory() {
  const std::int64_t wanted = calls.integerItem(StateItem::MXMEMB) * MEGABYTE;
  // The limit keeps the number of words within an int, to which it is cast below.
  const std::int64_t bytes = affordableBytes(std::min(wanted, MOST_WORDS * WORD));
  pool.reset(bytes > 0 ? allocate(bytes) : nullptr);
  if (pool == nullptr) return false;
  calls.pool = static_cast<KarstPool*>(pool.get());
  const int none = 0;
  KARNHEAPSZ(calls.state, &none);  // takes no more than 2 GB; the words do
  calls.setItem(StateItem::PoolWords, static_cast<int>(bytes / WORD));
  INTMEM(calls.pool, calls.state);
  return true;
}

int EngineCalls::integerItem(StateItem item) const {
  const int get = 0, number = static_cast<int>(item);
  int integer = 0;
  double real = 0;
  LINKTOKARN(pool, state, &get, &number, &real, &integer);
  return integer;
}

void EngineCalls::setItem(StateItem item, int value) const {
  const int set = 1, number = static_cast<int>(item);
  double real = 0;
  LINKTOKARN(pool, state, &set, &number, &real, &value);
}

}  // namespace karst
