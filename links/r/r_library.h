// R as a library that is looked for when the program runs. R's own headers aren't needed: these are the few
// of its functions that the link uses, as its manual "Writing R Extensions" describes them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace karst {

using RObject = struct RObjectData*;

struct RLibrary {
  // Data
  RObject (*Rf_allocVector)(unsigned type, std::ptrdiff_t length);
  double* (*REAL)(RObject);
  RObject (*STRING_ELT)(RObject, std::ptrdiff_t index);
  void (*SET_STRING_ELT)(RObject, std::ptrdiff_t index, RObject text);
  RObject (*VECTOR_ELT)(RObject, std::ptrdiff_t index);
  RObject (*Rf_mkCharCE)(const char* text, int encoding);
  const char* (*Rf_translateCharUTF8)(RObject text);
  std::ptrdiff_t (*Rf_xlength)(RObject);
  int (*TYPEOF)(RObject);
  RObject (*Rf_protect)(RObject);
  void (*Rf_unprotect)(int count);
  void (*R_PreserveObject)(RObject);

  // Evaluation
  RObject (*R_ParseEvalString)(const char* text, RObject environment);
  RObject (*Rf_lang4)(RObject function, RObject, RObject, RObject);
  RObject (*Rf_eval)(RObject call, RObject environment);
  int (*R_ToplevelExec)(void (*work)(void*), void* data);  ///< 0 when an error left the work
  const char* (*R_curErrorBuf)();
  void (*Rf_error)(const char* format, ...);

  // Start and end
  int (*Rf_initialize_R)(int count, char** arguments);
  void (*setup_Rmainloop)();
  void (*Rf_endEmbeddedR)(int fatal);

  // Variables
  RObject* R_BaseEnv;
  double* R_NaReal;
  int* R_SignalHandlers;
  int* R_Interactive;
  std::uintptr_t* R_CStackStart;
  std::uintptr_t* R_CStackLimit;
  int* R_interrupts_pending;
  int* R_wait_usec;           ///< for Sys.sleep, how often it looks around; 0 = never
  void (**R_PolledEvents)();  ///< called often while R computes
  void** R_Outputfile;
  void** R_Consolefile;
  void (**ptr_R_WriteConsole)(const char*, int);
  void (**ptr_R_WriteConsoleEx)(const char*, int, int);
  int (**ptr_R_ReadConsole)(const char*, unsigned char*, int, int);
  void (**ptr_R_ShowMessage)(const char*);
  void (**ptr_R_CleanUp)(int, int, int);

  std::string printed;  ///< by the last commands, without messages and warnings

  /// Finds R and starts it; returns one of the codes of karnr1.h.
  int start();

  /// Tells R how much of the thread's stack is left, so that calls without end get its own error. R itself
  /// knows only the main thread's.
  void measureStack();

 private:
  int load();
};

}  // namespace karst
