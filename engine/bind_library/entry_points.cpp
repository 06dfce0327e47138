/*
 * Lets a program drive the engine through plain functions: KarstState is the outer name of a
 * KSTTYPE, and of() converts it wherever a state comes in. Numbers arrive by address, and results
 * go back through pointers or as the return value. INTMEM stores the pool in the state; the other
 * functions that take a pool leave it unused.
 */
#include <string>

#include "engine/commands/commands.h"
#include "engine/karst.h"
#include "engine/kernel/kernel.h"

// The exported names. Each turns the arguments into C++ ones and forwards at once.

namespace {

karst::KSTTYPE& of(KarstState* state) {
  return *reinterpret_cast<karst::KSTTYPE*>(state);
}

}  // namespace

int SIZEOFKSTTYPE() {
  return sizeof(karst::KSTTYPE);
}

void INIT(KarstState* state) {
  karst::INIT(of(state));
}

int KARST(KarstState* state, const int* mode) {
  return karst::KARST(of(state), *mode);
}

void INTMEM(KarstPool* pool, KarstState* state) {
  // Stored before the call, so that karst::INTMEM can already reach the pool through the state.
  // The state's objects must exist by now.
  of(state).objects->pool = pool;
  karst::INTMEM(of(state));
}

void COMMND(KarstPool*, KarstState* state, const int* host) {
  karst::COMMND(of(state), *host);
}

void ERRMSH(KarstPool*, KarstState* state, const int* number) {
  karst::ERRMSH(of(state), *number);
}

void LOADMODEL(KarstPool*, KarstState* state, const char* text, int, const int* n) {
  const std::string_view whole(text, static_cast<std::size_t>(*n));
  // The text ends at the first NUL within its n characters. Without a NUL, find returns npos and
  // substr keeps everything.
  karst::LOADMODEL(of(state), whole.substr(0, whole.find('\0')));
}

void SOLSTATUS(KarstState* state, int* code) {
  *code = karst::SOLSTATUS(of(state));
}

void DODIVE(KarstState* state, const int* nameLength, const char* name, const char* mode, int* status) {
  // A negative length would turn into a huge size_t, so zero and less give an empty name.
  const std::string text(name, static_cast<std::size_t>(*nameLength > 0 ? *nameLength : 0));
  *status = karst::DODIVE(of(state), text, mode);
}

void DORVRT(KarstState* state) {
  karst::DORVRT(of(state));
}

void DVRTOUT(KarstState* state, const char* name, int nameLength, int* status) {
  *status = karst::DVRTOUT(of(state), std::string(name, static_cast<std::size_t>(nameLength)));
}

void RVRTOUT(KarstState* state) {
  karst::RVRTOUT(of(state));
}

double CLOCKGETRUNTIME(KarstState* state) {
  return karst::CLOCKGETRUNTIME(of(state));
}

int STM2DMY(KarstState* state, const double* seconds, int* year, int* month, int* day, int* hour, int* minute,
            double* second, int* weekday) {
  karst::DateTime date;
  const bool found = karst::STM2DMY(of(state), *seconds, date);
  *year = date.year, *month = date.month, *day = date.day;
  *hour = date.hour, *minute = date.minute, *second = date.second;
  *weekday = weekdayOf(date);
  // Success is -1 and failure 0. The caller's fields are written in both cases.
  return found ? -1 : 0;
}
