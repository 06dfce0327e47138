#pragma once

#include <atomic>
#include <memory>

#include "frontend/core/command_queue.h"
#include "frontend/core/engine_calls.h"
#include "frontend/core/engine_output.h"
#include "frontend/core/recorded_values.h"
#include "frontend/core/window_calls.h"

namespace karst {

/// The engine's record and memory, and what its callbacks work with. A process has one at a time.
struct EngineHost {
  EngineHost(WindowCalls& windows, RunStatus& status);
  ~EngineHost();
  EngineHost(const EngineHost&) = delete;
  EngineHost& operator=(const EngineHost&) = delete;

  static EngineHost& current() { return *current_; }

  bool takeMemory();  ///< as much as the option MXMEMB wants, or what there is; false = too little

  WindowCalls& windows;
  RunStatus& status;
  CommandQueue commands;
  EngineOutput output;
  RecordedValues values;

  struct Free {
    void operator()(void* memory) const;
  };
  std::unique_ptr<void, Free> record, pool;
  EngineCalls calls;

  bool hasWaited = false;  ///< for a command: before the first one, no figures are worth showing
  std::atomic<int> interrupt = 0;
  std::atomic<bool> isSolving = false;
  std::atomic<bool> solvesInCalculation = false;
  std::atomic<int> lastModel = 0;  ///< that has run, by its number

 private:
  static EngineHost* current_;
};

}  // namespace karst
