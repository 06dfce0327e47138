/*
 * Answers the engine's calls for status windows, progress boxes and buttons with empty bodies, so
 * that the engine can make them without asking whether there are windows. Only the functions that
 * hand something back do any work.
 */
#include <algorithm>

#include "engine/kernel/host.h"

// What only windows can show: without them there is nothing to do.

namespace karst {

void EBOX(int) {}
void goToModelLine(int) {}
void RECVAR(std::string_view, double, double) {}
void NULLNAME() {}

void postReportBox(int, std::string_view) {}
void moveProgressBox(int) {}
void endProgressBox() {}
void unlockStatusText(std::string_view) {}
void SHOWSTATUSWINDOW(bool) {}
void DISPLAYSTATUSBAR(bool) {}
void SETINTBUTTON(bool) {}
void CLRSTS(bool) {}
void CLRSTAT(bool) {}
void STSMEM(KSTTYPE&, int, int) {}
void SETKARSTSTABILITYFLAG(bool) {}
void UPDATESOLVEBUTTONS(bool) {}
void NEWOUTLINESREADY() {}
void SELECTMULTIMIPSOLUTION(KSTTYPE&) {}

void GETGENERATESTATUS(int (&counts)[7]) {
  // Fills all seven, so the caller doesn't read counts that were left unset.
  std::ranges::fill(counts, 0);
}

bool showsFoundSolutions() {
  return false;
}

}  // namespace karst
