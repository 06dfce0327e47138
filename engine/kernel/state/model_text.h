#pragma once

#include "engine/kernel/block.h"
#include "engine/kernel/option_table.h"

namespace karst {

/// A copy of the model text that some stage was built from, to see whether the text has changed since.
struct TextCopy {
  Block<char> text;
  int length;
  int lineCount;
};

/// The model as it was typed: its lines, its title, and what the last compile and solve made of it.
struct ModelText {
  Block<char> text;
  Block<int> lineStart;  ///< place of each line's first character, with one entry more than there are lines
  int lineCount;
  int solutionStatus;  ///< how the model's last solve ended: an NB_STATUS of the solver library
  int rowSyntax;       ///< 0 = the modelling language, 1 = the row-by-row syntax
  int modelClass;
  Block<char> title;
  int titleLength;
  TextCopy compiled, generated, solved;
  double optionsThen[OPTION_COUNT];  ///< when it was last prepared; 0 for those that don't shape it
  int hidden;                        ///< 1 while a password hides the text: no line of it is shown
};

inline constexpr int TEXT_BUFFER_SIZE = 3200, MARKER_SIZE = 6;

/// Where the character reader stands in the model text and in the files that it includes. The buffer holds a
/// marker before the first character of each model line: NUL, the line's number in 4 bytes, NUL.
struct TextReader {
  char buffer[TEXT_BUFFER_SIZE];
  int bufferPosition;    ///< last character consumed, counted from 1; 0 = none
  int bufferLength;      ///< characters in the buffer
  int modelLine;         ///< line of the last character consumed
  int textPosition;      ///< place in the model text of the last character handed to the buffer
  int textEnded;         ///< 1 when the last character of the text is in the buffer
  int lastLine;          ///< line of that last character handed over; 0 = none yet
  int include;           ///< slot of the included file that is being read; 0 = none
  char quote;            ///< the quote that is open at that place; NUL = none
  int truncatedNumbers;  ///< numbers of the model that were cut to infinity
};

}  // namespace karst
