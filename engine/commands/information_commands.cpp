/*
 * Answers the commands that tell about the program itself: its commands by category, the elapsed
 * time and the version, and it also holds the pause. The category lists go through onBothUnits,
 * which runs the same writer for the window and again for a diverted output. writeCategories
 * numbers the categories from 1, and listCategories takes those numbers as answers until one is
 * empty or out of range.
 */
#include <cmath>

#include "engine/commands/command_handlers.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/kernel/version.h"
#include "engine/solver/solver.h"

namespace karst {

namespace {

constexpr int CATEGORIES = static_cast<int>(CATEGORY_NAMES.size());
// Each keyword is padded to this width. It must not be longer, since the unsigned difference in
// writeCategory would wrap round.
constexpr int COLUMN = 8;

/// The commands of a category, in columns.
void writeCategory(KSTTYPE& ks, int unit, int category) {
  const int width = integerOption(ks, opt::LINLEN) - 6;
  const std::string margin(6, ' ');
  std::string line;
  for (const CommandEntry& entry : COMMAND_TABLE) {
    if (static_cast<int>(entry.category) != category) continue;
    line.append(entry.keyword).append(COLUMN - entry.keyword.size(), ' ');
    // The line is kept open while one more column would still end below the width. With LINLEN 76
    // the width is 70, so a line goes out with 8 keywords: 64 + 8 is no longer less than 70.
    if (static_cast<int>(line.size()) + COLUMN < width) continue;
    writeLineTo(ks, unit, margin + line);
    line.clear();
  }
  // Writes the last line, which the loop left unfilled; there is none if the category ended just
  // with a full line.
  if (!line.empty()) writeLineTo(ks, unit, margin + line);
}

void writeCategories(KSTTYPE& ks, int unit, bool withCommands) {
  writeBlankLines(ks, unit, 1);
  writeLineTo(ks, unit, " KARST commands by category.  For information on a specific command, type:");
  writeLineTo(ks, unit, " 'HELP command-name'.");
  for (int i = 1; i <= CATEGORIES; ++i) {
    writeBlankLines(ks, unit, 1);
    writeLineTo(ks, unit, " " + integerField(i, 3) + ") " + std::string(CATEGORY_NAMES[i - 1]));
    if (withCommands) writeCategory(ks, unit, i);
  }
  writeBlankLines(ks, unit, 1);
}

/// Writes to the window, and to the diversion if there is one.
template <class Write>
void onBothUnits(KSTTYPE& ks, Write write) {
  write(ks.io.standardOutputUnit);
  if (ks.io.outputUnit != ks.io.standardOutputUnit) write(ks.io.outputUnit);
}

}  // namespace

void listCommands(KSTTYPE& ks) {
  onBothUnits(ks, [&](int unit) { writeCategories(ks, unit, true); });
}

void listCategories(KSTTYPE& ks) {
  onBothUnits(ks, [&](int unit) { writeCategories(ks, unit, false); });
  for (;;) {
    onBothUnits(ks, [&](int unit) {
      writeLineTo(ks, unit, " Which category is of interest (1 to" + integerField(CATEGORIES, 3) + ")?");
    });
    // Drops what is left of the earlier line before the next answer is looked for.
    ks.line.length = ks.line.lineCounter = 0;
    goToNextItem(ks);
    double category;
    // The number is compared only after it was read. The upper test lets fractions through, which
    // the cast below cuts off: 2.7 asks for category 2.
    if (ks.line.length < 1 || !takeOnlyTypedNumber(ks, category) || category < 1 ||
        category >= CATEGORIES + 1)
      return;
    onBothUnits(ks, [&](int unit) {
      writeLineTo(ks, unit, " The commands in this category are:");
      writeCategory(ks, unit, static_cast<int>(category));
    });
  }
}

void showElapsedTime(KSTTYPE& ks) {
  const double seconds = steadySeconds() - ks.run.startTime;
  // For 3725.5 seconds this gives 1 hour, then 125.5 / 60 cut to 2 minutes, and 5.5 seconds
  // remain.
  const int hours = static_cast<int>(seconds / 3600);
  const int minutes = static_cast<int>((seconds - 3600.0 * hours) / 60);
  writeBlank(ks);
  writeLine(ks, "  Cumulative HR:MIN:SEC =" + integerField(hours, 4) + ":" + integerField(minutes, 2) + ":" +
                    fixedField(seconds - 3600.0 * hours - 60.0 * minutes, 5, 2));
  writeBlank(ks);
}

void showVersion(KSTTYPE& ks) {
  writeLine(ks, versionText(SYSTEM_NAME, {18, 0, 56}, BUILD_DATE) + ", NIMBA API " +
                    solverLibraryVersion().version);
  writeBlank(ks);
}

void pauseEngine(KSTTYPE& ks) {
  const CommandLine& line = ks.line;
  // The text begins where the word stops being PAUSE, so PAUSE, PAUS and PAU may all stand before it.
  int place = line.cursor;
  // Stops at the first character that differs: with the cursor at 1, "PAU Done" leaves place at 4
  // and the text is " Done".
  for (const char expected : std::string_view("PAUSE")) {
    if (place > line.length || line.text[place - 1] != expected) break;
    ++place;
  }
  // The word is matched in line.text but the message is taken from asTyped at the same places. The
  // maximum keeps the end from falling before the start when nothing follows.
  const std::string text(line.asTyped + place - 1, line.asTyped + std::max(line.length, place - 1));
  // Zero means that work goes on; any other answer counts as an interrupt and closes the command
  // files.
  if (pauseForUser(ks, text) == 0) return;
  showMessage(ks, msg::Interrupted);
  closeCommandFiles(ks);
}

}  // namespace karst
