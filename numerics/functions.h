#pragma once

#include <span>

// Every function of numbers that the modelling language and its solver know, in one table. Pure functions: no
// state, safe on any thread. Interpreters add only what they do about an error.
namespace karst {

struct NumericResult {
  double value = 0;       // never NaN; outside the domain a harmless number (EXP: 1e307 on overflow)
  double violation = 0;   // 0 inside the domain, else below 0: how far outside the arguments lie
  unsigned culprits = 0;  // bit i set: argument i took part in the domain test that failed

  bool ok() const { return violation == 0; }
};

struct NumericFunction {
  int operation;     // code in the instruction list; 0: the solver library alone has it
  int scalarCode;    // code in scalar rows, 1001..1182; several operations may share one
  const char* name;  // as written in a model: "@ABS(", "+", "#AND#"
  int argCount;      // -1: any number, given beside the code
  NumericResult (*value)(const double* args, int count);
  // Closed forms, null where there are none; callers use `differentiate`.
  unsigned (*closedDerivatives)(const double* args, int count, double* first, double* second);
};

// The function behind an instruction-list code or a scalar code; null when the code computes no plain number
// (pushes, jumps, dates, @USER(, set and text operations). Constant time.
const NumericFunction* findByOperation(int operation);
const NumericFunction* findByScalarCode(int scalarCode);

// All entries, in the order of their operation codes.
std::span<const NumericFunction> numericFunctions();

// First partial derivatives (count numbers) and, unless `second` is null, second ones as a packed lower
// triangle: the entry for arguments i >= j is second[i * (i + 1) / 2 + j]. Exact wherever a closed form
// exists, by differences elsewhere; functions that jump are differentiated piece by piece. False outside the
// domain or where the derivative has no finite value; what is finite is filled in all the same, the rest is
// 0.
bool differentiate(const NumericFunction& f, const double* args, int count, double* first, double* second);

}  // namespace karst
