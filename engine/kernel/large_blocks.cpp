#include <omp.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "engine/kernel/block_pool.h"
#include "engine/kernel/several_models.h"

// Blocks that have left the pool: those of large models that no host reads.

namespace karst {
namespace {

/// A model has some thirty tables that grow with it, so the pool holds them as long as they are smaller than
/// this.
std::int64_t largestInPool(const BlockTable& pool) {
  constexpr int tables = 32;
  return std::int64_t{pool.total} * 4 / tables;
}

int sizeOf(Element type) {
  return type == Element::Character ? 1 : type == Element::Integer ? 4 : 8;
}

/// Three quarters of the machine's memory, since the solver needs some, less what these blocks hold.
std::int64_t bytesLeft(const KSTTYPE& ks) {
  std::int64_t left = std::int64_t{sysconf(_SC_PHYS_PAGES)} * sysconf(_SC_PAGESIZE) / 4 * 3;
  for (const BlockMemory& block : ks.objects->largeBlocks) left -= block.bytes;
  return left;
}

/// An entry for one more block; 0 when all are taken.
int freeEntry(const KSTTYPE& ks) {
  const auto& blocks = ks.objects->largeBlocks;
  const auto found = std::find_if(blocks.begin() + 1, blocks.end(),
                                  [](const BlockMemory& block) { return block.first == nullptr; });
  return found == blocks.end() ? 0 : static_cast<int>(found - blocks.begin());
}

/// Memory of its own lets the system move a growing block without copying it.
bool setSize(BlockMemory& block, std::int64_t bytes) {
  void* const place = block.first == nullptr
                          ? mmap(nullptr, static_cast<std::size_t>(bytes), PROT_READ | PROT_WRITE,
                                 MAP_PRIVATE | MAP_ANONYMOUS, -1, 0)
                          : mremap(block.first, static_cast<std::size_t>(block.bytes),
                                   static_cast<std::size_t>(bytes), MREMAP_MAYMOVE);
  if (place == MAP_FAILED) return false;
  block = {place, bytes};
  madvise(place, static_cast<std::size_t>(bytes), MADV_HUGEPAGE);
  return true;
}

void freeBlock(BlockMemory& block) {
  if (block.first != nullptr) munmap(block.first, static_cast<std::size_t>(block.bytes));
  block = {};
}

}  // namespace

int setOwnBlock(KSTTYPE& ks, Element type, std::int64_t& n, int& handle) {
  const std::int64_t wanted = (n * sizeOf(type) + 7) / 8 * 8;
  const std::scoped_lock lock(ks.objects->poolLock);
  const bool fits = wanted <= largestInPool(ks.blocks) && wanted <= std::int64_t{ks.blocks.free} * 4;
  if (n < 1 || (handle >= 0 && fits)) return allocateBlock(ks, type, n, handle);
  if (n > LARGEST_CAPACITY) return POOL_NO_MEMORY;

  const int entry = handle < 0 ? -handle : freeEntry(ks);
  if (entry == 0) return allocateBlock(ks, type, n, handle);
  BlockMemory& block = ks.objects->largeBlocks[entry];
  const BlockMemory before = memoryOf(ks, handle);
  const auto affordable = [&] { return std::min(wanted, (bytesLeft(ks) + block.bytes) / 8 * 8); };
  std::int64_t bytes = affordable();
  while (bytes < wanted && !omp_in_parallel() && shrinkWaitingModel(ks)) bytes = affordable();
  if (bytes < before.bytes && bytes < wanted) return POOL_NO_MEMORY;
  if (!omp_in_parallel()) ++ks.objects->poolRequests;
  if (!setSize(block, bytes)) return POOL_NO_MEMORY;
  if (handle >= 0) {
    if (before.bytes > 0)
      std::memcpy(block.first, before.first, static_cast<std::size_t>(std::min(before.bytes, bytes)));
    releaseBlock(ks, handle);
    handle = -entry;
  }
  n = bytes / sizeOf(type);
  return bytes < wanted ? POOL_PARTIAL : POOL_DONE;
}

void releaseLargeBlock(KSTTYPE& ks, int& handle) {
  const std::scoped_lock lock(ks.objects->poolLock);
  freeBlock(ks.objects->largeBlocks[-handle]);
  handle = 0;
}

void freeLargeBlocks(KSTTYPE& ks) {
  std::ranges::for_each(ks.objects->largeBlocks, freeBlock);
}

}  // namespace karst
