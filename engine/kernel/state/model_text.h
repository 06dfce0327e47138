#pragma once

#include "engine/kernel/block.h"

namespace karst {

/// The model as it was typed: its lines, its title, and what the last compile and solve made of it.
struct ModelText {
  int lineCount;
  int solutionStatus;  ///< status of the current model's solution; 12 = none yet
  int rowSyntax;       ///< 0 = the modelling language, 1 = the row-by-row syntax
  int rowSyntaxOnce;   ///< set when the syntax first switched to 1
  int modelClass;
  Block<char> title;
  int titleLength;
};

/// Where the character reader stands in the model text and in the files that it includes.
struct TextReader {
  int bufferCapacity;
};

}  // namespace karst
