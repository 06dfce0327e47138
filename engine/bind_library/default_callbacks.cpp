#include <cstdio>

#include "engine/karst.h"

// What happens where a host defines no callback of its own: the program's definitions come first.

#define DEFAULT __attribute__((weak)) int

DEFAULT GETCALLINPUT(int*, char*, int, int* length) {
  *length = -1;
  return 1;
}

// The standard output has the message already, and shows how far a solve is.
DEFAULT SIGERROR(int*, const int*, const char*) {
  return 1;
}
DEFAULT SIGBOXF(const char* text, int) {
  std::puts(text);
  return 1;
}
DEFAULT STATUPD(int*, const int*, const int*) {
  return 1;
}
DEFAULT WATSUPGEN(int*, int*, const double*) {
  return 1;
}
DEFAULT NWATSUPC(int*, int*, const double*) {
  return 1;
}

DEFAULT USERINTERRUPT(int*, int* flag) {
  *flag = 0;
  return 1;
}
DEFAULT WINDOZ() {
  return 1;
}

// There is no memory that a model could read or fill.
DEFAULT GETPTRNAMES(int*, const int*, const int*, const int*, char*, int* count, int* needed) {
  *count = *needed = 0;
  return 1;
}
DEFAULT GETPTRVALS(int*, const int*, const int*, double*) {
  return 1;
}
DEFAULT PUTPTRSET(int*, const int*, const int*, const char*) {
  return 1;
}
DEFAULT PUTPTRVALS(int*, const int*, const int*, const double*) {
  return 1;
}
