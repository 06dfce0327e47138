#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/compiler/grammar_states.h"
#include "engine/kernel/number_text.h"
#include "engine/kernel/state.h"

// The compiler's public interface: from model text to instruction words and filled tables. Instruction lists
// are read with instruction_list.h.

namespace karst {

// --- compiling

/// CompileUnit::state before a text in the row syntax.
inline constexpr int ROW_SYNTAX_START = 1;

/// A member that the model names in @INDEX. The set may get its members further down.
struct NamedMember {
  int set;                         ///< 0 = the first primitive set that has the name
  std::vector<std::string> names;  ///< one for each of the set's positions
  int modelLine;
  bool isIndex;  ///< the last name is also that of a loop's index
};

/// One call after the other compiles the statements of a text; what the caller hands on from call to call.
struct CompileUnit {
  int state = grammar::TextStart;  ///< of the grammar; in the row syntax the part of the text that comes next
  int mode = 0;                    ///< compile mode, from the caller of compileModel
  int procedure = 0;               ///< number of the procedure in work; 0 = none
  bool onlyBuilt = false;          ///< functions that aren't implemented are errors
  bool submodel = false;           ///< between SUBMODEL and ENDSUBMODEL
  bool execute = false;            ///< out: a CALC section or a procedure, not an expression of the model
  bool threadSafe = true;          ///< out: the expression may run on a worker thread
  std::vector<NamedMember> namedMembers;  ///< so far
};

bool compileModel(KSTTYPE& ks, int mode);  ///< compiles the model text; false after a message
/// Compiles and generates what has changed since the last run; false after a message. `compiled`: the model
/// is compiled already. `skipped` comes back true when nothing had to be generated.
bool prepareModel(KSTTYPE& ks, bool compiled, bool& skipped, int mode);
bool needsCompiling(KSTTYPE& ks);   ///< text, options or outside data have changed since the last compile
bool needsGenerating(KSTTYPE& ks);  ///< the same since the last generation
/// Compiles the next statement or section. 0 = done; -1 = failed after its message; else that message's
/// number less 10, with its arguments in the record.
int compileStatement(KSTTYPE& ks, CompileUnit& unit);
int compileRowSyntax(KSTTYPE& ks, CompileUnit& unit);  ///< the same for the row syntax
void setModelSyntax(KSTTYPE& ks, int syntax);          ///< 1 = row syntax, 0 = modelling language

// --- the model's text

/// Lines as typed, or in one of the forms in which hidden text is written to files.
enum class TextForm { Plain, Scrambled, Enciphered };

struct TextEntry {
  bool extend = false;   ///< add to the text instead of starting a new one
  int syntax = 0;        ///< 1 = row syntax
  bool oneLine = false;  ///< the command line itself is the only line
  TextForm form = TextForm::Plain;
};
/// Takes what stands at the cursor of the command line, then lines up to END. `password` is that of the
/// hidden text; a hidden text that is read brings its own.
void readModelText(KSTTYPE& ks, const TextEntry& entry, std::string& password);
void hideText(KSTTYPE& ks);  ///< from now on no line of the text is shown

/// Takes MODEL: and END away from a text that came with them, since nothing behind END is read.
void dropFrame(KSTTYPE& ks);

/// Puts other lines in the place of first..last; false, and the text as it was, without memory.
bool replaceLines(KSTTYPE& ks, int first, int last, std::span<const std::string> lines);

/// What happens to lines wider than the terminal. Whole is for files, which have no width.
enum class LongLines { Folded, Cut, Whole };

struct TextListing {
  bool numbers = true;
  bool header = false;  ///< between MODEL: and END
  LongLines longLines = LongLines::Folded;
  int indent = 0;
  std::optional<std::string_view> password = {};  ///< the lines are scrambled and carry it
};
/// Lists lines of the text on the current output unit.
void listModelText(KSTTYPE& ks, int first, int last, const TextListing& how);
/// Writes the whole text enciphered on the current output unit; false after message 115: it is too short.
bool writeHiddenText(KSTTYPE& ks, std::string_view password);

// --- characters of the model text

/// Puts the next character of the text, with its includes resolved, into the line buffer, where LONGEST_STEP
/// places must be free: a line marker and a blank may come before it. 0, or 1 to 4 for a failed include
/// (messages 46 to 49).
int readTextCharacter(KSTTYPE& ks);
inline constexpr int LONGEST_STEP = MARKER_SIZE + 2;
void putMarker(KSTTYPE& ks, int line);  ///< a line marker into the line buffer
/// Moves the unread rest of the line buffer up and fills it; readTextCharacter's status.
int fillLineBuffer(KSTTYPE& ks);
int refillLineBuffer(KSTTYPE& ks);  ///< fillLineBuffer when few characters are left and the text has more
/// Moves the line buffer's cursor before the next character that is no blank; `found` tells whether there is
/// one.
int findCharacter(KSTTYPE& ks, bool& found);
void startReading(KSTTYPE& ks);  ///< puts the line buffer before the first character of the model text

// The scanners below move a cursor over a text: the place, from 1, of the last character used. They note the
// model line when they pass a line marker. A blank as comment character: there are no comments.

/// Next character that isn't blank; a blank at the end.
char nextCharacter(KSTTYPE& ks, char comment, std::string_view text, int& cursor);
/// Goes to the next blank; false: the text ended first.
bool skipToBlank(KSTTYPE& ks, char comment, std::string_view text, int& cursor);

/// Next character of the stored text itself. A blank comes back only when `keepBlanks`; `quote` holds the
/// open quote.
char nextStoredCharacter(KSTTYPE& ks, char& quote, int& cursor, int last, bool keepBlanks);

// --- items at a cursor, which moves only over what is taken

bool scanName(KSTTYPE& ks, std::string_view text, int& cursor, std::string& name);  ///< a name, upper-cased
/// A number without sign.
bool scanNumber(KSTTYPE& ks, std::string_view text, int& cursor, double& value, NumberEnd* end = nullptr);
bool scanInteger(std::string_view text, int& cursor, int& value);  ///< an integer without sign

// --- names of the model

/// What a name stands for; the numbers are those that hosts see.
enum class Symbol {
  None = 0,
  Set = 1,
  Row = 2,
  Index = 3,
  Attribute = 4,
  Variable = 5,
  Submodel = 6,
  Procedure = 11,
  Parameter = 12,
};
/// Looks in every table; `index`: the entry found.
Symbol findSymbol(KSTTYPE& ks, std::string_view name, int& index);

/// Adds a scalar variable, or the name of a row with the sets of the loops around it. Its number, 0 without
/// memory.
int addVariable(KSTTYPE& ks, std::string_view name);
int addRowName(KSTTYPE& ks, std::string_view name, std::span<const int> loopSets = {});

// --- work tables

/// Notes that a model part uses a set; false: no memory.
bool markSetUse(KSTTYPE& ks, bool inSubmodel, int set);
/// Appends the primitive sets of `sets` to a row name's; how many, -1: no memory.
int addRowIndexSets(KSTTYPE& ks, std::span<const int> sets);
/// Adds a member to a primitive set that isn't built yet; false: no memory.
bool addMemberName(KSTTYPE& ks, int set, std::string_view name);
int defineNumberedSet(KSTTYPE& ks, int set, int n);  ///< gives a primitive set the members 1..n; 0 = done
/// Adds the members first..last to a primitive set that isn't built yet. An empty `first` is the last member
/// that it has. 0, or the message that tells what is wrong.
int addMemberRange(KSTTYPE& ks, int set, std::string_view first, std::string_view last);
bool reportDuplicateMember(KSTTYPE& ks);  ///< true after message 315: a member stands twice
bool isWholeNumber(double x, int& i);     ///< whether x is a whole number that fits

}  // namespace karst
