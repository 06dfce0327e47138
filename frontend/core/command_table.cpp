/*
 * Builds the menu table at compile time by including the list of commands with macros that make
 * each line an entry, in the list's order.
 */
#include "frontend/core/command_ids.h"

namespace karst {

namespace {

// Lines between groups carry the id with value 0, so the empty name is what tells them apart.
constexpr CommandEntry ENTRIES[] = {
#define COMMAND(name, id, menu, text, keys, rule, topic, status) \
  {CommandId::name, #name, menu, text, keys, CommandRule::rule, topic, status},
#define MENU_LINE(menu) {CommandId{}, "", menu, "", "", CommandRule::Always, 0, ""},
#include "frontend/core/command_ids.def"
#undef MENU_LINE
#undef COMMAND
};

}  // namespace

std::span<const CommandEntry> commandEntries() {
  return ENTRIES;
}

}  // namespace karst
