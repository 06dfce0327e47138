#pragma once

#include <string>

namespace karst {

/// Of several programs that read a file, change what they read and write it back, each waits here until the
/// one before it is done: or its changes would be lost. Those that only read wait for these, not for each
/// other: parts of a file that are read one by one belong together then. Where the file system knows no
/// locks, nobody waits.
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
