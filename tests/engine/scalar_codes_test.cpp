/*
 * Checks that readScalarInstruction finds where each instruction ends, including those that carry
 * words of their own.
 */
#include "numerics/scalar_codes.h"

#include <gtest/gtest.h>

#include <vector>

using namespace karst;

namespace {

TEST(ScalarCodes, StepsOverInlineWords) {
  const std::vector<int> row = {1070, -101, 1062, 1062, 1063, 0, 1071, 2, 3,    1070, 0,
                                7,    8,    1174, 2,    1,    0, 1,    1, 1058, 4,    1002};
  std::vector<std::size_t> found;
  for (std::size_t at = 0; at < row.size(); at = readScalarInstruction(row, at).next()) found.push_back(at);
  EXPECT_EQ(found, (std::vector<std::size_t>{0, 2, 4, 6, 9, 13, 19, 21}));
  // The huge word must not lead past the end: just the three words after 1174 are operands.
  EXPECT_EQ(readScalarInstruction(std::vector<int>{1174, 2, 2147483647, 5}, 0).operands.size(), 3u);
}

}  // namespace
