#pragma once

namespace karst {

/// What belongs to the engine as a whole rather than to the model in work.
struct RunValues {
  int hostArea;       ///< third argument of COMMND; its address is the first argument of the host's callbacks
  int takesCommands;  ///< whether it carries out commands, or waits for one
  int busy;           ///< -1 while a command runs
  int userStopped;    ///< 1 when the user asked to stop the command that runs
  double startTime;   ///< steadySeconds() when INIT ran
  double infinity;    ///< 1e307
  double minusInfinity;   ///< -1e307
  int rowSyntaxOnce;      ///< 1 = some model was written row by row, which set options
  bool scansMemberNames;  ///< set by the compiler: names may begin with a digit
};

}  // namespace karst
