#pragma once

#include <span>
#include <string>
#include <string_view>

namespace karst {

struct KSTTYPE;
class ChartHost;

// What the engine asks of its host. A binding (engine/bind_library, engine/bind_frontend) defines every one
// of them. Only the engine's own thread calls them.

// Text.
void hostWriteLine(KSTTYPE& ks, int unit, std::string_view text,
                   bool newline);                       ///< a line, or a piece of one
void showOutput();                                      ///< show the output written so far
void showPrompt(KSTTYPE& ks, std::string_view prompt);  ///< before each line that is read, also from a file
bool personAnswers();  ///< whether a person types what hostReadLine reads: only then a question is repeated
/// Next line typed; false at the end of the input.
bool hostReadLine(KSTTYPE& ks, std::string_view prompt, std::string& line);
int pauseForUser(KSTTYPE& ks, std::string_view text);  ///< pause; 0 = go on
void showNotice(KSTTYPE& ks, std::string_view text);   ///< a short notice
bool WARNFN(KSTTYPE& ks, std::string_view text);       ///< the @WARN notice; true = stop the run
bool MARKASNIMBAMODEL(KSTTYPE& ks);                    ///< treat the model as row syntax?
bool ASKVARVALUE(KSTTYPE& ks, int slot);  ///< asks for a variable's value if it has none; false: no answer

// Messages.
void ERRHOOK();                                       ///< before each message
void ERRCODELINE(KSTTYPE& ks, int unit, int number);  ///< the header line with the message's number
void RECORD(KSTTYPE& ks, bool on);                    ///< start and end of a message's text
void EBOX(int number);                                ///< the error dialog
void goToModelLine(int line);                         ///< put the editor's caret on a model line

/// Hands over a listed variable or row with its two numbers, so that a host can draw them.
void RECVAR(std::string_view name, double value, double dual);

// Progress and status.
void startProgressBox(KSTTYPE& ks, int total, std::string_view text);  ///< start a progress box
/// The same for a part of the solution report, which follows at once on a terminal.
void postReportBox(int total, std::string_view text);
void moveProgressBox(int position);
void endProgressBox();
void lockStatusText(KSTTYPE& ks, std::string_view text);  ///< text of the status bar
void unlockStatusText(std::string_view text);
void SHOWSTATUSWINDOW(bool on);
void DISPLAYSTATUSBAR(bool on);
void SETINTBUTTON(bool on);
void CLRSTS(bool full);
void CLRSTAT(bool full);
void STSMEM(KSTTYPE& ks, int freeWords, int totalWords);
void showStatusItem(KSTTYPE& ks, int code, int value);
void showGenerationProgress(KSTTYPE& ks);  ///< progress of a generation
void showSolveProgress(KSTTYPE& ks);       ///< progress of a solve
void runHostEvents(KSTTYPE& ks);           ///< let the host run its message loop
int userInterrupts(KSTTYPE& ks);           ///< above 0: the user asks to stop
void SETKARSTSTABILITYFLAG(bool stable);
void UPDATESOLVEBUTTONS(bool on);
void NEWOUTLINESREADY();
void NULLNAME();             ///< the model in work has no name
bool showsFoundSolutions();  ///< the user can choose among several solutions; else each is printed at once
void SELECTMULTIMIPSOLUTION(KSTTYPE& ks);  ///< lets the user do so
void GETGENERATESTATUS(int (&counts)[7]);

// Values that the host keeps for @POINTER.
bool GETPTRNAMES(KSTTYPE& ks, int index, int capacity, std::span<char> names, int& count, int& needed);
bool GETPTRVALS(KSTTYPE& ks, int index, std::span<double> values);
bool PUTPTRSET(KSTTYPE& ks, int index, std::string_view members);
bool PUTPTRVALS(KSTTYPE& ks, int index, std::span<const double> values);

/// Null when the host can't show charts: the compiler then refuses @CHART functions.
ChartHost* chartHost();

}  // namespace karst
