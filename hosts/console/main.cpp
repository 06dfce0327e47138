// karnd18          reads commands from the standard input until QUIT or its end.
// karnd18 FILE     solves the model in a file and prints the report; exit code 0 when there is a solution.

#include <cstdio>
#include <fstream>
#include <iostream>
#include <memory>
#include <string>

#include "engine/karst.h"

namespace {

constexpr int SOLUTION_CODES[] = {0, 4, 6, 8};  // optimal, feasible, locally optimal, feasible at the cutoff

/// What the callbacks need to know.
struct Console {
  KarstState* state = nullptr;
  std::string typed;  // what is left of a line that is too long for the engine

  bool solvesFile = false;
  std::string modelText;  // until it is loaded
  int solutionCode = -1;
} console;

/// The file's text with CR LF between its lines; false when it can't be read.
bool readModelFile(const char* name, std::string& text) {
  std::ifstream file(name);
  std::string line;
  while (std::getline(file, line)) {
    if (line.ends_with('\r')) line.pop_back();
    text += line + "\r\n";
  }
  return file.eof() && !text.empty();
}

void give(const std::string& line, char* buffer, int* length) {
  *length = static_cast<int>(line.copy(buffer, static_cast<std::size_t>(*length)));
}

// A model file is loaded and solved; then the input ends.
void giveCommandForFile(char* buffer, int* length) {
  if (console.modelText.empty()) {
    SOLSTATUS(console.state, &console.solutionCode);
    *length = -1;
    return;
  }
  const int size = static_cast<int>(console.modelText.size());
  LOADMODEL(nullptr, console.state, console.modelText.c_str(), size, &size);
  console.modelText.clear();
  give("GO YES", buffer, length);  // yes, a text in the row syntax is meant to be one
}

void giveTypedLine(char* buffer, int* length) {
  std::string& line = console.typed;
  if (line.empty() && !std::getline(std::cin, line)) {
    *length = -1;
    return;
  }
  if (line.ends_with('\r')) line.pop_back();
  give(line, buffer, length);
  line.erase(0, static_cast<std::size_t>(*length));
}

}  // namespace

int GETCALLINPUT(int*, char* buffer, int, int* length) {
  console.solvesFile ? giveCommandForFile(buffer, length) : giveTypedLine(buffer, length);
  return 1;
}

// Messages and notices are on the standard output already, or belong there.
int SIGERROR(int*, const int*, const char*) {
  return 1;
}
int SIGBOXF(const char* text, int) {
  std::puts(text);
  return 1;
}

// A terminal shows no progress, and ends a run by ending the program.
int STATUPD(int*, const int*, const int*) {
  return 1;
}
int WATSUPGEN(int*, const int*, const double*) {
  return 1;
}
int NWATSUPC(int*, const int*, const double*) {
  return 1;
}
int USERINTERRUPT(int*, int* flag) {
  *flag = 0;
  return 1;
}
int WINDOZ() {
  return 1;
}

// It has no memory of its own that a model could read or fill.
int GETPTRNAMES(int*, const int*, const int*, const int*, char*, int* count, int* needed) {
  *count = *needed = 0;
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

int main(int argc, char** argv) {
  if (argc > 2) {
    std::cerr << "usage: karnd18 [FILE]\n";
    return 2;
  }
  console.solvesFile = argc == 2;
  if (console.solvesFile && !readModelFile(argv[1], console.modelText)) {
    std::cerr << "karnd18: cannot read a model from " << argv[1] << '\n';
    return 1;
  }

  const std::unique_ptr<char[]> memory(new char[static_cast<std::size_t>(SIZEOFKSTTYPE())]);
  console.state = reinterpret_cast<KarstState*>(memory.get());
  INIT(console.state);
  const int mode = 0;
  if (KARST(console.state, &mode) == 0) {
    std::cerr << "karnd18: not enough memory\n";
    return 1;
  }
  if (!console.solvesFile) return 0;
  for (const int code : SOLUTION_CODES)
    if (console.solutionCode == code) return 0;
  return 1;
}
