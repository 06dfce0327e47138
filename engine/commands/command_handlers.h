#pragma once

#include <string>

#include "engine/commands/commands.h"

// What the commands of the prompt do, one routine each. On entry the cursor stands on the command word.

namespace karst {

/// What lasts as long as one command prompt.
struct CommandSession {
  std::string hiddenPassword;  ///< of the hidden model text; empty when there is none
  int errorsInARow = 0;
};

inline constexpr int COMMAND_DISREGARDED = 61;
inline constexpr int COMMAND_NOT_SUPPORTED = 152;

// The model's text (text_commands.cpp)
void enterModel(KSTTYPE& ks, CommandSession& session);
void enterRowSyntaxModel(KSTTYPE& ks, CommandSession& session);
void extendModel(KSTTYPE& ks, CommandSession& session);
void enterHiddenModel(KSTTYPE& ks, CommandSession& session);
void extendHiddenModel(KSTTYPE& ks, CommandSession& session);
void addRowSyntaxLine(KSTTYPE& ks, CommandSession& session);
void listModel(KSTTYPE& ks);
void saveModel(KSTTYPE& ks, const CommandSession& session);
void hideModel(KSTTYPE& ks, CommandSession& session);

// Reports on the solution (solution_commands.cpp)
void showSolution(KSTTYPE& ks, bool all);
void DORANGE(KSTTYPE& ks);
void DOBIP(KSTTYPE& ks);

// Settings (setting_commands.cpp)
void setTraceLevel(KSTTYPE& ks);
void setPageLength(KSTTYPE& ks);
void setIntegerTolerance(KSTTYPE& ks);
void setWidth(KSTTYPE& ks);
void saveSettings(KSTTYPE& ks);
void setDatabaseUser(KSTTYPE& ks);
void setDatabasePassword(KSTTYPE& ks);

// Information and pause (information_commands.cpp)
void listCommands(KSTTYPE& ks);
void listCategories(KSTTYPE& ks);
void showElapsedTime(KSTTYPE& ks);
void PRTVERSION(KSTTYPE& ks);
void DOPAUSE(KSTTYPE& ks);

// Help texts (help.cpp); None: the general one
void CMDHELP(KSTTYPE& ks, Command command, int unit);

/// Asks for a number with a sign; false when none came.
bool askSignedNumber(KSTTYPE& ks, std::string_view prompt, double& value);

}  // namespace karst
