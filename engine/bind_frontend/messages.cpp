/*
 * Forwards messages and questions to global functions of the windows, which take numbers by
 * address and text as a pointer with its length. A string_view need not end in NUL, so each text
 * is copied into a std::string that lives until the call returns. The functions that return a bool
 * hold a WaitForPerson while their dialog is open.
 */
#include <cmath>
#include <string>

#include "engine/bind_frontend/callbacks.h"
#include "engine/bind_shared/error_code.h"
#include "engine/kernel/host.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/kernel/wait_for_person.h"

// Messages, notices and questions that the windows show in dialogs.

namespace karst {

void ERRHOOK() {}

void ERRCODELINE(KSTTYPE& ks, int unit, int number) {
  // With ERRDLG on, the standard output gets no code line, but other units still do.
  const bool inDialog = unit == ks.io.standardOutputUnit && integerOption(ks, opt::ERRDLG) != 0;
  if (!inDialog) writeErrorCode(ks, unit, number);
}

void RECORD(KSTTYPE& ks, bool on) {
  const int begins = on;
  ::RECORD(&ks.run.hostArea, &begins);
}

void EBOX(int number) {
  ::EBOX(&number);
}

void goToModelLine(int line) {
  ::GOTOLF(&line);
}

int pauseForUser(KSTTYPE& ks, std::string_view text) {
  const int length = static_cast<int>(text.size());
  return ::PAWS(&ks.run.hostArea, std::string(text).c_str(), length, &length);
}

bool WARNFN(KSTTYPE& ks, std::string_view text) {
  const WaitForPerson wait(ks);
  int cancel = 0;
  ::WARN(std::string(text).c_str(), static_cast<int>(text.size()), &cancel);
  return cancel == 1;
}

bool MARKASNIMBAMODEL(KSTTYPE& ks) {
  const WaitForPerson wait(ks);
  // Only the lowest bit counts, so 1 and -1 both mean yes.
  return (::MARKASNIMBAMODEL(&ks.run.hostArea) & 1) != 0;
}

bool ASKVARVALUE(KSTTYPE& ks, int slot) {
  constexpr int data = 1, startingValue = 2;
  if (hasValue(ks, slot)) return true;
  const std::string name = nameOfVariable(ks, slot);
  const int kind = at(ks, ks.vars.variableStatus, slot) == VARIABLE_ASKED ? data : startingValue;
  double value = 0;
  // Starts as cancelled: if the dialog leaves it untouched, the variable keeps no value.
  int cancel = 1;
  const WaitForPerson wait(ks);
  ::GETRTIC(name.c_str(), static_cast<int>(name.size()), &kind, &value, &cancel);
  if (cancel != 0) return false;
  at(ks, ks.vars.variableValue, slot) = value;
  return true;
}

}  // namespace karst
