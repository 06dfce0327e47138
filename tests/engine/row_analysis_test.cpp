#include <gtest/gtest.h>

#include "engine/compiler/compiler.h"
#include "engine/executor/executor.h"
#include "tests/engine/test_host.h"

using namespace karst;

namespace {

class RowAnalysisTest : public testing::Test {
 protected:
  void compile(const std::string& model) {
    INITMODELWS(ks);
    startReading(ks);
    std::string text("\0\1\0\0\0\0 ", 7);
    text += model + " END";
    text.copy(ks.reader.buffer, text.size());
    ks.reader.KLEN = static_cast<int>(text.size());
    ks.reader.textEnded = 1;
    CompileUnit unit;
    while (unit.state != 15) ASSERT_EQ(PARSESTMT(ks, unit), 0);
    for (int set = 1; set <= ks.sets.KSNAME.names.count; ++set) ASSERT_EQ(BLDSET(ks, set), 0);
  }

  RowFindings analyze(int pass = 1) {
    RowFindings findings;
    analyzeRows(ks, 1, ks.code.words.count, pass, marks, findings);
    return findings;
  }

  test::Engine engine;
  KSTTYPE& ks = engine.ks;
  VariableMarks marks;
};

TEST_F(RowAnalysisTest, ReportsRowsWithTheirVariables) {
  compile("MAX = 3*X + 2*Y + X; Y <= 4;");
  const RowFindings f = analyze();
  EXPECT_EQ(f.status, 0);
  EXPECT_EQ(f.kind, (std::vector{2, 1}));
  EXPECT_EQ(f.variables, (std::vector{1, 2, 2}));
  EXPECT_EQ(f.variablesEnd, (std::vector{2, 3}));
  EXPECT_EQ(f.objective, 1);
  EXPECT_FALSE(f.unfinished);
}

}  // namespace
