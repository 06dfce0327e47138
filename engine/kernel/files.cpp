/*
 * Opens files by name and keeps them as numbered units until they are closed. Names for reading
 * are also found when their letters differ in case, and plain text passes through withOneVersion
 * and loses its byte order mark before anyone reads it.
 */
#include <strings.h>

#include <algorithm>
#include <filesystem>
#include <utility>

#include "engine/kernel/kernel.h"
#include "links/files/one_version.h"

namespace karst {

namespace fs = std::filesystem;

namespace {

/// An existing path that differs from this one at most in small and capital letters; empty when there is
/// none.
fs::path findIgnoringCase(const fs::path& wanted) {
  // Resolves one folder level at a time and prefers an exact match: Data/In.txt can lead to
  // data/in.TXT. Among several candidates the smallest name wins, so the order of directory
  // entries doesn't matter.
  fs::path found = wanted.root_path();
  for (const fs::path& part : wanted.relative_path()) {
    std::error_code error;
    if (fs::exists(found / part, error)) {
      found /= part;
      continue;
    }
    fs::path match;
    fs::directory_iterator entry(found.empty() ? "." : found, error);
    for (; !error && entry != fs::directory_iterator(); entry.increment(error)) {
      const fs::path name = entry->path().filename();
      if (strcasecmp(name.c_str(), part.c_str()) == 0 && (match.empty() || name < match)) match = name;
    }
    if (match.empty()) return {};
    found /= match;
  }
  return found;
}

std::FILE* openFile(const std::string& name, const char* mode) {
  std::error_code error;
  // On Linux, fopen can open a folder for reading, and only the reads would fail.
  if (fs::is_directory(name, error)) return nullptr;
  return std::fopen(name.c_str(), mode);
}

constexpr std::string_view BYTE_ORDER_MARK = "\xEF\xBB\xBF";

void skipByteOrderMark(std::FILE* stream) {
  for (const unsigned char expected : BYTE_ORDER_MARK) {
    const int character = std::getc(stream);
    if (character == expected) continue;
    // One character can be pushed back even on a pipe; a mismatch further on needs the stream to
    // go back to its start.
    if (expected == static_cast<unsigned char>(BYTE_ORDER_MARK[0]))
      std::ungetc(character, stream);  // also where no one can go back
    else
      std::rewind(stream);
    return;
  }
}

}  // namespace

std::FILE* openStream(const std::string& name, const char* mode) {
  // A NUL inside the name would cut it short in fopen.
  if (name.empty() || name.find('\0') != std::string::npos) return nullptr;
  std::FILE* stream = openFile(name, mode);
  std::error_code error;
  // Modes that write don't search, so they never land in a file whose name merely looks alike.
  if (stream == nullptr && *mode == 'r' && !fs::exists(name, error)) {
    const fs::path other = findIgnoringCase(name);
    if (!other.empty()) stream = openFile(other, mode);
  }
  if (stream == nullptr || mode != std::string_view("r")) return stream;
  stream = withOneVersion(stream);
  if (stream != nullptr) skipByteOrderMark(stream);
  return stream;
}

std::string_view withoutByteOrderMark(std::string_view text) {
  return text.substr(text.starts_with(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK.size() : 0);
}

std::string programFolder() {
  std::error_code error;
  const fs::path program = fs::read_symlink("/proc/self/exe", error);
  // Appending an empty part leaves a slash at the end, so a file name can follow directly.
  return error ? std::string() : (program.parent_path() / "").string();
}

int openUnit(KSTTYPE& ks, const std::string& name, const char* mode) {
  auto& streams = ks.objects->streams;
  // The search starts above FILE_SLOTS, so the lower units are not given out here. A failed
  // opening leaves the entry null and the unit free.
  const auto free = std::find(streams.begin() + FILE_SLOTS + 1, streams.end(), nullptr);
  if (free == streams.end()) return 0;
  *free = openStream(name, mode);
  if (*free == nullptr && *mode != 'r') tellOfLoss(ks);
  return *free == nullptr ? 0 : static_cast<int>(free - streams.begin());
}

bool closeUnit(KSTTYPE& ks, int unit) {
  std::FILE* stream = std::exchange(ks.objects->streams[unit], nullptr);
  if (stream == nullptr) return true;
  // An earlier error makes the result false without a message; a failure that first shows when
  // fclose writes out the rest is reported here.
  const bool failedBefore = std::ferror(stream) != 0;
  if (std::fclose(stream) == 0) return !failedBefore;
  if (!failedBefore) showMessage(ks, msg::CannotWriteFile);
  return false;
}

}  // namespace karst
