#include "tests/library/library_host.h"

#include <cstdio>
#include <cstdlib>
#include <deque>
#include <sstream>

#include "engine/commands/commands.h"
#include "engine/karst.h"

namespace {

std::deque<std::string> typedLines;
karst::LibraryEngine* current = nullptr;

std::string withoutTrailingBlanks(const std::string& text) {
  std::istringstream lines(text);
  std::string result;
  for (std::string line; std::getline(lines, line);) {
    line.erase(line.find_last_not_of(" \r") + 1);
    result += line;
    if (!lines.eof()) result += '\n';
  }
  return result;
}

}  // namespace

int GETCALLINPUT(int*, char* buffer, int, int* length) {
  if (typedLines.empty()) {
    *length = -1;
    return 1;
  }
  *length = static_cast<int>(typedLines.front().copy(buffer, static_cast<std::size_t>(*length)));
  typedLines.pop_front();
  return 1;
}

int SIGERROR(int*, const int* number, const char* text) {
  current->messageNumbers.push_back(*number);
  current->messageTexts.emplace_back(text);
  return 1;
}

int SIGBOXF(const char*, int) {
  return 1;
}
int STATUPD(int*, const int*, const int*) {
  return 1;
}
int WATSUPGEN(int*, const int*, const double*) {
  return 1;
}
int NWATSUPC(int*, const int*, const double*) {
  return 1;
}
int USERINTERRUPT(int*, int*) {
  return 1;
}
int WINDOZ() {
  return 1;
}
int GETPTRNAMES(int*, const int*, const int*, const int*, char*, int*, int*) {
  return 1;
}
int GETPTRVALS(int*, const int*, const int*, double*) {
  return 1;
}
int PUTPTRSET(int*, const int*, const int*, const char*) {
  return 1;
}
int PUTPTRVALS(int*, const int*, const int*, const double*) {
  return 1;
}

namespace karst {

LibraryEngine::LibraryEngine(int poolWords)
    : ks(*new KSTTYPE), record_(&ks), pool_(static_cast<std::size_t>(poolWords)) {
  current = this;
  typedLines.clear();
  INIT(ks);
  ks.objects->pool = pool_.data();
  ks.blocks.total = poolWords;
  INTMEM(ks);
}

LibraryEngine::~LibraryEngine() {
  endEngine(ks);
}

void LibraryEngine::type(std::string_view lines) {
  std::istringstream text{std::string(lines)};
  for (std::string line; std::getline(text, line);) typedLines.push_back(line);
}

std::string LibraryEngine::printed(const std::function<void()>& action) {
  char* text = nullptr;
  std::size_t size = 0;
  std::FILE* const window = stdout;
  stdout = open_memstream(&text, &size);
  action();
  std::fclose(stdout);
  stdout = window;
  const std::string result(text, size);
  std::free(text);
  return withoutTrailingBlanks(result);
}

std::string LibraryEngine::session(std::string_view lines) {
  type(lines);
  return printed([&] { COMMND(ks, 0); });
}

}  // namespace karst
