// What the result codes mean, in words, and the library's version.
#include <algorithm>
#include <cstdio>
#include <iterator>
#include <string>
#include <utility>

#include "links/nimba/external_solver.h"
#include "links/nimba/nimba.h"

namespace {

// RESULT exists only around the include and turns each entry of results.def into a pair, so a new
// code needs no change here.
constexpr std::pair<int, const char*> TEXTS[] = {
#define RESULT(name, code, text) {code, text},
#include "links/nimba/results.def"
#undef RESULT
};

void copyText(char* to, size_t size, const char* text) {
  // Cuts the text to fit, with its closing zero. A null target is skipped.
  if (to) std::snprintf(to, size, "%s", text);
}

}  // namespace

extern "C" {

int NBgetErrorMessage(NBenv* env, int code, char* text) {
  if (!text) return NB_ERR_ARGUMENT;
  const auto* found = std::ranges::find(TEXTS, code, &std::pair<int, const char*>::first);
  // An unknown code empties the text, so that the caller doesn't show an older message.
  if (found == std::end(TEXTS)) {
    *text = 0;
    return NB_ERR_ARGUMENT;
  }
  std::string message = found->second;
  if (const std::string fault = env && code == NB_ERR_XSOLVER ? karst::nimba::externalSolverFault(*env) : "";
      !fault.empty())
    message += " " + fault;
  // The caller's buffer must hold 512 characters, as no size is passed.
  copyText(text, 512, message.c_str());
  return 0;
}

int NBgetVersionInfo(char* version, char* build) {
  copyText(version, 100, "1.0");
  copyText(build, 256, __DATE__);
  return 0;
}
}
