#pragma once

#include "engine/kernel/state/input_output.h"

namespace karst {

/// Parameters and log of the solver library that the user sets directly, not by options. They outlive the
/// models.
struct SolverSettings {
  struct Parameter {
    int id;
    int isReal;
    double value;
    bool operator==(const Parameter&) const = default;
  };
  static constexpr int LIMIT = 256;
  int count;
  Parameter parameters[LIMIT];  ///< in the order in which they came
  int fileAnnounced;            ///< 1 = this run has told that it reads NIMBA.PAR

  char parameterFile[FILE_NAME_LENGTH];  ///< gets the parameters before each solve; empty = no such file

  int logOpen;
  int logUnit;    ///< the command window or a file
  int logLocked;  ///< 1 = only its owner may close it
  int logLevel;   ///< how much the library tells
};

}  // namespace karst
