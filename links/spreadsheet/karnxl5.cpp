#include "links/spreadsheet/spreadsheet_link.h"

// The library that the engine loads when a model first uses a workbook.
extern "C" __attribute__((visibility("default"))) karst::SpreadsheetLink* makeLink() {
  return new karst::SpreadsheetLink;
}
