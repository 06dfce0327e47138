/*
 * Checks the steps by which data enter a model: bounds of a variable, values of variables and
 * members of sets. Each test prepares the workspace of a fresh engine before it touches the
 * stores. Refusals matter as much as results, since a refused input must leave what was there
 * before.
 */
#include "engine/datalinks/data_input.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>

#include "tests/engine/test_host.h"

using namespace karst;

namespace {

TEST(Bounds, AreNarrowedSideBySide) {
  test::Engine engine;
  KSTTYPE& ks = engine.ks;
  ASSERT_EQ(prepareWorkspace(ks), POOL_DONE);
  ASSERT_EQ(addSlots(ks, 1), POOL_DONE);
  const double infinity = ks.run.infinity;
  using Side = std::optional<double>;
  // A side without a value leaves that bound as it is.
  struct Step {
    Side lower, upper;
    int status = 0;
  };
  // The pair 0 and -infinity is how a free variable is stored, not a real range.
  const Step free{0, -infinity}, upTo10{{}, 10}, fromMinus5{-5, {}};
  // The default is 0 to infinity, but its 0 gives way: a lower bound of -5 replaces it, while a 0
  // that was given stays. Freeing a variable doesn't undo bounds given before, so 2 to 5 remains.
  // The crossed pair 3 and 1 and an upper bound beyond infinity are refused with the default
  // unchanged.
  const struct {
    std::vector<Step> steps;
    double lower, upper;
  } cases[] = {
      {{upTo10, fromMinus5}, -5, 10},          {{fromMinus5, upTo10}, -5, 10},
      {{upTo10, free}, -infinity, 10},         {{free, upTo10}, -infinity, 10},
      {{{0, 10}, fromMinus5}, 0, 10},          {{{2, 5}, free}, 2, 5},
      {{{-infinity, infinity}}, 0, -infinity}, {{{3, 1, 2}}, 0, infinity},
      {{{0, 2 * infinity, 1}}, 0, infinity},
  };
  for (const auto& c : cases) {
    // Each case starts again from the default on the same variable.
    setDefaultBounds(ks, 1);
    for (const Step& step : c.steps) EXPECT_EQ(tightenBounds(ks, 1, step.lower, step.upper), step.status);
    EXPECT_EQ(at(ks, ks.vars.lowerBound, 1), c.lower) << &c - cases;
    EXPECT_EQ(at(ks, ks.vars.upperBound, 1), c.upper) << &c - cases;
  }
}

TEST(Values, EnterVariablesByMode) {
  test::Engine engine;
  KSTTYPE& ks = engine.ks;
  ASSERT_EQ(prepareWorkspace(ks), POOL_DONE);
  ASSERT_EQ(addSlots(ks, 1), POOL_DONE);
  // Stops at the first refused value, so later slots aren't touched.
  const auto fill = [&](std::vector<double> values, StoreMode mode) {
    return std::ranges::all_of(std::array{1, 2, 3},
                               [&](int slot) { return storeInVariable(ks, slot, values[slot - 1], mode); });
  };
  const auto value = [&](int slot) { return at(ks, ks.vars.variableValue, slot); };

  EXPECT_TRUE(storeInVariable(ks, 2, 5, StoreMode::Data));
  // A start value for a variable that already has data is accepted without effect: slot 2 keeps
  // its 5.
  EXPECT_TRUE(fill({1, 2, 3}, StoreMode::Start));
  EXPECT_EQ(value(2), 5);
  EXPECT_EQ(value(3), 3);
  EXPECT_EQ(at(ks, ks.vars.hasStartValue, 3), 1);

  // Data once only; what came before the second keeps its place.
  EXPECT_FALSE(fill({10, 20, 30}, StoreMode::Data));
  // The message names the refused slot; slot 3 still has its start value 3 because filling ended
  // there.
  EXPECT_EQ(ks.message.number2, 2);
  EXPECT_EQ(value(1), 10);
  EXPECT_EQ(value(2), 5);
  EXPECT_EQ(value(3), 3);
  // At run time a value may replace data.
  EXPECT_TRUE(storeInVariable(ks, 2, 6, StoreMode::Run));
  EXPECT_EQ(value(2), 6);
}

TEST(Members, AreDefinedByNames) {
  test::Engine engine;
  KSTTYPE& ks = engine.ks;
  ASSERT_EQ(prepareWorkspace(ks), POOL_DONE);
  // Enters a set by hand. Its parents lie in lists shared with the other sets, and a set's part
  // ends where the next one begins, so the start of set + 1 must be written after the parents are
  // appended. Sets therefore have to be declared one after another.
  const auto declare = [&](const char* name, std::vector<int> parents) {
    SetStore& s = ks.sets;
    addName(ks, s.setNames, name);
    const int set = s.setNames.names.count;
    for (const int parent : parents) {
      append(ks, s.parentSets, parent);
      append(ks, s.positionSets, parent);
    }
    at(ks, s.firstIndexSet, set + 1) = s.positionSets.count + 1;
    at(ks, s.firstParentSet, set + 1) = s.parentSets.count + 1;
    // The next set starts at 1 too, so this one has no attributes and no condition words.
    at(ks, s.firstAttribute, set + 1) = at(ks, s.firstConditionWord, set + 1) = 1;
    at(ks, s.denseMark, set) = -1;
    return set;
  };
  const auto define = [&](int set, std::initializer_list<const char*> texts) {
    std::vector<Name> names;
    for (const char* text : texts) names.push_back(storedName(text));
    return defineSetMembers(ks, set, names);
  };
  const int a = declare("A", {}), b = declare("B", {}), ab = declare("AB", {a, b}),
            empty = declare("EMPTY", {});
  EXPECT_EQ(define(a, {"EAST", "WEST"}), SET_DEFINED);
  EXPECT_EQ(define(b, {"JAN", "FEB"}), SET_DEFINED);
  EXPECT_EQ(define(a, {"NORTH"}), SET_ALREADY_DEFINED);
  EXPECT_EQ(define(ab, {"EAST"}), SET_INCOMPLETE_TUPLE);
  // WEST is a member of A, but stands where a member of B is needed. The refusal must leave AB
  // undefined, or the next definition would fail.
  EXPECT_EQ(define(ab, {"EAST", "WEST"}), SET_UNKNOWN_MEMBER);
  EXPECT_STREQ(ks.message.objectText, "WEST, in member 1: EAST WEST");
  EXPECT_EQ(define(ab, {"WEST", "JAN", "EAST", "FEB"}), SET_DEFINED);
  // EAST and FEB are members 1 and 2 of their sets. The pair was given second and is found at 2:
  // members keep the order of input.
  EXPECT_EQ(findTuple(ks, ab, std::array{1, 2}), 2);
  EXPECT_EQ(define(empty, {}), SET_DEFINED);
  EXPECT_EQ(at(ks, ks.sets.membersFinal, empty), MEMBERS_NONE);
}

}  // namespace
