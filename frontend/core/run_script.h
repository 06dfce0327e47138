#pragma once

#include <QString>
#include <span>

namespace karst {

class EngineThread;

/// How a script ended. The numbers are known to the programs that run scripts.
enum class ScriptResult {
  Done = 0,
  NegativeCount = 1,
  OutputNotOpened = 3,
  EmptyScript = 4,
  PlaceOutside = 7,
  NoMemory = 9,
  TooManyInputs = 10,
  EngineBusy = 11,
  NotReadable = 12,
  NoWorkbook = 14,
  RangeNotFound = 15,
};

/// Commands for the engine, with numbers that their models read and write through @POINTER.
struct Script {
  QString commands;      ///< lines; after the last one the script is over, also without QUIT
  QString output{};      ///< a file that gets what the engine writes; empty = as usual
  int pointerCount = 0;  ///< arguments of @POINTER
  /// Argument k stands for the numbers of `values` from its place on: the k-th of `places`, from 1.
  std::span<double> values{};
  std::span<const int> places{};
};

/// Runs the script on the engine's thread and returns when it has ended; the windows stay alive meanwhile.
ScriptResult runScript(EngineThread& engine, const Script& script);

/// The same for commands that stand in a workbook, one a row: "[plan.xlsx]SCRIPT".
ScriptResult runScriptRange(EngineThread& engine, const QString& range);

}  // namespace karst
