/*
 * Follows text from the write functions to the window, to diverted files and to the host.
 * printed() catches the window without trailing blanks, while contents() reads files as they are,
 * so the same message looks different in the two. Diversions nest, and the tests check which one
 * each line reaches, what a full disk reports, and how slots for open files are given and freed.
 */
#include <gtest/gtest.h>

#include <fstream>
#include <iterator>

#include "engine/kernel/host.h"
#include "engine/kernel/option.h"
#include "tests/library/library_host.h"
#include "tests/own_folder.h"

using namespace karst;

namespace {

std::string contents(const std::string& path) {
  std::ifstream file(path);
  return {std::istreambuf_iterator<char>(file), {}};
}

class Output : public testing::Test {
 protected:
  LibraryEngine engine;
  KSTTYPE& ks = engine.ks;
  const std::string folder = ownFolder();
};

TEST_F(Output, LinesAreCutAtTheLineWidthAndPiecesKeepTheirBlanks) {
  const std::string text(100, 'x');
  EXPECT_EQ(engine.printed([&] {
    // Of the 100 characters 85 reach the window. The piece written with false ends no line, so its
    // two blanks stay before b.
    writeLineTo(ks, 0, text);
    hostWriteLine(ks, 0, "a  ", false);
    writeLineTo(ks, 0, "b   ");
    writeBlankLines(ks, 0, 2);
  }),
            std::string(85, 'x') + "\na  b\n\n\n");
  EXPECT_EQ(text, std::string(100, 'x'));
}

TEST_F(Output, TheHostReceivesAMessageOnceAlthoughTwoUnitsShowIt) {
  const std::string path = folder + "message.txt";
  const std::string shown = "\n [Error Code:    5]\n\n  There is no current model.\n\n";
  EXPECT_EQ(engine.printed([&] {
    ASSERT_EQ(divertOutput(ks, path, "w"), 0);
    writeLine(ks, "report");
    showMessage(ks, 5);
    endDiversion(ks);
  }),
            shown);
  // The empty lines of a message hold one blank in the file; the window's were stripped by
  // printed().
  EXPECT_EQ(contents(path), "report\n \n [Error Code:    5]\n \n  There is no current model.\n \n");
  EXPECT_EQ(engine.messageNumbers, std::vector<int>{5});
  EXPECT_EQ(engine.messageTexts, std::vector<std::string>{"  There is no current model.\r\n \r\n"});
}

TEST_F(Output, ADiskThatIsFullIsReportedOnceAFile) {
  ASSERT_EQ(divertOutput(ks, "/dev/full", "w"), 0);
  engine.printed([&] {
    // About 270,000 bytes, so the failure comes while writing; the later lines don't report it
    // again.
    for (int i = 0; i < 10000; ++i) writeLine(ks, "more than any buffer holds");
    endDiversion(ks);
  });
  EXPECT_EQ(engine.messageNumbers, std::vector<int>{195});
  engine.printed([&] {
    ASSERT_EQ(divertOutput(ks, "/dev/full", "w"), 0);
    writeLine(ks, "lost when the file is closed");
    endDiversion(ks);
  });
  EXPECT_EQ(engine.messageNumbers, (std::vector<int>{195, 195}));
}

TEST_F(Output, TheHostsDiversionEndsThoseInsideIt) {
  const std::string outer = folder + "outer.txt", host = folder + "host.txt", inner = folder + "inner.txt";
  EXPECT_EQ(engine.printed([&] {
    ASSERT_EQ(divertOutput(ks, outer, "w"), 0);
    ASSERT_EQ(DVRTOUT(ks, host), 0);
    EXPECT_EQ(DVRTOUT(ks, host), 1);
    endDiversion(ks);  // the outer one began before the host's
    writeLine(ks, "to the host's file");
    ASSERT_EQ(divertOutput(ks, inner, "w"), 0);
    writeLine(ks, "to the inner file");
    // Ends the inner diversion along with the host's; the outer one is in force again.
    RVRTOUT(ks);
    writeLine(ks, "to the outer file");
    endDiversion(ks);
    writeLine(ks, "to the window");
  }),
            "to the window\n");
  EXPECT_EQ(contents(outer), "to the outer file\n");
  EXPECT_EQ(contents(host), "to the host's file\n");
  EXPECT_EQ(contents(inner), "to the inner file\n");
}

TEST_F(Output, FilesOfAModelStayOpenUntilTheirMarkIsReleased) {
  const auto open = [&](const std::string& name) {
    return takeFileSlot(ks, name, std::fopen("/dev/null", "r"));
  };
  const int first = open("Plan.txt");
  const int mark = open("other.txt");
  for (const char* name : {"a.txt", "b.txt", "plan.txt"}) open(name);
  // Slots go by order: Plan.txt has 1, other.txt 2 and plan.txt 5. An exact name wins over one
  // that differs in case.
  EXPECT_EQ(findFileSlot(ks, "plan.txt"), 5);
  closeFileSlotsAfter(ks, mark);
  EXPECT_EQ(findFileSlot(ks, "PLAN.TXT"), first);  // no file has exactly this name
  EXPECT_EQ(findFileSlot(ks, "a.txt"), 0);
  // 0 means no slot, here because the name is too long.
  EXPECT_EQ(open(std::string(600, 'n')), 0);
  // Slots 1 and 2 are still taken, and one name may fill several.
  for (int slot = 3; slot <= FILE_SLOTS; ++slot) EXPECT_EQ(open("more.txt"), slot);
  EXPECT_EQ(open("one too many.txt"), 0);
}

}  // namespace
