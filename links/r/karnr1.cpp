/*
 * Gives C callers numbered instances inside one R process. A call that computes passes through
 * inInstance, which checks the number, brings that instance's variables into R's global
 * environment and runs the work in guarded, where an R error turns into R_LINK_FAILED with its
 * text in lastError. The work itself builds R vectors, evaluates one of the functions in TASKS and
 * copies the result into the caller's buffers. All state is shared by the process and has no lock,
 * so calls must not overlap, and RKarstInit comes first.
 */
#include "links/r/karnr1.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <set>
#include <string>

#include "links/plain_numbers.h"
#include "links/r/r_library.h"

using karst::RLibrary;
using karst::RObject;

namespace {

/// The R side of the calls, in the order of Task. Each takes three arguments.
constexpr const char* TASKS = R"(local({ aside <- list(); list(
  function(commands, ...) eval(parse(text = commands, keep.source = FALSE), globalenv()),
  function(name, values, sizes)
    assign(name, if (length(sizes) > 1) array(values, sizes) else values, globalenv()),
  function(name, texts, columns)
    assign(name, if (columns > 1) matrix(texts, ncol = columns, byrow = TRUE) else texts, globalenv()),
  function(name, ...) { x <- get(name, globalenv()); as.double(c(length(x), dim(x))) },
  function(name, ...) { x <- get(name, globalenv()); if (is.numeric(x) || is.logical(x)) as.double(x) },
  function(name, ...) {
    x <- get(name, globalenv())
    if (!is.atomic(x) || anyNA(x)) stop(name, " doesn't hold a text in each place")
    as.character(if (is.matrix(x)) t(x) else x)
  },
  function(...) rm(list = ls(globalenv(), all.names = TRUE), envir = globalenv()),
  function(from, to, ...) {
    names <- ls(globalenv(), all.names = TRUE)
    aside[[from]] <<- mget(names, globalenv())
    rm(list = names, envir = globalenv())
    list2env(as.list(aside[[to]]), globalenv())
    aside[[to]] <<- NULL
  }
) }))";
// The values index the R list that TASKS evaluates to, so both must keep the same order.
enum Task { RunCommands, SetNumbers, SetTexts, Shape, Numbers, Texts, ForgetAll, ChangeInstance };

constexpr unsigned REALS = 14, STRINGS = 16;  // R's numbers for its types
constexpr int UTF8 = 1;

RLibrary R;
bool started = false;
std::set<int> instances;  // those that are open
int instancesSoFar = 0;
// Starts at 0, which no instance has because they count from 1; the first call for an instance
// thus swaps.
int present = 0;  // the one whose objects R has now; those of the others are saved
int (*mustStop)(void*) = nullptr;
void* watcher = nullptr;
RObject tasks = nullptr;
int protectedObjects = 0;  // since the work began
std::string lastError;

/// Runs work that calls R. An error in R leaves it by a jump, so no object in it may need its destructor.
template <class Work>
int guarded(Work work) {
  // R_ToplevelExec passes on a single pointer, so the work and the place for its result travel
  // together.
  struct Frame {
    Work& work;
    int result;
  } frame{work, R_LINK_DONE};
  const auto run = [](void* data) {
    Frame& frame = *static_cast<Frame*>(data);
    // A run that failed jumped over the unprotect below, and R restored its protection stack by
    // itself. An old count would release too much.
    protectedObjects = 0;
    frame.result = frame.work();
    R.Rf_unprotect(protectedObjects);
  };
  const karst::PlainNumbers plain;  // R wants them so
  R.measureStack();
  if (R.R_ToplevelExec(run, &frame)) return frame.result;
  lastError = R.R_curErrorBuf();
  // When the text is nothing but line breaks, npos + 1 wraps to 0 and all of it goes.
  lastError.erase(lastError.find_last_not_of("\n") + 1);
  return R_LINK_FAILED;
}

/// R calls this thousands of times a second.
void askWatcher() {
  using Clock = std::chrono::steady_clock;
  constexpr std::chrono::milliseconds pause(50);
  static Clock::time_point last;
  if (mustStop == nullptr || Clock::now() - last < pause) return;
  // The time is noted only when the work may go on; after a request to stop, the next poll asks
  // again at once.
  if (mustStop(watcher) != 0)
    *R.R_interrupts_pending = 1;
  else
    last = Clock::now();
}

// --- For guarded work only ---

/// Keeps an object from R's garbage collection until the work is done.
RObject keep(RObject object) {
  ++protectedObjects;
  return R.Rf_protect(object);
}

// The texts stand packed: for "a" and "bc" the pointer moves on by 2, then by 3. The vector is
// protected before the loop because each new string may set off a collection.
RObject texts(const char* values, int count) {
  const RObject object = keep(R.Rf_allocVector(STRINGS, count));
  for (int i = 0; i < count; ++i, values += std::strlen(values) + 1) {
    R.SET_STRING_ELT(object, i, R.Rf_mkCharCE(values, UTF8));
  }
  return object;
}

// Integers become doubles in the copy, so dimensions can go the same way as values.
template <class Number>
RObject numbers(const Number* values, int count) {
  const RObject object = keep(R.Rf_allocVector(REALS, count));
  std::copy_n(values, count, R.REAL(object));
  return object;
}

// Each R function gets three arguments, so the name fills the places that a task doesn't use.
// Arguments must come from texts or numbers, whose protection lets them survive the allocations
// here. The result stays protected until the work ends.
RObject call(Task task, const char* name, RObject second = nullptr, RObject third = nullptr) {
  const RObject first = texts(name, 1);
  const RObject line =
      keep(R.Rf_lang4(R.VECTOR_ELT(tasks, task), first, second ? second : first, third ? third : first));
  return keep(R.Rf_eval(line, *R.R_BaseEnv));
}

// Work may capture only plain values such as pointers and integers, because an R error jumps past
// destructors.
template <class Work>
int inInstance(int instance, Work work) {
  lastError.clear();
  if (!instances.contains(instance)) return R_LINK_NONE;
  if (instance != present) {
    // These strings live outside the guarded work, so a jump out of R doesn't skip their
    // destructors.
    const std::string from = std::to_string(present), to = std::to_string(instance);
    const int result = guarded([&] {
      call(ChangeInstance, from.c_str(), texts(to.c_str(), 1));
      return R_LINK_DONE;
    });
    if (result != R_LINK_DONE) return result;
    // Reached only after a swap without error.
    present = instance;
  }
  return guarded(work);
}

}  // namespace

int RKarstInit(int* instance) {
  *instance = 0;
  if (!started) {
    const int problem = R.start();
    if (problem != R_LINK_DONE) return problem;
    *R.R_PolledEvents = askWatcher;
    started = true;
  }
  const int problem = guarded([] {
    // Preserved and not just protected, since the list must outlast this work. If parsing fails,
    // tasks stays null and the next RKarstInit tries again.
    if (tasks == nullptr) R.R_PreserveObject(tasks = R.R_ParseEvalString(TASKS, *R.R_BaseEnv));
    return R_LINK_DONE;
  });
  if (problem != R_LINK_DONE) return R_LINK_NONE;
  // Numbers aren't used twice, so that of a deleted instance stays invalid.
  instances.insert(*instance = ++instancesSoFar);
  return R_LINK_DONE;
}

int RKarstDelete(int instance) {
  const int result = inInstance(instance, [] {
    call(ForgetAll, "");
    return R_LINK_DONE;
  });
  // The number becomes invalid even when clearing the objects failed.
  instances.erase(instance);
  return result;
}

// Only stores the pair, which askWatcher reads while R computes; `data` must stay valid until
// another call replaces it. A nonzero answer means stop.
void RKarstWatch(int (*ask)(void* data), void* data) {
  mustStop = ask;
  watcher = data;
}

int RKarstQuery(int instance, const char* commands) {
  R.printed.clear();
  return inInstance(instance, [=] {
    call(RunCommands, commands);
    return R_LINK_DONE;
  });
}

// There is one buffer for all instances: the text is from the last query, whichever instance ran
// it.
int RKarstGetOutput(int instance, const char** text, int* length) {
  if (!instances.contains(instance)) return R_LINK_NONE;
  *text = R.printed.c_str();
  *length = static_cast<int>(R.printed.size());
  return R_LINK_DONE;
}

int RKarstPutNumericObject(int instance, const char* name, int dimensionCount, const int* dimensions,
                           int count, const double* values) {
  return inInstance(instance, [=] {
    // With dimensions 2 and 3, six values become a matrix of two rows, filled column by column. A
    // negative dimensionCount counts as none.
    call(SetNumbers, name, numbers(values, count), numbers(dimensions, std::max(dimensionCount, 0)));
    return R_LINK_DONE;
  });
}

int RKarstPutStrings(int instance, const char* name, int columns, int rows, const char* names) {
  return inInstance(instance, [=] {
    call(SetTexts, name, texts(names, columns * rows), numbers(&columns, 1));
    return R_LINK_DONE;
  });
}

int RKarstGetObjectDimensions(int instance, const char* name, int* dimensionCount, int* dimensions,
                              int* elements) {
  return inInstance(instance, [=] {
    // A 2 by 3 matrix gives 6, 2, 3, hence 6 elements and 2 dimensions; a plain vector of 5 gives
    // just 5, hence 0 dimensions.
    const RObject shape = call(Shape, name);  // the number of elements, then the dimensions
    *elements = static_cast<int>(R.REAL(shape)[0]);
    *dimensionCount = static_cast<int>(R.Rf_xlength(shape)) - 1;
    if (dimensions != nullptr) std::copy_n(R.REAL(shape) + 1, *dimensionCount, dimensions);
    return R_LINK_DONE;
  });
}

int RKarstGetNumericObject(int instance, const char* name, int* count, double* values) {
  return inInstance(instance, [=] {
    const RObject object = call(Numbers, name);
    // The R function returns NULL for anything neither numeric nor logical. A name that doesn't
    // exist is an R error instead and ends as R_LINK_FAILED.
    if (R.TYPEOF(object) != REALS) return R_LINK_NOT_NUMERIC;
    const int size = static_cast<int>(R.Rf_xlength(object));
    *count = values == nullptr ? size : std::min(size, *count);
    if (values != nullptr) std::copy_n(R.REAL(object), *count, values);
    return R_LINK_DONE;
  });
}

// Meant for two calls: one with null arrays to learn the sizes, one to fill them. "a" and "bcd"
// get the offsets 0 and 2 and take 6 characters.
int RKarstGetTextObject(int instance, const char* name, int* strings, int* offsets, int* characters,
                        char* text) {
  return inInstance(instance, [=] {
    const RObject object = call(Texts, name);
    const int count = static_cast<int>(R.Rf_xlength(object));
    int size = 0;
    for (int i = 0; i < count; ++i) {
      const char* element = R.Rf_translateCharUTF8(R.STRING_ELT(object, i));
      const int length = static_cast<int>(std::strlen(element)) + 1;
      // Checked before each write. *strings and *characters still hold the caller's room here, as
      // they are overwritten only after the loop.
      if ((offsets != nullptr && i >= *strings) || (text != nullptr && size + length > *characters)) {
        R.Rf_error("more texts than expected");
      }
      if (offsets != nullptr) offsets[i] = size;
      if (text != nullptr) std::copy_n(element, length, text + size);
      size += length;
    }
    *strings = count;
    *characters = size;
    return R_LINK_DONE;
  });
}

// The instance isn't checked, so the message can be read even when RKarstInit gave none.
int RKarstGetLastErrorMessage(int instance, const char** text, int* length) {
  *text = lastError.c_str();
  *length = static_cast<int>(lastError.size());
  return R_LINK_DONE;
}

// R's NA is a NaN, so a comparison with == doesn't find it; R tells it from other NaNs by its
// bits.
int RKarstGetNAReal(int instance, double* value) {
  if (!instances.contains(instance)) return R_LINK_NONE;
  *value = *R.R_NaReal;
  return R_LINK_DONE;
}
