#pragma once

#include <string>

namespace karst {

/// Locks a file. Programs that read it, change it and write it back (Change) do so one after the other, or
/// changes would be lost. Those that only read it share the lock: parts that are read one by one are of the
/// same version then. Without effect where the file system has no locks.
class FileLock {
 public:
  enum class Use { Read, Change };
  FileLock(const std::string& path, Use use);
  ~FileLock();
  FileLock(const FileLock&) = delete;
  FileLock& operator=(const FileLock&) = delete;

 private:
  int file_ = -1;
};

}  // namespace karst
