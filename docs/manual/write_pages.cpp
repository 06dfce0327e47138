/*
 * Copies the Markdown pages of a folder and puts generated lists in place of the marker lines.
 * main hands each page to writePage, which passes a marker's name to writeList, and that picks the
 * function that prints the list. The lists come from the program's .def files: each is included
 * with macros defined just before it, so that its entries turn into calls or comparisons, and the
 * macros are undefined right after. An unknown list or a failed write ends the run with exit code
 * 1.
 */
#include <array>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <sstream>
#include <string>
#include <string_view>

#include "engine/commands/command_table.h"
#include "engine/kernel/message_numbers.h"
#include "frontend/core/option_pages.h"

// write_pages FROM TO: copies the pages of the manual. A line "<!-- list: NAME -->" becomes a list made from
// the program's own tables.

namespace karst {
namespace {

/// Text between backquotes, in a cell of a table.
std::string code(std::string_view text) {
  // A bare "|" would end the cell even between backquotes, so A|B becomes `A\|B`.
  std::string result = "`";
  for (const char c : text) result += c == '|' ? std::string("\\|") : std::string(1, c);
  return result + '`';
}

// Markdown has no table without a head, so its cells are left empty.
void startTable(std::ostream& page) {
  page << "| | |\n|---|---|\n";
}

void listFunctions(std::ostream& page) {
  const auto startGroup = [&](std::string_view menu) {
    std::string name(menu);
    // Only the first "|" is replaced: "A|B" becomes the heading "A: B".
    if (const std::size_t part = name.find('|'); part != std::string::npos) name.replace(part, 1, ": ");
    page << "\n## " << name << "\n\n";
    startTable(page);
  };
  const auto list = [&](std::string_view form, std::string_view purpose) {
    page << "| " << code(form) << " | " << purpose << " |\n";
  };
// Each entry of the list becomes a call of one of the two lambdas, in the order of the file, so a
// category's heading comes before its functions.
#define CATEGORY(menu, heading) startGroup(menu);
#define PASTED(form, purpose) list(form, purpose);
#define LISTED PASTED
#include "engine/commands/function_list.def"
#undef CATEGORY
#undef PASTED
#undef LISTED
}

// Compares the command with each entry in turn; the result is empty when none has a text for it.
std::string_view helpText(Command command) {
#define HELP_TEXT(name, text) \
  if (command == Command::name) return text;
#include "engine/commands/help_texts.def"
#undef HELP_TEXT
  return {};
}

/// A help text with its indented lines as code.
std::string withCode(std::string_view text) {
  // Adds one space to each line that begins with one: a line indented by three gets the four that
  // Markdown needs for code.
  std::string result;
  for (bool lineStarts = true; const char c : text) {
    if (lineStarts && c == ' ') result += ' ';
    result += c;
    lineStarts = c == '\n';
  }
  return result;
}

/// What HELP says, without its first line when that only repeats the command's name.
void listCommands(std::ostream& page) {
  for (std::size_t category = 0; category < CATEGORY_NAMES.size(); ++category) {
    page << "\n## " << CATEGORY_NAMES[category] << '\n';
    for (const CommandEntry& entry : COMMAND_TABLE) {
      // Categories count from 1 in the entries, but their names from 0.
      if (static_cast<std::size_t>(entry.category) != category + 1) continue;
      std::string_view text = helpText(entry.command);
      // 11 is the length of the phrase searched for, with its two line ends. A text without it
      // stays whole.
      if (const std::size_t end = text.find(" command:\n\n"); end != text.npos) text.remove_prefix(end + 11);
      // Leaves out the end of this one text; if the phrase isn't found, substr keeps everything.
      if (entry.command == Command::MODEL) text = text.substr(0, text.find("\n\nThese functions"));
      page << "\n### " << entry.keyword << "\n\n" << withCode(text) << '\n';
    }
  }
}

/// Of the options that the program's own list leaves without a text, or with one that is hard to understand.
std::string_view optionText(std::string_view name) {
  constexpr std::pair<std::string_view, std::string_view> TEXTS[] = {
      {"XSOLVR", "Solver of your own, with the path of its library"},
      {"MXMEMB", "Megabytes for the text and the small tables of a model, from the next start on"},
      {"SUBOUT",
       "Solve rows with one unknown beforehand (0:no,1:yes,2:yes, but only linear ones with the "
       "global solver or multistart,3:only linear ones)"},
      {"CLRAPI", "Begin each model with a new solver environment (1:yes, 0:no)"},
      {"SPERRC", "Check stochastic declarations before the solve (1:yes, 0:leave it to the solver)"},
      {"BASEYR", "Year from whose 1 January standard time counts"},
      {"IPSTRT", "Start of nonlinear and integer models (0:solver decides,1-4:all values,5-6:those of INIT)"},
      {"SPCTLG", "Keep the solution of each scenario, for reports and @SPLOADSCENE (1:yes, 0:no)"}};
  for (const auto& [option, text] : TEXTS)
    if (option == name) return text;
  return {};
}

/// Where the dialog has an option: the title of its group, and its own.
std::string labelOf(const OptionGroup& group, const OptionField& field) {
  // Takes out the "&" that marks a shortcut key and a colon at the end: "&Limit:" becomes "Limit".
  const auto plain = [](QString text) {
    text.remove('&');
    if (text.endsWith(':')) text.chop(1);
    return text;
  };
  const QString title = plain(group.title), label = plain(field.label);
  return (title + (title.isEmpty() || label.isEmpty() ? "" : ": ") + label).toStdString();
}

/// What the values of a list mean, in place of the short forms that the text has in parentheses.
std::string withChoices(std::string_view text, const OptionField* field) {
  if (field == nullptr || (field->kind != OptionField::List && field->kind != OptionField::Buttons))
    return std::string(text);
  // "Level (0:no,1:yes)" is cut to "Level" and then gets the choices: "Level: 0 no, 1 yes". A text
  // without a parenthesis is kept whole.
  std::string result(text.substr(0, text.find('(')));
  result.erase(result.find_last_not_of(' ') + 1);
  const char* separator = ": ";
  for (const auto& [value, meaning] : field->choices) {
    const std::string number = std::to_string(value), words = meaning.toStdString();
    // Some meanings already begin with their number, which is then not written twice.
    result += separator + (words.starts_with(number) ? words : number + " " + words);
    separator = ", ";
  }
  return result;
}

/// By the pages of the dialog, then those that it leaves out.
void listOptions(std::ostream& page) {
  const auto startPage = [&](const std::string& title) {
    page << "\n### " << title
         << "\n\n| | in the dialog | default | from | to | |\n|---|---|---|---|---|---|\n";
  };
  // Option numbers begin at 1, so place 0 stays unused.
  std::array<bool, OPTION_COUNT + 1> listed{};
  const auto list = [&](int option, const std::string& label, const OptionField* field) {
    const auto write = [&](std::string_view name, std::string_view value, std::string_view least,
                           std::string_view most, std::string_view effect, std::string_view text) {
      // A text from optionText wins over the one in the options' file, and over the choices of the
      // dialog.
      const std::string_view own = optionText(name);
      page << "| `" << name << "` | " << label << " | " << value << " | " << least << " | "
           << (most == "NONE" ? "" : most) << " | " << (own.empty() ? withChoices(text, field) : own)
           << (effect == "Kept" ? " (no effect yet)" : "") << " |\n";
    };
    listed[option] = true;
// The # takes each argument as it is spelled in the options' file, so the table shows the names
// and limits written there and not their values.
#define INTEGER_OPTION(number, name, value, least, most, effect, text) \
  if (option == number) write(#name, #value, #least, #most, #effect, text);
#define REAL_OPTION INTEGER_OPTION
// These options show "none" as their default in place of the value in the file.
#define FLAGGED_OPTION(number, name, value, least, most, effect, text) \
  if (option == number) write(#name, "none", #least, #most, #effect, text);
#define CODED_OPTION INTEGER_OPTION
#include "engine/kernel/options.def"
#undef INTEGER_OPTION
#undef REAL_OPTION
#undef FLAGGED_OPTION
#undef CODED_OPTION
  };
  for (const OptionPage& dialogPage : optionPages()) {
    startPage(dialogPage.title.toStdString());
    for (const OptionGroup& group : dialogPage.groups)
      for (const OptionField& field : group.fields) list(field.option, labelOf(group, field), &field);
  }
  startPage("Not in the dialog");
  // Runs after the pages, when `listed` marks all that the dialog has; the rest gets no label and
  // no choices.
  for (int option = 1; option <= OPTION_COUNT; ++option)
    if (!listed[option]) list(option, "", nullptr);
}

// Empty for a message without advice; its section then ends after the text.
std::string_view adviceOn(int message) {
#define ADVICE(name, text) \
  if (message == msg::name) return text;
#include "docs/manual/message_advice.def"
#undef ADVICE
  return {};
}

/// Lines of a message, with "..." where it names something of the model.
std::string shownText(std::string_view text) {
  std::string result;
  bool argument = false;
  for (const char c : text) {
    if (c == '{') result += " ...";
    // True from "{" up to the "}" that ends it, so nothing between them is copied. "in row{0}:"
    // becomes "in row ...:".
    argument = c == '{' || (argument && c != '}');
    if (!argument && c != '}') result += c;
  }
  return result;
}

void listMessages(std::ostream& page) {
  // The message whose code block is still open, or -1 before the first. The block stays open after
  // `start`, so that ALSO can add lines to it; the next message, or the end of the list, closes it
  // and adds the advice.
  int last = -1;
  const auto endLast = [&] {
    if (last >= 0) page << "```\n\n" << adviceOn(last) << '\n';
  };
  const auto start = [&](int number, std::string_view text) {
    endLast();
    page << "\n## " << number << "\n\n```\n" << shownText(text) << '\n';
    last = number;
  };
#define MESSAGE(number, name, ending, text) start(number, text);
#define MESSAGE_ONCE MESSAGE
// The condition is dropped: the manual shows the message whether or not it would appear in a run.
#define MESSAGE_IF(number, name, ending, condition, text) start(number, text);
#define ALSO(number, ending, text) page << shownText(text) << '\n';
// Expands to nothing, so these entries leave no trace in the list.
#define ALSO_IF(...)
#define NO_TEXT(...)
#include "engine/kernel/messages.def"
#undef MESSAGE
#undef MESSAGE_ONCE
#undef MESSAGE_IF
#undef ALSO
#undef ALSO_IF
#undef NO_TEXT
  // No further message follows to close the last block.
  endLast();
}

// Returns false, with nothing written, when no list has this name.
bool writeList(std::string_view name, std::ostream& page) {
  constexpr struct {
    std::string_view name;
    void (*write)(std::ostream&);
  } lists[] = {{"functions", listFunctions},
               {"commands", listCommands},
               {"options", listOptions},
               {"messages", listMessages}};
  for (const auto& list : lists) {
    if (list.name != name) continue;
    list.write(page);
    return true;
  }
  return false;
}

bool writePage(const std::filesystem::path& from, const std::filesystem::path& to) {
  constexpr std::string_view start = "<!-- list: ", end = " -->";
  std::ifstream source(from);
  std::ofstream page(to);
  for (std::string line; std::getline(source, line);) {
    // The name is what remains between the fixed start and end: of the 22 characters in "<!--
    // list: options -->", 11 and 4 are cut off. The marker has to fill the line exactly, without
    // blanks after it.
    if (!line.starts_with(start)) {
      page << line << '\n';
    } else if (!writeList(
                   std::string_view(line).substr(start.size(), line.size() - start.size() - end.size()),
                   page)) {
      std::cerr << from.string() << ": no such list: " << line << '\n';
      return false;
    }
  }
  // Flushing first brings out errors that would otherwise show only when the file is closed, after
  // the result is returned.
  return page.flush().good();
}

}  // namespace
}  // namespace karst

int main(int, char** arguments) {
  const std::filesystem::path from = arguments[1], to = arguments[2];
  std::filesystem::create_directories(to);
  // Looks only at the folder itself, not at folders within it, and stops at the first page that
  // fails.
  for (const auto& entry : std::filesystem::directory_iterator(from))
    if (entry.path().extension() == ".md" && !karst::writePage(entry.path(), to / entry.path().filename()))
      return 1;
  return 0;
}
