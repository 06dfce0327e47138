#include "links/files/one_version.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <memory>
#include <string>
#include <thread>

namespace karst {

namespace {

/// Size and time of an open file, which change when something is written into it.
struct Version {
  explicit Version(int file) {
    struct stat now {};
    fstat(file, &now);
    size = now.st_size;
    time = std::chrono::seconds(now.st_mtim.tv_sec) + std::chrono::nanoseconds(now.st_mtim.tv_nsec);
  }
  bool operator==(const Version&) const = default;

  off_t size;
  std::chrono::nanoseconds time;
};

/// Whether a program has the file open for writing: then no lease on it is to be had.
bool isOpenForWriting(int file) {
  fcntl(file, F_SETSIG, SIGURG);  // comes when a program opens it just now; by default it does nothing
  if (fcntl(file, F_SETLEASE, F_RDLCK) != 0) return errno == EAGAIN;
  fcntl(file, F_SETLEASE, F_UNLCK);
  return false;
}

bool readWhole(int file, std::size_t expected, std::string& text) {
  std::size_t used = 0;
  text.resize(expected + 1);
  for (ssize_t count = 1; count > 0; used += static_cast<std::size_t>(count)) {
    if (used == text.size()) text.resize(2 * used);
    count = pread(file, text.data() + used, text.size() - used, static_cast<off_t>(used));
    if (count < 0) return false;
  }
  text.resize(used);
  return true;
}

/// Reads one version of a file. One that a program is still writing will do when the program doesn't end
/// soon.
bool readOneVersion(int file, std::string& text) {
  constexpr std::chrono::milliseconds pause(5), aMoment(100), longestWait(1000);
  const auto start = std::chrono::steady_clock::now();
  for (;; std::this_thread::sleep_for(pause)) {
    const Version before(file);
    const auto age = std::chrono::system_clock::now().time_since_epoch() - before.time;
    const bool isGrowing = age < aMoment && isOpenForWriting(file);
    const bool isOne =
        readWhole(file, static_cast<std::size_t>(before.size), text) && Version(file) == before;
    if ((isOne && !isGrowing) || std::chrono::steady_clock::now() - start > longestWait) return isOne;
  }
}

/// What a stream reads that has no file.
struct Text {
  std::string contents = {};
  std::size_t place = 0;
};

ssize_t readText(void* cookie, char* buffer, std::size_t size) {
  Text& text = *static_cast<Text*>(cookie);
  const std::size_t count = text.contents.copy(buffer, size, text.place);
  text.place += count;
  return static_cast<ssize_t>(count);
}

int seekText(void* cookie, off64_t* offset, int from) {
  Text& text = *static_cast<Text*>(cookie);
  const auto size = static_cast<off64_t>(text.contents.size()), here = static_cast<off64_t>(text.place);
  const off64_t place = *offset + (from == SEEK_CUR ? here : from == SEEK_END ? size : 0);
  if (place < 0 || place > size) return -1;
  *offset = place;
  text.place = static_cast<std::size_t>(place);
  return 0;
}

int closeText(void* cookie) {
  delete static_cast<Text*>(cookie);
  return 0;
}

}  // namespace

std::FILE* withOneVersion(std::FILE* stream) {
  struct stat about {};
  if (fstat(fileno(stream), &about) != 0 || !S_ISREG(about.st_mode)) return stream;
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> original(stream, &std::fclose);
  auto text = std::make_unique<Text>();
  if (!readOneVersion(fileno(stream), text->contents)) return nullptr;
  return fopencookie(text.release(), "r", {readText, nullptr, seekText, closeText});
}

}  // namespace karst
