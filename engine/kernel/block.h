#pragma once

namespace karst {

/// A numbered block of the memory pool that holds elements of type T; handle 0 means no block.
/// Plain data: it can live in the state record or inside another block.
template <class T>
struct Block {
  int handle;
};

/// A block that grows by appending: `count` elements are in use, `capacity` fit.
template <class T>
struct GrowingBlock {
  Block<T> block;
  int count;
  int capacity;
};

/// Blocks whose words are slots of variables; 0 = none. Elements of attributes move when sets change, and
/// what has one of these types goes with them.
struct SlotBlock : Block<int> {};
struct SlotList : GrowingBlock<int> {};

/// A name as the engine's tables store it: 64 characters, filled up with blanks.
struct Name {
  char text[64];
};

/// A table of names with a hash over them; entries count from 1 in the order in which they came.
struct NameTable {
  GrowingBlock<Name> names;
  Block<int> hash;
  int hashSize;
};

/// Largest number of elements that any growing table may reach; also "not set" in per-variable and per-row
/// words.
inline constexpr int LARGEST_CAPACITY = 2147483640;

}  // namespace karst
