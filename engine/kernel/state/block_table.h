#pragma once

namespace karst {

inline constexpr int BLOCK_HANDLES = 100000;

/// The words W[1..400012] that describe every block of the pool. Entry h-1 of an array belongs to handle h;
/// handles 1 and 2 are the ends of the address-ordered chain. Only the block manager writes here.
struct BlockTable {
  int start[BLOCK_HANDLES];  ///< pool word of the block's first word, counted from 1; 0 = handle free
  int total;                 ///< pool size in words
  int lowestFree;            ///< smallest number of free words seen
  int free;                  ///< words that no block holds
  int wordsMoved;  ///< words copied by compaction and moves; stays at the largest integer when it gets there
  int size[BLOCK_HANDLES];  ///< block size in words
  int next[BLOCK_HANDLES];  ///< next handle in the chain, or in the list of free handles
  int prev[BLOCK_HANDLES];
  int freeHandleHead;
  int chainHead;
  int handleCount;
  int compact;  ///< 1 when no gap lies between blocks
  int lowestFreeHandles;
  int compactions;
  int blocksMoved;
  int freeHandles;
};
static_assert(sizeof(BlockTable) == 400012 * sizeof(int));

}  // namespace karst
