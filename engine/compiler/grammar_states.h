#pragma once

namespace karst::grammar {

/// The number of every state of the grammar, by its name: grammar::Statement is 1.
enum State : int {
#define GROUP(...)
#define STATE(number, name) name = number,
#define GO(...)
#define AS(...)
#include "engine/compiler/grammar.inc"
#undef GROUP
#undef STATE
#undef GO
#undef AS
  behindLast
};

}  // namespace karst::grammar
