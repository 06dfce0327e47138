#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

#include "engine/compiler/compiler.h"
#include "engine/compiler/instruction_list.h"
#include "tests/engine/test_host.h"

using namespace karst;

namespace {

class Statements : public testing::Test {
 protected:
  test::Engine engine;
  KSTTYPE& ks = engine.ks;

  /// Compiles a text up to its end or the first mistake; 0 or the number of the message.
  int compile(const std::vector<std::string>& lines) {
    INITMODELWS(ks);
    startReading(ks);
    std::string text;
    for (std::size_t i = 0; i < lines.size(); ++i) {
      const int number = static_cast<int>(i) + 1;
      text += '\0';
      text.append(reinterpret_cast<const char*>(&number), 4);
      text += '\0';
      text += ' ' + lines[i];
    }
    text.copy(ks.reader.buffer, text.size());
    ks.reader.KLEN = static_cast<int>(text.size());
    ks.reader.textEnded = 1;
    CompileUnit unit;
    int status = 0;
    while (status == 0 && unit.state != 15) status = PARSESTMT(ks, unit);
    return status == 0 ? 0 : status + 10;
  }

  std::vector<int> words() {
    const View<int> list = view(ks, ks.code.words);
    return {list.data(), list.data() + ks.code.words.count};
  }

  /// Names of the operations and their one-word operands, without line marks.
  std::string listing() {
    std::string text;
    const std::vector<int> list = words();
    for (const Instruction& i : Instructions(list, 1, static_cast<int>(list.size()))) {
      if (i.op == Op::LINEMARK) continue;
      text += (text.empty() ? "" : " ") + std::string(operationOf(i.op).name);
      if (operationOf(i.op).operands == Operands::Jump)
        text += ">" + std::string(operationOf(list[i.target() - 1]).name);
      else if (operationOf(i.op).operands == Operands::Number)
        text += " " + std::to_string(static_cast<int>(i.number()));
      else
        for (int operand : i.operands) text += " " + std::to_string(operand);
    }
    return text;
  }
};

TEST_F(Statements, ScalarModelCompilesToTheseWords) {
  ASSERT_EQ(compile({"MAX=3*X+2*Y;", "X+Y<=4;", "END"}), 0);
  EXPECT_EQ(words(),
            (std::vector<int>{-1, -16, 1,   1, 0, 1074266112, 2, 1, 33, 1, 0, 1073741824, 2,  2, 33, 31, 0,
                              2,  -1,  -16, 2, 2, 1,          2, 2, 31, 1, 0, 1074790400, 32, 0, 1}));
}

TEST_F(Statements, MistakesHaveTheirMessages) {
  const struct {
    const char* text;
    int message;
  } cases[] = {
      {"X + Y <= 4 X <= 3;", 11}, {"X = (1 + 2;", 12},   {"X + Y;", 15},      {"X = 1 = 2;", 22},
      {"Z = @POW(X);", 23},       {"Z = @DUAL(X);", 83}, {"Z = @PI(3);", 23}, {"Z = 3);", 207},
  };
  for (const auto& c : cases) EXPECT_EQ(compile({c.text, "END"}), c.message) << c.text;
}

}  // namespace
