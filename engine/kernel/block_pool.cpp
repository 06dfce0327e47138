/*
 * Hands out numbered blocks from one array of 4-byte words and keeps each block's start, size and
 * neighbours in a table by handle. Blocks in use form a chain in address order, so free space is
 * never listed: it is the distance between one block's end and the next one's start. A request
 * looks for such a gap first, then closes the gaps by moving blocks, then asks waiting models for
 * room. startPool must run before the other functions, and addresses taken earlier go stale once
 * blocks move.
 */
#include "engine/kernel/block_pool.h"

#include <omp.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <utility>

#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/several_models.h"

namespace karst {
namespace {

// Both ends have size 0, HEAD at word 1 and TAIL one past the last word, so the space before the
// first block and after the last one counts as an ordinary gap.
constexpr int HEAD = 1, TAIL = 2;  // ends of the address-ordered chain, never given out
constexpr std::int64_t UNIT = 8;   // bytes; every block is a whole number of units
// Bytes per element, indexed by the number of the Element: Integer is 2 and gives 4, Real is 6 and
// gives 8.
constexpr int ELEMENT_SIZE[] = {0, 1, 4, 2, 4, 4, 8, 8, 8};

/// The handles from here on were never used, and their entries of the table aren't initialised: that would
/// take longer than solving a small model. Released handles are reused first.
int firstFreshHandle(const BlockTable& t) {
  // The lowest count of free handles marks the peak of use. With 1000 handles and a low of 998,
  // just HEAD and TAIL were used, and 3 is the first fresh one.
  return t.handleCount - t.lowestFreeHandles + 1;
}

int elementSize(Element type) {
  return ELEMENT_SIZE[static_cast<int>(type)];
}

/// The block table's entries by handle.
struct Table {
  BlockTable& t;
  int& start(int h) const { return t.start[h - 1]; }
  int& size(int h) const { return t.size[h - 1]; }
  int& next(int h) const { return t.next[h - 1]; }
  int& prev(int h) const { return t.prev[h - 1]; }
  int end(int h) const { return start(h) + size(h); }
  // Free words behind h: a block at 1 with 4 words whose neighbour starts at 9 leaves 9 - 5 = 4.
  int gapAfter(int h) const { return start(next(h)) - end(h); }

  void insertAfter(int before, int h) const {
    // h takes over the old successor before the last step overwrites that link.
    next(h) = next(before);
    prev(h) = before;
    prev(next(h)) = h;
    next(before) = h;
  }
  void unlink(int h) const {
    next(prev(h)) = next(h);
    prev(next(h)) = prev(h);
  }
  void countMove(std::int64_t words) const {
    const std::int64_t sum = t.wordsMoved + words;
    // The counter stays at the largest int instead of overflowing; the sum is formed in 64 bits
    // for that.
    t.wordsMoved = static_cast<int>(std::min<std::int64_t>(sum, std::numeric_limits<int>::max()));
    ++t.blocksMoved;
  }
  void take(std::int64_t words) const {
    t.free -= static_cast<int>(words);
    t.lowestFree = std::min(t.lowestFree, t.free);
  }
};

void moveWords(KSTTYPE& ks, std::int64_t target, std::int64_t source, std::int64_t count) {
  // Word positions count from 1. The ranges may overlap when a block shifts by less than its own
  // length, hence memmove.
  int* const pool = ks.objects->pool - 1;
  std::memmove(pool + target, pool + source, count * sizeof(int));
}

/// Words that n elements take, in whole units.
std::int64_t wordsFor(Element type, std::int64_t& n) {
  // Needs n of at least 1. Five integers, two to a unit, become 2 * (4 / 2 + 1) = 6 elements and 6
  // words; nine characters become 16 and take 4 words.
  const std::int64_t perUnit = UNIT / elementSize(type);
  n = perUnit * ((n - 1) / perUnit + 1);
  return n * elementSize(type) / 4;
}

/// First fit in address order; false when no gap is large enough.
bool placeInGap(KSTTYPE& ks, int h, std::int64_t words) {
  const Table table{ks.blocks};
  // Too little free space in total spares the walk; enough in total can still be split over gaps
  // that are each too small.
  if (words > ks.blocks.free) return false;
  for (int before = HEAD; before != TAIL; before = table.next(before)) {
    if (table.gapAfter(before) < words) continue;
    table.start(h) = table.end(before);
    table.size(h) = static_cast<int>(words);
    table.insertAfter(before, h);
    return true;
  }
  return false;
}

// The caller holds the pool lock. n and handle are written only when a block was placed, in full
// or in part, so a refusal leaves both as they were.
int allocate(KSTTYPE& ks, Element type, std::int64_t& n, int& handle) {
  BlockTable& t = ks.blocks;
  const Table table{t};
  if (std::int64_t{t.free} * 4 < UNIT) return POOL_NO_MEMORY;
  if (t.freeHandleHead == 0) return POOL_NO_HANDLE;
  if (n > LARGEST_CAPACITY) return POOL_NO_MEMORY;

  std::int64_t elements = n;
  std::int64_t words = wordsFor(type, elements);
  const int h = t.freeHandleHead;
  // A released handle keeps the next free one in its chain link, while a fresh handle's entry
  // holds garbage and its successor is simply h + 1, or 0 after the last. This must be read before
  // placeInGap overwrites the link and before the low mark changes.
  const int nextFree = h < firstFreshHandle(t) ? table.next(h) : h < t.handleCount ? h + 1 : 0;
  int status = POOL_DONE;
  if (!placeInGap(ks, h, words)) {
    if (omp_in_parallel()) return POOL_NO_MEMORY;  // other threads hold addresses
    compactPool(ks);
    if (words > t.free) {
      status = POOL_PARTIAL;
      // Whatever is left, in whole units: 6 free words are 24 bytes, which hold 3 reals.
      elements = std::int64_t{t.free} * 4 / UNIT * UNIT / elementSize(type);
      words = elements * elementSize(type) / 4;
    }
    // This finds room, since compacting has joined all free words into one gap before TAIL and the
    // request now fits it.
    placeInGap(ks, h, words);
  }
  t.freeHandleHead = nextFree;
  t.lowestFreeHandles = std::min(t.lowestFreeHandles, --t.freeHandles);
  table.take(words);
  n = elements;
  handle = h;
  return status;
}

/// Moves a block into the highest gap that is larger than `words`; false when there is none.
bool relocate(KSTTYPE& ks, int h, std::int64_t words) {
  const Table table{ks.blocks};
  for (int after = TAIL; after != HEAD; after = table.prev(after)) {
    const int before = table.prev(after);
    if (table.gapAfter(before) <= words) continue;
    const int target = table.end(before), source = table.start(h), old = table.size(h);
    moveWords(ks, target, source, old);
    // A gap that borders h leaves its place in the chain unchanged; otherwise h is linked in
    // behind its new predecessor.
    if (before != h && after != h) {
      table.unlink(h);
      table.insertAfter(before, h);
    }
    table.start(h) = target;
    table.size(h) = static_cast<int>(words);
    table.countMove(old);
    // The words that h left behind may now be a gap between blocks.
    ks.blocks.compact = 0;
    return true;
  }
  return false;
}

// Tries the cheapest way first: growing into the gap behind h, then moving h alone, then
// compacting and pushing up all blocks behind it. Only the additional words are charged to the
// free count, because the old ones either stay in use or become free again.
int enlarge(KSTTYPE& ks, Element type, std::int64_t& n, int h, std::int64_t words) {
  BlockTable& t = ks.blocks;
  const Table table{t};
  std::int64_t more = words - table.size(h);
  if (table.start(table.next(h)) - table.start(h) >= words) {
    table.size(h) = static_cast<int>(words);
    table.take(more);
    return POOL_DONE;
  }
  if (relocate(ks, h, words)) {
    table.take(more);
    return POOL_DONE;
  }
  if (omp_in_parallel()) return POOL_NO_MEMORY;  // other threads hold addresses
  compactPool(ks);
  if (t.free == 0) return POOL_NO_MEMORY;
  int status = POOL_DONE;
  // The block gets all that remains: with 4 words held, 2 free and 10 integers wanted, it ends
  // with 6 words and n = 6.
  if (t.free < more) {
    status = POOL_PARTIAL;
    more = t.free;
    words = table.size(h) + more;
    n = words * 4 / elementSize(type);
  }
  // After compacting, the blocks behind h lie without gaps, so one move shifts them together and
  // just their starts need correcting. The gap they leave is exactly what h grows by, so the pool
  // stays compact.
  const int after = table.next(h);
  if (after != TAIL) {
    const int firstWord = table.start(after);
    const int last = table.prev(TAIL);
    const std::int64_t count = table.end(last) - firstWord;
    moveWords(ks, firstWord + more, firstWord, count);
    for (int b = after; b != TAIL; b = table.next(b)) {
      table.start(b) += static_cast<int>(more);
      table.countMove(table.size(b));
    }
  }
  table.size(h) = static_cast<int>(words);
  table.take(more);
  return status;
}

int resizeBlock(KSTTYPE& ks, Element type, std::int64_t& n, int h) {
  if (n > LARGEST_CAPACITY) return POOL_NO_MEMORY;
  const Table table{ks.blocks};
  const std::int64_t words = wordsFor(type, n);
  const std::int64_t more = words - table.size(h);
  if (more < 0) {
    table.size(h) = static_cast<int>(words);
    // `more` is negative here, so this raises the free count. Words given up by the last block
    // join the space at the end and open no gap.
    ks.blocks.free -= static_cast<int>(more);
    if (table.next(h) != TAIL) ks.blocks.compact = 0;
    return POOL_DONE;
  }
  if (more == 0) return POOL_DONE;
  return enlarge(ks, type, n, h, words);
}

/// The host shows the pool's use; only the engine's own thread may talk to it.
void reportUse(KSTTYPE& ks) {
  if (!omp_in_parallel()) STSMEM(ks, ks.blocks.free, ks.blocks.total);
}

/// A handle that is not in use can only come from a fault in the engine itself.
void stopOnDeadHandle(KSTTYPE& ks, int h, const char* routine) {
  // The range is tested first because a fresh handle's start isn't initialised; a released one has
  // start 0.
  if (h < firstFreshHandle(ks.blocks) && ks.blocks.start[h - 1] != 0) return;
  std::fprintf(stderr, "%s\n", routine);
  std::abort();
}

}  // namespace

void startPool(KSTTYPE& ks) {
  BlockTable& t = ks.blocks;
  const Table table{t};
  const std::scoped_lock lock(ks.objects->poolLock);
  // An odd last word is dropped, as a unit takes two: 1001 words become 1000.
  t.total = t.total / 2 * 2;
  t.handleCount = BLOCK_HANDLES;
  t.lowestFree = t.free = t.total;
  t.freeHandles = t.lowestFreeHandles = t.handleCount - 2;
  t.wordsMoved = t.compactions = t.blocksMoved = 0;
  t.compact = 1;
  table.start(HEAD) = 1;
  table.start(TAIL) = t.total + 1;
  table.size(HEAD) = table.size(TAIL) = 0;
  table.prev(HEAD) = table.next(TAIL) = 0;
  table.next(HEAD) = TAIL;
  table.prev(TAIL) = HEAD;
  t.chainHead = HEAD;
  t.freeHandleHead = TAIL + 1;
  freeLargeBlocks(ks);
  forgetWaitingModels(ks);
  beginEmptyModel(ks);
  // Only the model's part of the objects is replaced, keeping the two solver pointers; the pool,
  // its lock and the open streams lie outside that part.
  ModelObjects objects;
  objects.environment = ks.objects->environment;
  objects.solverModel = ks.objects->solverModel;
  static_cast<ModelObjects&>(*ks.objects) = std::move(objects);
}

int allocateBlock(KSTTYPE& ks, Element type, std::int64_t& n, int& handle) {
  if (n < 1) {
    releaseBlock(ks, handle);
    return POOL_DONE;
  }
  const std::int64_t wanted = n;
  int status;
  // Each round starts from the wanted size, since the last one may have rounded or reduced n. A
  // partial first round already leaves a handle, so the next round resizes that block. The lock is
  // released before a waiting model is shrunk.
  do {
    n = wanted;
    const std::scoped_lock lock(ks.objects->poolLock);
    if (!omp_in_parallel()) ++ks.objects->poolRequests;  // threads move nothing but their own blocks
    if (handle <= 0) {
      handle = 0;
      status = allocate(ks, type, n, handle);
    } else {
      stopOnDeadHandle(ks, handle, "SETBLK");
      status = resizeBlock(ks, type, n, handle);
    }
  } while (status != POOL_DONE && wanted <= LARGEST_CAPACITY && !omp_in_parallel() && shrinkWaitingModel(ks));
  reportUse(ks);
  return status;
}

void releaseBlock(KSTTYPE& ks, int& handle) {
  if (handle < 0) releaseLargeBlock(ks, handle);
  if (handle == 0) return;
  {
    const std::scoped_lock lock(ks.objects->poolLock);
    stopOnDeadHandle(ks, handle, "RLSBLK");
    BlockTable& t = ks.blocks;
    const Table table{t};
    const int h = handle;
    // The free space behind the last block simply grows, so the pool stays compact then.
    if (table.next(h) != TAIL) t.compact = 0;
    t.free += table.size(h);
    table.unlink(h);
    table.start(h) = table.size(h) = 0;
    // The chain link now serves the list of free handles; the handle released last is reused
    // first.
    table.next(h) = t.freeHandleHead;
    t.freeHandleHead = h;
    ++t.freeHandles;
    handle = 0;
  }
  reportUse(ks);
}

void compactPool(KSTTYPE& ks) {
  if (omp_in_parallel()) return;
  const std::scoped_lock lock(ks.objects->poolLock);
  BlockTable& t = ks.blocks;
  if (t.compact == 1) return;
  const Table table{t};
  ++t.compactions;
  ++ks.objects->poolRequests;
  // `packed` is the first word not yet filled. Walking in address order moves blocks only
  // downwards, so none overwrites one still to be moved: with 4 words at 1 and 2 words at 9, the
  // second goes to 5.
  int packed = 1;
  for (int h = table.next(HEAD); h != TAIL; h = table.next(h)) {
    if (table.start(h) != packed) {
      moveWords(ks, packed, table.start(h), table.size(h));
      table.start(h) = packed;
      table.countMove(table.size(h));
    }
    packed += table.size(h);
  }
  t.compact = 1;
}

void showPoolStatistics(KSTTYPE& ks) {
  const BlockTable& t = ks.blocks;
  const Table table{ks.blocks};
  constexpr int LINE = 46;
  const auto line = [&](std::string_view caption, std::int64_t value) {
    writeLine(ks, std::string(caption) + integerField(value, LINE - static_cast<int>(caption.size())));
  };
  writeBlank(ks);
  line("  Total generator memory      ", std::int64_t{t.total} * 4);
  line("  Peak generator memory usage ", std::int64_t{t.total - t.lowestFree} * 4);
  line("  Current generator memory usage", std::int64_t{t.total - t.free} * 4);
  writeBlank(ks);
  line("  Total handles       ", t.handleCount);
  line("  Peak handle usage   ", t.handleCount - t.lowestFreeHandles);
  line("  Current handle usage", t.handleCount - t.freeHandles);
  writeBlank(ks);
  line("  Total bytes moved   ", std::int64_t{t.wordsMoved} * 4);
  line("  Total blocks moved  ", t.blocksMoved);
  line("  Total heap compacts ", t.compactions);
  writeBlank(ks);
  // The share of free words outside the last gap: 75 of 100 at the end gives 0.25. A full pool
  // counts as 0, which avoids a division by zero.
  const double atEnd = table.gapAfter(table.prev(TAIL));
  writeLine(ks, "  Fragmentation ratio           " + fixedField(t.free == 0 ? 0 : 1 - atEnd / t.free, 14, 3));
  writeBlank(ks);
}

int doubledCapacity(int capacity) {
  // Comparing with half the limit first keeps the product from overflowing; a capacity of 0 stays
  // 0.
  return capacity > LARGEST_CAPACITY / 2 ? LARGEST_CAPACITY : capacity * 2;
}

}  // namespace karst
