#include <omp.h>

#include <algorithm>
#include <array>
#include <memory>
#include <vector>

#include "engine/kernel/kernel.h"
#include "fast_paths/fast_paths.h"

// Generated rows, found by the name of their constraint and the members of the loops around it.

namespace karst {

/// Hash of the named rows. It lies outside the pool, so that a lookup moves no block.
struct RowInstances {
  std::vector<int> slots;  ///< a row, or 0
  int rows = 0;            ///< rows 1..rows are in it
};

namespace {

bool isInstance(KSTTYPE& ks, int row, int rowName, std::span<const int> members) {
  return at(ks, ks.rows.nameEntry, row) == rowName && std::ranges::equal(rowFrame(ks, row), members);
}

std::size_t homeSlot(int rowName, std::span<const int> members, std::size_t size) {
  std::array<int, MAX_DIMENSION + 1> key{rowName};
  std::ranges::copy(members, key.begin() + 1);
  return hashIntegers(std::span(key).first(members.size() + 1), static_cast<int>(size)) - 1;
}

/// Brings the hash up to date with the rows.
void hashRows(KSTTYPE& ks, RowInstances& known) {
  const int count = ks.rows.count;
  if (known.rows > count || 2 * static_cast<std::size_t>(count) >= known.slots.size()) {
    known.slots.assign(nextPrime(static_cast<int>(std::min<std::int64_t>(4LL * count, LARGEST_CAPACITY))), 0);
    known.rows = 0;
  }
  const View<int> names = view(ks, ks.rows.nameEntry);
  const std::size_t size = known.slots.size();
  while (known.rows < count) {
    const int row = ++known.rows;
    if (names[row] == 0) continue;
    std::size_t slot = homeSlot(names[row], rowFrame(ks, row), size);
    while (known.slots[slot] != 0) slot = (slot + 1) % size;
    known.slots[slot] = row;
  }
}

int findHashed(KSTTYPE& ks, const RowInstances& known, int rowName, std::span<const int> members) {
  if (known.rows == 0) return 0;
  const std::size_t size = known.slots.size();
  for (std::size_t slot = homeSlot(rowName, members, size); known.slots[slot] != 0;
       slot = (slot + 1) % size) {
    const int row = known.slots[slot];
    if (row <= ks.rows.count && isInstance(ks, row, rowName, members)) return row;
  }
  return 0;
}

}  // namespace

std::vector<int> rowsOfName(KSTTYPE& ks, int rowName) {
  std::vector<int> rows;
  if (ks.rows.count == 0) return rows;
  const View<int> names = view(ks, ks.rows.nameEntry);
  for (int row = 1; row <= ks.rows.count; ++row)
    if (names[row] == rowName) rows.push_back(row);
  return rows;
}

std::span<const int> rowFrame(KSTTYPE& ks, int row) {
  const View<int> start = view(ks, ks.rows.firstIndexValue);
  int first = start[row];
  int length = start[row + 1] - first;
  if (at(ks, ks.rows.nameEntry, row) > 0) {  // a named row's stretch starts with the sets of its members
    length /= 2;
    first += length;
  }
  return {view(ks, ks.rows.indexValues).data() + first - 1, static_cast<std::size_t>(length)};
}

std::span<const int> rowVariables(KSTTYPE& ks, int row) {
  const View<int> start = view(ks, ks.rows.firstColumn);
  return {view(ks, ks.rows.columns).data() + start[row] - 1,
          static_cast<std::size_t>(start[row + 1] - start[row])};
}

int findRowInstance(KSTTYPE& ks, int rowName, std::span<const int> members) {
  std::shared_ptr<RowInstances>& known = ks.objects->rowInstances;
  const bool alone = enabled(FastPath::RowHash) && !omp_in_parallel();
  if (alone && known == nullptr) known = std::make_shared<RowInstances>();
  if (alone && known->rows != ks.rows.count) hashRows(ks, *known);
  if (known != nullptr)
    if (const int row = findHashed(ks, *known, rowName, members)) return row;
  // Rows that the hash doesn't know: a new generation of as many rows, or rows that came while threads run.
  for (int row = 1; row <= ks.rows.count; ++row) {
    if (!isInstance(ks, row, rowName, members)) continue;
    if (alone) known = nullptr;
    return row;
  }
  return 0;
}

}  // namespace karst
