#pragma once

#include <string>

namespace karst {

/// False for a file that its owner has write-protected, too, though it could be replaced.
bool mayWrite(const std::string& name);

/// Whether an error number of a failed write means that the disk is full, or the user's share of it.
bool isLackOfRoom(int error);

/// Writes the contents of a file over the beginning of another; errno tells why it fails.
bool copyContents(const std::string& from, const std::string& to);

/// Replaces a file atomically: the old one stays until the new one is complete, and its owner, group and
/// rights are kept.
class AtomicFile {
 public:
  explicit AtomicFile(const std::string& name);
  ~AtomicFile();  ///< deletes what was not committed
  AtomicFile(const AtomicFile&) = delete;
  AtomicFile& operator=(const AtomicFile&) = delete;

  const std::string& path() const { return path_; }  ///< write here and close it
  bool commit();                                     ///< errno tells why it fails

 private:
  std::string target_, path_;
  bool unfinished_ = true;  ///< what stands at path_ is of no use
  int lock_ = -1;           ///< on the new file while it is written
};

}  // namespace karst
