/*
 * Tests how sets get their members, how members and tuples are converted into each other, and how
 * the slots of attributes and the rows named by members follow. declare() fills the tables of the
 * SetStore directly, after which buildSet or insertNewMember supplies the members. Parents must be
 * declared before their children, and each declaration must be complete before the next, since a
 * set's ranges begin where those of the set before it end. The last test works differently: it
 * runs whole program texts and compares what they print.
 */
#include <gtest/gtest.h>

#include <array>
#include <string>
#include <vector>

#include "engine/compiler/instruction_list.h"
#include "tests/engine/test_host.h"

using namespace karst;

namespace {

using Tuple = std::vector<int>;

class Sets : public testing::Test {
 protected:
  test::Engine engine;
  KSTTYPE& ks = engine.ks;
  // Refers to `ks`, which refers to `engine`, so the order of these three members matters.
  SetStore& s = ks.sets;

  void SetUp() override { ASSERT_EQ(prepareWorkspace(ks), POOL_DONE); }

  /// Declares a set as the compiler does: without parents it gets the members 1..members.
  int declare(const std::string& name, const std::vector<int>& parents, int attributes, int members = 0,
              const std::vector<int>& condition = {}) {
    // The tables need an entry beyond the last set, as set + 1 is written below, so they grow
    // while one place is still left.
    if (s.setNames.names.count + 1 == s.setNames.names.capacity) growSetTable(ks);
    addName(ks, s.setNames, name);
    const int set = s.setNames.names.count;
    at(ks, s.denseMark, set) = -1;
    for (const int parent : parents) {
      append(ks, s.parentSets, parent);
      // positionSets has one primitive set per place of a tuple, so a derived parent passes on its
      // own places: a set over PAIRS and C has two parents but the three places A, B, C. The entry
      // is copied before append() extends the list it comes from.
      if (isPrimitive(ks, parent))
        append(ks, s.positionSets, parent);
      else
        for (int i = at(ks, s.firstIndexSet, parent); i < at(ks, s.firstIndexSet, parent + 1); ++i)
          append(ks, s.positionSets, int{at(ks, s.positionSets, i)});
    }
    for (int a = 1; a <= attributes; ++a) addName(ks, s.attributeNames, name + "_" + std::to_string(a));
    // The names of a set's members stand in one run that begins at the next free number. Without
    // members there is no beginning, and a test may set one itself.
    if (members > 0) at(ks, s.firstMemberName, set) = s.primitiveMembers.names.count + 1;
    for (int m = 1; m <= members; ++m) addName(ks, s.primitiveMembers, name + std::to_string(m));
    at(ks, s.memberTotal, set) = members;
    // Entry set + 1 tells where this set's range ends and the next one's begins. After A and B,
    // neither with parents, AB has its places from 1 up to, not including, 3.
    at(ks, s.firstIndexSet, set + 1) = s.positionSets.count + 1;
    at(ks, s.firstParentSet, set + 1) = s.parentSets.count + 1;
    at(ks, s.firstAttribute, set + 1) = s.attributeNames.names.count + 1;
    for (const int word : condition) append(ks, s.conditionWords, word);
    at(ks, s.firstConditionWord, set + 1) = s.conditionWords.count + 1;
    return set;
  }

  Tuple tuple(int set, int member) {
    std::array<int, MAX_DIMENSION> components;
    const int dimension = tupleOfMember(ks, set, member, components);
    return {components.begin(), components.begin() + dimension};
  }
};

// The last place varies fastest: in 3 by 4 members, (2,3) is number (2 - 1) * 4 + 3 = 7.
TEST_F(Sets, ProductOfItsParentsIsNumberedInOrder) {
  const int a = declare("A", {}, 0, 3), b = declare("B", {}, 0, 4), ab = declare("AB", {a, b}, 1);
  ASSERT_EQ(buildSet(ks, ab), 0);
  EXPECT_EQ(memberCount(ks, ab), 12);
  EXPECT_EQ(tuple(ab, 7), (Tuple{2, 3}));
  EXPECT_EQ(tuple(b, 4), (Tuple{4}));
  // Indices are rounded to the nearest whole number before the check: 3.49 becomes 3, while 0.4
  // and 4.6 become 0 and 5 and lie outside. 1e300, which no int can hold, must give 0 as well.
  const struct {
    double first, second;
    int member;
  } cases[] = {{2, 3, 7}, {2.4, 3.49, 7}, {2, 0.4, 0}, {2, 4.6, 0}, {-0.6, 1, 0}, {1e300, 1, 0}};
  for (const auto& c : cases)
    EXPECT_EQ(memberAt(ks, ab, std::array{c.first, c.second}), c.member) << c.second;

  EXPECT_EQ(nameOfVariable(ks, elementSlot(ks, ab, 1, 7)), "AB_1( A2, B3)");

  const int big = declare("BIG", std::vector<int>(20, ab), 0);
  EXPECT_NE(buildSet(ks, big), 0);  // 12^20 members
  EXPECT_NE(test::host.window.find("BIG"), std::string::npos);
}

// Stores the pairs whose first member is not below the second, 200 * 201 / 2 = 20100 of them. Each
// must lead to its number and back, while (1,2) was never added.
TEST_F(Sets, StoredMembersAreFoundAndChecked) {
  const int a = declare("A", {}, 0, 200), b = declare("B", {}, 0, 200), pairs = declare("PAIRS", {a, b}, 0);
  for (int i = 1; i <= 200; ++i)
    for (int j = i; j <= 200; ++j) ASSERT_EQ(addTuple(ks, pairs, Tuple{j, i}), MEMBER_ADDED);
  ASSERT_EQ(buildSet(ks, pairs), 0);
  EXPECT_EQ(memberCount(ks, pairs), 20100);
  for (int m = 1; m <= 20100; ++m) ASSERT_EQ(findTuple(ks, pairs, tuple(pairs, m)), m);
  EXPECT_EQ(findTuple(ks, pairs, Tuple{1, 2}), 0);
  EXPECT_EQ(addTuple(ks, pairs, Tuple{201, 1}), MEMBER_NOT_IN_PARENTS);
  EXPECT_EQ(addTuple(ks, a, Tuple{1}), MEMBER_OF_PRIMITIVE);

  // Over a stored parent: its members only.
  const int c = declare("C", {}, 0, 3), triples = declare("TRIPLES", {pairs, c}, 0);
  // Each pair is combined with the 3 members of C, so member 4 is the second pair, (2,1), with the
  // first of C. (1,2,1) is refused although 1 and 2 are members of A and B, because the pair (1,2)
  // isn't in PAIRS.
  ASSERT_EQ(buildSet(ks, triples), 0);
  EXPECT_EQ(memberCount(ks, triples), 20100 * 3);
  EXPECT_EQ(tuple(triples, 4), (Tuple{2, 1, 1}));
  EXPECT_EQ(addTuple(ks, declare("MORE", {pairs, c}, 0), Tuple{1, 2, 1}), MEMBER_NOT_IN_PARENTS);
}

// Conditions are words in postfix order: two indices are pushed, then compared. RISING keeps 6 of
// 16 pairs, with (2,3) fourth after (1,2), (1,3) and (1,4). ALL keeps every pair, so (3,3) is
// number 2 * 4 + 3 = 11. NONE is empty, which is no error.
TEST_F(Sets, ConditionChoosesAmongTheCombinations) {
  constexpr int ATX = static_cast<int>(Op::PUSH_ATX), VARIABLE = static_cast<int>(Op::PUSHV),
                BELOW = static_cast<int>(Op::CMPLT), NOT_ABOVE = static_cast<int>(Op::CMPLE);
  const int a = declare("A", {}, 0, 4);
  const int rising = declare("RISING", {a, a}, 0, 0, {ATX, 1, ATX, 2, BELOW});
  const int all = declare("ALL", {a, a}, 0, 0, {ATX, 1, ATX, 1, NOT_ABOVE});
  const int none = declare("NONE", {a, a}, 1, 0, {ATX, 1, ATX, 1, BELOW});
  for (const int set : {rising, all, none}) ASSERT_EQ(buildSet(ks, set), 0);
  EXPECT_EQ(memberCount(ks, rising), 6);
  EXPECT_EQ(tuple(rising, 4), (Tuple{2, 3}));
  EXPECT_EQ(findTuple(ks, rising, Tuple{3, 4}), 6);
  EXPECT_EQ(findTuple(ks, rising, Tuple{3, 3}), 0);
  EXPECT_EQ(memberCount(ks, all), 16);
  EXPECT_EQ(findTuple(ks, all, Tuple{3, 3}), 11);
  EXPECT_EQ(memberCount(ks, none), 0);

  // Gives the condition below a variable 1 to refer to, which gets no value here.
  ASSERT_EQ(addSlots(ks, 1), POOL_DONE);
  addName(ks, ks.vars.names, "X");
  ks.vars.scalarCount = 1;
  const int undecided = declare("UNDECIDED", {a}, 0, 0, {VARIABLE, 1, ATX, 1, BELOW});
  EXPECT_NE(buildSet(ks, undecided), 0);
  EXPECT_NE(test::host.window.find("Explicit variable in set condition for set:\n    UNDECIDED"),
            std::string::npos);
  // A failed build leaves no members behind and doesn't mark the set as final.
  EXPECT_EQ(memberCount(ks, undecided), 0);
  EXPECT_EQ(at(ks, s.membersFinal, undecided), 0);
}

TEST_F(Sets, ElementsKeepTheirValuesWhileSlotsMove) {
  const int a = declare("A", {}, 2, 3), b = declare("B", {}, 1, 2), ab = declare("AB", {a, b}, 2);
  // Looks the slot up on each call, because adding members or slots can move the elements. A
  // reference must not be kept across such a call.
  const auto value = [&](int set, int place, int member) -> double& {
    return at(ks, ks.vars.variableValue, elementSlot(ks, set, place, member));
  };
  // Checks the second attribute of A, and the first of AB for as many members as given; with 0
  // only A is checked.
  const auto expectKept = [&](int members) {
    for (int m = 1; m <= 3; ++m) EXPECT_EQ(value(a, 2, m), 10 * m);
    for (int m = 1; m <= members; ++m) EXPECT_EQ(value(ab, 1, m), 100 * m);
  };
  ASSERT_EQ(buildSet(ks, a), 0);
  for (int m = 1; m <= 3; ++m) value(a, 2, m) = 10 * m;
  // Builds A and B but not AB, which would otherwise get all 6 combinations at once.
  ASSERT_EQ(buildParentSets(ks, ab), 0);

  // Members that join one by one wait in groups of their own.
  for (int m = 1; m <= 3; ++m) {
    ASSERT_EQ(insertNewMember(ks, ab, Tuple{m, 1}), MEMBER_ADDED);
    value(ab, 1, m) = 100 * m;
  }
  expectKept(3);
  ASSERT_EQ(addSlots(ks, 1000), POOL_DONE);
  expectKept(3);
  gatherAddedElements(ks);
  expectKept(3);
  // Once gathered, AB's members follow one another with two slots each, so the third is 2 * 2 = 4
  // slots behind the first.
  EXPECT_EQ(elementSlot(ks, ab, 1, 3), elementSlot(ks, ab, 1, 1) + 4);
  removeFreeSlots(ks);
  // Without free slots just the elements remain: 6 for A, 2 for B and 6 for AB.
  EXPECT_EQ(ks.vars.capacity, 3 * 2 + 2 + 3 * 2);
  expectKept(3);
  // No slot is free now, so a new member needs room to be made, and the old values must survive
  // that.
  ASSERT_EQ(insertNewMember(ks, ab, Tuple{1, 2}), MEMBER_ADDED);
  value(ab, 1, 4) = 400;
  expectKept(4);

  // An emptied set leaves no slots behind.
  ASSERT_EQ(emptyDependentSets(ks, ab), 0);
  expectKept(0);
  EXPECT_EQ(memberCount(ks, ab), 0);
  EXPECT_EQ(ks.vars.trailingCount, 3 * 2 + 2);
}

// Emptying what depends on A counts CHILD, OTHER and GRANDCHILD. The call for CHILD then gives 0,
// since GRANDCHILD is empty already.
TEST_F(Sets, ResetSetsAreBuiltAnew) {
  const int a = declare("A", {}, 0, 3), child = declare("CHILD", {a}, 1), other = declare("OTHER", {a}, 1),
            grandchild = declare("GRANDCHILD", {child, a}, 1);
  ASSERT_EQ(buildSet(ks, grandchild), 0);
  ASSERT_EQ(buildSet(ks, other), 0);
  EXPECT_EQ(emptyDependentSets(ks, a), 3);
  ASSERT_EQ(emptyDependentSets(ks, child), 0);
  // CHILD now has a member of its own and isn't filled from A again, so GRANDCHILD gets 1 * 3
  // members.
  ASSERT_EQ(insertNewMember(ks, child, Tuple{2}), MEMBER_ADDED);
  ASSERT_EQ(buildSet(ks, grandchild), 0);
  EXPECT_EQ(memberCount(ks, grandchild), 3);
  EXPECT_EQ(tuple(grandchild, 3), (Tuple{2, 3}));
  // OTHER has its three members again without a call here that builds it.
  EXPECT_EQ(memberCount(ks, other), 3);
}

TEST_F(Sets, RowsAreFoundByNameAndMembers) {
  const int a = declare("A", {}, 0, 100), b = declare("B", {}, 0, 30);
  Rows& r = ks.rows;
  addName(ks, r.names, "SUPPLY");
  // Writes 100 * 30 rows of one name, each with four index values: the two sets, then the two
  // members. firstMember turns the order of A's members: with 50 the first rows belong to member
  // 51.
  const auto generate = [&](int firstMember) {
    r.count = r.indexValues.count = 0;
    for (int i = 0; i < 100; ++i)
      for (int j = 1; j <= 30; ++j) {
        const int row = ++r.count;
        at(ks, r.nameEntry, row) = 1;
        at(ks, r.firstIndexValue, row) = r.indexValues.count + 1;
        for (const int value : {a, b, (firstMember + i) % 100 + 1, j}) append(ks, r.indexValues, value);
        at(ks, r.firstIndexValue, row + 1) = r.indexValues.count + 1;
      }
  };
  // One more than the 3000 rows, because each row also writes where the next one's index values
  // begin.
  ASSERT_EQ(reserveRows(ks, 3001), POOL_DONE);
  generate(0);
  // The row of (2,3) is (2 - 1) * 30 + 3 = 33. A member outside its set or a tuple of the wrong
  // length finds none.
  EXPECT_EQ(findRowInstance(ks, 1, Tuple{2, 3}), 33);
  EXPECT_EQ(nameOfRow(ks, 33), "SUPPLY( A2, B3)");
  EXPECT_EQ(findRowInstance(ks, 1, Tuple{2, 31}), 0);
  EXPECT_EQ(findRowInstance(ks, 1, Tuple{2}), 0);
  generate(50);  // as many rows as before, in another order
  // The first searches after the change may come from several threads at once, so they must not
  // disturb each other. Since the number of rows is the same as before, it can't show that the
  // rows are new. Member 1 now begins after 50 blocks of 30, so (1,7) is row 1507.
  int wrong = 0;
#pragma omp parallel for reduction(+ : wrong)
  for (int i = 1; i <= 100; ++i) wrong += findRowInstance(ks, 1, Tuple{i, 7}) != (i + 49) % 100 * 30 + 7;
  EXPECT_EQ(wrong, 0);
  // Searches again one by one, so that a failure is reported for each member.
  for (int i = 1; i <= 100; ++i) EXPECT_EQ(findRowInstance(ks, 1, Tuple{i, 7}), (i + 49) % 100 * 30 + 7);
}

TEST_F(Sets, MemberNamesBelongToTheirSet) {
  const int a = declare("A", {}, 0, 3);
  // These names follow A1, A2 and A3 as numbers 4 and 5. B takes them over below, so A2 occurs in
  // both sets.
  for (const char* name : {"EAST", "A2"}) addName(ks, s.primitiveMembers, name);
  const int b = declare("B", {}, 0, 0);
  at(ks, s.firstMemberName, b) = 4;
  at(ks, s.memberTotal, b) = 2;
  // With 0 all sets are searched and the one found is stored here; any other value limits the
  // search to that set. A2 is member 2 in both sets, so only `set` tells which one was found.
  int set = 0;
  EXPECT_EQ(findPrimitiveMember(ks, "EAST", set), 1);
  EXPECT_EQ(set, b);
  EXPECT_EQ(findPrimitiveMember(ks, "A2", set), 2);
  set = 0;
  EXPECT_EQ(findPrimitiveMember(ks, "A2", set), 2);
  EXPECT_EQ(set, a);
  EXPECT_EQ(findPrimitiveMember(ks, "EAST", set), 0);
}

// Covers the ways members take up memory: primitive names, a stored tuple, and one that joins
// after the set was built.
TEST_F(Sets, ReleaseLeavesOnlyTheEmptyInstructionList) {
  const int a = declare("A", {}, 2, 3), pairs = declare("PAIRS", {a, a}, 1);
  ASSERT_EQ(addTuple(ks, pairs, Tuple{1, 2}), MEMBER_ADDED);
  ASSERT_EQ(buildSet(ks, pairs), 0);
  ASSERT_EQ(insertNewMember(ks, pairs, Tuple{2, 2}), MEMBER_ADDED);
  dropCompiledModel(ks);
  EXPECT_EQ(ks.blocks.total - ks.blocks.free, 1000);
  EXPECT_EQ(ks.blocks.freeHandles, 99997);
}

// Lists with a range at their end, and names at the limit of their length, in SETS, DATA and CALC sections.
TEST(MemberLists, HoldWhatTheyNameOrAreRefused) {
  // 64 characters are the most a name may have; tooLong has 70.
  const std::string longest(64, 'L'), tooLong = longest + "123456";
  // The ranges of days and months run on past the end of the week or year. A..D stays a range of
  // letters although D has a value, whereas 1..N uses N = 3. Ranges that end below their beginning
  // are refused. In the last case the 70 characters must not be cut to the 64 of the set that
  // exists.
  const struct {
    std::string sections, statements, printed;  ///< the members of S, the number of a message
  } cases[] = {
      {"SETS: S/A B..D/; ENDSETS", "", "A,B,C,D,"},
      {"SETS: S/7UP, MON, X2..X4/; ENDSETS", "", "7UP,MON,X2,X3,X4,"},
      {"SETS: S/Q 1..N/; ENDSETS", "", "Q,1,2,3,"},
      {"SETS: S/A..D/; ENDSETS", "", "A,B,C,D,"},  // D is a variable too
      {"SETS: S; ENDSETS DATA: S = Z SAT..MON; ENDDATA", "", "Z,SAT,SUN,MON,"},
      {"SETS: S; ENDSETS", "S = NOV..JAN;", "NOV,DEC,JAN,"},
      {"SETS: S/C A..D/; ENDSETS", "", "C,A,B,C,D,[315]"},
      {"SETS: S/1..NONE/; ENDSETS", "", "[11]"},
      {"SETS: S/1..LESS/; ENDSETS", "", "[11]"},
      {"SETS: S/1..0/; ENDSETS", "", "[11]"},
      {"SETS: S; ENDSETS", "S = 1..NONE;", "[355]"},
      {"SETS: S: X; ENDSETS DATA: S, X = A 1 B 2 C..E; ENDDATA", "", "[190]"},
      {"SETS: M/JAN..DEC/; S(M); ENDSETS DATA: S = JUN..AUG; ENDDATA", "", "[190]"},
      {"SETS: M/JAN..DEC/; S(M); ENDSETS", "S = JUN..AUG;", "[190]"},
      {"SETS: S/A " + longest + "/; ENDSETS", "", "A," + longest + ","},
      {"SETS: S/A " + tooLong + "/; ENDSETS", "", "[291]"},
      {"SETS: S; ENDSETS DATA: S = " + tooLong + "; ENDDATA", "", "[291]"},
      {"SETS: S/A/; ENDSETS DATA: " + tooLong + " = 1; ENDDATA", "", "[291]"},
      {"SETS: S/A/; " + longest + "/B/; ENDSETS", "K = @SIZE(" + tooLong + ");", "[24]"},
  };
  for (const auto& c : cases) {
    const std::string printed =
        test::calculate("DATA: N = 3; NONE = 0; LESS = -3; D = 2; ENDDATA\r" + c.sections + "\r",
                        c.statements + " @FOR(S(I): @WRITE(S(I), ','));");
    // Only the part before the first '/' is compared, which leaves out the wording of a message
    // after its number.
    EXPECT_EQ(printed.substr(0, printed.find('/')), c.printed) << c.sections << c.statements;
  }
}

}  // namespace
