// karnd18          reads commands from the standard input until QUIT or its end.
// karnd18 FILE     solves the model in a file and prints the report; exit code 1 when there is no solution.
//
// The exit code of both is 1 where something isn't there that the model writes.

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <memory>
#include <new>
#include <string>
#include <utility>

#include "engine/karst.h"
#include "hosts/console/typed_lines.h"
#include "hosts/large_heap.h"

namespace {

constexpr const char* USAGE =
    "karst           starts a session: type commands, end with QUIT; COM lists them;\n"
    "                the exit code is 1 when something couldn't be written, else 0\n"
    "karst FILE      solves the model in FILE and prints its report;\n"
    "                the exit code is 0 when a solution was found and its results are written,\n"
    "                else 1\n"
    "karst --help    shows this text\n"
    "\n"
    "Ctrl-C stops what runs and keeps the best solution so far. Twice within a second it\n"
    "ends the program.\n";

constexpr int LOSSES[] = {134, 195};            // the messages that something couldn't be written
constexpr int SOLUTION_CODES[] = {0, 4, 6, 8};  // optimal, feasible, locally optimal, feasible at the cutoff

/// What the callbacks need to know.
struct Console {
  KarstState* state = nullptr;
  std::string typed;  // what is left of a line that is too long for the engine, or an answer known before

  std::string modelText;  // of a file, until it is solved
  bool isRowSyntax = false;
  int solutionCode = -1;
  bool resultsLost = false;
} console;

/// The file's text with CR LF between its lines; false when it can't be read.
bool readModelFile(const char* name, std::string& text) {
  std::ifstream file(name);
  std::string line;
  while (std::getline(file, line)) {
    if (line.ends_with('\r')) line.pop_back();
    text += line + "\r\n";
  }
  std::ranges::replace(text, '\0', ' ');  // it would end the text
  return file.eof() && !text.empty();
}

// While it solves, the engine may have questions to the user. One answers itself: a text in the row syntax,
// which has no semicolons outside of comments, is meant to be one. So is every file that ends with .ntx.
void solveModelText() {
  const std::string text = std::exchange(console.modelText, {});
  if (console.isRowSyntax) {
    const int set = 1, item = 72;
    int rowSyntax = 1;
    double unused = 0;
    LINKTOKARN(nullptr, console.state, &set, &item, &unused, &rowSyntax);
  } else if (text.find(';') == std::string::npos) {
    console.typed = "YES";
  }
  const int size = static_cast<int>(text.size()), solve = 0, none = 0, freshClock = -1;
  LOADMODEL(nullptr, console.state, text.c_str(), size, &size);
  SOLVER(nullptr, console.state, &solve, &none, nullptr, &none, &none, " ", 1, &freshClock);
  SOLSTATUS(console.state, &console.solutionCode);
}

void giveTypedLine(char* buffer, int* length) {
  std::string& line = console.typed;
  if (line.empty() && !readTypedLine(buffer, line)) {
    *length = -1;
    return;
  }
  *length = static_cast<int>(line.copy(buffer, static_cast<std::size_t>(*length)));
  line.erase(0, static_cast<std::size_t>(*length));
}

int tellNoMemory() {
  std::cerr << "karnd18: not enough memory\n";
  return 1;
}

}  // namespace

int GETCALLINPUT(int*, char* buffer, int, int* length) {
  if (console.modelText.empty()) {
    giveTypedLine(buffer, length);
  } else {
    solveModelText();
    *length = -1;
  }
  return 1;
}

// Messages and notices are on the standard output already, or belong there.
int SIGERROR(int*, const int* number, const char*) {
  if (std::ranges::find(LOSSES, *number) != std::end(LOSSES)) console.resultsLost = true;
  return 1;
}
int SIGBOXF(const char* text, int) {
  std::puts(text);
  return 1;
}

int USERINTERRUPT(int*, int* flag) {
  *flag = stopWasAsked() ? 1 : 0;
  return 1;
}

int main(int argc, char** argv) try {
  keepLargeHeap();
  const std::string_view first = argc > 1 ? argv[1] : "";
  if (first == "--help" || first == "-h") {
    std::cout << USAGE;
    return 0;
  }
  if (argc > 2) {
    std::cerr << USAGE;
    return 2;
  }
  const bool solvesFile = argc == 2;
  if (solvesFile && !readModelFile(argv[1], console.modelText)) {
    std::cerr << "karnd18: cannot read a model from " << argv[1] << '\n';
    return 1;
  }
  if (console.modelText.starts_with("\xD0\xCF\x11\xE0")) {  // a compound file
    std::cerr << "karnd18: open " << argv[1] << " in the windowed program, or save it there as .kst\n";
    return 1;
  }

  console.isRowSyntax = solvesFile && std::filesystem::path(argv[1]).extension() == ".ntx";
  listenToInterrupts();
  const std::unique_ptr<char[]> memory(new char[static_cast<std::size_t>(SIZEOFKSTTYPE())]);
  console.state = reinterpret_cast<KarstState*>(memory.get());
  INIT(console.state);
  const int mode = 0;
  if (KARST(console.state, &mode) == 0) return tellNoMemory();
  if (std::fflush(stdout) != 0 || std::ferror(stdout) != 0) {
    std::cerr << "karnd18: cannot write the output\n";
    return 1;
  }
  if (console.resultsLost) return 1;
  if (!solvesFile) return 0;
  for (const int code : SOLUTION_CODES)
    if (console.solutionCode == code) return 0;
  return 1;
} catch (const std::bad_alloc&) {
  return tellNoMemory();
}
