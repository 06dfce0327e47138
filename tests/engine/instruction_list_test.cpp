#include "engine/compiler/instruction_list.h"

#include <gtest/gtest.h>

#include <vector>

using namespace karst;

namespace {

std::vector<int> positions(const std::vector<int>& words, int first, int last) {
  std::vector<int> found;
  for (const Instruction& i : Instructions(words, first, last)) found.push_back(i.position);
  return found;
}

constexpr int code(Op op) {
  return static_cast<int>(op);
}

TEST(InstructionList, StepsOverEveryForm) {
  const std::vector<int> words = {
      code(Op::BEGROW),  // 1
      code(Op::PUSHN),
      0,
      0x40100000,  // 2: 4.0
      code(Op::PUSHS),
      1,
      7,  // 5
      code(Op::PUSH_STR),
      5,
      0x64636261,
      0x65,  // 8: abcde
      code(Op::PUSH_STR),
      0,  // 12
      code(Op::SOLVE),
      2,
      1,
      3,  // 14
      code(Op::SORT),
      1,
      4,
      -4,  // 18
      code(Op::TEXT),
      0,
      1,
      2,  // 22: input has no pairs
      code(Op::TEXT),
      1,
      1,
      2,  // 26: output, a line marker between its pairs
      -1,
      0,
      -16,
      9,
      5,
      3,
      code(Op::ITERATESET),
      2,
      1,
      0x41,
      4,
      0x44434241,  // 36
      code(Op::ENDROW),
      2,  // 42
  };
  EXPECT_EQ(positions(words, 1, 43), (std::vector<int>{1, 2, 5, 8, 12, 14, 18, 22, 26, 36, 42}));
  EXPECT_EQ(positions(words, 5, 13), (std::vector<int>{5, 8, 12}));
  EXPECT_TRUE(positions(words, 5, 4).empty());

  EXPECT_EQ(readInstruction(words, 2).number(), 4.0);
  EXPECT_EQ(readInstruction(words, 8).text(), "abcde");
  EXPECT_EQ(readInstruction(words, 36).text(3), "ABCD");
}

TEST(InstructionList, DamagedListStaysInBounds) {
  EXPECT_EQ(readInstruction(std::vector<int>{code(Op::PUSHN), 0}, 1).operands.size(), 1u);
  EXPECT_EQ(readInstruction(std::vector<int>{code(Op::SORT), 2147483647, 1}, 1).operands.size(), 2u);
  EXPECT_EQ(readInstruction(std::vector<int>{code(Op::TEXT), 1, 0, 99, 1}, 1).operands.size(), 4u);
  EXPECT_TRUE(operationOf(2147483647).name.empty());
  EXPECT_TRUE(operationOf(18).name.empty());
}

}  // namespace
