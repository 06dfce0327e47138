#pragma once

#include <string>

namespace karst {

/// False for a file that its owner has write-protected, too, though it could be replaced.
bool mayWrite(const std::string& name);

/// Replaces a file atomically: the old one stays until the new one is complete, and its owner, group and
/// rights are kept.
class FileReplacement {
 public:
  explicit FileReplacement(const std::string& name);
  ~FileReplacement();  ///< deletes what was not put in place
  FileReplacement(const FileReplacement&) = delete;
  FileReplacement& operator=(const FileReplacement&) = delete;

  const std::string& path() const { return path_; }  ///< write here and close it
  bool putInPlace();

 private:
  std::string place_, path_;
  bool unfinished_ = true;  ///< what stands at path_ is of no use
  int lock_ = -1;           ///< on the new file while it is written
};

}  // namespace karst
