/*
 * Runs an engine inside the test process: it builds the record and its pool, feeds lines through
 * typingHost and catches what goes to stdout. Constructing an engine clears typingHost, so a
 * second one would wipe the messages of the first.
 */
#include "tests/library/library_host.h"

#include <cstdio>
#include <cstdlib>
#include <sstream>

#include "engine/commands/commands.h"
#include "engine/engine.h"

namespace {

std::string withoutTrailingBlanks(const std::string& text) {
  std::istringstream lines(text);
  std::string result;
  for (std::string line; std::getline(lines, line);) {
    // On a blank line find_last_not_of returns npos, and npos + 1 is 0, so the whole line goes.
    line.erase(line.find_last_not_of(" \r") + 1);
    result += line;
    if (!lines.eof()) result += '\n';
  }
  return result;
}

}  // namespace

namespace karst {

LibraryEngine::LibraryEngine(int poolWords)
    : ks(*new KSTTYPE), record_(&ks), pool_(static_cast<std::size_t>(poolWords)) {
  typingHost = {};
  INIT(ks);
  ks.objects->pool = pool_.data();
  ks.blocks.total = poolWords;
  startPool(ks);
}

LibraryEngine::~LibraryEngine() {
  // Runs while record and pool still exist; the members free them after this body.
  endEngine(ks);
}

void LibraryEngine::type(std::string_view lines) {
  std::istringstream text{std::string(lines)};
  for (std::string line; std::getline(text, line);) typingHost.lines.push_back(line);
}

std::string LibraryEngine::printed(const std::function<void()>& action) {
  char* text = nullptr;
  std::size_t size = 0;
  std::FILE* const window = stdout;
  stdout = open_memstream(&text, &size);
  action();
  // Closing flushes the stream and settles text and size, so it comes before the copy.
  std::fclose(stdout);
  stdout = window;
  const std::string result(text, size);
  std::free(text);
  return withoutTrailingBlanks(result);
}

std::string LibraryEngine::session(std::string_view lines) {
  type(lines);
  return printed([&] { runCommandPrompt(ks, 0); });
}

}  // namespace karst
