#include "engine/kernel/file_replacement.h"

#include <unistd.h>

#include <cstdlib>
#include <filesystem>

namespace karst {

namespace fs = std::filesystem;

FileReplacement::FileReplacement(const std::string& name) : place_(name), path_(name) {
  std::error_code error;
  const fs::path old = fs::canonical(name, error);                   // a link stays a link
  unfinished_ = error && !fs::is_symlink(fs::symlink_status(name));  // half a new file is of no use
  if (error) return;

  if (!fs::is_regular_file(old, error)) return;  // a device takes what it is given
  std::string beside = old.string() + ".XXXXXX";
  const int file = mkstemp(beside.data());
  if (file < 0) return;  // the folder takes no new files
  close(file);
  fs::permissions(beside, fs::status(old, error).permissions(), error);
  place_ = old;
  path_ = beside;
  unfinished_ = true;
}

FileReplacement::~FileReplacement() {
  if (unfinished_) unlink(path_.c_str());
}

bool FileReplacement::putInPlace() {
  std::error_code error;
  if (path_ != place_) fs::rename(path_, place_, error);
  unfinished_ = static_cast<bool>(error);
  return !error;
}

}  // namespace karst
