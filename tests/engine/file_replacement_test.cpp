/*
 * Checks that the new text of an ordinary file goes to a path of its own and reaches the target
 * through putInPlace. The fixture makes a folder with plan.kst holding "old" for each test and
 * removes it afterwards.
 */
#include "engine/kernel/file_replacement.h"

#include <gtest/gtest.h>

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
  std::ptrdiff_t files() const { return std::distance(fs::directory_iterator(folder), {}); }
};

TEST_F(Replacement, TheOldFileStaysUntilTheNewOneIsWhole) {
  {
    FileReplacement file(plan);
    write(file.path(), "half");
    EXPECT_EQ(text(plan), "old");
  }
  {
    FileReplacement file(folder / "new.kst");
    write(file.path(), "half");
  }
  EXPECT_EQ(text(plan), "old");
  // Neither abandoned replacement leaves its half-written file behind, whether or not the target
  // existed.
  EXPECT_EQ(files(), 1);
}

TEST_F(Replacement, KeepsLinksAndPermissions) {
  const fs::path link = folder / "link.kst";
  fs::create_symlink("plan.kst", link);
  // Narrower than what a new file usually gets, so permissions that are not carried over would
  // show.
  fs::permissions(plan, fs::perms::owner_read | fs::perms::owner_write);
  FileReplacement file(link);
  write(file.path(), "new");
  EXPECT_TRUE(file.putInPlace());
  EXPECT_TRUE(fs::is_symlink(link));
  EXPECT_EQ(text(plan), "new");
  EXPECT_EQ(fs::status(plan).permissions(), fs::perms::owner_read | fs::perms::owner_write);
  // The link and plan.kst, with no third file left over.
  EXPECT_EQ(files(), 2);
}

TEST_F(Replacement, ADeviceIsNeverReplaced) {
  // Writing goes straight to the device.
  EXPECT_EQ(FileReplacement("/dev/null").path(), "/dev/null");
}

}  // namespace
