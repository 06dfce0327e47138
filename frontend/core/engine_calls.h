#pragma once

#include "engine/host_view/state_item.h"
#include "engine/karst.h"

namespace karst {

class EngineOutput;
class RecordedValues;

/// The engine while it is free to be called: what its exported names want as arguments, and what it writes.
struct EngineCalls {
  KarstPool* pool;
  KarstState* state;
  EngineOutput& output;    ///< to catch what a call writes
  RecordedValues& values;  ///< the values that a solution report hands over

  int integerItem(StateItem item) const;
  void setItem(StateItem item, int value) const;
};

}  // namespace karst
