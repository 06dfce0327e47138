#pragma once

namespace karst {

inline constexpr int MESSAGE_TEXT_LENGTH = 800;

/// What a failing routine leaves for the message that reports it. Filled by role; the message's entry in the
/// catalogue decides which of them it prints.
struct MessageArguments {
  union {
    int number1;      ///< N1
    int errorColumn;  ///< the same word, for a syntax error: its place in the reader's buffer
  };
  int number2;  ///< N2
  int number3;  ///< N3
  int number4;  ///< N4
  double real1, real2, real3, real4, real5;
  char objectText[MESSAGE_TEXT_LENGTH];  ///< T1: an object, range or member name; ends with NUL
  char sourceText[MESSAGE_TEXT_LENGTH];  ///< T2: a file, source or routine name; ends with NUL
  char inputText[MESSAGE_TEXT_LENGTH];   ///< W: a line of input that can't be read; ends with NUL
  int lastNumber;                        ///< number of the last message shown
  int onceOnlyCounter;                   ///< messages that print once a solve: how many have been asked for
  int runStatus;                         ///< status of the last run of an instruction list that failed
  int executingLine;                     ///< model line on which a run stands; 0 = none
  int running;  ///< 1 while a run's error is reported: its message ends with the model line
};

/// A message's text, kept for the host while it is written.
struct ErrorCapture {
  int active;
  int fill;
  int errorNumber;
  char text[4096];
};

}  // namespace karst
