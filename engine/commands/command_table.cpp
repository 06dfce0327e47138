#include "engine/commands/command_table.h"

#include <algorithm>

namespace karst {

static_assert(std::ranges::adjacent_find(commandTable, std::ranges::greater_equal{},
                                         &CommandEntry::command) == std::end(commandTable),
              "commands.def: numbers ascend");

const CommandEntry& commandEntry(Command command) {
  return *std::ranges::find(commandTable, command, &CommandEntry::command);
}

Command findCommand(std::string_view text) {
  const std::string_view word = text.substr(0, text.find(' '));
  Command candidate = Command::None;
  for (const CommandEntry& entry : commandTable) {
    if (word.starts_with(entry.keyword)) return entry.command;
    if (word.empty() || !entry.keyword.starts_with(word)) continue;
    // VER has always meant VERB, so VERSION gives way.
    if (candidate != Command::None && entry.command == Command::VERSION) continue;
    candidate = candidate == Command::None ? entry.command : Command::Ambiguous;
  }
  return candidate;
}

}  // namespace karst
