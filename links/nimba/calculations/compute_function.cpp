/*
 * Evaluates one scalar function, found by its code, for one or two arguments. `result` is written
 * only when the computation succeeds; on an error it keeps its old content.
 */
#include "links/nimba/nimba.h"
#include "numerics/functions.h"

extern "C" int NBcomputeFunction(int code, const double* arguments, double* result) {
  if (!arguments || !result) return NB_ERR_ARGUMENT;
  const karst::NumericFunction* function = karst::findByScalarCode(code);
  if (!function || function->argCount < 1 || function->argCount > 2) return NB_ERR_ARGUMENT;
  const karst::NumericResult computed = function->value(arguments, function->argCount);
  if (!computed.ok()) return NB_ERR_NUMERIC;
  *result = computed.value;
  return NB_OK;
}
