#pragma once

#include <unistd.h>

#include <filesystem>
#include <string>

/// An empty folder for the files of this test program alone, with '/' at its end: ctest runs several at
/// once. It goes when the program ends.
inline const std::string& ownFolder() {
  struct Folder {
    std::string path =
        std::filesystem::temp_directory_path() / ("karst_test_" + std::to_string(getpid())) / "";
    Folder() {
      std::filesystem::remove_all(path);  // a program of that number may have died
      std::filesystem::create_directories(path);
    }
    ~Folder() {
      std::error_code ignored;
      std::filesystem::remove_all(path, ignored);
    }
  };
  static const Folder folder;
  return folder.path;
}
