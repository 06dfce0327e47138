// What the engine may ask or tell a host, and this one has no use for.

#include "engine/karst.h"

// The engine itself shows on a terminal how far it is.
int STATUPD(int*, const int*, const int*) {
  return 1;
}
int WATSUPGEN(int*, int*, const double*) {
  return 1;
}
int NWATSUPC(int*, int*, const double*) {
  return 1;
}
int WINDOZ() {
  return 1;
}

// There is no memory that a model could read or fill.
int GETPTRNAMES(int*, const int*, const int*, const int*, char*, int* count, int* needed) {
  *count = *needed = 0;
  return 1;
}
int GETPTRVALS(int*, const int*, const int*, double*) {
  return 1;
}
int PUTPTRSET(int*, const int*, const int*, const char*) {
  return 1;
}
int PUTPTRVALS(int*, const int*, const int*, const double*) {
  return 1;
}
