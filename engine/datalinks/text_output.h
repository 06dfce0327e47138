#pragma once

#include <cstdio>
#include <string>
#include <string_view>

#include "engine/datalinks/datalinks.h"
#include "links/files/atomic_file.h"

namespace karst {

/// A text file that output statements fill. What was in it stays until all is written.
class TextOutputFile {
 public:
  /// Throws RunEnd when it can't be opened.
  TextOutputFile(KSTTYPE& ks, const std::string& name, bool append);
  ~TextOutputFile() { drop(); }
  TextOutputFile(const TextOutputFile&) = delete;
  TextOutputFile& operator=(const TextOutputFile&) = delete;

  void write(std::string_view text);  ///< throws RunEnd when the file takes no more
  void finish();                      ///< the same; the file has its new contents then

 private:
  void drop();  ///< what was written
  [[noreturn]] void fail();

  const std::string name_;
  const bool append_;
  std::optional<AtomicFile> replacement_;
  std::FILE* stream_ = nullptr;
  long oldSize_ = 0;
};

/// The lines of a report of objects side by side, wrapped at the width of the page.
std::string linesOf(KSTTYPE& ks, const OutputValues& values);

}  // namespace karst
