/*
 * Prints numbered messages and warnings on the standard output unit, and again on the current
 * output unit when that is another one. A message's parts come from the message table, their
 * places are filled from ks.message, the lines are folded to the line length, and an ending may
 * add the statement or model line concerned. Since the arguments are read only while the text is
 * printed, callers have to set them in ks.message before they call showMessage or showWarning.
 */
#include <algorithm>
#include <cctype>
#include <cstring>
#include <string>

#include "engine/kernel/folded_lines.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/message_places.h"
#include "engine/kernel/message_table.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/kernel/wait_for_person.h"
#include "engine/kernel/warnings.h"
#include "links/nimba/nimba.h"

namespace karst {

namespace {

constexpr int EXCERPT = 51;       // longest stretch of a statement that is shown
constexpr int AROUND_ERROR = 25;  // characters on either side of the error when the statement is longer
constexpr int MODEL_LINE_WIDTH = 70;
constexpr int SOLVER_TEXT_WIDTH = 200;

/// Part of a line or statement, with a caret under a character of it. Places count from 1.
void showWithCaret(KSTTYPE& ks, int unit, int modelLine, std::string_view text, int column) {
  int first = 1, last = static_cast<int>(text.size());
  // A text of up to 51 bytes is shown whole. In one of 200 with the error at 100, bytes 75 to 125
  // remain; with the error at 10, bytes 1 to 35.
  if (last - first >= EXCERPT) first = std::max(first, column - AROUND_ERROR);
  if (last - first >= EXCERPT) last = std::min(last, column + AROUND_ERROR);
  // Letters like the German ones take several bytes, but one column.
  const auto goesOn = [&](int p) { return !beginsLetter(text[p - 1]); };
  while (first < column && goesOn(first)) ++first;
  while (last < std::ssize(text) && goesOn(last + 1)) ++last;
  int columns = 0;
  // Counts letters, not bytes, so that the caret stands under the right one. Places behind the end
  // of the text count one column each and aren't looked up in it.
  for (int p = first; p < column; ++p) columns += p > std::ssize(text) || !goesOn(p);

  const std::string number = " " + integerField(modelLine, 6) + "] ";
  writeLineTo(ks, unit, number + std::string(text.substr(first - 1, std::max(last - first + 1, 0))));
  writeLineTo(ks, unit, std::string(number.size() + columns, ' ') + '^');
}

/// Shows the statement in the reader's buffer with a caret under the place of an error. False: there is none
/// to show.
bool showErrorPlace(KSTTYPE& ks, int unit) {
  TextReader& reader = ks.reader;
  int column = ks.message.errorColumn;
  if (ks.model.hidden || !ks.compiler.compiling || column < 1 || column > TEXT_BUFFER_SIZE) return false;
  column = std::max(column, MARKER_SIZE + 1);  // a text of comments alone leaves only the first marker

  int first = 1;
  // Searches backwards for the zero byte that closes the marker in front of the statement. The
  // line number lies just before that byte and may hold zero bytes itself, but from this side the
  // closing one is met first.
  for (int p = column - 1; p >= 6; --p) {
    if (reader.buffer[p - 1] != '\0') continue;
    // This changes the reader's line number, on which showStatement relies for goToModelLine and
    // which showWarning puts back afterwards.
    std::memcpy(&reader.modelLine, &reader.buffer[p - 5], sizeof reader.modelLine);
    first = p + 1;
    break;
  }
  int last = reader.bufferLength;
  for (int p = column + 1; p <= reader.bufferLength; ++p) {
    if (reader.buffer[p - 1] != '\0') continue;
    last = p - 1;
    break;
  }
  const std::string_view statement(&reader.buffer[first - 1], std::max(last - first + 1, 0));
  showWithCaret(ks, unit, reader.modelLine, statement, column - first + 1);
  return true;
}

/// Where a name stands as a word of its own in a line that may hold comments and texts; 0 = nowhere.
int placeOfName(std::string_view line, std::string_view name) {
  const auto isPart = [](char c) { return c == '_' || std::isalnum(static_cast<unsigned char>(c)) != 0; };
  bool comment = false;
  // Adding on the left avoids an unsigned difference, which would wrap for a name longer than the
  // line.
  for (std::size_t i = 0; i + name.size() <= line.size(); ++i) {
    // A comment runs from an exclamation mark to the next semicolon, and the code behind that is
    // searched again.
    if (line[i] == '!' || line[i] == ';') comment = line[i] == '!';
    const bool isQuote = !comment && (line[i] == '\'' || line[i] == '"');
    // A quoted text is skipped up to the same kind of quote. A quote that isn't closed on this
    // line counts as an ordinary character.
    if (const std::size_t end = isQuote ? line.find(line[i], i + 1) : line.npos; end != line.npos) {
      i = end;
      continue;
    }
    // Characters of a name on either side rule a match out: in "X1 + MAX + X" the name X is found
    // at 12, not at 1 or 8.
    const bool whole = (i == 0 || !isPart(line[i - 1])) &&
                       (i + name.size() == line.size() || !isPart(line[i + name.size()]));
    if (!comment && whole && std::ranges::equal(line.substr(i, name.size()), name, {}, upperCase, upperCase))
      return static_cast<int>(i) + 1;
  }
  return 0;
}

/// Shows the line nearest to the one that a run has reached in which the name that the message is about
/// stands, else the one that it has reached. A statement may fill several lines.
void showNameInText(KSTTYPE& ks, int unit) {
  constexpr int farthest = 20;
  const int reached = ks.message.executingLine;
  if (ks.model.hidden || reached < 1 || reached > ks.model.lineCount) return;
  std::string_view name = ks.message.objectText;
  // An element such as SHIP(A,B) is looked for by its attribute's name alone, as the model text
  // may have other subscripts there.
  name = name.substr(0, name.find('('));
  // Goes outwards from the line reached, and at equal distance the later line is tried first: 10,
  // 11, 9, 12, 8.
  for (int away = 0; away <= farthest && !name.empty(); ++away)
    for (const int line : {reached + away, reached - away}) {
      if (line < 1 || line > ks.model.lineCount) continue;
      const std::string text(modelLineText(ks, line));
      if (const int place = placeOfName(text, name)) return showWithCaret(ks, unit, line, text, place);
    }
  writeLineTo(ks, unit, " " + integerField(reached, 6) + "] " + std::string(modelLineText(ks, reached)));
}

void showStatement(KSTTYPE& ks, int unit) {
  if (!ks.compiler.compiling) return;
  writeBlankLines(ks, unit, 1);
  if (showErrorPlace(ks, unit)) goToModelLine(ks.reader.modelLine);
}

/// Shows the model line on which a run stopped.
void showModelLine(KSTTYPE& ks, int unit) {
  const int line = ks.message.executingLine;
  if (!ks.model.hidden && ks.message.running && line >= 1 && line <= ks.model.lineCount) {
    writeBlankLines(ks, unit, 1);
    writeLineTo(ks, unit, "  The error occurred on or near the following line:");
    // The line length is changed for this line only; the destructor puts the user's setting back.
    const Restore width(integerOption(ks, opt::LINLEN), MODEL_LINE_WIDTH);
    const std::string number = ks.model.rowSyntax == 1 ? "" : "     " + std::to_string(line) + ']';
    writeLineTo(ks, unit, number + std::string(modelLineText(ks, line)));
    goToModelLine(line);
  }
  writeBlankLines(ks, unit, 1);
}

void showSolverText(KSTTYPE& ks, int unit) {
  char text[512] = "";
  if (NBgetErrorMessage(ks.objects->environment, ks.message.number1, text) != 0) return;
  Restore width(integerOption(ks, opt::LINLEN), SOLVER_TEXT_WIDTH);
  writeLineTo(ks, unit, std::string("  ") + text);
}

void showEnding(KSTTYPE& ks, int unit, MessageEnding ending) {
  switch (ending) {
    case MessageEnding::Plain:
      return;
    case MessageEnding::Syntax:
      return showStatement(ks, unit);
    case MessageEnding::SyntaxAlways:
      writeBlankLines(ks, unit, 1);
      if (showErrorPlace(ks, unit)) goToModelLine(ks.reader.modelLine);
      return;
    case MessageEnding::Run:
      return showModelLine(ks, unit);
    // The two mixed endings differ in what decides. Here it is a run in a model that isn't hidden;
    // in the next case it is the compiler being at work.
    case MessageEnding::RunOrSyntax:
      return ks.message.running && !ks.model.hidden ? showModelLine(ks, unit) : showStatement(ks, unit);
    case MessageEnding::SyntaxOrRun:
      return ks.compiler.compiling ? showStatement(ks, unit) : showModelLine(ks, unit);
    case MessageEnding::SolverText:
      return showSolverText(ks, unit);
  }
}

void writeText(KSTTYPE& ks, int unit, std::string_view text) {
  const std::size_t width = integerOption(ks, opt::LINLEN);
  for (const std::string& line : messageLines(ks, text))
    for (const std::string& piece : foldedLines(line, width, line.find_first_not_of(' ')))
      writeLineTo(ks, unit, piece);
}

void showBody(KSTTYPE& ks, int unit, std::span<const MessagePart> parts) {
  MessageEnding ending = MessageEnding::Plain;
  for (const MessagePart& part : parts) {
    if (!part.applies(ks, ks.message)) continue;
    writeText(ks, unit, part.text);
    // The last part that applies decides the ending, so a part whose condition fails has no say in
    // it. If none applies, nothing follows the text.
    ending = part.ending;
  }
  showEnding(ks, unit, ending);
  writeBlankLines(ks, unit, 1);
}

void fill(char (&field)[MESSAGE_TEXT_LENGTH], std::string_view text) {
  text = text.substr(0, MESSAGE_TEXT_LENGTH - 1);
  // std::memmove allows the text to be a view of the very field that is being filled.
  std::memmove(field, text.data(), text.size());
  field[text.size()] = '\0';
}

}  // namespace

// Passes the loss on through RECORD without printing anything, so showMessage can still use it
// when terse output silences the message itself.
void tellOfLoss(KSTTYPE& ks) {
  if (ks.executor.dryRun != 0) return;
  ks.capture.errorNumber = msg::OutputIncomplete;
  RECORD(ks, true);
  RECORD(ks, false);
}

void showMessage(KSTTYPE& ks, int number) {
  // The number is kept even when a dry run or terse output stops the message from being shown.
  ks.message.lastNumber = number;
  if (ks.executor.dryRun != 0) return;
  if (integerOption(ks, opt::TERSEO) >= 3) {
    if (number == msg::OutputIncomplete || number == msg::CannotWriteFile) tellOfLoss(ks);
    return;
  }
  const std::span<const MessagePart> parts = messageParts(number);
  // All messages marked once-only share this counter: after one of them has been shown, another
  // with a different number is held back too. Other messages leave the counter alone.
  if (parts.front().onceOnly && ++ks.message.onceOnlyCounter >= 2) return;

  // Output that the user has suppressed is let through for the message and suppressed again on
  // return.
  Restore suppressed(ks.io.suppressOutput, 0);
  Restore busy(ks.run.busy);
  ERRHOOK();

  const int window = ks.io.standardOutputUnit;
  ks.capture.errorNumber = number;
  ERRCODELINE(ks, window, number);
  showOutput();
  ks.run.busy = 0;
  RECORD(ks, true);
  showBody(ks, window, parts);
  showOutput();
  {
    // The block ends the wait as soon as EBOX returns, before the closing RECORD.
    const WaitForPerson wait(ks);
    EBOX(number);
  }
  RECORD(ks, false);
  showOutput();

  if (ks.io.outputUnit == window) return;
  ERRCODELINE(ks, ks.io.outputUnit, number);
  showBody(ks, ks.io.outputUnit, parts);
  showOutput();
}

void showWarning(KSTTYPE& ks, Warning warning) {
  enum Place { Statement, Name };
  constexpr struct {
    Place place;
    std::string_view text;
  } warnings[] = {
#define WARNING(name, place, text) {place, text},
#include "engine/kernel/warnings.def"
#undef WARNING
  };
  constexpr int onlyErrors = 2;
  if (integerOption(ks, opt::TERSEO) >= onlyErrors || ks.executor.dryRun != 0) return;
  // Compilation goes on after a warning, so the line number that showErrorPlace overwrites has to
  // be restored.
  const Restore line(ks.reader.modelLine);
  const auto& [place, text] = warnings[static_cast<int>(warning)];
  // Settled once for both units, before the first of them is written and changes the count of
  // empty lines.
  const int blankAbove = ks.io.emptyLines > 0 ? 0 : 1;
  const auto show = [&](int unit) {
    writeBlankLines(ks, unit, blankAbove);
    writeText(ks, unit, text);
    writeBlankLines(ks, unit, 1);
    if (place == Name || !showErrorPlace(ks, unit)) showNameInText(ks, unit);
    writeBlankLines(ks, unit, 1);
  };
  show(ks.io.standardOutputUnit);
  if (ks.io.outputUnit != ks.io.standardOutputUnit) show(ks.io.outputUnit);
  showOutput();
}

void reportRunError(KSTTYPE& ks, int status) {
  // The endings that show the model line of a run look at this flag, so it has to be set while the
  // message is printed.
  Restore running(ks.message.running, 1);
  showMessage(ks, runErrorMessage(status));
}

void setObjectText(KSTTYPE& ks, std::string_view text) {
  fill(ks.message.objectText, text);
}

void setSourceText(KSTTYPE& ks, std::string_view text) {
  fill(ks.message.sourceText, text);
}

void setInputText(KSTTYPE& ks, std::string_view text) {
  fill(ks.message.inputText, text);
}

}  // namespace karst
