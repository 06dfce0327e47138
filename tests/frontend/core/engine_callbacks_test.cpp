/*
 * Calls the engine's callbacks as the engine would, with numbers by address and texts with their
 * lengths, and compares the answers with those that QuietWindows gives. The buffer tests try the
 * size that is one byte too small and then the one that just fits.
 */
#include <cstring>

#include "engine/bind_frontend/callbacks.h"
#include "tests/frontend/core/quiet_windows.h"

namespace karst {
namespace {

TEST_F(RunningEngine, QuestionsHaveTheAnswersThatEnginesExpect) {
  const int none = 0, five = 5, startingValue = 2;
  // The last argument limits the text: 5 of the 13 characters are shown, "Wait ". With 0 the
  // standard sentence appears instead.
  EXPECT_EQ(PAWS(nullptr, "Wait a minute", 13, &five), 0);
  windows.interruptsPause = true;
  EXPECT_EQ(PAWS(nullptr, "", 0, &none) & 1, 1);
  int cancel = -1, length = 200;
  double value = 0;
  GETRTIC("PRICE", 5, &startingValue, &value, &cancel);
  EXPECT_EQ(value, 4.5);
  EXPECT_EQ(cancel, 0);
  char answer[200];
  GETRSPC("Row?", 4, answer, sizeof answer, &length);
  EXPECT_STREQ(answer, "7");
  EXPECT_EQ(length, 1);
  EXPECT_EQ(
      windows.asked(),
      (QStringList{"Wait ",
                   "Karst has encountered a pause commmand.  Please press the Resume button to proceed.",
                   "PRICE", "Row?"}));
}

TEST_F(RunningEngine, BuffersOfOthersAreNeverOverrun) {
  char folder[4096];
  const int whole = static_cast<int>(QCoreApplication::applicationDirPath().toUtf8().size()) + 1;
  int size = whole;
  EXPECT_EQ(GETSTARTUPDIR(folder, sizeof folder, &size), 0) << "no room for the NUL";
  size = whole + 1;
  EXPECT_EQ(GETSTARTUPDIR(folder, sizeof folder, &size), 1);
  EXPECT_EQ(std::strlen(folder), static_cast<std::size_t>(whole));

  const int toOpen = 1;
  char file[16] = "untouched";
  // "chosen.ktf" has 10 characters and needs 11 bytes with its NUL. When it doesn't fit, the
  // length becomes 0 and the buffer stays as it was.
  int length = 10;
  FGETFILENAME2(&toOpen, &length, file, sizeof file);
  EXPECT_EQ(length, 0);
  EXPECT_STREQ(file, "untouched");
  length = 11;
  FGETFILENAME2(&toOpen, &length, file, sizeof file);
  EXPECT_STREQ(file, "chosen.ktf");
}

}  // namespace
}  // namespace karst
