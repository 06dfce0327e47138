#include "links/nimba/nimba.h"

// Calls whose parts aren't built yet. Each answers with NB_ERR_NOT_BUILT, for which NBgetErrorMessage has a
// text.

extern "C" {

int NBgetNodePrimalSolution(NBmodel*, int, int, double*) {
  return NB_ERR_NOT_BUILT;
}

}  // extern "C"
