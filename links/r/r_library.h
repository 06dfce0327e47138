// R as a library that is looked for when the program runs. R's own headers aren't needed.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <type_traits>

namespace karst {

using RObject = struct RObjectData*;

struct RLibrary {
#define R_ENTRY(type, name) std::add_pointer_t<type> name;
#include "links/r/r_entries.def"
#undef R_ENTRY

  std::string printed;  ///< by the last commands, without messages and warnings

  /// Finds R and starts it; returns one of the codes of karnr1.h.
  int start();

  /// Tells R how much of the thread's stack is left, so that calls without end get its own error. R itself
  /// knows only the main thread's.
  void measureStack();

 private:
  int load();
};

}  // namespace karst
