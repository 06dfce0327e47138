/*
 * Types lines to a library engine and looks at what its prompt makes of them. The first two tests
 * call the parsing functions one by one; the next five run whole sessions, whose traces are the
 * printed text, the message numbers and the options that a later command sets. An option that
 * changed, or didn't, thus proves whether the input behind a faulty line was read. The last test
 * loads model text directly.
 */
#include <gtest/gtest.h>

#include <fstream>

#include "engine/commands/commands.h"
#include "engine/kernel/option.h"
#include "tests/library/library_host.h"
#include "tests/own_folder.h"

using namespace karst;

namespace {

class CommandPrompt : public testing::Test {
 protected:
  LibraryEngine engine;
  KSTTYPE& ks = engine.ks;

  std::string write(const std::string& name, std::string_view text) {
    const std::string path = ownFolder() + name;
    std::ofstream(path) << text;
    return path;
  }
};

TEST_F(CommandPrompt, ReadsItemsOfALineAndSkipsComments) {
  engine.type("! a comment\n\tSolu  profit ! the rest\n\nnext");
  const auto item = [&] {
    promptForItem(ks, COMMAND_PROMPT);
    return std::string(ks.line.text + std::max(ks.line.cursor - 1, 0), ks.line.text + ks.line.length);
  };
  EXPECT_EQ(item(), "SOLU  PROFIT ! THE REST");
  EXPECT_EQ(std::string(ks.line.asTyped, 13), " Solu  profit");
  EXPECT_EQ(item(), "PROFIT ! THE REST");
  EXPECT_EQ(item(), "");  // the empty line
  EXPECT_EQ(item(), "NEXT");
  EXPECT_EQ(ks.io.inputEnded, 0);
  // An empty line and the end of input give the same item; inputEnded tells them apart.
  EXPECT_EQ(item(), "");
  EXPECT_EQ(ks.io.inputEnded, 1);
}

TEST_F(CommandPrompt, CutsArgumentsOutOfTheLine) {
  // The title is taken first, then the names from what is left. Blanks inside parentheses go and
  // runs outside shrink to one, so X( 1 , 2 )  Y becomes X(1,2) Y; a quote that isn't closed is no
  // title and stays with the names.
  const struct {
    const char *line, *title, *names;
  } cases[] = {
      {"SOLU X( 1 , 2 )  Y", "", "X(1,2) Y"},
      {"SOLU X ! NOTE", "", "X "},
      {"SOLU A)B", "", "A)B"},
      {"SOLU", "", ""},
      {"SOLU 'Profit report' X", "PROFIT REPORT", "X"},
      {"SOLU \"Joe's\"", "JOE'S", ""},
      {"SOLU 'OPEN", "", "'OPEN"},
  };
  for (const auto& c : cases) {
    engine.type(c.line);
    // Drops the rest of the last case, so that the prompt reads a new line.
    ks.line.length = 0;
    promptForItem(ks, COMMAND_PROMPT);
    EXPECT_EQ(takeQuotedText(ks), c.title) << c.line;
    EXPECT_EQ(takeRestOfLine(ks), c.names) << c.line;
  }
}

TEST_F(CommandPrompt, NeverShowsPasswords) {
  engine.type("MODEL:\nMAX = X;\nEND");
  // ECHOIN shows the lines of a command file, so each password here would appear unless the prompt
  // held it back.
  const std::string path = write("login.txt",
                                 "SET ECHOIN 1\nDBPWD sesame\ndb sesame\nDBPWD\nsesame\nDBPWDsesame\nsesame\n"
                                 "HIDE sesame\nsesame2\nhide\nsesame\nsesame\nHIDE sesame\nPAUSE sure?\n");
  const std::string shown = engine.session("TAKE " + path + "\nanswer to PAUSE, which asks the terminal\n");
  EXPECT_EQ(shown.find("sesame"), std::string::npos) << shown;
  EXPECT_EQ(shown.find("SESAME"), std::string::npos) << shown;
  EXPECT_NE(shown.find("Model is now hidden."), std::string::npos);
  EXPECT_NE(shown.find("Model is no longer hidden."), std::string::npos);
  EXPECT_STREQ(ks.links.odbcPassword, "sesame");
  EXPECT_EQ(engine.messageNumbers, (std::vector<int>{118, 114}));
}

TEST_F(CommandPrompt, AHiddenModelKeepsItsPasswordFromPromptToPrompt) {
  engine.session("MODEL:\nMAX = X;\nEND\nHIDE sesame\nsesame\nQUIT");
  const std::string shown = engine.session("HIDE open\nHIDE sesame");
  EXPECT_EQ(engine.messageNumbers, std::vector<int>{112});
  EXPECT_NE(shown.find("Model is no longer hidden."), std::string::npos) << shown;
}

TEST_F(CommandPrompt, SixErrorsInARowEndCommandFiles) {
  // Two errors, then GO, which is a command though it fails and so starts the count anew, then six
  // in a row: message 8 ends the file before MEM, and the terminal goes on with XYZ and TERSE.
  const std::string path = write("faulty.txt", "XYZ\nXYZ\nGO AWAY\nXYZ\nXYZ\nXYZ\nXYZ\nXYZ\nXYZ\nMEM\n");
  engine.session("TAKE " + path + "\nXYZ\nTERSE");
  EXPECT_EQ(engine.messageNumbers, (std::vector<int>{117, 117, 5, 117, 117, 117, 117, 117, 117, 8, 117}));
  EXPECT_EQ(integerOption(ks, opt::TERSEO), 1);

  engine.messageNumbers.clear();
  engine.session("BATCH\nA\nB\nC\nD\nE\nF\nVERBOSE");
  EXPECT_EQ(engine.messageNumbers, (std::vector<int>{118, 118, 118, 118, 118, 118, 119}));
  EXPECT_EQ(integerOption(ks, opt::TERSEO), 1);
}

TEST_F(CommandPrompt, LongLinesSurviveSavingAndReading) {
  const std::string path = write("saved.kst", "");
  std::string row = "X";
  for (int i = 0; row.size() < 900; ++i) row += " + 12345*Y" + std::to_string(i);
  const std::string longLine = "[LIMIT] " + row + " <= 1;";
  engine.session("MODEL:\nMAX = X;\n" + longLine + "\nEND\nSAVE " + path + "\nMODEL:\nEND\nTAKE " + path +
                 "\n");
  EXPECT_EQ(engine.messageNumbers, std::vector<int>{});
  ASSERT_EQ(ks.model.lineCount, 2);
  const auto start = view(ks, ks.model.lineStart);
  EXPECT_EQ(std::string(view(ks, ks.model.text).data() + start[2] - 1, start[3] - start[2]), longLine);

  write("saved.kst", "MAX " + row + "\nST\nX + Y0 <= 4\nEND\n");
  engine.session("TAKE " + path + "\n");
  EXPECT_EQ(engine.messageNumbers, std::vector<int>{});
  EXPECT_EQ(at(ks, ks.model.lineStart, 2), static_cast<int>(row.size()) + 5);
}

TEST_F(CommandPrompt, AScriptGoesOnBehindARefusedAnswer) {
  // One message each for LINLEN, NOSUCH, LOOK 7 and the answer "many"; VERBOSE and PAGE still run.
  engine.session(
      "MODEL:\nMAX = X;\nX <= CAP;\nDATA:\nCAP = ?;\nENDDATA\nEND\n"
      "SET LINLEN 5\nTERSE\nSET NOSUCH\nLOOK 7\nGO\nmany\nVERBOSE\nPAGE 7");
  EXPECT_EQ(engine.messageNumbers, (std::vector<int>{129, 130, 4, 73}));
  EXPECT_EQ(integerOption(ks, opt::TERSEO), 0);
  EXPECT_EQ(integerOption(ks, opt::LENPAG), 7);
}

TEST_F(CommandPrompt, LoadsATextOnlyWhenItIsAnother) {
  const auto lines = [&](std::string_view text) {
    loadModelText(ks, text);
    return ks.model.lineCount;
  };
  EXPECT_EQ(lines("A\r\nB\tC\r\n"), 3);
  const int block = ks.model.text.handle;
  // Marks the stored text in place, so that the next call can match it without a new load.
  at(ks, ks.model.text, 1) = 'Z';
  EXPECT_EQ(lines("Z\r\nB C"), 3);  // the same but for a line end
  EXPECT_EQ(ks.model.text.handle, block);
  // Carriage returns in a row without a line feed count as one line end, while two full line ends
  // leave an empty line between them.
  EXPECT_EQ(lines("A\r\r\rB"), 2);
  EXPECT_EQ(lines("A\r\n\r\nB"), 3);
  EXPECT_EQ(lines(""), 0);
}

}  // namespace
