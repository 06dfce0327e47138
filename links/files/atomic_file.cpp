#include "links/files/atomic_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string_view>
#include <vector>

namespace karst {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view MARK = ".saving-", ANY = "XXXXXX";

/// Deletes the incomplete files of programs that were killed; one that is still being written is locked.
void removeLeftovers(const fs::path& old) {
  const std::string start = old.filename().string().append(MARK);
  std::error_code error;
  std::vector<fs::path> found;
  for (fs::directory_iterator entry(old.parent_path(), error), end; !error && entry != end;
       entry.increment(error)) {
    const std::string name = entry->path().filename();
    if (name.starts_with(start) && name.size() == start.size() + ANY.size()) found.push_back(entry->path());
  }
  for (const fs::path& path : found) {
    const int file = open(path.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
    if (file < 0) continue;
    if (flock(file, LOCK_EX | LOCK_NB) == 0) unlink(path.c_str());
    close(file);
  }
}

/// Makes an empty file and locks it; -1 when the folder takes no new files.
int makeLocked(const fs::path& old, std::string& path) {
  for (;;) {
    path = old.string().append(MARK).append(ANY);
    const int file = mkostemp(path.data(), O_CLOEXEC);
    if (file < 0) return file;
    flock(file, LOCK_EX);
    struct stat state;
    if (fstat(file, &state) != 0 || state.st_nlink > 0) return file;
    close(file);  // another save took it for a leftover
  }
}

/// Gives a file the owner, group and rights of another; false when that isn't allowed.
bool copyOwnerAndMode(const std::string& file, const std::string& other) {
  struct stat wanted {
  }, now{};
  if (stat(other.c_str(), &wanted) != 0) return true;  // deleted meanwhile
  if (stat(file.c_str(), &now) != 0) return false;
  const bool sameOwner = now.st_uid == wanted.st_uid && now.st_gid == wanted.st_gid;
  if (!sameOwner && chown(file.c_str(), wanted.st_uid, wanted.st_gid) != 0) return false;
  return chmod(file.c_str(), wanted.st_mode & 07777) == 0;
}

/// Writes the contents of one file into another, which stays as it was when there is no room for them.
bool copyInto(const std::string& from, const std::string& to) {
  std::error_code error;
  const auto size = static_cast<off_t>(fs::file_size(from, error));
  const auto before = static_cast<off_t>(fs::file_size(to, error));
  const int file = error ? -1 : open(to.c_str(), O_WRONLY);
  if (file < 0) return false;
  const bool fits = size == 0 || posix_fallocate(file, 0, size) == 0;
  bool done = ftruncate(file, fits ? size : before) == 0 && fits;
  close(file);
  if (!done || size == 0) return done;
  std::ifstream source(from, std::ios::binary);
  std::ofstream target(to, std::ios::binary | std::ios::in);
  target << source.rdbuf();
  target.close();
  return !target.fail();
}

}  // namespace

bool mayWrite(const std::string& name) {
  return faccessat(AT_FDCWD, name.c_str(), W_OK, AT_EACCESS) == 0;
}

AtomicFile::AtomicFile(const std::string& name) : target_(name), path_(name) {
  std::error_code error;
  const fs::path old = fs::canonical(name, error);                   // a link stays a link
  unfinished_ = error && !fs::is_symlink(fs::symlink_status(name));  // half a new file is of no use
  if (error) return;

  if (!fs::is_regular_file(old, error)) return;  // a device takes what it is given
  if (!mayWrite(old)) return;                    // opening it will fail
  removeLeftovers(old);
  std::string temporary;
  lock_ = makeLocked(old, temporary);
  if (lock_ < 0) return;
  fs::permissions(temporary, fs::status(old, error).permissions(), error);
  target_ = old;
  path_ = temporary;
  unfinished_ = true;
}

AtomicFile::~AtomicFile() {
  if (unfinished_) unlink(path_.c_str());
  if (lock_ >= 0) close(lock_);
}

bool AtomicFile::commit() {
  if (path_ == target_) {
    unfinished_ = false;
    return true;
  }
  // If the new file can't get the old one's owner, the old file is overwritten instead of replaced.
  if (!copyOwnerAndMode(path_, target_)) return copyInto(path_, target_);
  std::error_code error;
  fs::rename(path_, target_, error);
  unfinished_ = static_cast<bool>(error);
  return !error;
}

}  // namespace karst
