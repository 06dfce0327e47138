#pragma once

namespace karst {

inline constexpr int MAX_NESTED_FILES = 10;
inline constexpr int FILE_SLOTS = 256;
inline constexpr int FILE_NAME_LENGTH = 512;

/// Where lines go to and where command lines come from. Unit 0 is the command window (or the host's
/// terminal); any other unit is a slot of the open-file table.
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
  int takeStack[MAX_NESTED_FILES];
  int divertStack[MAX_NESTED_FILES];
  int suppressOutput;  ///< 1 or more: no line is written
};

/// Names of the files that the engine holds open, one a slot; the streams are in EngineObjects.
struct OpenFiles {
  char name[FILE_SLOTS][FILE_NAME_LENGTH];
  int freeHead;
  int usedHead;
  short next[FILE_SLOTS];
  short prev[FILE_SLOTS];
};

inline constexpr int LINE_SIZE = 840;

/// The command line in work, and the special characters of the scanners.
struct CommandLine {
  char text[LINE_SIZE];     ///< upper-cased
  char asTyped[LINE_SIZE];  ///< the same line before upper-casing
  int length;
  int limit;   ///< longest command line, 800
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
