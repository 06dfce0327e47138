/*
 * Calls the engine's entry points the way a host program does and checks their return values,
 * messages and printed text. The usual path is to load a model into the pool and state, call
 * SOLVER or run(), and then ask for reports; written() collects what is printed meanwhile. The
 * typing host stands at the other end: it supplies command lines, records message numbers and can
 * throw from a callback. Several tests repeat a call after the model was replaced or released, as
 * its answer depends on what is still there.
 */
#include <fcntl.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

#include "tests/host/host_test.h"

namespace {

using EntryPoints = HostTest;

TEST_F(EntryPoints, SolveAModelAndReportIt) {
  // Numbers are passed by address, so even constants need a name; yes is -1, which is also how the
  // calls below answer yes.
  const int solve = 0, none = 0, one = 1, yes = -1, no = 0;
  load("TITLE MIX;\r\nMAX = 2*X + 3*Y;\r\nX + Y <= 4;\r\nX + 3*Y <= 6;\r\n");
  // The model is loaded but nothing has been generated from it yet.
  EXPECT_EQ(NEEDTOGENERATE(pool.data(), state), -1);
  int ready = 0;
  const std::string log = written(
      [&] { ready = SOLVER(pool.data(), state, &solve, &none, nullptr, &none, &none, " ", 1, &yes); });
  EXPECT_EQ(ready, -1);
  EXPECT_NE(log.find("Global optimal solution found."), std::string::npos) << log;
  int code = -1, current = 0;
  SOLSTATUS(state, &code);
  TSTOPT(pool.data(), state, &current);
  EXPECT_EQ(code, 0);
  EXPECT_EQ(current, -1);
  char title[100] = "";
  GETTITLE(pool.data(), state, title, sizeof title);
  EXPECT_STREQ(title, "MIX");

  const std::string report =
      written([&] { OUTSOL(pool.data(), state, &yes, "", 0, &none, "Y", 1, &one, &no, &none); });
  // The best point is X = 3, Y = 1 with the value 9. The report is asked for Y alone, so the line
  // for X must be missing.
  EXPECT_NE(report.find("Y        1.000000"), std::string::npos) << report;
  EXPECT_EQ(report.find("X        3.000000"), std::string::npos) << report;

  load("MAX = X;\r\nX <= 1;\r\n");
  TSTOPT(pool.data(), state, &current);
  // Loading another text makes the earlier solution count no longer, though nothing was solved in
  // between.
  EXPECT_EQ(current, 0);
  const int first = 1, last = 2, plain = 0, indent = 3;
  EXPECT_EQ(
      written([&] { LOOK2(pool.data(), state, &first, &last, &plain, " ", 1, &no, &yes, &yes, &indent); }),
      "   1]MAX = X;\n   2]X <= 1;\n");
  DORANGE(pool.data(), state);
  RLSCOMPANDGEN(pool.data(), state);
  DORANGE(pool.data(), state);
  // The model was not solved after it was loaded, so asking for ranges ends with message 88, also
  // once RLSCOMPANDGEN has been called.
  EXPECT_EQ(typingHost.messages.back(), 88);
}

TEST_F(EntryPoints, PrintNothingIntoFilesWhereStandardOutputIsClosed) {
  const int solve = 0, none = 0, yes = -1;
  // Empties the buffer while the real output is still open, so that earlier text does not end up
  // in the file under test.
  std::fflush(stdout);
  const int kept = dup(STDOUT_FILENO);
  close(STDOUT_FILENO);
  INIT(state);
  // POSIX gives a new file the lowest free descriptor, so a file opened while standard output is
  // closed can get its number and receive everything printed. The size check below would show it.
  const int opened = open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600);
  load("MAX = X;\r\nX <= 1;\r\n");
  SOLVER(nullptr, state, &solve, &none, nullptr, &none, &none, " ", 1, &yes);
  // Text still in the buffer has to be written before the old output is put back, or the check
  // would miss it.
  std::fflush(stdout);
  dup2(kept, STDOUT_FILENO);
  close(kept);
  close(opened);
  EXPECT_EQ(std::filesystem::file_size(path), 0);
}

TEST_F(EntryPoints, KeepWhatAHiddenModelHides) {
  constexpr int hiddenModel = 111, solve = 0;
  const int set = 1, get = 0, hidden = 26, coefficients = 52, none = 0, yes = -1, one = 1, three = 3;
  int visible = 0, size = 0;
  double real = 0;
  load("MAX = 2.125*X + 3*Y;\r\nX + Y <= 4;\r\nX + 3*Y <= 6;\r\n");
  // The password is asked for twice. Of the five commands after it, four must be answered with the
  // message for a hidden model and none may show a constraint.
  typingHost.lines = {"HIDE", "secret", "secret", "SET SOLVLG 9", "LOOK ALL", "ALT 1 'X'Z'", "DEL 1", "GEN"};
  const std::string shown = written([&] { COMMND(pool.data(), state, &none); });
  EXPECT_EQ(shown.find("<="), std::string::npos) << shown;
  EXPECT_EQ(typingHost.messages, std::vector(4, hiddenModel));
  const std::string log = run(solve);
  // Solving stays possible: X = 3 and Y = 1 give 2.125 * 3 + 3 = 9.375. The result may be shown,
  // but the coefficient 2.125 may not.
  EXPECT_NE(log.find("9.375000"), std::string::npos) << log;
  EXPECT_EQ(log.find("2.125"), std::string::npos) << log;

  const auto isRefused = [&](auto call) {
    typingHost.messages.clear();
    const std::string log = written(call);
    // Refused means that one message came, the one for a hidden model, and that no variable name
    // was printed.
    return typingHost.messages == std::vector{hiddenModel} && log.find("X") == std::string::npos;
  };
  // The host tries to set the item to 0 itself; the refusals that follow show that this does not
  // uncover the model.
  LINKTOKARN(pool.data(), state, &set, &hidden, &real, &visible);
  for (const int operation : {1, 3, 4, 6, 7, 12, 14, 16, 19, 22, 24, 26})
    EXPECT_TRUE(isRefused([&] {
      SOLVER(pool.data(), state, &operation, &none, nullptr, &none, &one, path.c_str(), 1, &yes);
    })) << operation;
  EXPECT_TRUE(isRefused([&] { DODEBUG(pool.data(), state, &none, &none, nullptr); }));
  EXPECT_TRUE(isRefused(
      [&] { LOOK2(pool.data(), state, &one, &three, &one, "own", 3, &none, &none, &none, &none); }));
  GETMODELSIZE(pool.data(), state, &size);
  EXPECT_EQ(size, 1);
  for (const int item : {22, 30, coefficients}) {  // where the text is, and how long
    LINKTOKARN(pool.data(), state, &get, &item, &real, &size);
    EXPECT_EQ(size, 0) << item;
  }

  // The next ordinary text is no longer hidden, and its real size is told again.
  load("MAX = Z;\r\nZ <= 1;");
  GETMODELSIZE(pool.data(), state, &size);
  EXPECT_EQ(size, 20);
}

TEST_F(EntryPoints, StopWhenACallbackThrowsWheneverThatIs) {
  constexpr int solve = 0, userInterrupt = 73;
  const int none = 0, yes = -1;
  typingHost.lines = {"SET NTHRDS 4", "SET LCORES 4"};
  written([&] { COMMND(pool.data(), state, &none); });
  load("SETS: S/1..9/: X; ENDSETS\r\nMAX = @SUM(S: X);\r\n@FOR(S(I): @SUM(S(J): (I + J)*X(J)) <= 9);\r\n");
  int stopped = 0;
  // Each round lets one more callback pass before one throws. The counter falls below zero once it
  // has thrown; a solve that ends with the counter still at zero or more had too few callbacks,
  // but the loop ends on the first negative count.
  for (int calls = 0; typingHost.callsBeforeThrow < 0; ++calls) {
    // Makes each round start from the text again, so that a throw can also hit the steps before
    // solving.
    RLSCOMPANDGEN(pool.data(), state);
    typingHost.messages.clear();
    typingHost.callsBeforeThrow = calls;
    written([&] { SOLVER(pool.data(), state, &solve, &none, nullptr, &none, &none, " ", 1, &yes); });
    if (typingHost.messages == std::vector{userInterrupt}) ++stopped;
  }
  EXPECT_GT(stopped, 2);
  typingHost.callsBeforeThrow = -1;
  // An interrupted run must not spoil the state: the same model is solved to the end afterwards.
  EXPECT_NE(run(solve).find("Global optimal solution found."), std::string::npos);
}

TEST_F(EntryPoints, LeaveNothingOfAHiddenTextBehind) {
  const int none = 0;
  load("MAX = PROFIT;\r\nPROFIT <= 4711;\r\n");
  // Hides and solves the model, tries to alter it and then types a new one in its place, so that
  // the old text may linger in several places.
  typingHost.lines = {"HIDE", "secret", "secret", "GO", "ALT ALL '4711'4712'", "MODEL:", "MAX = X;", "END"};
  written([&] { COMMND(pool.data(), state, &none); });
  const auto holds = [](const void* memory, std::size_t bytes) {
    const std::string_view text(static_cast<const char*>(memory), bytes);
    return text.find("PROFIT") != text.npos || text.find("secret") != text.npos;
  };
  // Shows first that the search does find the old text in the pool; without this the checks after
  // DELETENIMBA would prove nothing.
  EXPECT_TRUE(holds(pool.data(), POOL_BYTES));
  DELETENIMBA(state);
  EXPECT_FALSE(holds(pool.data(), POOL_BYTES));
  EXPECT_FALSE(holds(state, static_cast<std::size_t>(SIZEOFKSTTYPE())));
}

TEST_F(EntryPoints, FindNothingWhereNoModelIsGenerated) {
  constexpr int solve = 0, declaredBlocks = 5, noBlocks = 3;
  const int noMode = 0, two = 2, ownNames = 0;
  int found = 0, status = -1, blocks[4] = {};
  load("MAX = X;\r\nX <= 1;\r\n");
  EXPECT_EQ(COMPILE(pool.data(), state, &noMode), -1);
  GETPERM(pool.data(), state, &declaredBlocks, &two, &found, blocks, blocks + 1, blocks + 2, blocks + 3,
          &status);
  // Compiling alone generates no model, so there are no blocks to hand out and the call says so by
  // its status.
  EXPECT_EQ(status, noBlocks);
  run(solve);
  RLSCOMPANDGEN(pool.data(), state);
  // The status still holds the 3 from above, so the 0 expected next has to be written by this
  // call.
  LOADNAMES(pool.data(), state, &ownNames, &status);
  EXPECT_EQ(status, 0);
}

TEST_F(EntryPoints, ReadAndWriteSolverFiles) {
  constexpr int writeMps = 3;
  const int mps = 1, freeForm = 0, ownNames = 0, noMode = 0;
  const std::string file = ownFolder() + "model.mps", bad = ownFolder() + "bad.mps";
  int status = -1;
  load("[GAIN] MAX = 2*X + 3*Y;\r\n[ROOM] X + Y <= 4;\r\n");
  EXPECT_EQ(COMPILE(pool.data(), state, &noMode), -1);
  run(writeMps, file);
  LOADNAMES(pool.data(), state, &ownNames, &status);
  EXPECT_EQ(status, 0);

  const auto read = [&](const std::string& name) {
    written([&] { LOADMPFILE(pool.data(), state, name.c_str(), 1, &mps, &freeForm, &status); });
    return status;
  };
  EXPECT_EQ(read(file), 0);
  const std::string log = run(0);
  // With X + Y <= 4 the best choice is Y = 4, worth 12; the model read back from the file must
  // give the same value.
  EXPECT_NE(log.find("12.00000"), std::string::npos) << log;
  EXPECT_EQ(written([&] { RESULTSUMMARY(pool.data(), state); }).find("Global optimal solution found."), 2U);
  // Q is no row type of the MPS format, so the file is there but cannot be read; a file that does
  // not exist has a status of its own.
  std::ofstream(bad) << "ROWS\n N GAIN\n Q ROOM\n";
  EXPECT_EQ(read(bad), 3);
  EXPECT_EQ(read(ownFolder() + "none"), 4);

  load("X + ;\r\n");
  written([&] { EXPECT_EQ(COMPILE(pool.data(), state, &noMode), 0); });
}

TEST_F(EntryPoints, ExplainAModelWithoutSolution) {
  const int none = 0;
  load("MIN = X;\r\n[LOW] X + Y >= 4;\r\n[HIGH] X + Y <= 3;\r\n[REST] X <= 10;\r\n");
  run(0);
  const std::string report = written([&] { DODEBUG(pool.data(), state, &none, &none, &none); });
  EXPECT_NE(report.find("LOW"), std::string::npos) << report;
  // LOW and HIGH contradict each other, at least 4 against at most 3. REST takes no part in that
  // and must not be blamed.
  EXPECT_EQ(report.find("REST"), std::string::npos) << report;
}

TEST_F(EntryPoints, KeepTheDatabaseUser) {
  const int keep = 1, tell = 0;
  char user[128] = "planner", password[128] = "a b", knownUser[128], knownPassword[128];
  DBUSER(state, &tell, knownUser, 128, knownPassword, 128);
  // The array was not initialised, so the empty name must have been written by the call.
  EXPECT_STREQ(knownUser, "");
  DBUSER(state, &keep, user, 128, password, 128);
  DBUSER(state, &tell, knownUser, 128, knownPassword, 128);
  EXPECT_STREQ(knownUser, "planner");
  EXPECT_STREQ(knownPassword, "a b");
}

TEST_F(EntryPoints, CommandsCarryTheHostsWord) {
  typingHost.lines = {"XYZ", "QUIT", "never read"};
  const int word = 7;
  COMMND(pool.data(), state, &word);
  EXPECT_EQ(typingHost.word, 7);
  EXPECT_EQ(typingHost.messages, std::vector<int>{117});
  // QUIT ends the reading, so one line is left over. XYZ is no command and brings the only
  // message.
  EXPECT_EQ(typingHost.lines.size(), 1U);
}

TEST_F(EntryPoints, ExchangeTheOptions) {
  constexpr int OPTIONS = 138, LINLEN = 22, ILFTOL = 1;
  int count = 0, kinds[OPTIONS], integers[OPTIONS], standard[OPTIONS], least[OPTIONS], most[OPTIONS];
  double reals[OPTIONS], realStandard[OPTIONS], realLeast[OPTIONS], realMost[OPTIONS];
  const auto read = [&] {
    RETTOLS(state, &count, kinds, reals, realStandard, realLeast, realMost, integers, standard, least, most);
  };
  read();
  EXPECT_EQ(count, OPTIONS);
  EXPECT_EQ(kinds[LINLEN - 1], 1);
  EXPECT_EQ(least[LINLEN - 1], 64);
  EXPECT_EQ(most[LINLEN - 1], 800);
  // Options are counted from 1 and arrays from 0, hence the subtraction; 100 lies within the
  // limits 64 to 800 checked above.
  integers[LINLEN - 1] = 100;
  reals[ILFTOL - 1] = 0.5;
  RECTOLS(state, &count, reals, integers);
  read();
  EXPECT_EQ(integers[LINLEN - 1], 100);
  EXPECT_EQ(reals[ILFTOL - 1], 0.5);
  integers[LINLEN - 1] = 0;  // not allowed: it keeps its value
  RECTOLS(state, &count, reals, integers);
  read();
  EXPECT_EQ(integers[LINLEN - 1], 100);

  const std::string folder = ownFolder();
  const int width = 260;
  int status = -1, found = 0;
  // Taken out of the environment so that the outcome does not depend on how the tests were
  // started.
  unsetenv("KARST_18_CNF_FILE");
  unsetenv("KARST_18_HOME");
  PUTCONFIG(state, "", 0, folder.c_str(), width, &width, &status);
  EXPECT_EQ(status, 0);
  char place[800];
  GETCFGLOC(state, place, sizeof place);
  // Resets the options between writing and reading, so that the 100 found afterwards must come
  // from the file.
  DEFPARAM(state);
  GETCONFIG(state, "", 0, folder.c_str(), width, &width, &found, &status);
  EXPECT_EQ(found, -1);
  EXPECT_EQ(status, 0);
  read();
  EXPECT_EQ(integers[LINLEN - 1], 100);
  // Succeeds only if the file was really at the place that was told, and leaves nothing behind.
  EXPECT_TRUE(std::filesystem::remove(place));
}

TEST_F(EntryPoints, HandOutMemory) {
  const int integerType = 2;
  int n = 5, handle = 0, status = -1;
  SETBLK(&integerType, &n, pool.data(), state, &handle, &status);
  EXPECT_EQ(status, 0);
  // Five integers of 4 bytes are 20 bytes, rounded up to 24, which hold six; the new count comes
  // back in n.
  EXPECT_EQ(n, 6);  // whole units of 8 bytes
  EXPECT_GT(handle, 0);
  RLSBLK(state, &handle);
  EXPECT_EQ(handle, 0);
}

TEST_F(EntryPoints, TellDates) {
  const double day = 86400;
  int year, month, date, hour, minute, weekday;
  double second;
  EXPECT_EQ(STM2DMY(state, &day, &year, &month, &date, &hour, &minute, &second, &weekday), -1);
  // One day after the start of 1900 is 2 January, a Tuesday, which counts as 2.
  EXPECT_EQ((std::vector<int>{year, month, date, hour, minute, weekday}),
            (std::vector<int>{1900, 1, 2, 0, 0, 2}));
  const double never = 1e300;
  EXPECT_EQ(STM2DMY(state, &never, &year, &month, &date, &hour, &minute, &second, &weekday), 0);
}

}  // namespace
