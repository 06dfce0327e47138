#pragma once

#include <span>
#include <string_view>

#include "engine/kernel/state.h"

namespace karst {

/// What follows the text of a message.
enum class MessageEnding {
  Plain,         ///< nothing
  Syntax,        ///< while a statement is compiled: the statement, with a caret under the error
  SyntaxAlways,  ///< the same after a blank line
  Run,           ///< when a run failed: the model line on which it stopped
  RunOrSyntax,   ///< the model line when a run failed, else the statement
  SyntaxOrRun,   ///< the statement while one is compiled, else the model line
  SolverText,    ///< what the solver library says about the code in the first number
};

/// Lines of a message.
struct MessagePart {
  int number;
  bool more;  ///< they follow those of the part above
  bool onceOnly;
  MessageEnding ending;
  bool (*applies)(KSTTYPE& ks, const MessageArguments& m);
  std::string_view text;
};

/// The parts of a message in the order in which they are printed. A number without a text of its own gives
/// the message about an unexpected error, numbers from 9999 up the one about a failed optimizer.
std::span<const MessagePart> messageParts(int number);

/// The message that reports a status of an instruction list's run.
int runErrorMessage(int status);

}  // namespace karst
