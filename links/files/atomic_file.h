#pragma once

#include <string>

namespace karst {

/// False for a file that its owner has write-protected, too, though it could be replaced.
bool mayWrite(const std::string& name);

/// Replaces a file atomically: the old one stays until the new one is complete, and its owner, group and
/// rights are kept.
class AtomicFile {
 public:
  explicit AtomicFile(const std::string& name);
  ~AtomicFile();  ///< deletes what was not committed
  AtomicFile(const AtomicFile&) = delete;
  AtomicFile& operator=(const AtomicFile&) = delete;

  const std::string& path() const { return path_; }  ///< write here and close it
  bool commit();

 private:
  std::string target_, path_;
  bool unfinished_ = true;  ///< what stands at path_ is of no use
  int lock_ = -1;           ///< on the new file while it is written
};

}  // namespace karst
