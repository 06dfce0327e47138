/*
 * Writes the help for one command, or a general text when none is named, to a given output unit.
 * writeHelp looks the text up with textOf and sends it through write, which cuts it at line ends
 * and indents it. Some commands get more behind their text: the function list with an example, the
 * line range form, the report arguments, the option table or the library parameters. The option
 * values are copied before the line width is changed for the help, so the option table shows the
 * values that held when the command came.
 */
#include <algorithm>
#include <string>

#include "engine/commands/command_handlers.h"
#include "engine/compiler/compiler.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/option.h"
#include "engine/solver/solver.h"

namespace karst {

namespace {

constexpr int HELP_WIDTH = 132;
constexpr int VALUE_WIDTH = 16;

// This text ends with a line end, so write adds a last line that holds just the indent. The texts
// below begin with a line end and get such a line in front instead.
constexpr std::string_view GENERAL_TEXT = R"(KARST solves  mathematical  models entered in  natural form.
KARST's solvers can handle both linear and nonlinear models,
as well as integer variables.

To  learn  the  available  commands type "COMMANDS".  To get
help for a particular command, type "HELP name" where "name"
is  the  command   name.   For  more  help  on   entering  a
formulation, type "HELP MODEL".
)";

constexpr std::string_view EXAMPLE_TEXT = R"(
The following is an example of a valid model:

   MODEL:
    MAX = 20 * TABLES + 6 * CHAIRS;
    [WOOD]  8 * TABLES + 2 * CHAIRS <= 96;
    [LABOR] 3 * TABLES + CHAIRS <= 40;
    CHAIRS >= 4 * TABLES;
   END)";

constexpr std::string_view LINE_RANGE_TEXT = R"(
The form of LINERANGE is either:

   LINENUMBER

or,

   LINENUMBER1 LINENUMBER2)";

constexpr std::string_view REPORT_TEXT = R"(
A title for the report and the name of the variables or rows
that you want to see may follow:

   SOLU "TEXT" NAME
         -or-
   NONZ "TEXT" NAME

A "*" in the name stands for any characters and a "%" for one
character.)";

constexpr std::string_view SET_CLOSING_TEXT = R"(
All tolerances return to their defaults with "SET DEFAULT".
To see the current value of one tolerance, leave out the new
value: "SET <tolerance-name>" or "SET <tolerance-index>".
The FREEZE command saves the current values to disk for later
runs.)";

struct HelpText {
  Command command;
  std::string_view text;
};
// HELP_TEXT turns each line of the included file into an entry, so a new help text needs no change
// here.
constexpr HelpText HELP_TEXTS[] = {
#define HELP_TEXT(command, text) {Command::command, text},
#include "engine/commands/help_texts.def"
#undef HELP_TEXT
};

// REV and MAX have no text of their own but share those of RVRT and MIN. A command without an
// entry gives an empty text, which writeHelp answers with a notice.
std::string_view textOf(Command command) {
  if (command == Command::REV) command = Command::RVRT;
  if (command == Command::MAX) command = Command::MIN;
  const auto found = std::ranges::find(HELP_TEXTS, command, &HelpText::command);
  return found == std::end(HELP_TEXTS) ? std::string_view() : found->text;
}

// Writes one output line for each piece between line ends, so "A\nB" gives "  A" and "  B". An
// empty text still gives one line.
void write(KSTTYPE& ks, int unit, std::string_view text) {
  for (;;) {
    const std::size_t end = text.find('\n');
    writeLineTo(ks, unit, std::string("  ").append(text.substr(0, end)));
    if (end == std::string_view::npos) return;
    text.remove_prefix(end + 1);
  }
}

/// The functions as HELP writes them: in capitals, with the end of a statement only behind results.
void listFunctions(KSTTYPE& ks, int unit) {
  const auto list = [&](std::string text) {
    // Capitals come first, because the search for "[| COND]" below would miss a form in small
    // letters.
    std::ranges::transform(text, text.begin(), [](char c) { return upperCase(c); });
    if (const std::size_t condition = text.find("[| COND]"); condition != text.npos)
      text.replace(condition, 8, "| COND");
    // A form with " = @" assigns a result and keeps its semicolon; from any other form a closing
    // semicolon is taken off.
    if (text.ends_with(';') && text.find(" = @") == text.npos) text.pop_back();
    write(ks, unit, "    " + text);
  };
  const auto startGroup = [&](std::string_view heading) {
    // The leading line end sets the group apart with a line of its own. With an empty heading
    // nothing is written and the list simply runs on.
    if (!heading.empty()) write(ks, unit, std::string("\n   ").append(heading));
  };
// The included list is expanded right here, inside the function, so its lines become calls of the
// two lambdas above. Menu names and purposes are dropped, and PASTED and LISTED forms are treated
// alike.
#define CATEGORY(menu, heading) startGroup(heading);
#define PASTED(form, purpose) list(form);
#define LISTED(form, purpose) list(form);
#include "engine/commands/function_list.def"
#undef CATEGORY
#undef PASTED
#undef LISTED
}

/// The exponent form of the listing: 0.30000E-05, with one digit for option 101.
std::string exponentText(int number, double value) {
  return exponentField(value, VALUE_WIDTH, number == opt::BIGMVL ? 1 : 5);
}

/// "*" for an option that has left its default.
char changedMark(const OptionValues& values, int number) {
  const Option& o = option(number);
  const int integer = values.integers[number - 1];
  const double real = values.reals[number - 1];
  // An option that is neither Integer nor Real counts as changed as soon as its integer is not 0;
  // its default is not looked at.
  const bool changed = o.kind == OptionKind::Integer ? integer != o.integerDefault
                       : o.kind == OptionKind::Real  ? real < o.realDefault || real > o.realDefault
                                                     : integer != 0;
  return changed ? '*' : ' ';
}

// The values come as a parameter, not from ks.options, because writeHelp has changed the line
// width there by now.
void listOptions(KSTTYPE& ks, int unit, const OptionValues& values) {
  write(ks, unit, "\nTolerance:\n\n Index   Name           Value   Description\n" + std::string(76, '-'));
  for (int number = 1; number <= OPTION_COUNT; ++number) {
    const Option& o = option(number);
    if (o.text.empty()) continue;  // not for the list
    const int integer = values.integers[number - 1];
    const bool unset = o.kind == OptionKind::Special && integer == 0;
    // NONE is filled up to the value column: 12 blanks and 4 letters make the 16 of VALUE_WIDTH.
    const std::string value = unset ? std::string(VALUE_WIDTH - 4, ' ') + "NONE"
                              : o.kind == OptionKind::Integer
                                  ? integerField(integer, VALUE_WIDTH)
                                  : exponentText(number, values.reals[number - 1]);
    std::string text(number == opt::HURDLE && unset ? "IP hurdle value" : o.text);
    if (o.effect == OptionEffect::Kept) text += " - no effect yet";
    std::string name(o.name);
    // Pads a short name with blanks and cuts a longer one, so that the value column stays in line.
    name.resize(6, ' ');
    writeLineTo(ks, unit,
                std::string("  ") + changedMark(values, number) + integerField(number, 3) + "   " + name +
                    value + "   " + text);
  }
  // Looks for the first changed option and writes the footnote once, however many are marked.
  for (int number = 1; number <= OPTION_COUNT; ++number) {
    if (changedMark(values, number) == ' ') continue;
    write(ks, unit, "\n(*) Tolerance not at default setting.");
    break;
  }
  write(ks, unit, SET_CLOSING_TEXT);
}

}  // namespace

void writeHelp(KSTTYPE& ks, Command command, int unit) {
  const OptionValues values = ks.options;  // the help itself is written with another line width
  // Must stand below the copy above; otherwise the option table would show 132 as the user's own
  // LINLEN.
  const Restore width(integerOption(ks, opt::LINLEN), HELP_WIDTH);
  const std::string_view text = command == Command::None ? GENERAL_TEXT : textOf(command);
  writeBlankLines(ks, unit, 1);
  // A command without a text gets this notice, and the additions below are still written if the
  // command is one of theirs.
  if (text.empty())
    write(ks, unit, "\nNo help available on this command");
  else
    write(ks, unit, text);
  if (command == Command::MODEL) {
    listFunctions(ks, unit);
    write(ks, unit, EXAMPLE_TEXT);
  }
  if (command == Command::DEL || command == Command::ALT) write(ks, unit, LINE_RANGE_TEXT);
  if (command == Command::SOLU || command == Command::NONZ) write(ks, unit, REPORT_TEXT);
  if (command == Command::SET) listOptions(ks, unit, values);
  if (command == Command::APISET) {
    writeBlankLines(ks, unit, 1);
    listLibraryParameters(ks, unit);
  }
  writeBlankLines(ks, unit, 1);
}

}  // namespace karst
