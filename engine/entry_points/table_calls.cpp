/*
 * Each exported call resolves the state through of, lets the engine compute into local vectors or
 * strings, and then writes the results to the host's pointers. Tables of unknown size go out
 * through fill as pool blocks with a handle and a status, while head lines go through copyLines
 * into an array the host supplies. EXPORTX works the other way and unpacks the host's joined names
 * into engine objects.
 */
#include <cstring>

#include "engine/entry_points/arguments.h"
#include "engine/host_view/host_view.h"
#include "engine/kernel/kernel.h"
#include "engine/reports/matrix_order.h"
#include "engine/reports/reports.h"

// The exported names that give a host tables: they come in blocks of the memory pool, which the host
// releases.

using karst::given, karst::KSTTYPE, karst::of;

namespace {

/// Hands out a new block with these elements; a pool status.
template <class T>
int fill(KSTTYPE& ks, int* handle, std::span<const T> elements) {
  karst::Block<T> block{};
  // At least one element is asked for, so an empty table doesn't request a block of size zero. The
  // handle is passed on whatever the status, but the elements are copied only after POOL_DONE.
  const int status = karst::resizeInPool(ks, block, std::max<std::int64_t>(std::ssize(elements), 1));
  *handle = block.handle;
  if (status == karst::POOL_DONE) std::ranges::copy(elements, karst::view(ks, block).data());
  return status;
}
int fill(KSTTYPE& ks, int* handle, const std::vector<int>& elements) {
  return fill<int>(ks, handle, elements);
}

// On entry count is the room in lines, on return the number copied. With 5 head lines and a count
// of 3, the first 3 are copied and count stays 3; a negative count is taken as 0 and nothing is
// written.
void copyLines(const std::vector<int>& headLines, int* count, int* lines) {
  *count = static_cast<int>(std::min<std::size_t>(headLines.size(), std::max(*count, 0)));
  std::copy_n(headLines.begin(), *count, lines);
}

}  // namespace

void GETNOPT(KarstPool*, KarstState* state, const int* kind, int* text, int* ends, int* count, int* longest,
             int* status) {
  constexpr int columns = 1;
  KSTTYPE& ks = of(state);
  *text = *ends = 0;
  // A kind of 1 asks for column names, any other value for row names.
  const std::vector<std::string> names =
      *kind == columns ? karst::matrixColumnNames(ks) : karst::matrixRowNames(ks);
  std::string all;
  std::vector<int> nameEnds;
  *longest = 0;
  // The names are joined without separators, so ends is what splits them again: AB and C give the
  // text ABC, the ends 2 and 3, and a longest of 2.
  for (const std::string& name : names) {
    all += name;
    nameEnds.push_back(static_cast<int>(all.size()));
    *longest = std::max(*longest, static_cast<int>(name.size()));
  }
  *count = static_cast<int>(names.size());
  *status = fill(ks, ends, nameEnds);
  if (*status == 0) *status = fill<char>(ks, text, all);
}

void GETPERM(KarstPool*, KarstState* state, const int* mode, const int* blocks, int* found, int* columnOrder,
             int* rowOrder, int* columnPositions, int* rowPositions, int* status) {
  constexpr int noMemory = 1;
  KSTTYPE& ks = of(state);
  *columnOrder = *rowOrder = *columnPositions = *rowPositions = 0;
  karst::MatrixPermutation order;
  *status =
      static_cast<int>(karst::permuteMatrix(ks, static_cast<karst::MatrixOrder>(*mode), *blocks, order));
  *found = order.blocks;
  // The first block that fails ends the chain, and a failed permutation hands out none; found is
  // set either way.
  if (*status == 0 &&
      (fill(ks, columnOrder, order.columnOrder) != 0 || fill(ks, rowOrder, order.rowOrder) != 0 ||
       fill(ks, columnPositions, order.columnPositions) != 0 ||
       fill(ks, rowPositions, order.rowPositions) != 0))
    *status = noMemory;
}

int BUILDLISTTABLE(KarstPool*, KarstState* state, const int* mode, const char* name, int, int* cellKinds,
                   int* cellReferences, int* text, int* numbers, int* heads, int* headStarts, int* rows,
                   int* columns, int* characters, int* values) {
  KSTTYPE& ks = of(state);
  int* const handles[] = {cellKinds, cellReferences, text, numbers, heads, headStarts};
  *characters = *values = 0;
  // Cleared before anything can fail, so fail releases only 0 or handles from this call, whatever
  // the host left in them.
  for (int* const handle : handles) *handle = 0;
  const auto fail = [&] {
    for (int* const handle : handles) karst::releaseBlock(ks, *handle);
    return karst::logical(false);
  };
  karst::ListTable table;
  if (!karst::BUILDLISTTABLE(ks, *mode, given(name), table)) return fail();
  if (fill(ks, cellKinds, table.cellKinds) != 0 || fill(ks, cellReferences, table.cellReferences) != 0 ||
      fill<char>(ks, text, table.text) != 0 || fill<double>(ks, numbers, table.numbers) != 0 ||
      fill<char>(ks, heads, table.heads) != 0 || fill(ks, headStarts, table.headStarts) != 0) {
    karst::showMessage(ks, karst::msg::GeneratorOutOfMemory);
    return fail();
  }
  *rows = table.rows;
  *columns = table.columns;
  *characters = static_cast<int>(table.text.size());
  *values = static_cast<int>(table.numbers.size());
  return karst::logical(true);
}

int SETLISTREPORT(KarstPool*, KarstState* state, const int* mode, const int*, int* headLines, int* count,
                  const char* name, int) {
  std::vector<int> lines;
  const bool done = karst::SETLISTREPORT(of(state), *mode, given(name), lines);
  copyLines(lines, count, headLines);
  return karst::logical(done);
}
void ATTRTABLEREPORT(KarstPool*, KarstState* state, const char* name, int, int* count, int* headLines) {
  std::vector<int> lines;
  karst::ATTRTABLEREPORT(of(state), given(name), lines);
  copyLines(lines, count, headLines);
}
void SETTABLEREPORT(KarstPool*, KarstState* state, const char* name, int, int* count, int* headLines) {
  std::vector<int> lines;
  karst::SETTABLEREPORT(of(state), given(name), lines);
  copyLines(lines, count, headLines);
}

void EXPORTX(KarstPool*, KarstState* state, const char* workbook, int, const int* objectCount,
             const char* names, int, const int* rangeCount, const char* ranges, int, const int* nameEnds,
             const int* rangeEnds, const int* kinds, const int* report, const int* indices, int* status) {
  // When indices isn't null, it is passed on as a span of MAX_DIMENSION entries, so the host's
  // array must be that long.
  constexpr int longestPath = 800, mostIndices = karst::MAX_DIMENSION;
  // Cuts name k out of the joined text, where ends[k] is the offset just past it. With ends 3 and
  // 5, name 1 starts at 3 and has length 2.
  const auto packed = [](const char* text, const int* ends, int k) {
    const int start = k == 0 ? 0 : ends[k - 1];
    return karst::textOf(text == nullptr ? text : text + start, ends[k] - start);
  };
  std::vector<karst::ExportedObject> objects;
  for (int k = 0; k < *objectCount; ++k) objects.push_back({packed(names, nameEnds, k), kinds[k]});
  std::vector<std::string> rangeNames;
  for (int k = 0; k < *rangeCount; ++k) rangeNames.push_back(packed(ranges, rangeEnds, k));
  std::optional<karst::SolveFigure> figure;
  // A negative count is a SolveFigure code instead of a number of objects; the loop above has then
  // added none.
  if (*objectCount < 0) figure = static_cast<karst::SolveFigure>(*objectCount);
  const std::string path = karst::textOf(workbook, longestPath);
  *status = karst::exportToWorkbook(of(state), path, objects, figure, rangeNames,
                                    {indices, indices == nullptr ? 0U : mostIndices}, karst::isTrue(report));
}
