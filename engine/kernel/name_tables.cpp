/*
 * Keeps tables of fixed-width, blank-padded names, numbered from 1 in the order added, and finds a
 * name's number through a hash table with linear probing. addName appends the name and then enters
 * its number in a slot; slots count from 1, and 0 marks a free one. Both lookups share one search
 * and differ in the entries they accept. A table whose hashSize is 0 finds nothing until addName
 * has built its slots.
 */
#include <algorithm>
#include <cstring>

#include "engine/kernel/kernel.h"
#include "fast_paths/fast_paths.h"

namespace karst {
namespace {

constexpr std::size_t WIDTH = sizeof(Name);

int nextSlot(int slot, int size) {
  return slot < size ? slot + 1 : 1;
}

// Builds the slots anew from the names. The first table has 67 of them, the next prime from 64.
// After a failure hashSize stays 0, so the next addName tries again.
bool rehash(KSTTYPE& ks, NameTable& table) {
  const int size = nextPrime(std::max(doubledCapacity(table.hashSize), 64));
  release(ks, table.hash);
  table.hashSize = 0;
  if (resize(ks, table.hash, size) != POOL_DONE) {
    release(ks, table.hash);
    return false;
  }
  table.hashSize = size;
  const View<int> slots = view(ks, table.hash);
  const View<Name> names = view(ks, table.names);
  std::fill_n(slots.data(), size, 0);
  for (int i = 1; i <= table.names.count; ++i) {
    int slot = hashText(trimmed(names[i]), size);
    while (slots[slot] != 0) slot = nextSlot(slot, size);
    slots[slot] = i;
  }
  return true;
}

template <class Accept>
int find(KSTTYPE& ks, const NameTable& table, std::string_view name, Accept accept) {
  // A name longer than WIDTH must be refused here, since storedName would cut it and could match
  // another entry.
  if (table.hashSize < 1 || name.size() > WIDTH) return 0;
  const Name key = storedName(name);
  const View<int> slots = view(ks, table.hash);
  const View<Name> names = view(ks, table.names);
  const auto fits = [&](int entry) {
    return accept(entry) && std::memcmp(names[entry].text, key.text, WIDTH) == 0;
  };
  // Both ways return the lowest accepted entry among equal names, because numbers enter the slots
  // in ascending order.
  if (!enabled(FastPath::NameHash)) {
    for (int entry = 1; entry <= table.names.count; ++entry)
      if (fits(entry)) return entry;
    return 0;
  }
  int slot = hashText(trimmed(key), table.hashSize);
  for (int entry; (entry = slots[slot]) != 0; slot = nextSlot(slot, table.hashSize))
    if (fits(entry)) return entry;
  return 0;
}

}  // namespace

int nextPrime(int n) {
  if (n <= 3) return n;
  for (n |= 1;; n += 2) {
    // Odd divisors up to the square root suffice: 25 passes 3 and falls to 5.
    int divisor = 3;
    while (n % divisor != 0 && n / divisor > divisor) divisor += 2;
    if (n % divisor != 0) return n;
  }
}

int hashText(std::string_view text, int size) {
  std::uint64_t h = 0;  // a number to the base 256, kept below 2^63 by an occasional remainder
  for (const char c : text.substr(0, text.find('\0'))) {
    h = h * 256 + static_cast<std::uint64_t>(std::int64_t{c});
    if (h >> 55 != 0) h %= static_cast<std::uint64_t>(size);
  }
  // The result runs from 1 to size. With size 67, "A" gives 65 * 256 % 67 + 1 = 25.
  return static_cast<int>(h * 256 % static_cast<std::uint64_t>(size)) + 1;
}

/// Members of one set lie close together in every position. Mixed well, they don't share their slots.
int hashIntegers(std::span<const int> values, int size) {
  std::uint64_t h = 0;
  for (const int value : values) {
    h = (h ^ static_cast<std::uint32_t>(value)) * 0x9E3779B97F4A7C15;
    h ^= h >> 32;
  }
  return static_cast<int>(h % static_cast<std::uint64_t>(size)) + 1;
}

Name storedName(std::string_view text) {
  Name name;
  std::memset(name.text, ' ', WIDTH);
  std::copy_n(text.data(), std::min(text.size(), WIDTH), name.text);
  return name;
}

std::string_view trimmed(const Name& name) {
  std::uint64_t blanks, last;  // most of a name, passed eight at a time
  std::memset(&blanks, ' ', sizeof blanks);
  std::size_t length = WIDTH;
  // Stepping by eight ends exactly at 0 because WIDTH must be a multiple of eight.
  for (; length > 0; length -= sizeof last) {
    std::memcpy(&last, name.text + length - sizeof last, sizeof last);
    if (last != blanks) break;
  }
  while (length > 0 && name.text[length - 1] == ' ') --length;
  return {name.text, length};
}

// The view points into the pool, so don't keep it across a call that may move blocks.
std::string_view nameAt(KSTTYPE& ks, const NameTable& table, int i) {
  return trimmed(at(ks, table.names, i));
}

bool addName(KSTTYPE& ks, NameTable& table, std::string_view name) {
  // Copied first: the name may itself lie in the pool, which the next two calls can rearrange.
  const Name stored = storedName(name);
  if (!reserve(ks, table.names, 1)) return false;
  // Keeps the slots less than half full, so that every probe meets a free one. With 67 slots, the
  // 34th name triggers the rebuild.
  if (2 * std::int64_t{table.names.count} + 1 >= table.hashSize && !rehash(ks, table)) return false;
  const int entry = ++table.names.count;
  at(ks, table.names, entry) = stored;
  const View<int> slots = view(ks, table.hash);
  int slot = hashText(trimmed(stored), table.hashSize);
  while (slots[slot] != 0) slot = nextSlot(slot, table.hashSize);
  slots[slot] = entry;
  return true;
}

int findName(KSTTYPE& ks, const NameTable& table, std::string_view name) {
  return find(ks, table, name, [](int) { return true; });
}

int findNameBetween(KSTTYPE& ks, const NameTable& table, std::string_view name, int low, int high) {
  return find(ks, table, name, [=](int entry) { return entry >= low && entry <= high; });
}

void release(KSTTYPE& ks, NameTable& table) {
  release(ks, table.names);
  release(ks, table.hash);
  table.hashSize = 0;
}

}  // namespace karst
