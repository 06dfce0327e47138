#pragma once

#include <optional>
#include <span>

// Every function of numbers that the modelling language and its solver know, in one table. Pure functions: no
// state, safe on any thread. Interpreters add only what they do about an error.
namespace karst {

struct DeclaredRules;
struct Inflections;  // see inflections.h

struct NumericResult {
  double value = 0;  // never NaN nor infinite; outside the domain a harmless number (@EXP: 1e307 on overflow)
  double violation = 0;   // 0 inside the domain, else below 0: how far outside the arguments lie
  unsigned culprits = 0;  // bit i set: argument i took part in the domain test that failed

  bool ok() const { return violation == 0; }
};

// What a function makes of its varying arguments: a curve, or straight pieces that meet or jump where they
// end.
enum class Pieces : char { Curved, Joined, Jumping };

struct NumericFunction {
  int operation;     // code in the instruction list
  int scalarCode;    // code in scalar rows, 1001..1182; several operations may share one
  const char* name;  // as written in a model: "@ABS(", "+", "#AND#"
  int argCount;      // -1: any number, given beside the code
  NumericResult (*value)(const double* args, int count);

  // For `differentiate`: closed forms (null or false: none, take differences), the arguments in which the
  // function only jumps, and those in which it is interpolated between whole numbers.
  bool (*slopes)(const double* args, int count, unsigned varying, double* first, double* second) = nullptr;
  unsigned jumps = 0;
  unsigned ramps = 0;

  // Along the argument at `place` while the others are constant; null or nothing where that isn't known.
  std::optional<Inflections> (*inflections)(const double* args, int place) = nullptr;

  Pieces pieces = Pieces::Curved;           // others can be written with binaries, see `BigMForm`
  const DeclaredRules* declared = nullptr;  // for `refusedArgument`
};

// The function behind an instruction-list code or a scalar code; null when the code computes no plain number
// (pushes, jumps, dates, @USER(, set and text operations). Constant time.
const NumericFunction* findByOperation(int operation);
const NumericFunction* findByScalarCode(int scalarCode);

std::span<const NumericFunction> numericFunctions();

// First partial derivatives (count numbers) and, unless `second` is null, second ones as a packed lower
// triangle: the entry for arguments i >= j is second[i * (i + 1) / 2 + j]. Exact wherever a closed form
// exists, by differences elsewhere; functions that jump are differentiated piece by piece. Bit i of `varying`
// says that argument i is no constant (from the 32nd on all vary); the others get 0, which spares much work.
// False outside the domain or where a derivative has no finite value; what is finite is filled in all the
// same, the rest is 0.
bool differentiate(const NumericFunction& f, const double* args, int count, double* first, double* second,
                   unsigned varying = ~0u);

struct RefusedArgument {
  int index = -1;          // -1: nothing to refuse
  bool undefined = false;  // an undefined result rather than an invalid parameter
};

// The first argument of a distribution function that a statement may not give it. Bit i of `known` says that
// argument i is a plain number; checks on other arguments are left out.
RefusedArgument refusedArgument(const NumericFunction& f, const double* args, unsigned known);

}  // namespace karst
