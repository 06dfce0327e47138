// What the result codes mean, in words, and the library's version.
#include <algorithm>
#include <cstdio>
#include <iterator>
#include <string>

#include "links/nimba/external_solver.h"
#include "links/nimba/nimba.h"

namespace {

struct ErrorText {
  int code;
  const char* text;
};

constexpr ErrorText ERROR_TEXTS[] = {
    {NB_OK, "No error."},
    {NB_ERR_NUMERIC_ROW, "The constants of a row can't be evaluated."},
    {NB_ERR_MEMORY, "Not enough memory."},
    {NB_ERR_OPEN_FILE, "The file can't be opened."},
    {NB_ERR_FILE_FORMAT, "The file has a mistake."},
    {NB_ERR_ARGUMENT, "An argument is missing or out of its range."},
    {NB_ERR_INDEX, "A row or column index lies outside the model."},
    {NB_ERR_CODE, "The instruction code of a row is malformed."},
    {NB_ERR_PARAMETER, "Unknown parameter, or a value that the parameter doesn't take."},
    {NB_ERR_INFO_ITEM, "This information isn't available for the model."},
    {NB_ERR_NO_DATA, "The model has no data of this kind."},
    {NB_ERR_NO_PROPERTY, "The row has no property."},
    {NB_ERR_NO_SOLUTION, "There is no solution."},
    {NB_ERR_EMPTY_MODEL, "No model is loaded."},
    {NB_ERR_READ_FILE, "The file can't be read."},
    {NB_ERR_WRITE_FILE, "The file can't be written."},
    {NB_ERR_ITERATION_LIMIT, "The iteration limit was reached."},
    {NB_ERR_TIME_LIMIT, "The time limit was reached."},
    {NB_ERR_NOT_CONVEX, "The quadratic model isn't convex, or the matrix isn't positive definite."},
    {NB_ERR_NUMERIC, "Undefined arithmetic operation."},
    {NB_ERR_SOLVER, "The solver stopped without a result."},
    {NB_ERR_NOT_BUILT, "This function isn't available in this version."},
    {NB_ERR_XSOLVER, "The outside solver library can't be loaded."},
    {NB_ERR_INTERRUPTED, "Interrupted on request."},
    {NB_ERR_COEFFICIENT, "A coefficient is too large for the solver: 1e20 or more."},
    {NB_ERR_CONE_ROWS,
     "Beside cones and semidefinite matrices, a model may have linear and convex quadratic terms only."},
    {NB_ERR_NO_LP_WRITER, "The file's format can't hold this model."},
    {NB_ERR_SEMICONT_DUPLICATE, "A variable is declared semicontinuous twice."},
    {NB_ERR_GLOBAL_FUNCTION, "The global solver doesn't support a function of the model."},
    {NB_ERR_SEMICONT_BOUND, "The bounds of a semicontinuous variable don't fit."},
    {NB_ERR_SET_BOUND, "A variable in a set of a nonlinear model has no finite bounds."},
    {NB_ERR_NOT_LINEAR, "A row isn't linear."},
    {NB_ERR_SAMPLE_SIZE, "The sample size is too small."},
    {NB_ERR_NO_RECOURSE, "The stochastic model has no recourse."},
    {NB_SAMPLE_SIZES_LOADED, "The sample sizes were taken."},
};

void copyText(char* to, size_t size, const char* text) {
  if (to) std::snprintf(to, size, "%s", text);
}

}  // namespace

extern "C" {

int NBgetErrorMessage(NBenv* env, int code, char* text) {
  if (!text) return NB_ERR_ARGUMENT;
  auto* found = std::find_if(std::begin(ERROR_TEXTS), std::end(ERROR_TEXTS),
                             [&](const ErrorText& e) { return e.code == code; });
  if (found == std::end(ERROR_TEXTS)) {
    *text = 0;
    return NB_ERR_ARGUMENT;
  }
  std::string message = found->text;
  if (const std::string fault = env && code == NB_ERR_XSOLVER ? karst::nimba::outsideSolverFault(*env) : "";
      !fault.empty())
    message += " " + fault;
  copyText(text, 512, message.c_str());
  return 0;
}

int NBgetVersionInfo(char* version, char* build) {
  copyText(version, 100, "1.0");
  copyText(build, 256, __DATE__);
  return 0;
}
}
