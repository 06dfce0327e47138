/*
 * Maps each front end error to the sentence shown to the user. Only the two errors about files use
 * the detail; the others ignore it.
 */
#include "frontend/core/front_end_errors.h"

namespace karst {

QString textOf(FrontEndError error, const QString& detail) {
  using enum FrontEndError;
  // There is no default, so a compiler that checks switches over enums can point out a new error
  // without a text.
  switch (error) {
    case Other:
      // Leads to the general sentence at the end, as does a value that has no case.
      break;
    case NoMatchingParenthesis:
      return "No matching parenthesis was found.";
    case NothingToSolve:
      return "Unable to Solve ... no model currently in memory!";
    case EngineBusy:
      return "Karst is busy and can't complete your request right now.\n\n"
             "To stop the solver, click on: Window | Status Window | Interrupt.";
    case LogNotWritten:
      return "Error writing to LOG file.  Perhaps the disk is full?";
    case LogNotOpened:
      return "Unable to open the LOG file.";
    case FileNotOpened:
      // The detail is appended as it is, so an empty one leaves the sentence ending after the
      // colon.
      return "Could not open file: " + detail;
    case NoMemory:
      return "Not enough dynamic memory to complete command.";
    case NoNewWindow:
      return "Unable to create a new window.";
    case NoMemoryForReport:
      return "Unable to allocate enough memory for solution report.";
    case NoSpreadsheetExport:
      return "Unable to initialize for export to spreadsheet.";
    case NoChart:
      return "Unable to complete graphics request";
    case NoDatabaseExport:
      return "Unable to initialize for ODBC data transfer.";
    case TooLittleToExport:
      return "Insufficient data to complete a spreadsheet export command.";
    case NoEditCommand:
      return "EDIT command not supported under Windows.  Use the File|Open command instead.";
    case FileNotSaved:
      // Here an empty detail is allowed for, and the blank line is left out with it.
      return detail.isEmpty() ? "Could not save file." : "Could not save file.\n\n" + detail;
  }
  return "An error has occurred.";
}

}  // namespace karst
