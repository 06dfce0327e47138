/*
 * Gives hosts numbered access to the engine's state. The list in state_items.def is included
 * several times, each time under another macro, and so fills the switches for integer words, real
 * words and computed figures. integerItem tries the stored words first and then the computed
 * items, whereas setItem reaches stored words and two special items only. The loaded matrix is
 * copied into shared blocks on demand, once for each matrix the blocks are kept for.
 */
#include <algorithm>

#include "engine/compiler/compiler.h"
#include "engine/host_view/host_view.h"
#include "engine/host_view/state_item.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/solver/loaded_matrix.h"

namespace karst {

namespace {

// Starts count from 1, and the entry after the last line marks the end. Lines of 5 and 3
// characters start at 1 and 6, that entry holds 9, and the length is 8. A hidden model reports 0.
int textLength(KSTTYPE& ks) {
  return ks.model.lineCount < 1 || ks.model.hidden != 0
             ? 0
             : at(ks, ks.model.lineStart, ks.model.lineCount + 1) - 1;
}

/// Pool word where a block begins.
int wordOf(const KSTTYPE& ks, int handle) {
  // Handles count from 1, and 0 stands for no block.
  return handle > 0 ? ks.blocks.start[handle - 1] : 0;
}

bool maximizes(KSTTYPE& ks) {
  const int objective = ks.rows.objectiveRow;
  // Without an objective row the first test ends it, so row 0 is never looked up.
  return objective != 0 && at(ks, ks.rows.rowRelation, objective) == static_cast<int>(Relation::Maximize);
}

int matrixEntries(const KSTTYPE& ks) {
  const LoadedMatrix* const matrix = ks.objects->matrix.get();
  int entries = 0;
  // The null test in the condition makes a missing matrix count as 0 entries.
  for (int column = 0; matrix != nullptr && column < matrix->columns; ++column)
    matrix->visitColumn(column, [&](int, double, bool) { ++entries; });
  return entries;
}

/// Puts the matrix where hosts can read it; the handles stay 0 without a matrix or memory,
/// and for a hidden model.
const GeneratedModel& sharedMatrix(KSTTYPE& ks) {
  GeneratedModel& g = ks.generated;
  const LoadedMatrix* const matrix = ks.objects->matrix.get();
  // A handle in sharedStarts shows that the copy exists already, so later calls return it as it
  // is.
  if (matrix == nullptr || g.sharedStarts.handle != 0 || ks.model.hidden != 0) return g;
  const int entries = matrixEntries(ks);
  // Room for at least one entry gives even an empty matrix blocks of its own.
  if (resizeInPool(ks, g.sharedCoefficients, std::max(entries, 1)) != POOL_DONE ||
      resizeInPool(ks, g.sharedRows, std::max(entries, 1)) != POOL_DONE ||
      resizeInPool(ks, g.sharedStarts, matrix->columns + 1) != POOL_DONE) {
    // Gives back whatever was obtained, so the handles are 0 again and a later call can retry.
    release(ks, g.sharedCoefficients);
    release(ks, g.sharedRows);
    release(ks, g.sharedStarts);
    return g;
  }
  const View<double> coefficients = view(ks, g.sharedCoefficients);
  const View<int> rows = view(ks, g.sharedRows), starts = view(ks, g.sharedStarts);
  // Positions count from 1: the entries of column k run from starts[k] to starts[k + 1] - 1, and
  // the last start is one more than the number of entries.
  int next = 1;
  for (int column = 0; column < matrix->columns; ++column) {
    starts[column + 1] = next;
    matrix->visitColumn(column, [&](int row, double coefficient, bool nonlinear) {
      // Row -1 becomes 1 and row 0 becomes 2. No row is then 0, which couldn't carry the minus
      // sign that marks a nonlinear entry.
      const int matrixRow = row + 2;
      coefficients[next] = row < 0 ? matrix->sense * coefficient : coefficient;
      rows[next++] = nonlinear ? -matrixRow : matrixRow;
    });
  }
  starts[matrix->columns + 1] = next;
  return g;
}

/// The stored word of an item; null when it has none.
int* integerWord(KSTTYPE& ks, int number) {
  // StateItem has int as its fixed underlying type, so any number may be cast; one without a case
  // ends in the default.
  switch (static_cast<StateItem>(number)) {
#define WORD(name, number, word) \
  case StateItem::name:          \
    return &(word);
#include "engine/host_view/state_items.def"
    default:
      return nullptr;
  }
}

double* realWord(KSTTYPE& ks, int number) {
  switch (static_cast<StateItem>(number)) {
#define REAL(name, number, word) \
  case StateItem::name:          \
    return &(word);
#include "engine/host_view/state_items.def"
    default:
      return nullptr;
  }
}

}  // namespace

std::optional<int> integerItem(KSTTYPE& ks, int number) {
  if (const int* const word = integerWord(ks, number)) return *word;
  // The FIGURE expressions are expanded inside this function, so they can use `matrix`, which may
  // be null.
  const LoadedMatrix* const matrix = ks.objects->matrix.get();
  switch (static_cast<StateItem>(number)) {
    case StateItem::RowSyntax:
      return ks.model.rowSyntax;
    case StateItem::Busy:
      // Hosts read 1 for busy, although setItem stores -1.
      return ks.run.busy != 0;
#define FIGURE(name, number, value) \
  case StateItem::name:             \
    return value;
#include "engine/host_view/state_items.def"
    default:
      return std::nullopt;
  }
}

std::optional<double> realItem(KSTTYPE& ks, int number) {
  const double* const word = realWord(ks, number);
  return word == nullptr ? std::nullopt : std::optional(*word);
}

void setItem(KSTTYPE& ks, int number, int integer, double real) {
  const auto item = static_cast<StateItem>(number);
  // The syntax is changed through setModelSyntax rather than by writing a word, and nothing else
  // applies to it.
  if (item == StateItem::RowSyntax) return setModelSyntax(ks, integer);
  if (item == StateItem::Busy) ks.run.busy = integer == 0 ? 0 : -1;
  if (item == StateItem::TraceLevel && ks.model.hidden != 0) return;  // a trace lists the model
  const Option& width = option(opt::LINLEN);
  // Only the line length is held within the limits of its option; other integers are stored as
  // given. A number without a word of either type changes nothing here.
  if (int* const word = integerWord(ks, number))
    *word =
        item == StateItem::LINLEN ? std::clamp(integer, width.integerMinimum, width.integerMaximum) : integer;
  if (double* const word = realWord(ks, number)) *word = real;
}

}  // namespace karst
