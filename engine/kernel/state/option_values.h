#pragma once

#include "engine/commands/option_table.h"

namespace karst {

/// The values of the SET command's options, entry n-1 for option n. Read them by name: integerOption(ks, opt::LINLEN).
struct OptionValues {
  int integers[optionCount];
  double reals[optionCount];
};

}  // namespace karst
