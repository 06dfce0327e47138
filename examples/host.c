// A program with KARST inside. It hands over a model and its data, follows the solve and reads the plan.
//
//   ./karst --help          (builds KARST, if that isn't done yet)
//   cc -I. examples/host.c -Lbuild/release/bin -lkarnfd18 -Wl,-rpath,$PWD/build/release/bin -o host
#include <stdio.h>
#include <stdlib.h>

#include "engine/karst.h"

enum { DAYS = 4 };

static const double ORDERS[DAYS] = {30, 80, 60, 20};

static const char MODEL[] =
    "SETS: DAY /MON, TUE, WED, THU/: ORDER, MAKE, STOCK, ON; ENDSETS\r\n"
    "DATA: ORDER = @POINTER(1); ENDDATA\r\n"
    "MIN = @SUM(DAY: 100*ON + STOCK);\r\n"
    "@FOR(DAY(D): STOCK(D) = @IF(D #EQ# 1, 0, STOCK(D - 1)) + MAKE(D) - ORDER(D);\r\n"
    "             MAKE(D) <= 120*ON(D); @BIN(ON(D)));\r\n";

// The model asks for the array behind @POINTER(1).
int GETPTRVALS(int* host, const int* index, const int* count, double* values) {
  if (*index != 1 || *count != DAYS) return 1;
  for (int i = 0; i < DAYS; ++i) values[i] = ORDERS[i];
  return 0;
}

int NWATSUPC(int* host, int* counters, const double* values) {
  const double best = values[3], bound = values[2], unknown = -1e307;
  if (best > unknown) fprintf(stderr, "cost %g so far, none below %g\n", best, bound);
  return 0;
}

int main(void) {
  const int bytes = 32 << 20, length = sizeof MODEL - 1, solve = 0, none = 0, yes = -1, all = 0;
  KarstState* const state = malloc(SIZEOFKSTTYPE());
  KarstPool* const pool = malloc(bytes);
  if (state == NULL || pool == NULL) return 1;
  INIT(state);
  KARNHEAPSZ(state, &bytes);
  INTMEM(pool, state);

  int status, make, count, failed;
  LOADMODEL(pool, state, MODEL, length, &length);
  SOLVER(pool, state, &solve, &none, NULL, &none, &none, "", 0, &yes);
  SOLSTATUS(state, &status);

  double plan[DAYS] = {0};
  if (status == 0 && GETATTRLENGTH(pool, state, "MAKE", 4, &make) == DAYS)
    GETATTRVALUES(pool, state, &make, &all, &count, plan, &failed);
  for (int i = 0; i < DAYS; ++i) printf("day %d: make %g\n", i + 1, plan[i]);

  DELETENIMBA(state);
  free(pool);
  free(state);
  return status;
}
