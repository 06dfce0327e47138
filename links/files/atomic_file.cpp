#include "links/files/atomic_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string_view>
#include <vector>

namespace karst {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view MARK = ".saving-", ANY = "XXXXXX";

/// Deletes the incomplete files of programs that were killed; one that is still being written is locked. The
/// library for workbooks writes beside it into another one, whose name has a second ending.
void removeLeftovers(const fs::path& place) {
  const std::string start = place.filename().string().append(MARK);
  const std::size_t length = start.size() + ANY.size();
  std::error_code error;
  std::vector<std::string> found;
  for (fs::directory_iterator entry(place.parent_path(), error), end; !error && entry != end;
       entry.increment(error)) {
    const std::string name = entry->path().filename();
    const bool hasSecondEnding = name.size() == length + 1 + ANY.size() && name[length] == '.';
    if (name.starts_with(start) && (name.size() == length || hasSecondEnding)) found.push_back(name);
  }
  for (const std::string& name : found) {
    const fs::path path = place.parent_path() / name, locked = place.parent_path() / name.substr(0, length);
    const int file = open(locked.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
    if (file < 0 && errno != ENOENT) continue;
    if (file < 0 || flock(file, LOCK_EX | LOCK_NB) == 0) unlink(path.c_str());
    if (file >= 0) close(file);
  }
}

/// Makes an empty file and locks it; -1 when the folder takes no new files.
int makeLocked(const fs::path& place, std::string& path) {
  for (;;) {
    path = place.string().append(MARK).append(ANY);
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
  const int file = error ? -1 : open(to.c_str(), O_WRONLY | O_CLOEXEC);
  if (file < 0) return false;
  const int lacking = size == 0 ? 0 : posix_fallocate(file, 0, size);
  const bool done = ftruncate(file, lacking == 0 ? size : before) == 0 && lacking == 0;
  close(file);
  if (lacking != 0) errno = lacking;
  return done && copyContents(from, to);
}

}  // namespace

bool mayWrite(const std::string& name) {
  return faccessat(AT_FDCWD, name.c_str(), W_OK, AT_EACCESS) == 0;
}

bool isLackOfRoom(int error) {
  return error == ENOSPC || error == EDQUOT || error == EFBIG;
}

bool copyContents(const std::string& from, const std::string& to) {
  std::ifstream source(from, std::ios::binary);
  std::ofstream target(to, std::ios::binary | std::ios::in);  // doesn't shorten it
  std::vector<char> piece(1 << 16);
  while (source && target) {
    source.read(piece.data(), std::ssize(piece));
    target.write(piece.data(), source.gcount());
  }
  target.close();
  return source.eof() && !target.fail();
}

AtomicFile::AtomicFile(const std::string& name) : target_(name), path_(name) {
  std::error_code error;
  const fs::path old = fs::canonical(name, error);                   // a link stays a link
  unfinished_ = error && !fs::is_symlink(fs::symlink_status(name));  // half a new file is of no use
  if (error) return;

  if (!fs::is_regular_file(old, error)) return;  // a device takes what it is given
  if (!mayWrite(old)) return;                    // opening it will fail
  std::string temporary;
  for (const fs::path& folder : {old.parent_path(), fs::temp_directory_path(error)}) {
    const fs::path place = folder / old.filename();
    removeLeftovers(place);
    lock_ = makeLocked(place, temporary);
    if (lock_ >= 0) break;
  }
  if (lock_ < 0) return;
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
  // The old file is overwritten where it can't be replaced: the new one can't get its owner, the folder takes
  // no new files, or it is a mount point of its own.
  const bool isBeside = fs::path(path_).parent_path() == fs::path(target_).parent_path();
  unfinished_ =
      !isBeside || !copyOwnerAndMode(path_, target_) || std::rename(path_.c_str(), target_.c_str()) != 0;
  return !unfinished_ || copyInto(path_, target_);
}

}  // namespace karst
