/*
 * Checks how an AtomicFile takes a new text at its own path() and puts it in the place of the old
 * file at commit(). The fixture gives a test a folder with one file, plan.kst, holding "old", and
 * clears it afterwards, so the number of entries shows whether something was left behind. Tests
 * about foreign owners need root: they change the effective user and must return to root before
 * the folder is removed.
 */
#include "links/files/atomic_file.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <iterator>

#include "tests/own_folder.h"

using namespace karst;

namespace {

namespace fs = std::filesystem;

class Replacement : public testing::Test {
 protected:
  const fs::path folder = ownFolder() + "karst_replacement";
  const fs::path plan = folder / "plan.kst";

  void SetUp() override {
    fs::create_directories(folder);
    write(plan, "old");
  }
  void TearDown() override { fs::remove_all(folder); }

  static void write(const fs::path& path, const char* text) { std::ofstream(path) << text; }
  static std::string text(const fs::path& path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
  }
  // A link counts as an entry of its own, and so does a temporary file.
  std::ptrdiff_t files() const { return std::distance(fs::directory_iterator(folder), {}); }
};

TEST_F(Replacement, TheOldFileStaysUntilTheNewOneIsWhole) {
  {
    // The block ends without commit(), so the destructor has to throw the half text away.
    AtomicFile file(plan);
    write(file.path(), "half");
    EXPECT_EQ(text(plan), "old");
  }
  {
    // With no older file to keep, giving up must leave neither new.kst nor a temporary one: the
    // count stays 1.
    AtomicFile file(folder / "new.kst");
    write(file.path(), "half");
  }
  EXPECT_EQ(text(plan), "old");
  EXPECT_EQ(files(), 1);
}

TEST_F(Replacement, KeepsLinksAndPermissions) {
  const fs::path link = folder / "link.kst";
  // The target is relative to the link's own folder, so the link points at the plan beside it.
  fs::create_symlink("plan.kst", link);
  fs::permissions(plan, fs::perms::owner_read | fs::perms::owner_write);
  AtomicFile file(link);
  write(file.path(), "new");
  EXPECT_TRUE(file.commit());
  EXPECT_TRUE(fs::is_symlink(link));
  EXPECT_EQ(text(plan), "new");
  EXPECT_EQ(fs::status(plan).permissions(), fs::perms::owner_read | fs::perms::owner_write);
  EXPECT_EQ(files(), 2);
}

TEST_F(Replacement, AColleaguesFileStaysTheColleagues) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can act as somebody else";
  constexpr uid_t COLLEAGUE = 12345, PLANNER = 12346;
  constexpr gid_t PLANNERS = 54321;
  fs::permissions(folder, fs::perms::all);
  ASSERT_EQ(chown(plan.c_str(), COLLEAGUE, PLANNERS), 0);
  const auto replace = [&](mode_t mode, const char* contents) {
    chmod(plan.c_str(), mode);
    // The group goes first, since after seteuid the process no longer has the right to change it;
    // the way back runs in the opposite order.
    if (setegid(PLANNERS) != 0 || seteuid(PLANNER) != 0) return false;
    bool done;
    {
      AtomicFile file(plan);
      write(file.path(), contents);
      done = file.commit();
    }
    return seteuid(0) == 0 && setegid(0) == 0 && done;
  };
  EXPECT_TRUE(replace(0664, "a longer text"));
  EXPECT_EQ(text(plan), "a longer text");
  // The shorter text must leave no tail of the longer one.
  EXPECT_TRUE(replace(0664, "new"));
  EXPECT_EQ(text(plan), "new");
  // Mode 0644 takes writing from the group, so the planner can no longer change the text. What
  // commit() returns is left open here.
  replace(0644, "mine");
  EXPECT_EQ(text(plan), "new");

  AtomicFile byRoot(plan);
  write(byRoot.path(), "root's");
  EXPECT_TRUE(byRoot.commit());
  struct stat now {};
  ASSERT_EQ(stat(plan.c_str(), &now), 0);
  EXPECT_EQ(now.st_uid, COLLEAGUE);
  EXPECT_EQ(now.st_gid, PLANNERS);
  EXPECT_EQ(now.st_mode & 0777, 0644u);
  EXPECT_EQ(files(), 1);
}

TEST_F(Replacement, AFolderWithoutNewFilesKeepsTheOldOneUntilTheEnd) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can act as somebody else";
  fs::permissions(plan, fs::perms::all);
  // Without write permission on the folder no file can be made beside the plan, though the plan
  // itself is writable.
  fs::permissions(folder, fs::perms(0555));
  constexpr uid_t PLANNER = 12346;
  ASSERT_EQ(seteuid(PLANNER), 0);
  {
    AtomicFile file(plan);
    write(file.path(), "half");
    EXPECT_EQ(text(plan), "old");
  }
  EXPECT_EQ(text(plan), "old");
  {
    AtomicFile file(plan);
    write(file.path(), "new text");
    EXPECT_TRUE(file.commit());
    EXPECT_EQ(text(plan), "new text");
  }
  ASSERT_EQ(seteuid(0), 0);
}

TEST_F(Replacement, TakesAwayWhatAKilledProgramLeft) {
  for (const char* name :
       {"plan.kst.saving-aB3xYz", "plan.kst.saving-aB3xYz.1b2c3D", "plan.kst.saving-000000.1b2c3D"})
    write(folder / name, "half");
  write(folder / "plan.kst.backup", "mine");
  AtomicFile first(plan);
  // A second AtomicFile for the same plan may sweep up leftovers, but not what belongs to the
  // first, which is still in use.
  write(first.path() + ".writes", "still needed");
  AtomicFile second(plan);
  EXPECT_TRUE(fs::remove(first.path() + ".writes"));
  write(first.path(), "first");
  EXPECT_TRUE(first.commit());
  EXPECT_EQ(text(plan), "first");
  // The plan, the backup, and the file that the second still holds.
  EXPECT_EQ(files(), 3);
}

TEST_F(Replacement, ADeviceIsNeverReplaced) {
  EXPECT_EQ(AtomicFile("/dev/null").path(), "/dev/null");
}

}  // namespace
