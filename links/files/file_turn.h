#pragma once

#include <string>

namespace karst {

/// Locks a file. Programs that read it, change it and write it back (Change) do so one after the other, or
/// changes would be lost. Those that only read it share the lock: parts that are read one by one are of the
/// same version then. Without effect where the file system has no locks.
class FileTurn {
 public:
  enum class Use { Read, Change };
  FileTurn(const std::string& path, Use use);
  ~FileTurn();
  FileTurn(const FileTurn&) = delete;
  FileTurn& operator=(const FileTurn&) = delete;

 private:
  int file_ = -1;
};

}  // namespace karst
