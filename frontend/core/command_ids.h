#pragma once

#include <span>

namespace karst {

enum class CommandId {
#define COMMAND(name, id, menu, text, keys, rule, topic, status) name = id,
#define MENU_LINE(menu)
#include "frontend/core/command_ids.def"
#undef MENU_LINE
#undef COMMAND
};

/// When a command can be used. "Model": the active window shows a model's text.
enum class CommandRule {
  Always,
  WindowDecides,  ///< the active window says whether
  AnyWindow,
  TwoWindows,
  CloseAll,       ///< any window, or one of the small ones that stay open
  SavableWindow,  ///< an active window that is no picture
  NoPicture,
  TextFocused,
  EngineFree,
  TextNotEmpty,  ///< an active window of any kind
  ModelToRun,    ///< and the engine is free
  SelectedText,
  NativeModelActive,
  Solve,  ///< a model to solve, or a solver to stop
  Browser,
};

/// One entry of a menu; a line between two groups has no name.
struct CommandEntry {
  CommandId id;
  const char* name;
  const char* menu;
  const char* text;
  const char* keys;
  CommandRule rule;
  int helpTopic;
  const char* statusText;
};

std::span<const CommandEntry> commandEntries();

}  // namespace karst
