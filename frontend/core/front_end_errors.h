#pragma once

#include <QString>

namespace karst {

/// Errors of the windows themselves; those of the engine have numbers below 1000.
enum class FrontEndError {
  Other = 0,  ///< something that should not happen
  NoMatchingParenthesis = 1001,
  NothingToSolve = 1002,
  EngineBusy = 1003,
  LogNotWritten = 1004,
  LogNotOpened = 1005,
  FileNotOpened = 1006,  ///< names the file
  NoMemory = 1007,
  NoNewWindow = 1008,
  NoMemoryForReport = 1009,
  NoSpreadsheetExport = 1010,
  NoChart = 1011,
  NoDatabaseExport = 1013,
  TooLittleToExport = 1014,
  NoEditCommand = 1015,
  FileNotSaved = 1016,
};

QString textOf(FrontEndError error, const QString& file = {});

}  // namespace karst
