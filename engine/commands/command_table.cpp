/*
 * Looks commands up in the fixed table, by number or by a typed word that may be shortened.
 */
#include "engine/commands/command_table.h"

#include <algorithm>

namespace karst {

// Equal neighbours fail as well, so no number can occur twice.
static_assert(std::ranges::adjacent_find(COMMAND_TABLE, std::ranges::greater_equal{},
                                         &CommandEntry::command) == std::end(COMMAND_TABLE),
              "commands.def: numbers ascend");

const CommandEntry& commandEntry(Command command) {
  // The command must be in the table: the end of the search is dereferenced unchecked.
  return *std::ranges::find(COMMAND_TABLE, command, &CommandEntry::command);
}

Command findCommand(std::string_view text) {
  const std::string_view word = text.substr(0, text.find(' '));
  Command candidate = Command::None;
  for (const CommandEntry& entry : COMMAND_TABLE) {
    // Table order matters: FREE begins FREEZE, so the longer keyword has to come first to be
    // found.
    if (word.starts_with(entry.keyword)) return entry.command;
    if (word.empty() || !entry.keyword.starts_with(word)) continue;
    // VER has always meant VERB, so VERSION gives way.
    if (candidate != Command::None && entry.command == Command::VERSION) continue;
    candidate = candidate == Command::None ? entry.command : Command::Ambiguous;
  }
  return candidate;
}

}  // namespace karst
