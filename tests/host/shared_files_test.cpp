/*
 * Tests files under pressure from outside the engine. In the first test a thread rewrites a data
 * file while the engine solves from it again and again; in the second the files to write are mount
 * points on a small file system, first with room and then without. The model itself, or the
 * contents before and after, show whether a file was read or written as a whole.
 */
#include <sched.h>
#include <sys/mount.h>

#include <atomic>
#include <thread>

#include "tests/host/host_test.h"

// Files that other programs use at the same time, or that can't be replaced.

namespace {

class SharedFiles : public HostTest {
 protected:
  static constexpr int SOLVE = 0;
  const std::string folder = ownFolder();
};

TEST_F(SharedFiles, AreReadInOneVersionWhileOthersOverwriteThem) {
  constexpr int count = 20000;
  const std::string file = folder + "figures.txt";
  const auto fill = [&](const char* line) {
    std::ofstream text(file);
    for (int i = 0; i < count; ++i) text << line;
  };
  fill("1\n");
  std::atomic<bool> ended = false;
  std::thread other([&] {
    while (!ended) {
      for (const char* line : {"2\n", "1\n"}) {
        fill(line);
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
      }
    }
  });
  // Figures from one version make SPREAD 0. A mix of 1 and 2 makes it 1, and X <= 0 contradicts X
  // >= 1.
  load("SETS: S/1.." + std::to_string(count) + "/: V; ENDSETS\r\nDATA: V = @TEXT('" + file +
       "'); ENDDATA\r\nCALC: SPREAD = @MAX(S: V) - @MIN(S: V); ENDCALC\r\nMAX = X; X >= 1; X <= 1 - "
       "SPREAD;\r\n");
  // EXPECT goes on after a failure, so the thread is joined; destroying it unjoined would end the
  // program.
  for (int time = 0; time < 15; ++time) EXPECT_NE(run(SOLVE).find("Global optimal"), std::string::npos);
  ended = true;
  other.join();
}

// A file that a container was given from outside is a mount point of its own, which can't be replaced.
TEST_F(SharedFiles, AreWrittenThoughTheyAreMountPointsAndKeptWhereThereIsNoRoom) {
  const std::string small = folder + "small/";
  std::filesystem::create_directory(small);
  // Without MS_PRIVATE the new mounts could spread to the namespace that this one was copied from.
  const bool hasMounts = unshare(CLONE_NEWNS) == 0 &&  // they end with this process
                         mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) == 0 &&
                         mount("small", small.c_str(), "tmpfs", 0, "size=100k") == 0;
  if (!hasMounts) GTEST_SKIP() << "only root can mount";
  const std::string files[] = {small + "plan.xlsx", small + "plan.txt", small + "plan.kst"};
  std::filesystem::copy_file(TESTS "/spreadsheet/calc.xlsx", files[0]);
  for (const std::string& file : files) {
    // Appending nothing creates the text and the model file and leaves the workbook as it is; a
    // bind mount needs an existing target.
    std::ofstream(file, std::ios::app).close();
    ASSERT_EQ(mount(file.c_str(), file.c_str(), nullptr, MS_BIND, nullptr), 0);
  }
  const auto contents = [&] {
    std::vector<std::string> all;
    for (const std::string& name : files) {
      std::ifstream file(name);
      all.emplace_back(std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>());
    }
    return all;
  };
  const auto plan = [&](const std::string& amount) {
    typingHost.messages.clear();
    typingHost.lines = {"MODEL:",
                        "MAX = X; X <= " + amount + ";",
                        "DATA: @TEXT('" + files[1] + "') = X; @OLE('" + files[0] + "', 'SHIP') = X; ENDDATA",
                        "END",
                        "GO",
                        "SAVE " + files[2],
                        "QUIT"};
    written([&] { COMMND(pool.data(), state, &SOLVE); });
    return typingHost.messages;
  };
  const std::vector<std::string> before = contents();
  EXPECT_EQ(plan("3"), std::vector<int>());
  const std::vector<std::string> after = contents();
  for (std::size_t i = 0; i < std::size(files); ++i) EXPECT_NE(after[i], before[i]);

  // As large as the whole file system, so that this write takes what room is left.
  std::ofstream(small + "other") << std::string(100 << 10, 'x');
  // workbook, text and model: there is no room for any
  EXPECT_EQ(plan("4"), (std::vector{386, 134, 195, 134, 195}));
  EXPECT_EQ(contents(), after);
}

}  // namespace
