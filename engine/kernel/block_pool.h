#pragma once

#include <algorithm>
#include <cassert>
#include <cstdint>

#include "engine/kernel/block.h"
#include "engine/kernel/engine_objects.h"
#include "engine/kernel/state.h"

namespace karst {

/// Element types of a pool block, as MEM and the hosts number them.
enum class Element : int { Character = 1, Integer = 2, Real = 6, NameWord = 7 };

/// What a request for memory came to.
enum PoolStatus : int { POOL_DONE = 0, POOL_PARTIAL = 1, POOL_NO_MEMORY = 2, POOL_NO_HANDLE = 3 };

/// Starts the block table over a pool whose size stands in blocks.total; every block of before is gone.
void startPool(KSTTYPE& ks);

/// Allocates (handle 0), resizes or releases (n below 1) a block. n comes back as the number of elements that
/// the block holds: rounded up to whole 8-byte units, or reduced on POOL_PARTIAL.
int allocateBlock(KSTTYPE& ks, Element type, std::int64_t& n, int& handle);

/// SETBLK for a block that no host reads. When it gets large it leaves the pool, so that the machine limits
/// the size of a model and growing moves no other block; its handle is negative then.
int setOwnBlock(KSTTYPE& ks, Element type, std::int64_t& n, int& handle);

/// Releases a block and clears the handle; nothing happens for handle 0.
void releaseBlock(KSTTYPE& ks, int& handle);

/// Frees one or all of the blocks that have left the pool.
void releaseLargeBlock(KSTTYPE& ks, int& handle);
void freeLargeBlocks(KSTTYPE& ks);

/// Closes the gaps between blocks. Blocks move; never while a parallel region is open.
void compactPool(KSTTYPE& ks);

/// Writes the statistics of the MEM command.
void showPoolStatistics(KSTTYPE& ks);

/// The next capacity of a table that doubles.
int doubledCapacity(int capacity);

/// How element types of C++ lie in the pool.
template <class T>
struct ElementOf;
template <>
struct ElementOf<char> {
  static constexpr Element TYPE = Element::Character;
  static constexpr int COUNT = 1;
};
template <>
struct ElementOf<int> {
  static constexpr Element TYPE = Element::Integer;
  static constexpr int COUNT = 1;
};
template <>
struct ElementOf<double> {
  static constexpr Element TYPE = Element::Real;
  static constexpr int COUNT = 1;
};
template <>
struct ElementOf<Name> {
  static constexpr Element TYPE = Element::NameWord;
  static constexpr int COUNT = 8;
};

/// Where a block lies.
inline BlockMemory memoryOf(KSTTYPE& ks, int handle) {
  if (handle <= 0) return ks.objects->largeBlocks[-handle];
  return {ks.objects->pool + (ks.blocks.start[handle - 1] - 1), std::int64_t{ks.blocks.size[handle - 1]} * 4};
}

/// A block's elements, counted from 1. Good until the next call that can allocate, since blocks move then;
/// a debug build stops when it is used after one.
template <class T>
class View {
 public:
  View(KSTTYPE& ks, int handle) : View(ks, memoryOf(ks, handle)) {}

  T& operator[](std::int64_t i) const {
#ifndef NDEBUG
    assert(i >= 1 && i <= size_);
    assert(*requests_ == requestsSeen_ && "view used after blocks may have moved");
#endif
    return first_[i];
  }
  T* data() const {
    return first_ == nullptr ? nullptr : first_ + 1;
  }
  std::int64_t size() const {
    return size_;
  }

 private:
  View(KSTTYPE& ks, BlockMemory memory)
      : first_(memory.first == nullptr ? nullptr : static_cast<T*>(memory.first) - 1),
        size_(memory.bytes / std::int64_t{sizeof(T)})
#ifndef NDEBUG
        ,
        requests_(&ks.objects->poolRequests),
        requestsSeen_(ks.objects->poolRequests)
#endif
  {
  }

  T* first_;
  std::int64_t size_;
#ifndef NDEBUG
  const int* requests_;
  int requestsSeen_;
#endif
};

template <class T>
View<T> view(KSTTYPE& ks, Block<T> block) {
  return View<T>(ks, block.handle);
}
template <class T>
View<T> view(KSTTYPE& ks, const GrowingBlock<T>& list) {
  return View<T>(ks, list.block.handle);
}

/// One element of a block; for loops take a view once instead.
template <class T>
T& at(KSTTYPE& ks, Block<T> block, std::int64_t i) {
  return view(ks, block)[i];
}
template <class T>
T& at(KSTTYPE& ks, const GrowingBlock<T>& list, std::int64_t i) {
  return view(ks, list)[i];
}

/// Gives a block room for exactly n elements (rounded up by the pool); 0 releases it. POOL_DONE or what went
/// wrong; a block that could not get its full size keeps its contents.
template <class T>
int resize(KSTTYPE& ks, Block<T>& block, std::int64_t n) {
  std::int64_t elements = n * ElementOf<T>::COUNT;
  return setOwnBlock(ks, ElementOf<T>::TYPE, elements, block.handle);
}

/// The same for a block that hosts read: they know the pool only, so it stays there.
template <class T>
int resizeInPool(KSTTYPE& ks, Block<T>& block, std::int64_t n) {
  std::int64_t elements = n * ElementOf<T>::COUNT;
  return allocateBlock(ks, ElementOf<T>::TYPE, elements, block.handle);
}

template <class T>
void release(KSTTYPE& ks, Block<T>& block) {
  releaseBlock(ks, block.handle);
}

/// Makes room for `extra` more elements, at least doubling; false when there is no memory. When the pool
/// can't double the list, it gets half of what is left, so that others still find room.
template <class T>
bool reserve(KSTTYPE& ks, GrowingBlock<T>& list, std::int64_t extra, int smallest = 64,
             int (*setSize)(KSTTYPE&, Block<T>&, std::int64_t) = resize<T>) {
  const std::int64_t need = list.count + extra;
  if (need <= list.capacity) return true;
  if (need > LARGEST_CAPACITY) return false;
  std::int64_t wanted = std::min<std::int64_t>(
      std::max<std::int64_t>({need, 2 * std::int64_t{list.capacity}, smallest}), LARGEST_CAPACITY);
  if (setSize(ks, list.block, wanted) != POOL_DONE) {
    const std::int64_t got = view(ks, list).size();
    wanted = got < need ? list.capacity : need + (got - need) / 2;
    setSize(ks, list.block, wanted);
  }
  list.capacity = static_cast<int>(wanted);
  return need <= list.capacity;
}

template <class T>
bool append(KSTTYPE& ks, GrowingBlock<T>& list, const T& value) {
  const T kept = value;  // it may lie in a block that moves
  if (!reserve(ks, list, 1)) return false;
  at(ks, list, ++list.count) = kept;
  return true;
}

template <class T>
void release(KSTTYPE& ks, GrowingBlock<T>& list) {
  release(ks, list.block);
  list.count = list.capacity = 0;
}

}  // namespace karst
