#pragma once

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

  // Items of the engine's state; engine/host_view/state_items.def lists them.
  int integerItem(int item) const;
  double realItem(int item) const;
  void setItem(int item, int value) const;
  void setItem(int item, double value) const;
};

}  // namespace karst
