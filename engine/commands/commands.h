#pragma once

#include <span>
#include <string>
#include <string_view>

#include "engine/commands/command_table.h"
#include "engine/kernel/option_table.h"
#include "engine/kernel/state.h"

// The public interface of the command prompt: items of the command line, the options and their file.

namespace karst {

/// The command prompt: runs one command line after the other until QUIT or the end of the input. The host's
/// callbacks receive the address of `host`.
void runCommandPrompt(KSTTYPE& ks, int host);
/// Takes the first commands from AUTOKR.DAT in the working folder, if there is one.
void openStartUpFile(KSTTYPE& ks);

/// Takes the next commands from a file.
void runCommandFile(KSTTYPE& ks, const std::string& name);
/// The next lines are a script that the host keeps: it hands them over as if they were typed. False after
/// message 6: too many command files are open.
bool startScript(KSTTYPE& ks);
void endScript(KSTTYPE& ks);  ///< goes back to where lines came from before

/// Makes a text, whose lines end with CR or CR LF, the model text unless it is the present one.
void loadModelText(KSTTYPE& ks, std::string_view text);
/// Before a command begins a model, or changes the text of the one in work: from a model that is the host's
/// own it goes to that of the commands, which is empty then or has a copy of the text.
void goToModelOfCommands(KSTTYPE& ks, bool withText);

// --- items of the command line, ks.line; the cursor counts from 1

void goToNextItem(KSTTYPE& ks);   ///< goes to the next item; reads a new line when this one is used up
char takeCharacter(KSTTYPE& ks);  ///< takes the next character that isn't blank; a blank at the end

void skipItem(KSTTYPE& ks);               ///< moves the cursor to the blank behind the word
std::string takeRestOfLine(KSTTYPE& ks);  ///< skips a word and returns the rest without needless blanks
/// Skips a word and takes a text in quotes; does nothing without one.
std::string takeQuotedText(KSTTYPE& ks);

struct LineRange {
  int first, last;  ///< both 0 when none was given
};
LineRange takeLineRange(KSTTYPE& ks);  ///< takes a range of model lines, or asks for one

// --- options; their values are read with engine/kernel/option.h

/// Whether a value lies in the option's range.
bool acceptsValue(const KSTTYPE& ks, int number, int integer, double real);

enum class OptionResult { Set = 0, Unknown = 1, Refused = 2 };
/// Sets an option after checking its range; a refusal is reported. `integer` is also the flag of a hurdle.
/// The name DEFAUL restores all defaults.
OptionResult changeOption(KSTTYPE& ks, std::string_view name, int integer, double real);
void restoreDefaults(KSTTYPE& ks);
void restoreDefault(KSTTYPE& ks, int number);
void setCommand(KSTTYPE& ks);  ///< the SET command

/// The whole table as a host receives it, each array with one entry an option; returns their number.
struct OptionColumns {
  int* kinds;
  double *reals, *realDefaults, *realMinima, *realMaxima;
  int *integers, *integerDefaults, *integerMinima, *integerMaxima;
};
int RETTOLS(const KSTTYPE& ks, const OptionColumns& columns);
/// Takes the values of the first options back, unchecked.
void RECTOLS(KSTTYPE& ks, std::span<const double> reals, std::span<const int> integers);

// --- configuration file: the options that differ from their defaults

struct ConfigurationRead {
  bool found;
  bool faulty;  ///< a file that was tried had errors; its good lines hold
};
/// Reads the file named by KARST_18_CNF_FILE, else KARST.CNF in the folder KARST_18_HOME, the second or the
/// first one.
ConfigurationRead readConfiguration(KSTTYPE& ks, std::string_view folder1 = {},
                                    std::string_view folder2 = {});
/// Writes the file where it was found, else at the first of the same places where that works. Without folders
/// it takes those that were given for reading: the current one may be a model's by now.
bool writeConfiguration(KSTTYPE& ks, std::string_view folder1 = {}, std::string_view folder2 = {});
std::string_view configurationPlace(
    const KSTTYPE& ks);  ///< where the file was found or written; empty when nowhere

}  // namespace karst
