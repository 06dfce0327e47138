/*
 * Supplies command lines, answers and model lines, from the host or from nested command files.
 * Both promptForItem and readModelLine go through fetchLine, which turns tabs into blanks, drops
 * trailing blanks and can echo the line with passwords masked. promptForItem then fills ks.line,
 * whose cursor counts from 1, while typedLine keeps the whole text so that tellOverlengthLine can
 * measure it afterwards.
 */
#include <algorithm>
#include <cstdio>
#include <new>

#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"

namespace karst {

namespace {

enum class Fetched { Line, FileEnded, InputEnded };

/// Next line of a command file without its end.
bool readFileLine(std::FILE* stream, std::string& line) {
  line.clear();
  int c = std::getc(stream);
  // Only an end before the first character means that no line is left: a last line without a line
  // end still counts, and an empty line gives true.
  if (c == EOF) return false;
  try {
    for (; c != EOF && c != '\n'; c = std::getc(stream)) line += static_cast<char>(c);
  } catch (const std::bad_alloc&) {
    while (c != EOF && c != '\n') c = std::getc(stream);  // the rest is no line of its own
    line = {};
    throw;
  }
  if (line.ends_with('\r')) line.pop_back();
  return true;
}

/// What comes next: a command or an answer may stand in the file that called this one, a line of a model not.
enum class Wanted { Command, ModelLine };

Fetched fetchRawLine(KSTTYPE& ks, Wanted wanted, std::string_view prompt, std::string& line) {
  ks.io.inputEnded = 0;
  for (;;) {
    showPrompt(ks, prompt);
    if (ks.io.inputUnit < 1) {
      if (hostReadLine(ks, prompt, line)) return Fetched::Line;
      ks.io.inputEnded = 1;
      return Fetched::InputEnded;
    }
    std::FILE* stream = ks.objects->streams[ks.io.inputUnit];
    if (readFileLine(stream, line)) return Fetched::Line;
    if (std::ferror(stream) != 0) showMessage(ks, msg::InternalFault);
    popCommandFile(ks);
    // A command is sought next in the calling file, so the loop goes on. A model line must not be,
    // or the commands there would be read as model text.
    if (ks.io.takeDepth == 0 || wanted == Wanted::ModelLine) return Fetched::FileEnded;
  }
}

constexpr std::string_view MASK = "********";

/// Where the password begins in a line whose command takes one, or may stand for one that does; else npos.
std::size_t passwordPlace(std::string line) {
  std::transform(line.begin(), line.end(), line.begin(), upperCase);
  std::size_t start = line.find_first_not_of(": ");
  // An easy slip: these are no options.
  if (start != std::string::npos && line.compare(start, 4, "SET ") == 0)
    start = line.find_first_not_of(' ', start + 4);
  if (start == std::string::npos) return start;
  const std::size_t end = std::min(line.find_first_of(" =", start), line.size());
  const std::string_view word(line.data() + start, end - start);
  for (std::string_view command : {"DBPWD", "HIDE"}) {
    // The argument may follow without a blank, as in HIDEABC, so the place is right behind the
    // command's letters; for an abbreviation such as HI it is the end of the word.
    if (word.starts_with(command)) return start + command.size();
    if (command.starts_with(word)) return end;
  }
  return std::string::npos;
}

/// The line as it may be shown.
std::string publicForm(KSTTYPE& ks, std::string_view prompt, const std::string& line) {
  if (ks.io.secretInput != 0) return std::string(MASK);
  return prompt == COMMAND_PROMPT ? withoutPassword(line) : line;
}

void echo(KSTTYPE& ks, std::string_view prompt, const std::string& line) {
  // fetchLine passes on no empty or blank line, so there is a first character to find.
  const char first = line[line.find_first_not_of(' ')];
  // A line that itself starts with the prompt's character, such as : GO, is shown without a second
  // prompt.
  const bool carriesPrompt = prompt == std::string{first, ' '};
  if (prompt.size() > 2 || carriesPrompt)
    writeLineTo(ks, ks.io.standardOutputUnit, line);
  else
    writeLineTo(ks, ks.io.standardOutputUnit, std::string(prompt).append(line, 0, 198));
}

/// One line without tabs and trailing blanks; empty when there was none.
Fetched fetchLine(KSTTYPE& ks, Wanted wanted, std::string_view prompt, std::string& line) {
  const Fetched fetched = fetchRawLine(ks, wanted, prompt, line);
  if (fetched != Fetched::Line) line.clear();
  std::replace(line.begin(), line.end(), '\t', ' ');
  std::replace(line.begin(), line.end(), '\0', ' ');
  // For a line of blanks find_last_not_of gives npos, and npos + 1 is 0, so the whole line goes.
  line.erase(line.find_last_not_of(' ') + 1);
  if (line.empty()) return fetched;
  if (ks.io.batchMode > 0 || integerOption(ks, opt::ECHOIN) > 0)
    echo(ks, prompt, publicForm(ks, prompt, line));
  return fetched;
}

}  // namespace

std::string withoutPassword(const std::string& commandLine) {
  const std::size_t place = passwordPlace(commandLine);
  // A place of npos finds nothing either, so a line without such a command, or with nothing behind
  // it, comes back unchanged.
  if (commandLine.find_first_not_of(' ', place) == std::string::npos) return commandLine;
  return commandLine.substr(0, place).append(" ").append(MASK);
}

bool canAskAgain(const KSTTYPE& ks) {
  return ks.io.inputUnit == ks.io.terminalUnit && personAnswers();
}

void tellOverlengthLine(KSTTYPE& ks) {
  const std::string& line = ks.objects->typedLine;
  if (static_cast<int>(line.size()) <= ks.line.limit) return;
  setObjectText(ks, ks.io.secretInput != 0 ? std::string(MASK) : withoutPassword(line).substr(0, 40));
  showMessage(ks, msg::LineTooLong);
}

void promptForItem(KSTTYPE& ks, std::string_view prompt) {
  CommandLine& command = ks.line;
  int& cursor = command.cursor;
  cursor = std::max(cursor, 1);
  while (cursor <= command.length && command.text[cursor - 1] != ' ') ++cursor;
  while (cursor <= command.length && command.text[cursor - 1] == ' ') ++cursor;
  // The cursor has left the item it stood on: in GO X it moves from 1 to 4. A comment counts as
  // the end of the line.
  if (cursor <= command.length && command.text[cursor - 1] != command.commentCharacter) return;

  std::string& typed = ks.objects->typedLine;
  do {
    fetchLine(ks, Wanted::Command, prompt, typed);
    std::string line = typed.substr(0, static_cast<std::size_t>(command.limit));
    line.erase(line.find_last_not_of(' ') + 1);
    command.length = static_cast<int>(line.size());
    // An empty line puts the cursor at 0, which is why the loop's condition tests the length
    // before it reads text[cursor - 1].
    cursor = static_cast<int>(line.find_first_not_of(' ') + 1);
    // Padding to LINE_SIZE makes both copies overwrite what a longer line left behind. upperCase
    // moves no character, so the cursor fits both.
    line.resize(LINE_SIZE, ' ');
    line.copy(command.asTyped, LINE_SIZE);
    std::transform(line.begin(), line.end(), line.begin(), upperCase);
    line.copy(command.text, LINE_SIZE);
  } while (command.length > 0 && command.text[cursor - 1] == command.commentCharacter);
  if (prompt != COMMAND_PROMPT) tellOverlengthLine(ks);
}

bool readModelLine(KSTTYPE& ks, std::string& line) {
  if (fetchLine(ks, Wanted::ModelLine, QUESTION_PROMPT, line) == Fetched::Line) return true;
  const int window = ks.io.standardOutputUnit;
  writeBlankLines(ks, window, 1);
  writeLineTo(ks, window, "  The input ended inside the model, before END.");
  writeBlankLines(ks, window, 1);
  return false;
}

}  // namespace karst
