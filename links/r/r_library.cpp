#include "links/r/r_library.h"

#include <dlfcn.h>
#include <pthread.h>
#include <unistd.h>

#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <string>

#include "links/r/karnr1.h"

namespace karst {

namespace {

/// The folder where R is installed: as R_HOME says, else as the command R does.
std::string home() {
  if (const char* set = std::getenv("R_HOME")) return set;
  std::FILE* answer = popen("R RHOME 2>/dev/null", "r");
  if (answer == nullptr) return {};
  std::string path;
  for (int c = 0; (c = std::fgetc(answer)) > ' ';) path += static_cast<char>(c);
  pclose(answer);
  if (!path.empty()) setenv("R_HOME", path.c_str(), 0);  // R itself reads it
  return path;
}

RLibrary* running = nullptr;

}  // namespace

int RLibrary::load() {
  const std::string folder = home();
  if (folder.empty()) return R_LINK_NO_R_HOME;
  // Where R brings its own linear algebra it can't find it by itself.
  for (const char* own : {"libRblas.so", "libRlapack.so"}) dlopen((folder + "/lib/" + own).c_str(), RTLD_NOW);
  void* library = dlopen((folder + "/lib/libR.so").c_str(), RTLD_NOW);
  if (library == nullptr) return R_LINK_NO_LIBRARY;

  bool complete = true;
  const auto find = [&](auto& entry, const char* name) {
    entry = reinterpret_cast<std::remove_reference_t<decltype(entry)>>(dlsym(library, name));
    complete = complete && entry != nullptr;
  };
#define R_ENTRY(type, name) find(name, #name);
#include "links/r/r_entries.def"
#undef R_ENTRY
  return complete ? R_LINK_DONE : R_LINK_NO_LIBRARY;
}

int RLibrary::start() {
  if (const int problem = load(); problem != R_LINK_DONE) return problem;
  running = this;
  *R_SignalHandlers = 0;
  char name[] = "R", noSave[] = "--no-save", noRestore[] = "--no-restore", noFile[] = "--no-init-file",
       silent[] = "--silent";
  char* arguments[] = {name, noSave, noRestore, noFile, silent};
  if (Rf_initialize_R(5, arguments) < 0) return R_LINK_NONE;

  // The console belongs to the program, and so does the decision to end.
  *R_Interactive = 0;
  measureStack();
  constexpr int tenthOfSecond = 100000;
  *R_wait_usec = tenthOfSecond;
  *R_Outputfile = *R_Consolefile = nullptr;
  *ptr_R_WriteConsole = nullptr;
  *ptr_R_WriteConsoleEx = [](const char* text, int length, int isMessage) {
    if (isMessage == 0) running->printed.append(text, length);
  };
  *ptr_R_ReadConsole = [](const char*, unsigned char*, int, int) { return 0; };
  *ptr_R_ShowMessage = [](const char*) {};
  *ptr_R_CleanUp = [](int, int, int) { running->Rf_error("a model can't end R"); };
  setup_Rmainloop();
  static const pid_t process = getpid();
  std::atexit([] {                    // removes R's temporary files
    if (getpid() != process) return;  // a fork, whose parent still needs them
    running->measureStack();
    running->Rf_endEmbeddedR(0);
  });
  return R_LINK_DONE;
}

void RLibrary::measureStack() {
  constexpr double forErrors = 0.1;  // R's own handling of them
  pthread_attr_t attributes;
  void* lowest = nullptr;
  std::size_t size = 0;
  if (pthread_getattr_np(pthread_self(), &attributes) != 0) return;
  pthread_attr_getstack(&attributes, &lowest, &size);
  pthread_attr_destroy(&attributes);
  *R_CStackStart = reinterpret_cast<std::uintptr_t>(&attributes);
  const std::uintptr_t left = *R_CStackStart - reinterpret_cast<std::uintptr_t>(lowest);
  *R_CStackLimit = static_cast<std::uintptr_t>((1 - forErrors) * static_cast<double>(left));
}

}  // namespace karst
