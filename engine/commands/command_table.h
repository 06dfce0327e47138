#pragma once

#include <array>
#include <string_view>

namespace karst {

enum class Command : int {
  Ambiguous = -1,
  None = 0,
#define COMMAND(number, keyword, category, allowed) keyword = number,
#include "engine/commands/commands.def"
#undef COMMAND
};

/// None: not listed.
enum class CommandCategory {
  None,
  Information,
  Input,
  Display,
  FileOutput,
  Solution,
  ProblemEditing,
  Quit,
  SystemParameters,
  Miscellaneous
};

/// As HELP shows them, from Information on.
inline constexpr std::array<std::string_view, 9> CATEGORY_NAMES = {
    "Information",     "Input", "Display",           "File Output",  "Solution",
    "Problem Editing", "Quit",  "System Parameters", "Miscellaneous"};

enum class CommandAllowed { Always, Unhidden };

struct CommandEntry {
  Command command;
  std::string_view keyword;
  CommandCategory category;
  CommandAllowed allowed;
};

inline constexpr CommandEntry COMMAND_TABLE[] = {
#define COMMAND(number, keyword, category, allowed) \
  {Command::keyword, #keyword, CommandCategory::category, CommandAllowed::allowed},
#include "engine/commands/commands.def"
#undef COMMAND
};

const CommandEntry& commandEntry(Command command);

/// The command that the first word of an upper-case text means: the first one whose whole keyword begins the
/// word, else the only one whose keyword begins with it.
Command findCommand(std::string_view text);

}  // namespace karst
