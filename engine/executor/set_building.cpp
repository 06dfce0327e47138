/*
 * Fills derived sets with members and takes them away again. buildSet keeps a stack of waiting
 * sets until the parents of one are built; complete then calls generate, which either marks the
 * set dense, with a member count alone, or has collect store the tuples that Combinations yields
 * and satisfies accepts. The state they share is membersFinal, where 1 or more means that the
 * members can be used. emptyDependentSets and openEmptySet go the other way and reopen sets
 * together with sets derived from them. A failed build is shown as a message and travels up as a
 * run status, with 0 for success.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <vector>

#include "engine/executor/executor.h"
#include "engine/kernel/host.h"
#include "engine/kernel/run_status.h"
#include "engine/kernel/set_store.h"
#include "engine/solver/solver.h"
#include "links/nimba/nimba.h"

// Derived sets get their members from their parents: every combination that the membership condition lets
// pass.

namespace karst {
namespace {

constexpr std::size_t MAX_PENDING =
    256;  // sets that may wait for one another, and descendants of a reset set

/// Shows why a set can't be built; the status of a run that needs it.
int fail(KSTTYPE& ks, int set, int message) {
  ks.message.number2 = set;
  showMessage(ks, message);
  switch (message) {
    case msg::SetNotBuilt:
      return static_cast<int>(RunStatus::SetNotBuilt);
    case msg::Interrupted:
      return static_cast<int>(RunStatus::Interrupted);
    case msg::TimeLimitReached:
      return static_cast<int>(RunStatus::TimeLimitReached);
    default:
      return static_cast<int>(RunStatus::SetConditionFailed);
  }
}

/// A membership condition that has no value.
int failCondition(KSTTYPE& ks, int set, int status) {
  if (RunStatus{status} == RunStatus::GeneratorOutOfMemory) return fail(ks, set, msg::SetNotBuilt);
  reportRunError(ks, status);
  return fail(ks, set, msg::SetConditionFailed);
}

std::span<const int> directParents(KSTTYPE& ks, int set) {
  const View<int> first = view(ks, ks.sets.firstParentSet);
  const std::size_t count = first[set + 1] - first[set];
  return count == 0 ? std::span<const int>() : std::span(&view(ks, ks.sets.parentSets)[first[set]], count);
}

/// Steps through the Cartesian product of the parents' members, the last parent fastest.
class Combinations {
 public:
  // Every wheel starts at member 1, and start is the parent's first column in the tuple: a parent
  // of dimension 2 followed by a primitive one gives starts 0 and 2 and a width of 3. No parent
  // may be empty, since its wheel would not carry; generate lists combinations only when their
  // number is above 0.
  Combinations(KSTTYPE& ks, int set) : ks_(ks) {
    int start = 0;
    for (const int parent : directParents(ks, set)) {
      wheels_[count_] = {parent, isPrimitive(ks, parent), start, memberCount(ks, parent), 1};
      turn(wheels_[count_++]);
      start += dimensionOf(ks, parent);
    }
    width_ = start;
  }

  std::span<const int> tuple() const { return {tuple_.data(), width_}; }

  // Counts like an odometer: two primitive parents with 2 and 3 members give (1,1), (1,2), (1,3),
  // (2,1), (2,2), (2,3). A wheel at its last member goes back to 1 and hands the step to its left
  // neighbour; when all of them have done so, the product is used up.
  bool next() {
    for (int i = count_ - 1; i >= 0; --i) {
      Wheel& wheel = wheels_[i];
      const bool carry = wheel.member == wheel.members;
      wheel.member = carry ? 1 : wheel.member + 1;
      turn(wheel);
      if (!carry) return true;
    }
    return false;
  }

 private:
  struct Wheel {
    int set;
    bool primitive;
    int start, members, member;
  };
  void turn(const Wheel& wheel) {
    if (wheel.primitive)
      tuple_[wheel.start] = wheel.member;
    else if (wheel.members > 0)
      tupleOfMember(ks_, wheel.set, wheel.member, std::span(tuple_).subspan(wheel.start));
  }

  KSTTYPE& ks_;
  std::array<Wheel, MAX_DIMENSION> wheels_;
  std::array<int, MAX_DIMENSION> tuple_;
  int count_ = 0;
  std::size_t width_ = 0;
};

/// Asks the set's membership condition about a candidate; a status as buildSet gives it, if that fails.
int satisfies(KSTTYPE& ks, int set, std::span<const int> candidate, bool& answer) {
  const View<int> first = view(ks, ks.sets.firstConditionWord);
  const Evaluation result =
      evaluateExpression(ks, ks.sets.conditionWords.block, first[set], first[set + 1] - 1, {}, candidate);
  if (result.decision) return fail(ks, set, msg::VariableInSetCondition);
  if (result.status > 0) return failCondition(ks, set, result.status);
  // NaN differs from 0 and would let the candidate pass without the second test.
  answer = result.value != 0 && !std::isnan(result.value);
  return 0;
}

/// Whether the user or a limit stops the build: a status as buildSet gives it.
int interrupted(KSTTYPE& ks, int set) {
  postSolveStatus(ks);
  const int code = interruptCode(ks);
  if (code == BY_TIME_LIMIT) return fail(ks, set, msg::TimeLimitReached);
  return code == BY_USER || code == BY_ITERATION_LIMIT || code == BY_MODEL ? fail(ks, set, msg::Interrupted)
                                                                           : 0;
}

/// Lists the combinations that the condition lets pass; like buildSet.
int collect(KSTTYPE& ks, int set, GrowingBlock<int>& tuples) {
  const bool conditioned =
      at(ks, ks.sets.firstConditionWord, set + 1) > at(ks, ks.sets.firstConditionWord, set);
  const int dimension = dimensionOf(ks, set);
  Combinations candidate(ks, set);
  std::int64_t asked = 0;
  do {
    if (conditioned) {
      bool passes = false;
      int failed = ++asked % 1024 == 0 ? interrupted(ks, set) : 0;
      if (failed == 0) failed = satisfies(ks, set, candidate.tuple(), passes);
      if (failed != 0) return failed;
      // In a do loop, continue goes to the test at the end, so the next candidate is still
      // fetched.
      if (!passes) continue;
    }
    if (!reserve(ks, tuples, dimension)) return fail(ks, set, msg::SetNotBuilt);
    std::copy_n(candidate.tuple().begin(), dimension, view(ks, tuples).data() + tuples.count);
    tuples.count += dimension;
  } while (candidate.next());
  return 0;
}

/// Gives a set without members those that follow from its parents; like buildSet.
int generate(KSTTYPE& ks, int set) {
  SetStore& s = ks.sets;
  runHostEvents(ks);
  if (isPrimitive(ks, set)) return 0;
  bool dense = true;
  std::int64_t combinations = 1;
  for (const int parent : directParents(ks, set)) {
    dense = dense && at(ks, s.denseMark, parent) < 0;
    // The cap after each factor keeps the 64-bit product from overflowing, and an empty parent
    // that comes later still brings it to 0.
    combinations = std::min<std::int64_t>(combinations * memberCount(ks, parent), LARGEST_CAPACITY + 1LL);
  }
  const bool conditioned = at(ks, s.firstConditionWord, set + 1) > at(ks, s.firstConditionWord, set);
  if (combinations > LARGEST_CAPACITY && !conditioned) return fail(ks, set, msg::SetNotBuilt);

  GrowingBlock<int> tuples{};
  int members = static_cast<int>(combinations);
  // Dense parents and no condition need no list: 3 and 4 members make 12, and no tuple is stored.
  // A condition that lets all 12 pass ends the same way, while 11 of 12 are kept as tuples.
  if (combinations > 0 && (conditioned || !dense)) {
    const int failed = collect(ks, set, tuples);
    members = tuples.count / dimensionOf(ks, set);
    if (failed != 0 || (dense && members == combinations)) release(ks, tuples);  // dense sets store nothing
    if (failed != 0) return failed;
    dense = dense && members == combinations;
  }
  at(ks, s.denseMark, set) = dense ? -1 : 0;
  at(ks, s.memberTotal, set) = members;
  if (dense || members == 0) {
    release(ks, tuples);
    return 0;
  }
  resize(ks, tuples.block, tuples.count);
  // From here on the set owns the block, so a failure of hashMembers is undone by clearTuples and
  // not by release.
  at(ks, s.tupleBlock, set) = tuples.block.handle;
  at(ks, s.tupleCapacity, set) = members;
  if (hashMembers(ks, set)) return 0;
  clearTuples(ks, set);
  return fail(ks, set, msg::SetNotBuilt);
}

/// Builds a set whose parents are final; like buildSet.
int complete(KSTTYPE& ks, int set) {
  const SetStore& s = ks.sets;
  // The condition uses the set that it defines.
  if (at(ks, s.membersFinal, set) == MEMBERS_ASKED_FOR) return fail(ks, set, msg::SetConditionFailed);
  if (memberCount(ks, set) == 0) {
    // The mark stands only while generate runs, so that a condition which comes back to its own
    // set is caught above. It is taken off before the result is looked at, which lets a failed set
    // be tried again.
    at(ks, s.membersFinal, set) = MEMBERS_ASKED_FOR;
    const int failed = generate(ks, set);
    at(ks, s.membersFinal, set) = MEMBERS_OPEN;
    if (failed != 0) return failed;
  }
  if (at(ks, s.firstElementSlot, set) <= 0 && placeElements(ks, set) != POOL_DONE)
    return fail(ks, set, msg::SetNotBuilt);
  at(ks, s.membersFinal, set) = MEMBERS_BUILT;
  return 0;
}

}  // namespace

// Goes down through built children without members, whose emptiness may no longer follow from
// their parents. Each nested call turns a BUILT mark into OPEN, which ends the recursion; children
// that have members stay as they are.
void openEmptySet(KSTTYPE& ks, int set) {
  at(ks, ks.sets.membersFinal, set) = MEMBERS_OPEN;
  for (int child = 1; child <= ks.sets.setNames.names.count; ++child) {
    const std::span<const int> parents = directParents(ks, child);
    if (at(ks, ks.sets.membersFinal, child) == MEMBERS_BUILT && memberCount(ks, child) == 0 &&
        std::ranges::find(parents, set) != parents.end())
      openEmptySet(ks, child);
  }
}

int buildSet(KSTTYPE& ks, int set) {
  const Block<int> done = ks.sets.membersFinal;
  if (at(ks, done, set) >= 1) return 0;
  std::vector<int> waiting{set};
  while (!waiting.empty()) {
    const int current = waiting.back();
    const std::size_t before = waiting.size();
    for (const int parent : directParents(ks, current))
      if (at(ks, done, parent) < 1) waiting.push_back(parent);
    // Parents that lead back to the set itself would keep the stack growing; this limit ends such
    // a circle as well as a chain that is too long.
    if (waiting.size() > MAX_PENDING) {
      showMessage(ks, msg::ExpressionTooComplex);
      return fail(ks, current, msg::SetConditionFailed);
    }
    if (waiting.size() > before) continue;
    waiting.pop_back();
    // A set that two others wait for can stand on the stack twice; the second time it is already
    // built.
    if (at(ks, done, current) >= 1) continue;
    if (const int failed = complete(ks, current); failed != 0) return failed;
  }
  return 0;
}

int buildParentSets(KSTTYPE& ks, int set) {
  for (std::size_t i = 0; i < directParents(ks, set).size(); ++i) {
    const int parent = directParents(ks, set)[i];
    if (buildSet(ks, parent) == 0) continue;
    // buildSet may have left the number of a more distant ancestor here; the caller gets the
    // direct parent.
    ks.message.number2 = parent;
    return 1;
  }
  return 0;
}

int emptyDependentSets(KSTTYPE& ks, int set) {
  const SetStore& s = ks.sets;
  const int sets = s.setNames.names.count;
  if (set < 1 || set > sets || isPrimitive(ks, set)) return 3;
  std::vector<int> reset{set};
  // Walked by index because the list grows on the way: children join at the end until no new ones
  // turn up. The exit for too many sets comes before anything is changed.
  for (std::size_t i = 0; i < reset.size(); ++i) {
    for (int child = 1; child <= sets; ++child) {
      const std::span<const int> parents = directParents(ks, child);
      if (std::ranges::find(parents, reset[i]) != parents.end() &&
          std::ranges::find(reset, child) == reset.end())
        reset.push_back(child);
    }
    if (reset.size() > MAX_PENDING) return 4;
  }

  ks.model.solutionStatus = NB_STATUS_UNKNOWN;
  for (const int each : reset) {
    clearTuples(ks, each);
    at(ks, s.denseMark, each) = 0;
    at(ks, s.firstElementSlot, each) = 0;
    at(ks, s.membersFinal, each) = each == set ? MEMBERS_NONE : MEMBERS_OPEN;
  }
  layOutElements(ks);
  // A generated model that has lost variables is of no use any more.
  Variables& v = ks.vars;
  const int* const order = view(ks, v.slotAtPosition).data();
  if (std::find(order, order + v.fixedCount + v.explicitCount, 0) == order + v.fixedCount + v.explicitCount)
    return 0;
  dropGeneratedModel(ks);
  v.fixedCount = v.explicitCount = v.parameterCount = 0;
  return 0;
}

}  // namespace karst
