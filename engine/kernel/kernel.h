#pragma once

#include <cstdio>
#include <functional>
#include <string>
#include <string_view>

#include "engine/kernel/block_pool.h"
#include "engine/kernel/message_numbers.h"
#include "engine/kernel/model_tables.h"
#include "engine/kernel/state.h"
#include "numerics/calendar.h"

// The kernel's public interface: memory blocks are in block_pool.h, the tables of a model in model_tables.h,
// number formats in number_text.h, options in option.h, calls to the host in host.h.

namespace karst {

// --- life of a model
int prepareWorkspace(KSTTYPE& ks);  ///< prepares the workspace of a new model; a pool status
void dropGeneratedModel(KSTTYPE& ks);
void dropCompiledModel(KSTTYPE& ks);  ///< drops the compiled and the generated model
/// The same without room for a new one: of any model whose blocks are in the pool.
void releaseCompiledModel(KSTTYPE& ks, ModelAreas& areas, ModelObjects& objects);
void releaseModelText(KSTTYPE& ks, ModelText& model);  ///< text and title of any model
void beginEmptyModel(KSTTYPE& ks);         ///< clears all that belongs to a model, without releasing blocks
void forgetSolveInformation(KSTTYPE& ks);  ///< forgets what is known of the last solve

// --- the title of a model
enum class TitleForm { Report, SolverFile, ModelText };
int setTitle(KSTTYPE& ks, std::string_view text);  ///< a pool status
std::string_view modelTitle(KSTTYPE& ks);          ///< good until blocks move
void printTitle(KSTTYPE& ks, TitleForm form);
/// In quotes when characters of it would end it or begin a comment.
std::string titleInModelText(const std::string& title);

// --- the model text
std::string_view modelLineText(KSTTYPE& ks, int line);  ///< from 1 on
bool copyModelText(KSTTYPE& ks, TextCopy& copy);        ///< keeps the present text; false without memory
bool isPresentText(KSTTYPE& ks, const TextCopy& copy);  ///< the text has not changed since
void release(KSTTYPE& ks, TextCopy& copy);

// --- lines out
void writeLineTo(KSTTYPE& ks, int unit, std::string_view text);  ///< one line to a unit
void writePiece(KSTTYPE& ks, int unit, std::string_view text);  ///< a piece of a line, or text with line ends
void writeBlankLines(KSTTYPE& ks, int unit, int n);
void writeLine(KSTTYPE& ks, std::string_view text);       ///< one line to the current output unit
void writeWholeLine(KSTTYPE& ks, std::string_view text);  ///< the same, but no line width cuts it in a file
void writeBlank(KSTTYPE& ks);                             ///< one empty line to the current output unit
/// One line of the trace, written at this trace level and above.
void trace(KSTTYPE& ks, int level, std::string_view text);
/// What a line shows of a text: the line width cuts it, trailing blanks fall away.
std::string_view fitToLine(KSTTYPE& ks, std::string_view text);
/// A line, or a piece of one, to a unit that is a file; message 195 when the file first refuses one.
void writeToFile(KSTTYPE& ks, int unit, std::string_view text, bool newline);

// --- messages
void showMessage(KSTTYPE& ks, int number);     ///< shows message `number` with its arguments
void reportRunError(KSTTYPE& ks, int status);  ///< shows the message of a run's status
/// Tells the host alone, without a message to the user, that something isn't there that the model writes.
void tellOfLoss(KSTTYPE& ks);
void setObjectText(KSTTYPE& ks, std::string_view text);  ///< fills the message argument that names an object
/// Fills the one that names a file, source or routine.
void setSourceText(KSTTYPE& ks, std::string_view text);
/// Fills the one that shows a line that can't be read.
void setInputText(KSTTYPE& ks, std::string_view text);

// --- lines in
inline constexpr std::string_view COMMAND_PROMPT = ": ";
inline constexpr std::string_view QUESTION_PROMPT = "? ";
/// Moves the command cursor to the next item of the command line; when the line is used up, asks with the
/// prompt and reads a new one. Length 0 afterwards: an empty answer, or io.inputEnded says that none will
/// come.
void promptForItem(KSTTYPE& ks, std::string_view prompt);
/// Whether a question may be asked once more after an answer that won't do. A file has no other answer: what
/// follows there is the next command.
bool canAskAgain(const KSTTYPE& ks);
/// Message 3 when the line last read was too long to be kept whole.
void tellOverlengthLine(KSTTYPE& ks);
/// A command line as it may be shown: what follows a command that takes a password is masked.
std::string withoutPassword(const std::string& commandLine);
std::string_view restOfLine(const KSTTYPE& ks);  ///< the command line, ks.line, from its cursor on
/// Parses the number at the cursor; false, and nothing taken, when the whole item isn't one.
bool takeTypedNumber(KSTTYPE& ks, double& value);
/// The same where nothing else may follow than a comment or one of the endings.
bool takeOnlyTypedNumber(KSTTYPE& ks, double& value, std::string_view endings = ";");
/// Asks until `take` finds its number. False, and nothing on the line, for an empty answer; else the answer
/// won't do and there is no other.
bool askForNumber(KSTTYPE& ks, std::string_view question, const std::function<bool()>& take);
/// The answer to the question for a variable's value; others on the line may answer the questions behind it.
bool takeAnswer(KSTTYPE& ks, int slot, double& value);
/// Next line of a model's text as typed, "" for an empty one; false, and a notice, when the input or the
/// command file that holds the model has ended.
bool readModelLine(KSTTYPE& ks, std::string& line);

// --- characters and numbers of a text
constexpr char upperCase(char character) {
  return character >= 'a' && character <= 'z' ? static_cast<char>(character - 'a' + 'A') : character;
}
constexpr bool isNameCharacter(char character) {
  const char c = upperCase(character);
  return (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '_';
}

// --- files
/// Opens a file; null when it can't be had. For reading, another spelling of small and capital letters will
/// do when no file has exactly this name.
std::FILE* openStream(const std::string& name, const char* mode);

/// Editors put one in front of a text, which it is no part of.
std::string_view withoutByteOrderMark(std::string_view text);
std::string programFolder();  ///< folder of the running program, with '/' at its end; empty when unknown
int openUnit(KSTTYPE& ks, const std::string& name, const char* mode);  ///< a file as a unit; 0 = can't open
bool closeUnit(KSTTYPE& ks, int unit);  ///< false when lines were lost; message 195 told it

/// The file name that follows the command word, or the answer to "File name?"; empty when none is given.
std::string promptFileName(KSTTYPE& ks);
/// Opens that file as a unit; 0 = no name, or after message 7.
int openPromptedFile(KSTTYPE& ks, const char* mode);

/// Diverts output; 0, 1 too deep, 2 can't open. No name: asks for it.
int divertOutput(KSTTYPE& ks, const std::string& name, const char* mode);
void endDiversion(KSTTYPE& ks);                     ///< ends the innermost diversion
int DVRTOUT(KSTTYPE& ks, const std::string& name);  ///< the host's own diversion; 0 done, 1 failed
void RVRTOUT(KSTTYPE& ks);                          ///< ends it
void takeCommandFile(KSTTYPE& ks);                  ///< the TAKE command
bool pushCommandFile(KSTTYPE& ks, int newUnit);  ///< command lines come from there next; false: ten are open
void popCommandFile(KSTTYPE& ks);                ///< closes the innermost command file
void closeCommandFiles(KSTTYPE& ks);

// The open-file table: files that a model reads or writes by name.
void closeAllFileSlots(KSTTYPE& ks);
/// Keeps an open stream; its slot, 0 = no room.
int takeFileSlot(KSTTYPE& ks, std::string_view name, std::FILE* stream);
int findFileSlot(KSTTYPE& ks, std::string_view name);  ///< slot of a file that is open, 0 = none
void closeFileSlot(KSTTYPE& ks, int slot);
void closeFileSlotsAfter(KSTTYPE& ks, int mark);  ///< closes the files opened after slot `mark`

// --- time
void startClock(KSTTYPE& ks);         ///< starts the run's clock from 0
void stopClock(KSTTYPE& ks);          ///< holds it
void resumeClock(KSTTYPE& ks);        ///< lets it run on, the time since then included
double runSeconds(KSTTYPE& ks);       ///< seconds that the run has taken
bool timeLimitReached(KSTTYPE& ks);   ///< the run has used up the option TIMLIM
double steadySeconds();               ///< a monotonic clock, for differences
double standardTimeNow(KSTTYPE& ks);  ///< now, in seconds since the base year
/// Seconds from the base year to a date; false, and NO_STANDARD_TIME, when it doesn't exist.
bool standardTimeOf(KSTTYPE& ks, const DateTime& date, double& standardTime);
/// The date back from the seconds; weekdayOf(date) tells the day.
bool dateOfStandardTime(KSTTYPE& ks, double standardTime, DateTime& date);
inline constexpr double NO_STANDARD_TIME = -1e30f;

}  // namespace karst
