/*
 * Checks how a list of table arguments becomes a layout: which object is shown, in what order its
 * dimensions stand and how many of them run across. The small helpers build the arguments, and
 * tableLayout resolves them against a compiled model, whose sets and attributes are numbered in
 * the order they are declared.
 */
#include <gtest/gtest.h>

#include "engine/commands/commands.h"
#include "engine/compiler/compiler.h"
#include "engine/reports/value_table.h"
#include "engine/solver/solver.h"
#include "tests/engine/test_host.h"

using namespace karst;

namespace {

TableArgument set(double number) {
  return {TableArgument::Set, number};
}
TableArgument attribute(double number) {
  return {TableArgument::Attribute, number};
}
TableArgument number(double value) {
  return {TableArgument::Number, value};
}

TEST(TableArguments, GiveTheLayout) {
  test::Engine engine;
  KSTTYPE& ks = engine.ks;
  createSolverEnvironment(ks);
  loadModelText(ks, "SETS: S/A,B/: V; T/C,D,E/; ST(S,T): W, X; STT(ST,S); ENDSETS\r");
  // Without the compiled sets the numbers below would refer to nothing, so a failure ends the test
  // here.
  ASSERT_TRUE(compileModel(ks, 0));
  const TableArgument S = set(1), T = set(2), ST = set(3), STT = set(4), V = attribute(1), X = attribute(3);

  // An empty layout means the arguments are refused. STT has the dimensions S, T, S, so naming S
  // picks position 3, the one behind ST, and the numbers 1 and 2 add the others; the last 2 is the
  // count across. A lone count that is too large is cut down, from 7 to 2, but after a full list
  // of positions it is refused.
  const struct {
    const char* what;
    std::vector<TableArgument> arguments;
    std::optional<TableLayout> layout;
  } cases[] = {
      {"a list", {V}, {{1, 1, {1}, 0}}},
      {"a matrix", {X}, {{3, 2, {1, 2}, 1}}},
      {"a set", {STT}, {{4, 0, {1, 2, 3}, 1}}},
      {"all across", {X, number(2)}, {{3, 2, {1, 2}, 2}}},
      {"more across than there is", {X, number(7)}, {{3, 2, {1, 2}, 2}}},
      {"transposed", {X, T, S}, {{3, 2, {2, 1}, 1}}},
      {"the set behind a two-dimensional one",
       {STT, S, number(1), number(2), number(2)},
       {{4, 0, {3, 1, 2}, 2}}},
      {"a position twice", {X, S, S}, {}},
      {"a count beyond the dimensions", {X, T, S, number(3)}, {}},
      {"a set of another place", {X, T, STT}, {}},
      {"two positions in one", {STT, ST, number(2), number(3)}, {}},
      {"too few positions", {STT, S}, {}},
      {"no object", {number(1)}, {}},
  };
  for (const auto& c : cases) EXPECT_TRUE(tableLayout(ks, c.arguments) == c.layout) << c.what;
}

}  // namespace
