/*
 * Holds helpers that record what the compiler learns about sets: which ones a model part uses, the
 * index sets of rows, and the members of sets given by number or as a range. Member names pass
 * through addMemberName, which opens a set with its first member. The functions share the tables
 * in the engine's state and report lack of memory by their result, in a form that differs from one
 * to the next.
 */
#include <cmath>
#include <string>

#include "engine/compiler/compiler.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/member_range.h"
#include "engine/kernel/option.h"

// Small tables that the compiler fills beside the instruction words.

namespace karst {

bool markSetUse(KSTTYPE& ks, bool inSubmodel, int set) {
  CompilerLists& lists = ks.compiler;
  // Part 1 is the main model, and the newest submodel has the last part: with two submodels that
  // is 3.
  const int part = inSubmodel ? lists.submodels.names.count + 1 : 1;
  if (lists.setUse.handle == 0) {
    if (resize(ks, lists.setUse, part) > 0 || resize(ks, lists.setUseSize, part) > 0) return false;
    for (std::int64_t i = 1; i <= view(ks, lists.setUse).size(); ++i)
      at(ks, lists.setUse, i) = at(ks, lists.setUseSize, i) = 0;
  }
  // The flags grow to the present number of sets. With 3 flags, 6 sets and set 5, flags 4 to 6 are
  // cleared and then flag 5 is set; the first three keep their values.
  if (at(ks, lists.setUseSize, part) < set) {
    Block<int> flags{at(ks, lists.setUse, part)};
    const int sets = ks.sets.setNames.names.count;
    if (resize(ks, flags, sets) > 0) return false;
    // The handle has to be stored again, since `flags` is only a local copy of it.
    at(ks, lists.setUse, part) = flags.handle;
    for (int i = at(ks, lists.setUseSize, part) + 1; i <= sets; ++i) at(ks, flags, i) = 0;
    at(ks, lists.setUseSize, part) = sets;
  }
  at(ks, Block<int>{at(ks, lists.setUse, part)}, set) = 1;
  return true;
}

// A set without index sets adds itself, another one the sets of its positions: a set over two
// others adds two entries. The result is the number added, or -1 when memory runs out; entries
// added before that stay in the list.
int addRowIndexSets(KSTTYPE& ks, std::span<const int> sets) {
  GrowingBlock<int>& list = ks.compiler.rowIndexSets;
  const int before = list.count;
  for (const int set : sets) {
    const int first = at(ks, ks.sets.firstIndexSet, set), end = at(ks, ks.sets.firstIndexSet, set + 1);
    bool added = first < end || append(ks, list, set);
    for (int i = first; i < end; ++i) added = added && append(ks, list, at(ks, ks.sets.positionSets, i));
    if (!added) return -1;
  }
  return list.count - before;
}

bool addMemberName(KSTTYPE& ks, int set, std::string_view name) {
  NameTable& names = ks.sets.primitiveMembers;
  if (!addName(ks, names, name)) return false;
  if (at(ks, ks.sets.memberTotal, set)++ > 0) return true;
  // The name just added is the last in the common table, so its number is the count. Only this
  // first place and the total are kept, so the members of a set have to be added in one go.
  at(ks, ks.sets.firstMemberName, set) = names.names.count;
  openEmptySet(ks, set);
  return true;
}

int defineNumberedSet(KSTTYPE& ks, int set, int n) {
  for (int i = 1; i <= n; ++i)
    if (!addMemberName(ks, set, std::to_string(i))) return 1;
  return buildSet(ks, set) > 0 ? 1 : 0;
}

int addMemberRange(KSTTYPE& ks, int set, std::string_view first, std::string_view last) {
  constexpr std::string_view digits = "0123456789";
  const int listed = memberCount(ks, set);
  if (!isPrimitive(ks, set) || (first.empty() && listed == 0)) return msg::BadRange;
  // Without a first name the range continues from the last member listed.
  const std::string from = first.empty() ? nameOfMember(ks, set, listed) : std::string(first);
  std::string to(last);
  if (from == "1") {
    // The end may be a scalar variable whose value is given as data, or asked for now.
    int variable, count;
    if (findSymbol(ks, last, variable) == Symbol::Variable) {
      const int status = at(ks, ks.vars.variableStatus, variable);
      // The value is asked for only if the status says so; a given one is used as it is.
      const bool known = status == VARIABLE_GIVEN || (status == VARIABLE_ASKED && ASKVARVALUE(ks, variable));
      if (known && isWholeNumber(at(ks, ks.vars.variableValue, variable), count)) to = std::to_string(count);
    }
    // A range from 1 needs an end made of digits that isn't zero.
    if (to.find_first_not_of(digits) != to.npos || to.find_first_not_of('0') == to.npos)
      return msg::SyntaxError;
  } else if (from.find_first_not_of(digits) == from.npos) {
    return msg::BadRange;
  }
  const MemberRange range(from, to);
  if (range.count() == 0) return msg::BadRange;

  // A range that continues the list skips its first name, which the set already has.
  for (int i = first.empty() ? 2 : 1; i <= range.count(); ++i)
    if (!addMemberName(ks, set, range.name(i))) return msg::OutOfMemory;
  // True only if the set has no members besides the range: with 1 listed and the range going on to
  // 5, four are added and both counts are 5.
  if (memberCount(ks, set) == range.count()) at(ks, ks.sets.denseMark, set) = MADE_FROM_RANGE;
  return 0;
}

bool isWholeNumber(double x, int& i) {
  constexpr double tolerance = 1e-8;
  // Written as a negation so that NaN is refused too; it must come before the conversion to int,
  // which is undefined for values that don't fit.
  if (!(std::abs(x) <= LARGEST_CAPACITY)) return false;
  i = static_cast<int>(x);
  return std::abs(i - x) <= tolerance;
}

void setModelSyntax(KSTTYPE& ks, int syntax) {
  ks.model.rowSyntax = syntax;
  // The options are preset only at the first switch to this syntax, so values set later in the run
  // survive.
  if (syntax != 1 || ks.run.rowSyntaxOnce != 0) return;
  ks.run.rowSyntaxOnce = 1;
  integerOption(ks, opt::TERSEO) = 0;
  integerOption(ks, opt::DUALCO) = 2;
}

}  // namespace karst
