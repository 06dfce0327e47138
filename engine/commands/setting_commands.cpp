/*
 * Commands that ask for one setting and store it: trace level, page length, integer tolerance,
 * line width and the database login, besides saving the options to disk. Most of them read a
 * number with askSignedNumber, test its range and then let change store it and show old and new
 * value. The login texts go through ask and keep into fields of fixed size. The reports here go to
 * the window, not to a diverted output.
 */
#include <algorithm>
#include <string>
#include <utility>

#include "engine/commands/command_handlers.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"

namespace karst {

namespace {

void showChange(KSTTYPE& ks, const std::string& oldValue, const std::string& newValue) {
  const int window = ks.io.standardOutputUnit;
  writeBlankLines(ks, window, 1);
  writeLineTo(ks, window, " Old value:" + oldValue);
  writeLineTo(ks, window, " New value:" + newValue);
  writeBlankLines(ks, window, 1);
}

// The cast drops a fraction and needs a value in the range of int, so callers limit it first.
void change(KSTTYPE& ks, int& setting, double value) {
  const int before = setting;
  setting = static_cast<int>(value);
  showChange(ks, integerField(before, 8), integerField(setting, 8));
}

/// Fills a field of the data links.
template <std::size_t N>
void keep(std::string_view text, char (&field)[N], int& length) {
  // A longer text is cut to leave room for the end mark: a field of 8 keeps 7 characters.
  length = static_cast<int>(text.copy(field, N - 1));
  field[length] = '\0';
}

/// The answer as it was typed.
std::string_view ask(KSTTYPE& ks, std::string_view prompt) {
  promptForItem(ks, prompt);
  const CommandLine& line = ks.line;
  if (line.length < 1) return {};
  // The view points into the command line, so it must be used before another line is read.
  return {line.asTyped + line.cursor - 1, line.asTyped + line.length};
}

}  // namespace

// False stands both for no answer and for one that is no number; callers tell them apart by
// ks.line.length. The value may be used only after true.
bool askSignedNumber(KSTTYPE& ks, std::string_view prompt, double& value) {
  promptForItem(ks, prompt);
  return ks.line.length > 0 && takeOnlyTypedNumber(ks, value);
}

void setTraceLevel(KSTTYPE& ks) {
  double level;
  if (!askSignedNumber(ks, "Trace level?", level)) return;
  // Higher levels are lowered to 5 instead of refused: 9 gives 5, and 2.9 gives 2.
  change(ks, ks.io.traceLevel, std::clamp<double>(level, -LARGEST_CAPACITY, 5));
}

void setPageLength(KSTTYPE& ks) {
  // Starts at 0 because a word in place of a number leaves it as it is, and 0 is then stored.
  double length = 0;
  const bool given = askSignedNumber(ks, "Page length?", length);
  // An answer such as "10X" begins with a number but is not one, so it counts as neither and is
  // disregarded.
  const bool isWord = !given && parseLeadingNumber(restOfLine(ks)).length == 0;  // which turns paging off
  if (ks.line.length < 1 || !(given || isWord) || length < 0 || length > LARGEST_CAPACITY)
    return showMessage(ks, msg::CommandDisregarded);
  change(ks, integerOption(ks, opt::LENPAG), length);
}

void setIntegerTolerance(KSTTYPE& ks) {
  double tolerance;
  // The tolerance is compared only when one was read, and both 0 and 1 are allowed.
  if (!askSignedNumber(ks, "IPTOL?", tolerance) || tolerance < 0 || tolerance > 1)
    return showMessage(ks, msg::CommandDisregarded);
  const double before = std::exchange(realOption(ks, opt::IPTOLR), tolerance);
  showChange(ks, generalField(before, 20, 8), generalField(tolerance, 20, 8));
}

void setWidth(KSTTYPE& ks) {
  const Option& width = option(opt::LINLEN);
  double value;
  const bool given = askSignedNumber(ks, "Terminal width? ", value);
  if (ks.line.length < 1) return showMessage(ks, msg::CommandDisregarded);
  // The limit is the maximum + 1 because change cuts fractions off: with a maximum of 200, 200.9
  // is taken as 200 and 201 is refused.
  if (!given || value < width.integerMinimum || value >= width.integerMaximum + 1.0) {
    ks.message.number1 = width.integerMinimum;
    ks.message.number2 = width.integerMaximum;
    return showMessage(ks, msg::BadWidth);
  }
  change(ks, integerOption(ks, opt::LINLEN), value);
}

void saveSettings(KSTTYPE& ks) {
  if (!writeConfiguration(ks)) return showMessage(ks, msg::CannotSaveOptions);
  const int window = ks.io.standardOutputUnit;
  writeBlankLines(ks, window, 1);
  writeLineTo(ks, window, "  Parameters successfully saved to file:");
  writeLineTo(ks, window, std::string("    ").append(configurationPlace(ks)));
  writeBlankLines(ks, window, 1);
}

void setDatabaseUser(KSTTYPE& ks) {
  keep(ask(ks, "Database user id? "), ks.links.odbcUser, ks.links.odbcUserLength);
}

void setDatabasePassword(KSTTYPE& ks) {
  // The flag must be up before ask prompts, and it goes back when the function ends.
  const Restore secret(ks.io.secretInput, 1);
  keep(ask(ks, "Database password?"), ks.links.odbcPassword, ks.links.odbcPasswordLength);
}

// Stores a login that is already at hand in the same fields, cut to the same sizes, without a
// question.
void keepDatabaseUser(KSTTYPE& ks, std::string_view user, std::string_view password) {
  keep(user, ks.links.odbcUser, ks.links.odbcUserLength);
  keep(password, ks.links.odbcPassword, ks.links.odbcPasswordLength);
}

}  // namespace karst
