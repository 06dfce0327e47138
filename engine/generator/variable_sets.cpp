/*
 * Translates what the model declares about groups of variables, and about semicontinuous ones,
 * from slots into solver columns and loads it into the solver model. The loaders check the
 * declarations first and return 0, the number of a message whose details they put into ks.message,
 * or 191 when the solver call failed. loadVariableSets and loadSemicontinuous both rely on
 * columnOf, so the variables must have their final positions by then. releaseFixedMembers works on
 * the engine's own state alone and resets the status of marked members of the all-different sets.
 */
#include <cmath>

#include "engine/generator/generator.h"
#include "engine/generator/special_data.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/solver/solver.h"
#include "links/nimba/nimba.h"

// What the model declares about its variables beside bounds goes to the solver library once the rows are
// there.

namespace karst {
namespace {

enum SetType : int { SOS3 = 3, CARD = 4 };

/// The solver's column of a variable, from 0; -1 for one that has its value already.
int columnOf(KSTTYPE& ks, int slot) {
  // Positions count from 1 with the fixed variables in front. With 3 fixed ones, position 4 is
  // column 0, while position 2 gives -2 and is raised to -1. Results from explicitCount on are no
  // columns either.
  const int column = at(ks, ks.vars.positionOfSlot, slot) - ks.vars.fixedCount - 1;
  return column < ks.vars.explicitCount ? std::max(column, -1) : -1;
}

/// The members' columns, set after set; a set ends where the next one begins.
struct SetColumns {
  std::vector<int> start, column;
  int fixedMember = 0;  ///< place among the members of one that is no column; 0 = none

  // Sorts the members by set in passes over the lists, so members of one set needn't stand
  // together in the declarations; within a set they keep their order.
  SetColumns(KSTTYPE& ks, int sets, const GrowingBlock<int>& members, const GrowingBlock<int>& setOfMember)
      : start(sets + 1, 0), column(members.count) {
    const View<int> slots = view(ks, members), owners = view(ks, setOfMember);
    for (int k = 1; k <= members.count; ++k) ++start[owners[k]];
    // Turns sizes into starts: two sets of 2 and 3 members change start from 0, 2, 3 to 0, 2, 5.
    for (int set = 1; set <= sets; ++set) start[set] += start[set - 1];
    // A copy serves as the write positions, because start itself goes to the solver unchanged.
    std::vector<int> next(start.begin(), start.end() - 1);
    for (int k = 1; k <= members.count; ++k) {
      const int found = columnOf(ks, slots[k]);
      // Keeps the first such member only. Its -1 still lands in column, so a caller must look at
      // fixedMember before it passes the columns on.
      if (found < 0 && fixedMember == 0) fixedMember = k;
      column[next[owners[k] - 1]++] = found;
    }
  }
};

/// Every member of such a set may be 0, and one of an SOS3 set may be 1.
bool allowsZero(KSTTYPE& ks, int slot, int type) {
  const double lower = at(ks, ks.vars.lowerBound, slot), upper = at(ks, ks.vars.upperBound, slot);
  // A free variable is stored with lower bound 0 and minus infinity as its upper bound, which the
  // comparison below would reject.
  if (lower == 0 && upper == ks.run.minusInfinity) return true;  // a free variable
  // Bounds of 0 and 0.5 are enough for a CARD set but not for an SOS3 set.
  return lower <= 0 && upper >= (type == SOS3 ? 1 : 0);
}

int loadSets(KSTTYPE& ks) {
  const Declarations& d = ks.generated.declared;
  const int sets = d.setTypes.count;
  if (sets == 0) return 0;
  for (int set = 1; set <= sets; ++set) {
    // Only CARD sets need a limit; a negative one means that none was given.
    if (at(ks, d.setTypes, set) != CARD || at(ks, d.setLimits, set) >= 0) continue;
    ks.message.number1 = set;
    return msg::NoCardinality;
  }
  const SetColumns columns(ks, sets, d.setMembers, d.setOfMember);
  for (int k = 1; k <= d.setMembers.count; ++k) {
    const int set = at(ks, d.setOfMember, k), slot = at(ks, d.setMembers, k);
    // Set before both checks, so that either message can name the set and the variable.
    ks.message.number1 = set;
    ks.message.number2 = slot;
    if (k == columns.fixedMember) return msg::FixedInVariableSet;
    if (!allowsZero(ks, slot, at(ks, d.setTypes, set))) return msg::BadBoundsInVariableSet;
  }
  const View<int> types = view(ks, d.setTypes);
  // The solver takes the types as single characters, while the declarations keep them as integers.
  const std::vector<char> typeBytes(types.data(), types.data() + sets);
  const int code = NBloadSETSData(ks.objects->solverModel, sets, typeBytes.data(),
                                  view(ks, d.setLimits).data(), columns.start.data(), columns.column.data());
  return solverFailed(ks, code, "NBloadSetsData") ? 191 : 0;
}

/// Sets whose members take different whole numbers, from 1 on where the model doesn't say.
int loadDifferentSets(KSTTYPE& ks) {
  const Declarations& d = ks.generated.declared;
  const int sets = d.differentSets.names.count;
  if (d.differentMembers.count == 0) return 0;
  const SetColumns columns(ks, sets, d.differentMembers, d.setOfDifferent);
  if (columns.fixedMember != 0) {
    ks.message.number1 = at(ks, d.setOfDifferent, columns.fixedMember);
    ks.message.number2 = at(ks, d.differentMembers, columns.fixedMember);
    return msg::FixedInVariableSet;
  }
  std::vector<int> sizes(sets), lowest(sets), highest(sets);
  for (int s = 0; s < sets; ++s) {
    sizes[s] = columns.start[s + 1] - columns.start[s];
    lowest[s] = at(ks, d.differentLowest, s + 1);
    highest[s] = at(ks, d.differentHighest, s + 1);
    // LARGEST_CAPACITY as the lowest value marks a set without a stated range. Four members then
    // take the numbers 1 to 4, each once; a stated range goes to the solver as it is.
    if (lowest[s] != LARGEST_CAPACITY) continue;
    lowest[s] = 1;
    highest[s] = sizes[s];
  }
  const int code = NBloadALLDIFFData(ks.objects->solverModel, sets, sizes.data(), lowest.data(),
                                     highest.data(), columns.start.data(), columns.column.data());
  return solverFailed(ks, code, "NBloadAllDiffData") ? 191 : 0;
}

}  // namespace

int loadVariableSets(KSTTYPE& ks) {
  if (const int message = loadSets(ks)) return message;
  return loadDifferentSets(ks);
}

int loadSemicontinuous(KSTTYPE& ks) {
  Declarations& d = ks.generated.declared;
  std::vector<int> columns;
  std::vector<double> lower, upper;
  for (int k = 1; k <= d.semicontinuous.count; ++k) {
    const int slot = at(ks, d.semicontinuous, k);
    const double low = at(ks, d.semicontinuousLower, k), high = at(ks, d.semicontinuousUpper, k);
    if (const int column = columnOf(ks, slot); column >= 0) {
      columns.push_back(column);
      if (at(ks, ks.vars.isInteger, slot) == 0) ++ks.generated.integers;  // integer ones are counted already
      lower.push_back(low);
      upper.push_back(high);
      continue;
    }
    // A variable without a column can't be left to the solver, so its value is checked here. With
    // the range 10 to 20 and a margin of 0.001, 0 and 9.9995 pass, but 5 is reported.
    const double value = at(ks, ks.vars.variableValue, slot), margin = realOption(ks, opt::FLFTOL);
    if (std::abs(value) <= margin || (low - value <= margin && value - high <= margin)) continue;
    ks.message.number1 = slot;
    ks.message.real1 = value;
    ks.message.real2 = low;
    ks.message.real3 = high;
    return msg::FixedOutsideSemicontinuous;
  }
  // The vectors hold all that the solver needs, so the lists can go. The return above for a bad
  // value leaves them in place.
  release(ks, d.semicontinuous);
  release(ks, d.semicontinuousLower);
  release(ks, d.semicontinuousUpper);
  if (columns.empty()) return 0;
  const int count = static_cast<int>(columns.size());
  const int code =
      NBloadSemiContData(ks.objects->solverModel, count, columns.data(), lower.data(), upper.data());
  // These two codes stem from the model's own declarations and get messages of their own, ahead of
  // the general failure.
  if (code == NB_ERR_SEMICONT_DUPLICATE) return msg::SemicontinuousTwice;
  if (code == NB_ERR_SEMICONT_BOUND) return msg::BadSemicontinuousBounds;
  return solverFailed(ks, code, "NBloadSemicontData") ? 191 : 0;
}

void releaseFixedMembers(KSTTYPE& ks) {
  Declarations& d = ks.generated.declared;
  for (int k = 1; k <= d.differentMembers.count; ++k) {
    int& fixed = at(ks, d.differentFixed, k);
    if (fixed == 0) continue;
    const int slot = at(ks, d.differentMembers, k);
    // A fixing step of 0 makes the status VARIABLE_GIVEN, any other VARIABLE_FIXED. Clearing the
    // mark afterwards lets a repeated call pass over this member.
    at(ks, ks.vars.variableStatus, slot) =
        at(ks, ks.vars.fixingStep, slot) == 0 ? VARIABLE_GIVEN : VARIABLE_FIXED;
    fixed = 0;
  }
}

}  // namespace karst
