#pragma once

#include "engine/kernel/option_table.h"

namespace karst {

/// The values of the SET command's options, entry n-1 for option n. Read them by name: integerOption(ks,
/// opt::LINLEN).
struct OptionValues {
  int integers[OPTION_COUNT];
  double reals[OPTION_COUNT];
  char externalSolverLibrary[800];  ///< library that goes with the external solver XSOLVR; ends with NUL
  char configurationPath[800];      ///< configuration file found or written last; ends with NUL
};

}  // namespace karst
