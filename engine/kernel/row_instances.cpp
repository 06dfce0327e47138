#include <omp.h>

#include <algorithm>

#include "engine/kernel/kernel.h"

// Generated rows by the name of their constraint and the members of the loops around it.

namespace karst {
namespace {

/// The row's members; its stretch of indexValues holds their sets first.
std::span<const int> membersOf(KSTTYPE& ks, int row) {
  const View<int> start = view(ks, ks.rows.ROWIXSTART);
  const int count = (start[row + 1] - start[row]) / 2;
  return {view(ks, ks.rows.indexValues).data() + start[row] - 1 + count, static_cast<std::size_t>(count)};
}

bool isInstance(KSTTYPE& ks, int row, int rowName, std::span<const int> members) {
  return at(ks, ks.rows.ROWNAMEIX, row) == rowName && std::ranges::equal(membersOf(ks, row), members);
}

int homeSlot(int rowName, std::span<const int> members, int size) {
  std::array<int, MAX_DIMENSION + 1> key{rowName};
  std::ranges::copy(members, key.begin() + 1);
  return INTHASH(std::span(key).first(members.size() + 1), size);
}

/// Brings the hash up to date with the rows. Without memory for it, lookups go through the rows one by one.
void hashRows(KSTTYPE& ks) {
  Rows& r = ks.rows;
  if (r.instanceRows > r.count || 2 * std::int64_t{r.count} >= r.instanceSlots) {
    r.instanceRows = r.instanceSlots = 0;
    release(ks, r.instances);
    const int size =
        NEXTPRIME(static_cast<int>(std::min<std::int64_t>(4 * std::int64_t{r.count}, LARGEST_CAPACITY)));
    if (resize(ks, r.instances, size) != POOL_DONE) return release(ks, r.instances);
    r.instanceSlots = size;
    std::fill_n(view(ks, r.instances).data(), size, 0);
  }
  const View<int> slots = view(ks, r.instances), names = view(ks, r.ROWNAMEIX);
  for (int row = r.instanceRows + 1; row <= r.count; ++row) {
    if (names[row] == 0) continue;
    int slot = homeSlot(names[row], membersOf(ks, row), r.instanceSlots);
    while (slots[slot] != 0) slot = slot < r.instanceSlots ? slot + 1 : 1;
    slots[slot] = row;
  }
  r.instanceRows = r.count;
}

int findHashed(KSTTYPE& ks, int rowName, std::span<const int> members) {
  const Rows& r = ks.rows;
  if (r.instanceRows == 0) return 0;
  const View<int> slots = view(ks, r.instances);
  int slot = homeSlot(rowName, members, r.instanceSlots);
  for (; slots[slot] != 0; slot = slot < r.instanceSlots ? slot + 1 : 1)
    if (slots[slot] <= r.count && isInstance(ks, slots[slot], rowName, members)) return slots[slot];
  return 0;
}

}  // namespace

int CYCFIND(KSTTYPE& ks, int rowName, std::span<const int> members) {
  Rows& r = ks.rows;
  if (r.instanceRows != r.count && !omp_in_parallel()) hashRows(ks);
  if (const int row = findHashed(ks, rowName, members)) return row;
  // Rows that the hash doesn't know: a new generation of as many rows, or rows that came while threads run.
  for (int row = 1; row <= r.count; ++row) {
    if (!isInstance(ks, row, rowName, members)) continue;
    if (!omp_in_parallel()) r.instanceRows = r.count + 1;  // hash anew
    return row;
  }
  return 0;
}

}  // namespace karst
