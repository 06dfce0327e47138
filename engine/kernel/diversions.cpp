/*
 * Redirects output to files and commands from files by swapping the current unit with one kept on
 * a stack, so that ending a level brings back the unit before it. The host can place one diversion
 * of its own among those of the output stack; levels opened before it stay out of reach until it
 * ends.
 */
#include <cstdio>
#include <string>
#include <string_view>
#include <utility>

#include "engine/kernel/kernel.h"

namespace karst {

std::string promptFileName(KSTTYPE& ks) {
  promptForItem(ks, "File name?");
  CommandLine& line = ks.line;
  if (line.length < 1) return {};
  // The cursor counts from 1: with cursor 6 and length 10 the name is the last five characters.
  // Clearing the length then uses up the line.
  const std::string name(line.asTyped + line.cursor - 1, line.asTyped + line.length);
  line.length = 0;
  return name;
}

int openPromptedFile(KSTTYPE& ks, const char* mode) {
  const std::string name = promptFileName(ks);
  setSourceText(ks, name);
  if (name.empty()) return 0;
  const int unit = openUnit(ks, name, mode);
  if (unit == 0) showMessage(ks, msg::CannotOpenFile);
  return unit;
}

// Gives 0 when output now goes to the file, 1 when the nesting is full and 2 when no file was
// opened; only 0 changes the stack.
int divertOutput(KSTTYPE& ks, const std::string& name, const char* mode) {
  InputOutput& io = ks.io;
  if (io.divertDepth == MAX_NESTED_FILES) return 1;
  const int unit = name.empty() ? openPromptedFile(ks, mode) : openUnit(ks, name, mode);
  if (unit == 0) {
    if (!name.empty()) setSourceText(ks, name);
    return 2;
  }
  io.divertStack[io.divertDepth++] = std::exchange(io.outputUnit, unit);
  return 0;
}

void endDiversion(KSTTYPE& ks) {
  InputOutput& io = ks.io;
  // The diversions from before the host's own one end after it.
  if (io.divertDepth == (io.hostDiversion != 0 ? io.hostDiversionDepth : 0)) return;
  // The earlier unit is current again before the file is closed.
  closeUnit(ks, std::exchange(io.outputUnit, io.divertStack[--io.divertDepth]));
}

int DVRTOUT(KSTTYPE& ks, const std::string& name) {
  InputOutput& io = ks.io;
  if (io.hostDiversion != 0) return 1;
  const int unit = openUnit(ks, name, "w");
  if (unit == 0) return 1;
  io.hostDiversion = unit;
  // This depth is the floor for endDiversion and tells RVRTOUT how many later levels to end first.
  io.hostDiversionDepth = io.divertDepth;
  io.outputBeforeHostDiversion = std::exchange(io.outputUnit, unit);
  io.standardOutputUnit = unit;
  return 0;
}

void RVRTOUT(KSTTYPE& ks) {
  InputOutput& io = ks.io;
  if (io.hostDiversion == 0) return;
  while (io.divertDepth > io.hostDiversionDepth) endDiversion(ks);
  io.standardOutputUnit = 0;
  io.outputUnit = io.outputBeforeHostDiversion;
  closeUnit(ks, std::exchange(io.hostDiversion, 0));
}

namespace {

/// Models with fonts and colours lie in compound files.
bool isCompoundFile(std::FILE* file) {
  constexpr std::string_view mark = "\xD0\xCF\x11\xE0";
  const long begin = std::ftell(file);
  // The bytes read for the test could not be put back there.
  if (begin < 0) return false;  // a pipe
  std::string start(mark.size(), '\0');
  start.resize(std::fread(start.data(), 1, start.size(), file));
  std::fseek(file, begin, SEEK_SET);
  return start == mark;
}

}  // namespace

// False means only that the nesting is full, and the unit stays open then. A compound file is
// closed and reported here, which counts as handled.
bool pushCommandFile(KSTTYPE& ks, int newUnit) {
  InputOutput& io = ks.io;
  if (io.takeDepth == MAX_NESTED_FILES) return false;
  if (newUnit > 0 && isCompoundFile(ks.objects->streams[newUnit])) {
    closeUnit(ks, newUnit);
    setSourceText(ks, std::string(ks.message.sourceText) +
                          "\n    It is for the windowed program, which can save it as .kst.");
    showMessage(ks, msg::CannotOpenFile);
    return true;
  }
  io.takeStack[io.takeDepth++] = std::exchange(io.inputUnit, newUnit);
  ks.line.length = 0;
  ks.line.cursor = 1;
  return true;
}

void popCommandFile(KSTTYPE& ks) {
  InputOutput& io = ks.io;
  if (io.takeDepth == 0) return;
  const int unit = std::exchange(io.inputUnit, io.takeStack[--io.takeDepth]);
  if (unit > 0) closeUnit(ks, unit);
}

void takeCommandFile(KSTTYPE& ks) {
  // Checked before the prompt, so no file is opened that could not be stacked.
  if (ks.io.takeDepth == MAX_NESTED_FILES) return showMessage(ks, msg::TakeTooDeep);
  if (const int unit = openPromptedFile(ks, "r")) pushCommandFile(ks, unit);
}

void closeCommandFiles(KSTTYPE& ks) {
  while (ks.io.takeDepth > 0) popCommandFile(ks);
}

}  // namespace karst
