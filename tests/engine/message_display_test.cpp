#include <gtest/gtest.h>

#include <cstdio>
#include <cstring>
#include <string>

#include "engine/kernel/message_table.h"
#include "engine/kernel/option.h"
#include "tests/engine/test_host.h"
#include "tests/own_folder.h"

using namespace karst;
using test::host;

namespace {

class MessageDisplay : public testing::Test {
 protected:
  test::Engine engine;
  KSTTYPE& ks = engine.ks;

  std::string shown(int number) {
    host.window.clear();
    showMessage(ks, number);
    return host.window;
  }

  void setModel(const std::string& line) {
    ASSERT_EQ(resize(ks, ks.model.text, 100), POOL_DONE);
    ASSERT_EQ(resize(ks, ks.model.lineStart, 2), POOL_DONE);
    line.copy(view(ks, ks.model.text).data(), line.size());
    at(ks, ks.model.lineStart, 1) = 1;
    at(ks, ks.model.lineStart, 2) = static_cast<int>(line.size()) + 1;
    ks.model.lineCount = 1;
  }

  /// Fills the reader's buffer as the compiler does: a marker with the line's number, then the line.
  void setStatement(int number, const std::string& text) {
    std::string buffer(6, '\0');
    std::memcpy(&buffer[1], &number, sizeof number);
    buffer += text;
    buffer.copy(ks.reader.buffer, buffer.size());
    ks.reader.bufferLength = static_cast<int>(buffer.size());
    ks.compiler.compiling = 1;
  }
};

TEST_F(MessageDisplay, PutsArgumentsInTheirPlaces) {
  ks.message.number1 = 2;
  ks.message.number2 = 15;
  ks.message.real1 = 0.25;
  setObjectText(ks, "COST");
  setSourceText(ks, "plan.txt");
  EXPECT_EQ(shown(29),
            "[29]\n"
            "  Invalid number of initialization values in a DATA/INIT/CALC\n"
            "  statement.  The required number of values is:          15.\n"
            "\n");
  EXPECT_EQ(shown(48), "[48]\n  Unable to open file:\n    plan.txt\n\n");
  EXPECT_EQ(shown(37), "[37]\n  Name already in use: COST\n   Choose a different name.\n\n");
  EXPECT_EQ(shown(293), "[293]\n  Invalid distribution parameter:   0.2500000000000000\n\n\n");
  EXPECT_EQ(shown(222),
            "[222]\n"
            "  A variable or row reference argument was expected\n"
            "  for the following function:\n"
            "     @RANGEU()\n"
            "\n\n");
  ks.message.number1 = 0;
  EXPECT_EQ(shown(167), "[167]\n  Incorrect number of ranges specified.\n\n");
  EXPECT_EQ(shown(355), "[355]\n  Invalid set member for insertion in to set:\n\n\n") << "there is no set 15";
}

TEST_F(MessageDisplay, TellsTheRangeOfAnOption) {
  const struct {
    int option;
    const char* lines;
  } cases[] = {
      {opt::LINLEN, "  An integer value was expected in the range of:\n          64 to          800\n"},
      {opt::TIMLIM, "  An integer value was expected in the range of:\n           0 to +inf.\n"},
      {opt::HURDLE, ""},
  };
  for (const auto& c : cases) {
    ks.message.number1 = c.option;
    EXPECT_EQ(shown(129), std::string("[129]\n  The parameter value is not valid.\n") + c.lines + "\n");
  }
}

TEST_F(MessageDisplay, EveryEntryCanBeShown) {
  const std::string unexpected = shown(-1).substr(5);
  for (int number = 0; number <= 386; ++number) {
    ks.message.onceOnlyCounter = 0;
    const std::string text = shown(number);
    EXPECT_EQ(text.find('{'), std::string::npos) << text;
    EXPECT_EQ(text.ends_with(unexpected), messageParts(number).front().number == msg::UnexpectedError)
        << text;
  }
  EXPECT_EQ(shown(387), "[387]\n" + unexpected);
  EXPECT_NE(shown(12345).find("optimizer failed"), std::string::npos);
}

TEST_F(MessageDisplay, PointsAtTheErrorInAStatement) {
  setStatement(3, " X <= 3;");
  ks.message.errorColumn = 8;
  EXPECT_EQ(shown(11),
            "[11]\n"
            "  Invalid input.  A syntax error has occurred.\n"
            "\n"
            "      3]  X <= 3;\n"
            "          ^\n"
            "\n");

  setStatement(1, "");
  ks.message.errorColumn = 6;
  EXPECT_EQ(shown(11), "[11]\n  Invalid input.  A syntax error has occurred.\n\n      1]\n         ^\n\n")
      << "comments alone leave nothing to show";

  std::string longLine;
  while (longLine.size() < 200) longLine += "0123456789";
  setStatement(12, longLine);
  ks.message.errorColumn = 6 + 75;
  const std::string text = shown(12);
  EXPECT_NE(text.find("     12] " + longLine.substr(49, 51) + "\n" + std::string(34, ' ') + "^\n"),
            std::string::npos)
      << text;

  ks.model.hidden = 1;
  EXPECT_EQ(shown(12).find("0123"), std::string::npos);
}

TEST_F(MessageDisplay, RunErrorsShowTheModelLine) {
  setModel("X = @LOG( 0);");
  ks.message.executingLine = 1;
  host.window.clear();
  reportRunError(ks, 4);
  EXPECT_EQ(host.window,
            "[67]\n"
            "  Unsupported string arithmetic operation.\n"
            "\n"
            "  The error occurred on or near the following line:\n"
            "     1]X = @LOG( 0);\n"
            "\n"
            "\n");
  EXPECT_EQ(shown(67), "[67]\n  Unsupported string arithmetic operation.\n\n\n")
      << "not while a run is reported";
  EXPECT_EQ(runErrorMessage(22), 0);
  EXPECT_EQ(runErrorMessage(6), 172);
  EXPECT_EQ(runErrorMessage(-3), 172);
}

TEST_F(MessageDisplay, SomeMessagesComeOnceASolve) {
  EXPECT_NE(shown(73), "");
  EXPECT_EQ(shown(109), "") << "the four share one counter";
  ks.message.onceOnlyCounter = 0;
  EXPECT_NE(shown(109), "");
}

TEST_F(MessageDisplay, HeedsTheOutputLevelAndNotSuppression) {
  ks.io.suppressOutput = 1;
  EXPECT_EQ(shown(5), "[5]\n  There is no current model.\n\n");
  EXPECT_EQ(ks.io.suppressOutput, 1);
  integerOption(ks, opt::TERSEO) = 3;
  EXPECT_EQ(shown(61), "");
  EXPECT_EQ(ks.message.lastNumber, 61);
}

TEST_F(MessageDisplay, GoesToADivertedFileToo) {
  const std::string path = ownFolder() + "messages.txt";
  ASSERT_EQ(divertOutput(ks, path, "w"), 0);
  EXPECT_EQ(shown(5), "[5]\n  There is no current model.\n\n");
  endDiversion(ks);
  std::FILE* file = std::fopen(path.c_str(), "r");
  ASSERT_NE(file, nullptr);
  char text[200] = "";
  text[std::fread(text, 1, sizeof text - 1, file)] = '\0';
  std::fclose(file);
  std::remove(path.c_str());
  EXPECT_STREQ(text, "[5]\n  There is no current model.\n\n");
}

}  // namespace
