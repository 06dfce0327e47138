#pragma once

#include <cstdlib>
#include <filesystem>
#include <string>

/// A new folder for the files of this test program alone, with '/' at its end: ctest runs several at once. It
/// goes when the program ends.
inline const std::string& ownFolder() {
  struct Folder {
    std::string path = std::filesystem::temp_directory_path() / "karst_test_XXXXXX";
    Folder() {
      if (mkdtemp(path.data()) == nullptr) std::abort();
      path += '/';
    }
    ~Folder() {
      std::error_code ignored;
      std::filesystem::remove_all(path, ignored);
    }
  };
  static const Folder folder;
  return folder.path;
}
