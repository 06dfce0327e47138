#pragma once

#include <string_view>

#include "engine/commands/commands.h"

// What the commands of the prompt do, one routine each. On entry the cursor stands on the command word.

namespace karst {

// The model's text (text_commands.cpp)
void enterModel(KSTTYPE& ks);
void enterRowSyntaxModel(KSTTYPE& ks);
void extendModel(KSTTYPE& ks);
void enterHiddenModel(KSTTYPE& ks);
void extendHiddenModel(KSTTYPE& ks);
void addRowSyntaxLine(KSTTYPE& ks);
void listModel(KSTTYPE& ks);
void saveModel(KSTTYPE& ks);
void hideModel(KSTTYPE& ks);

// Single lines of it (edit_commands.cpp)
void deleteLines(KSTTYPE& ks);
void alterLines(KSTTYPE& ks);

// Reports on the solution and the generated model (solution_commands.cpp)
void showSolution(KSTTYPE& ks, bool all);
void showRanges(KSTTYPE& ks);
void showPicture(KSTTYPE& ks);
void showScenarioModel(KSTTYPE& ks);
void setIntegerBound(KSTTYPE& ks);

// Settings (setting_commands.cpp)
void setTraceLevel(KSTTYPE& ks);
void setPageLength(KSTTYPE& ks);
void setIntegerTolerance(KSTTYPE& ks);
void setWidth(KSTTYPE& ks);
void saveSettings(KSTTYPE& ks);
void setDatabaseUser(KSTTYPE& ks);
void setDatabasePassword(KSTTYPE& ks);
void keepDatabaseUser(KSTTYPE& ks, std::string_view user, std::string_view password);  ///< both at once

// Information and pause (information_commands.cpp)
void listCommands(KSTTYPE& ks);
void listCategories(KSTTYPE& ks);
void showElapsedTime(KSTTYPE& ks);
void showVersion(KSTTYPE& ks);
void pauseEngine(KSTTYPE& ks);

// Help texts (help.cpp); None: the general one
void writeHelp(KSTTYPE& ks, Command command, int unit);

/// Asks for a number with a sign; false when none came.
bool askSignedNumber(KSTTYPE& ks, std::string_view prompt, double& value);

}  // namespace karst
