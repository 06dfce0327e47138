#pragma once

namespace karst {

inline constexpr int MESSAGE_TEXT_LENGTH = 800;

/// What a failing routine leaves for the message that reports it. Filled by role; the message's entry in the
/// catalogue decides which of them it prints.
struct MessageArguments {
  int errorColumn;  ///< N1: column of the error in the statement
  int number2;      ///< N2
  int number3;      ///< N3
  int number4;      ///< N4
  double real1, real2, real3;
  char objectText[MESSAGE_TEXT_LENGTH];  ///< T1: an object, range or member name; ends with NUL
  char sourceText[MESSAGE_TEXT_LENGTH];  ///< T2: a file, source or routine name; ends with NUL
  int lastNumber;                        ///< number of the last message shown
  int onceOnlyCounter;                   ///< messages that print once a solve: how many have been asked for
  int runStatus;                         ///< status of the last run of an instruction list that failed
  int executingLine;                     ///< model line on which a run stands; 0 = none
};

/// A message's text, kept for the host while it is written.
struct ErrorCapture {
  int active;
  int fill;
  int errorNumber;
  char text[4096];
};

}  // namespace karst
