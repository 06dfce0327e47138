/*
 * Finds variables that equations of the model determine by themselves, so that they and their rows
 * needn't reach the solver. `reduce` pairs equations with variables by a matching, sorts the pairs
 * so that a row comes after those whose variables it needs, and has `solve` find the values one
 * after another. The pairs solved are kept in step in `rows_` and `slots_`, which a new call of
 * `reduce` clears. `finalOrders` uses the two lists of the last call to put the fixed rows and
 * variables at the front of the model's orders.
 */
#include <algorithm>

#include "engine/executor/executor.h"
#include "engine/generator/generator.h"
#include "engine/generator/row_shape.h"
#include "engine/generator/special_data.h"
#include "engine/generator/structure.h"
#include "engine/generator/transversal.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/kernel/status_items.h"

namespace karst {

namespace {

/// Those with one variable first, then the others, each in row order.
std::vector<int> equationsOf(KSTTYPE& ks) {
  // Rows with a count of 0 or less are left out. Counts of 2, 1, 0, 1 for rows 1 to 4 give the
  // list 2, 4, 1.
  std::vector<int> equations;
  const View<int> variableCount = view(ks, ks.rows.rowVariableCount);
  for (const bool single : {true, false})
    for (int row = 1; row <= ks.rows.count; ++row)
      if (variableCount[row] > 0 && (variableCount[row] == 1) == single) equations.push_back(row);
  return equations;
}

/// Variables, in their order, and for each the row that may fix it.
struct Pairs {
  std::vector<int> slots, rows;
};

/// The pairs in topological order, as far as there is one: each comes after those that it needs.
std::vector<int> orderOf(KSTTYPE& ks, const Pairs& pairs) {
  // Pair p needs the pairs at `needed[begin[p]]` up to, but without, `needed[begin[p + 1]]`. Its
  // own variable stands in its row too, so p is among them. With slot 1 from row {1} and slot 2
  // from row {1, 2}, `needed` is 0, 0, 1 and `begin` is 0, 1, 3.
  std::vector<int> pairOf(ks.vars.capacity + 1, -1), begin{0}, needed;
  for (std::size_t p = 0; p < pairs.slots.size(); ++p) pairOf[pairs.slots[p]] = static_cast<int>(p);
  for (const int row : pairs.rows) {
    for (const int slot : rowVariables(ks, row))
      if (pairOf[slot] >= 0) needed.push_back(pairOf[slot]);
    begin.push_back(static_cast<int>(needed.size()));
  }
  return topologicalOrder(begin, needed);
}

void listPairs(KSTTYPE& ks, const Pairs& pairs) {
  writeLine(ks, "NO. OF VARS ASSIGNED IN TRNREC: " + std::to_string(pairs.slots.size()));
  writeBlank(ks);
  writeLine(ks, "TRNREC ASSIGNMENTS:");
  for (std::size_t p = 0; p < pairs.slots.size(); ++p)
    writeLine(ks, "    VARIABLE: " + nameOfVariable(ks, pairs.slots[p]) +
                      " ASSIGNED TO ROW: " + nameOfRow(ks, pairs.rows[p]));
}

}  // namespace

/// What must stay a column of the solver's model: members of @POSD matrices and @ALLDIFF sets.
void FixedVariables::markKept() {
  // Indexed by slot, which counts from 1. The marks are made anew in each pass, before the
  // matching asks `eligible` for them.
  kept_.assign(ks_.vars.capacity + 1, 0);
  const GrowingBlock<int>& matrices = ks_.compiler.posdAttributes;
  if (matrices.count > 0) trace(ks_, 1, "CREATING POSD VAR INDICATOR ARRAY...");
  for (int k = 1; k <= matrices.count; ++k) {
    for (const int slot : matrixElements(ks_, at(ks_, matrices, k))) {
      kept_[slot] = 1;
      if (ks_.io.traceLevel >= 1)
        writeLine(ks_,
                  " MARKING VARIABLE AS POSD: " + std::to_string(slot) + "   " + nameOfVariable(ks_, slot));
    }
  }
  const GrowingBlock<int>& different = ks_.generated.declared.differentMembers;
  if (different.count > 0) trace(ks_, 1, "CREATING ALLDIFF VAR INDICATOR ARRAY...");
  for (int k = 1; k <= different.count; ++k) kept_[at(ks_, different, k)] = 1;
}

// Decides whether the matching may pair the row with the variable. A row with several variables
// passes without `determines`, since `reduce` asks that later, when the others have their values.
// A row with one variable must pass it here, because `reduce` doesn't test it again.
bool FixedVariables::eligible(int row, int slot) {
  if (ks_.stochastic.stageCount >= 0 && at(ks_, ks_.vars.variableStage, slot) < 0) return false;  // random
  if (kept_[slot] != 0) return false;
  if (linearOnly_ && !isLinearIn(ks_, row, slot)) return false;
  return rowVariables(ks_, row).size() > 1 || determines(row, slot);
}

/// Whether a row leaves its variable one value, all others being known. What earlier passes have fixed stays
/// so: rows were built on it.
bool FixedVariables::determines(int row, int slot) {
  // `solve` sets this status, and `Generation::resetVariables` takes it back when the next
  // generation begins.
  return at(ks_, ks_.vars.variableStatus, slot) == VARIABLE_FIXED || isMonotoneIn(ks_, row, slot);
}

bool FixedVariables::reduce(int pass) {
  rows_.clear();
  slots_.clear();
  const int subout = integerOption(ks_, opt::SUBOUT);
  // With SUBOUT at 2, a variable must be linear in its row if GLOBAL is 1 or more or MULTIS is 2
  // or more; with 3 it must be so whatever these two are.
  linearOnly_ =
      subout == 3 ||
      (subout == 2 && (integerOption(ks_, opt::GLOBAL) >= 1 || integerOption(ks_, opt::MULTIS) >= 2));

  const std::vector<int> equations = equationsOf(ks_);
  if (equations.empty()) return true;
  trace(ks_, 1, "MODEL HAS EQUALITIES, SOLVE FOR FIXED VARS...");
  trace(ks_, 1, "PERMUTING ROWS, SNG 1ST, EQ 2ND, THEN INEQS...");
  markKept();

  // The equations' variables one row after another. From here to the matching, an equation goes by
  // its index in `equations`, from 0, and not by its row number.
  std::vector<int> columns, start, length;
  for (const int row : equations) {
    const std::span<const int> own = rowVariables(ks_, row);
    start.push_back(static_cast<int>(columns.size()));
    length.push_back(static_cast<int>(own.size()));
    columns.insert(columns.end(), own.begin(), own.end());
  }
  trace(ks_, 1, "CALL TRNREC TO ASSIGN VARS TO ROWS...");
  int interrupt = 0;
  const std::vector<int> equationOf = maximumMatching(
      {columns, start, length}, ks_.vars.capacity + 1,
      [&](int e, int slot) { return eligible(equations[e], slot); },
      [&] {
        // A true result stops the matching. The code is kept outside of the callback, as the
        // message is chosen from it afterwards and the unfinished matching is dropped.
        runHostEvents(ks_);
        interrupt = interruptCode(ks_);
        return interrupt != 0;
      });
  if (interrupt != 0) {
    result_.message = interruptMessage(interrupt);
    return false;
  }

  Pairs pairs;
  // `equationOf` is indexed by slot and negative where no equation was found, so the pairs come in
  // slot order.
  for (std::size_t slot = 1; slot < equationOf.size(); ++slot) {
    if (equationOf[slot] < 0) continue;
    pairs.slots.push_back(static_cast<int>(slot));
    pairs.rows.push_back(equations[equationOf[slot]]);
  }
  if (ks_.io.traceLevel >= 1) listPairs(ks_, pairs);

  trace(ks_, 1, "CALLING TRIANGULARIZATION ROUTINES...");
  // Begins empty in every pass: a variable that an earlier pass fixed must be solved again here
  // before another row may rely on it.
  std::vector<char> fixed(equationOf.size(), 0);
  for (const int pair : orderOf(ks_, pairs)) {
    const int slot = pairs.slots[pair], row = pairs.rows[pair];
    // The row is solved only if this pass has fixed its other variables. A variable without a
    // pair, such as a member of an @ALLDIFF set, thus holds back the rows that need it, and they
    // stay in the model.
    const std::span<const int> own = rowVariables(ks_, row);
    if (!std::all_of(own.begin(), own.end(), [&](int other) { return other == slot || fixed[other] != 0; }))
      continue;
    if (own.size() > 1 && !determines(row, slot)) continue;
    if (!solve(row, slot, pass)) return false;
    fixed[slot] = 1;
    slots_.push_back(slot);
    rows_.push_back(row);
  }
  const int count = static_cast<int>(slots_.size());
  trace(ks_, 2, " NO. OF FIXED VARS FOUND:" + integerField(count, 6));
  // A fixed variable takes its row along, so both counts fall alike: 10 variables and 6 rows with
  // 2 fixed show 8 and 4.
  showStatusItem(ks_, -item::Variables, ks_.vars.totalCount - count);
  showStatusItem(ks_, -item::Constraints, ks_.rows.count - count);
  if (ks_.io.traceLevel >= 1) listValues();
  return true;
}

/// For the trace: every variable with its value; F = fixed by an equation, P = given.
void FixedVariables::listValues() {
  writeBlank(ks_);
  writeLine(ks_, " VARIABLE VALUES:");
  for (int slot = 1; slot <= ks_.vars.totalCount; ++slot) {
    const int status = at(ks_, ks_.vars.variableStatus, slot);
    std::string name = nameOfVariable(ks_, slot);
    // Longer names are cut, so that the columns of the list stay aligned.
    name.resize(20, ' ');
    writeLine(ks_, std::string("    ") +
                       (status == VARIABLE_FIXED  ? 'F'
                        : status > VARIABLE_FIXED ? 'P'
                                                  : ' ') +
                       integerField(slot, 7) + ".   " + name + "   " +
                       generalField(at(ks_, ks_.vars.variableValue, slot), 20, 8) +
                       integerField(at(ks_, ks_.vars.fixingStep, slot), 20));
  }
}

bool FixedVariables::solve(int row, int slot, int pass) {
  const EquationResult result = solveEquation(ks_, row, slot);
  if (!result.solved) {
    // For the message: the row, the variable, whether the row was undefined where the search
    // began, and whether `real1` holds a refused fractional root. `Generation::analyze` reads
    // `number3` again.
    ks_.message.number1 = row;
    ks_.message.number2 = slot;
    ks_.message.number3 = result.undefined ? 1 : 0;
    ks_.message.number4 = result.fraction.has_value() ? 1 : 0;
    ks_.message.real1 = result.fraction.value_or(0);
    result_.message = msg::RootNotFound;
    return false;
  }
  int& source = at(ks_, ks_.vars.fixingStep, slot);
  // Keeps the first pass that fixed the variable. From LARGEST_CAPACITY, pass 2 gives 2, and pass
  // 3 leaves it at 2.
  source = std::min(source, pass);
  at(ks_, ks_.vars.variableStatus, slot) = VARIABLE_FIXED;
  if (ks_.stochastic.stageCount >= 0) {
    // A fixed variable belongs to no stage. Being above 0, the value also keeps it from counting
    // as random.
    at(ks_, ks_.vars.variableStage, slot) = LARGEST_CAPACITY;
    at(ks_, ks_.vars.variableStageSource, slot) = 0;
  }
  const int interrupt = interruptCode(ks_);
  if (interrupt != 0) result_.message = interruptMessage(interrupt);
  return interrupt == 0;
}

void FixedVariables::finalOrders() {
  // The positions that `first` leaves open go to the rest in number order.
  const auto order = [&](Block<int> positionToItem, Block<int> itemToPosition, const std::vector<int>& first,
                         int count) {
    // Both views count from 1, and `data()` is the address of item 1. With 4 items and `first` =
    // 3, 1, `forward` becomes 3, 1, 2, 4 and `back` becomes 2, 3, 1, 4.
    const View<int> forward = view(ks_, positionToItem), back = view(ks_, itemToPosition);
    // A 0 means that the item has no position yet; the second loop relies on it.
    std::fill_n(back.data(), count, 0);
    int position = 0;
    for (const int item : first) {
      forward[++position] = item;
      back[item] = position;
    }
    for (int item = 1; item <= count; ++item) {
      if (back[item] != 0) continue;
      forward[++position] = item;
      back[item] = position;
    }
  };
  // `rows_` and `slots_` run in step, so the row at a fixed position is the one that determines
  // the variable at the same position.
  order(ks_.rows.rowAtPosition, ks_.rows.positionOfRow, rows_, ks_.rows.count);
  order(ks_.vars.slotAtPosition, ks_.vars.positionOfSlot, slots_, ks_.vars.totalCount);
  ks_.vars.fixedCount = static_cast<int>(slots_.size());
  if (ks_.stochastic.stageCount < 0) return;

  // Random variables stand behind the others.
  const View<int> forward = view(ks_, ks_.vars.slotAtPosition), back = view(ks_, ks_.vars.positionOfSlot);
  const View<int> stage = view(ks_, ks_.vars.variableStage), status = view(ks_, ks_.vars.variableStatus);
  int* const from = forward.data() + ks_.vars.fixedCount;
  int* const to = forward.data() + ks_.vars.totalCount;
  // The partition is stable, so both groups keep their number order.
  int* const random = std::stable_partition(from, to, [&](int slot) {
    return stage[slot] >= 0 || status[slot] > VARIABLE_FIXED;  // the model may give a random variable a value
  });
  ks_.stochastic.randomCount = static_cast<int>(to - random);
  // The partition moved entries of `forward` alone, so their positions must be written again.
  for (int position = ks_.vars.fixedCount + 1; position <= ks_.vars.totalCount; ++position)
    back[forward[position]] = position;
}

}  // namespace karst
