#pragma once

namespace karst {

inline constexpr int MAX_NESTED_FILES = 10;
inline constexpr int FILE_SLOTS = 256;
inline constexpr int FILE_NAME_LENGTH = 512;
inline constexpr int LAST_UNIT = FILE_SLOTS + 32;

/// Where lines go to and where command lines come from. Unit 0 is the command window or the host's terminal,
/// units 1 to 256 are the slots of the open-file table, and those above hold command files, diversions and
/// the files that commands write.
struct InputOutput {
  int traceLevel;
  int batchMode;
  int platformCode;
  int terminalUnit;
  int standardOutputUnit;
  int inputUnit;   ///< where the next command line comes from
  int outputUnit;  ///< where output goes now
  int takeDepth;
  int divertDepth;
  int takeStack[MAX_NESTED_FILES];    ///< input unit saved by each nested command file
  int divertStack[MAX_NESTED_FILES];  ///< output unit saved by each nested diversion
  int hostDiversion;                  ///< the host's own diversion, 0 = none
  int hostDiversionDepth;             ///< diversions that were open when it began
  int outputBeforeHostDiversion;
  int suppressOutput;  ///< 1 or more: no line is written
  int emptyLines;      ///< written since the last text; -1 while a line waits for the rest of its text
  int inputEnded;      ///< 1 when the last question found the end of all input
  int secretInput;     ///< 1 while a password is asked for: the answer is never shown
};

/// Files that a model names: while they are open, naming them again goes on where they stand. Entry s-1 of an
/// array belongs to slot s; the streams are in EngineObjects.
struct OpenFiles {
  char name[FILE_SLOTS][FILE_NAME_LENGTH];  ///< ends with NUL
  short order[FILE_SLOTS];                  ///< slots in use, oldest first, then the free ones, next first
  int inUse;
  int lastTaken;  ///< the included file in work; 0 when it was closed
  int dataFile;   ///< the @TEXT file read last; 0 when it was closed
  int includes;   ///< below 0: @FILE is not followed
};

inline constexpr int LINE_SIZE = 840;

/// The command line in work, and the special characters of the scanners.
struct CommandLine {
  char text[LINE_SIZE];     ///< upper-cased; blanks after its end
  char asTyped[LINE_SIZE];  ///< the same line before upper-casing
  int length;
  int limit;   ///< what is kept of a command line, 800 characters
  int cursor;  ///< place of the next item, from 1
  int lineCounter;
  char prompt[3];
  char commentCharacter;  ///< '!'
  char fileMarker;        ///< '~', the marker of the reader of included files
};

/// Start, stop and elapsed seconds of the run clock; -1 when not set.
struct RunClock {
  double start;
  double stop;
  double elapsed;
};

}  // namespace karst
