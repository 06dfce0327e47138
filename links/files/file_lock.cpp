/*
 * Opens a file and waits for an advisory lock on it, over again until the locked file is the one
 * its path names; closing the descriptor gives the lock up.
 */
#include "links/files/file_lock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

namespace karst {

namespace {

// A path that is gone counts as replaced: the next open fails and ends the loop.
bool isStillAt(const std::string& path, int file) {
  struct stat opened {
  }, now{};
  return fstat(file, &opened) == 0 && stat(path.c_str(), &now) == 0 && opened.st_dev == now.st_dev &&
         opened.st_ino == now.st_ino;
}

}  // namespace

FileLock::FileLock(const std::string& path, Use use) {
  for (;;) {
    file_ = open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC);
    if (file_ < 0) return;
    int locked;
    while ((locked = flock(file_, use == Use::Read ? LOCK_SH : LOCK_EX)) != 0 && errno == EINTR) {
    }
    if (locked != 0 || isStillAt(path, file_)) return;
    close(file_);  // meanwhile another file was put in its place
  }
}

FileLock::~FileLock() {
  if (file_ >= 0) close(file_);
}

}  // namespace karst
