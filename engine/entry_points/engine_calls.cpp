/*
 * Takes calls from a host, turns C-style arguments into C++ ones and passes them to the engine
 * that of() finds for the record. Numbers come in by pointer; results go back through output
 * pointers or as the return value, where logical() makes -1 of true. INIT comes first, then
 * KARNHEAPSZ, whose size INIT would clear again, then INTMEM with the pool, and after that the
 * calls on a model. Since callbacks may call in while the engine is at work, those that would
 * compile, solve, run the prompt or end the engine test for that and then do nothing or report
 * failure.
 */
#include <algorithm>
#include <string>

#include "engine/commands/command_handlers.h"
#include "engine/compiler/compiler.h"
#include "engine/engine.h"
#include "engine/entry_points/arguments.h"
#include "engine/executor/executor.h"
#include "engine/host_view/host_view.h"
#include "engine/karst.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/kernel/several_models.h"
#include "engine/reports/reports.h"
#include "engine/solver/solver.h"

// The exported names. Each turns the arguments into C++ ones and forwards at once. What hosts read of a model
// is in host_view_calls.cpp.

using karst::copyEndedText, karst::copyText, karst::given, karst::isTrue, karst::logical, karst::of,
    karst::textOf;

namespace {

/// Callbacks can't end the engine that has called them.
bool mayEnd(const karst::KSTTYPE& ks) {
  // A nonzero takesCommands blocks the end as well as work under way: endEngine deletes
  // ks.objects, which code further up the call stack may still need when the callback returns.
  return !karst::isAtWork(ks) && ks.run.takesCommands == 0;
}

/// Whether an engine may begin in a record, where it ends another one.
bool mayBegin(const KarstState* state) {
  // The record is cast here and not looked up with of(), which before INIT gives an empty engine
  // in place of the host's own record.
  const auto* const ks = reinterpret_cast<const karst::KSTTYPE*>(state);
  // mayEnd is asked only if the record holds an engine, because before INIT its fields have no set
  // values. A record copied to another address counts as holding none, as its self pointer still
  // has the old address.
  return ks != nullptr && (!karst::holdsEngine(*ks) || mayEnd(*ks));
}

}  // namespace

// --- a run of the engine

int SIZEOFKSTTYPE() {
  // A host must provide at least this many bytes: INIT clears the record up to its very end.
  return sizeof(karst::KSTTYPE);
}
void DEBUGMEMF() {}
void INIT(KarstState* state) {
  // A refusal is silent, and the engine in the record stays as it was.
  if (mayBegin(state)) karst::INIT(*reinterpret_cast<karst::KSTTYPE*>(state));
}
int KARST(KarstState* state, const int* mode) {
  // 0 means a refused start as well as a pool without memory.
  return mayBegin(state) && karst::KARST(*reinterpret_cast<karst::KSTTYPE*>(state), *mode) != 0;
}
void COMMND(KarstPool*, KarstState* state, const int* host) {
  if (!karst::isAtWork(of(state))) karst::runCommandPrompt(of(state), *host);
}

int CREATENIMBA(KarstState* state) {
  // Success is 1 here and not the -1 of logical(), since the bool is converted directly.
  return !karst::isAtWork(of(state)) && karst::createSolverEnvironment(of(state));
}
int DELETENIMBA(KarstState* state) {
  karst::KSTTYPE& ks = of(state);
  if (!mayEnd(ks)) return 0;
  const bool deleted = karst::deleteSolverEnvironment(ks);
  // This must come before endEngine, which deletes ks.objects: the wipe reads the pool's address
  // and the mark for hidden text from there.
  karst::wipeHiddenText(ks);
  karst::endEngine(ks);
  return deleted;
}
void FREELIBRARY(KarstState* state) {
  karst::unloadUserLibrary(of(state));
}

// --- blocks of the memory pool

void KARNHEAPSZ(KarstState* state, const int* bytes) {
  // Two elements for each full 8 bytes, so the total is even: 1000 bytes give 250, and so do 1007.
  // A negative size gives 0.
  of(state).blocks.total = std::max(*bytes, 0) / 8 * 2;
}
void INTMEM(KarstPool* pool, KarstState* state) {
  if (karst::isAtWork(of(state))) return;
  // Only the address is kept. The host's memory must stay valid until the engine has ended, as
  // wipeHiddenText may still write to it.
  of(state).objects->pool = pool;
  karst::startPool(of(state));
}
void SETBLK(const int* type, int* n, KarstPool*, KarstState* state, int* handle, int* status) {
  constexpr int elementTypes = 8;
  // The type is tested before the cast to Element; a refused one leaves n and handle as they were.
  if (*type < 1 || *type > elementTypes) {
    *status = karst::POOL_NO_MEMORY;
    return;
  }
  // The count passes through a 64-bit variable and is written back to n, whether or not the block
  // was allocated.
  std::int64_t elements = *n;
  *status = karst::allocateBlock(of(state), static_cast<karst::Element>(*type), elements, *handle);
  *n = static_cast<int>(elements);
}
void RLSBLK(KarstState* state, int* handle) {
  // Handles of 0 or less are ignored, so a host may release a variable that it set to 0 and never
  // filled.
  if (*handle > 0) karst::releaseBlock(of(state), *handle);
}
void GETBLKADDR(KarstPool*, KarstState* state, const int* handle, void** address) {
  *address = karst::View<int>(of(state), *handle).data();
}

// --- command input

void TAKE(KarstPool*, KarstState* state, const char* name, int) {
  // The length behind the name isn't used: the name needs a NUL at its end, and a null one counts
  // as empty.
  karst::runCommandFile(of(state), given(name));
}
void DOMEMTAKE(KarstState* state, int* status) {
  *status = karst::startScript(of(state)) ? 0 : 1;
}
void UNDOMEMTAKE(KarstState* state) {
  karst::endScript(of(state));
}

// --- the model

void LOADMODEL(KarstPool*, KarstState* state, const char* text, int, const int* n) {
  // The length is n and not the int before it. The text ends at its first NUL if that comes
  // earlier, and a null text loads as an empty one.
  karst::loadModelText(of(state), textOf(text, *n));
}
// One is added for the NUL: a listing of 10 characters needs 11, and with that room GETMODEL
// copies all 10 and ends them.
void GETMODELSIZE(KarstPool*, KarstState* state, int* size) {
  *size = static_cast<int>(karst::linesForHost(of(state), 1, of(state).model.lineCount).size()) + 1;
}
void GETMODEL(KarstPool*, KarstState* state, char* buffer, int length) {
  karst::KSTTYPE& ks = of(state);
  copyEndedText(karst::linesForHost(ks, 1, ks.model.lineCount), buffer, length);
}
void GTLINE(KarstPool*, KarstState* state, const int* line, int* position, char* buffer, int length) {
  const std::string text = karst::linesForHost(of(state), *line, *line);
  // The position counts from 0 and serves as input and output, so lines can be joined in one
  // buffer: 10 characters put at 5 make it 15. No NUL is written.
  const int start = std::clamp(*position, 0, std::max(length, 0));
  *position = start + static_cast<int>(text.copy(buffer + start, static_cast<std::size_t>(length - start)));
}
void LOOK2(KarstPool*, KarstState* state, const int* from, const int* to, const int* mode, const char* key,
           int keyLength, const int* header, const int* wrap, const int* numbers, const int* indent) {
  karst::TextListing how{.numbers = isTrue(numbers),
                         .header = isTrue(header),
                         .longLines = isTrue(wrap) ? karst::LongLines::Cut : karst::LongLines::Folded,
                         .indent = std::clamp(*indent, 0, karst::option(karst::opt::LINLEN).integerMinimum)};
  // The key counts only with mode 1; otherwise the listing keeps its default password.
  const std::string password = textOf(key, keyLength);
  if (*mode == 1) how.password = password;
  karst::KSTTYPE& ks = of(state);
  // Any nonzero mark ends the call with a message before a line is listed, even where a key was
  // given.
  if (ks.model.hidden != 0) return karst::showMessage(ks, karst::msg::HiddenModel);
  karst::listModelText(ks, *from, *to, how);
}
void LOADMPFILE(KarstPool*, KarstState* state, const char* name, int, const int* type, const int* format,
                int* status) {
  using enum karst::SolverFile;
  // The format matters only for type 1. Any type but 1 and 2 is read as Lp, with no error for an
  // unknown one.
  constexpr int mps = 1, mpi = 2;
  const karst::SolverFile mpsForm = isTrue(format) ? FixedMps : FreeMps;
  const karst::SolverFile kind = *type == mps ? mpsForm : *type == mpi ? Mpi : Lp;
  *status = static_cast<int>(karst::importModel(of(state), given(name), kind));
}
int COMPILE(KarstPool*, KarstState* state, const int* mode) {
  // A callback gets 0 here, the same answer as for a failed compile.
  return logical(!karst::isAtWork(of(state)) && karst::compileModel(of(state), *mode));
}
int NEEDTOGENERATE(KarstPool*, KarstState* state) {
  return logical(karst::needsGenerating(of(state)));
}
void RLSGENERATED(KarstPool*, KarstState* state) {
  if (!karst::isAtWork(of(state))) karst::dropGeneratedModel(of(state));
}
void RLSCOMPANDGEN(KarstPool*, KarstState* state) {
  if (!karst::isAtWork(of(state))) karst::dropCompiledModel(of(state));
}
int USEMODEL(KarstPool*, KarstState* state, const int* number) {
  return static_cast<int>(karst::useModel(of(state), *number));
}
int DROPMODEL(KarstPool*, KarstState* state, const int* number) {
  return static_cast<int>(karst::dropModel(of(state), *number));
}
int MODELINUSE(KarstState* state) {
  return karst::modelInWork(of(state));
}
void COMMANDMODEL(KarstState* state, const int* number) {
  karst::setModelOfCommands(of(state), *number);
}
void GETTITLE(KarstPool*, KarstState* state, char* text, int length) {
  // A title that fills the buffer gets no NUL: 10 characters end with one in a buffer of 11, but
  // not in one of 10.
  copyText(karst::modelTitle(of(state)), text, length);
}

// --- solving and reports

int SOLVER(KarstPool*, KarstState* state, const int* operation, const int* submodelCount,
           const int* submodels, const int* outline, const int* number, const char* file, int fileLength,
           const int* freshClock) {
  constexpr int onlyOutline = 2;
  if (karst::isAtWork(of(state))) return logical(false);
  if (*outline == onlyOutline) return logical(karst::lookAtModel(of(state)));
  // Outline 2 has returned already, so solveAndOutline gets 1 and anything above 2, and runSolver
  // gets 0 and below. Both take the same arguments.
  const auto solver = *outline >= 1 ? karst::solveAndOutline : karst::runSolver;
  return logical(solver(of(state), static_cast<karst::SolverOperation>(*operation),
                        {submodels, static_cast<std::size_t>(std::max(*submodelCount, 0))},
                        isTrue(freshClock), textOf(file, fileLength), *number));
}
void RESULTSUMMARY(KarstPool*, KarstState* state) {
  karst::writeResultSummary(of(state));
}
void DODEBUG(KarstPool*, KarstState* state, const int* withinRun, const int* submodelCount,
             const int* submodels) {
  if (karst::isAtWork(of(state))) return;
  karst::debugModel(of(state), isTrue(withinRun),
                    {submodels, static_cast<std::size_t>(std::max(*submodelCount, 0))});
}
void LOADNAMES(KarstPool*, KarstState* state, const int* mode, int* status) {
  constexpr int generic = 1;
  *status = karst::loadNames(of(state), *mode == generic);
}
void SOLSTATUS(KarstState* state, int* code) {
  *code = karst::statusOfSolve(of(state));
}
void TSTOPT(KarstPool*, KarstState* state, int* current) {
  *current = logical(karst::isSolutionPresent(of(state)));
}
void OUTSOL(KarstPool*, KarstState* state, const int* full, const char* header, int, const int* headerLength,
            const char* names, int, const int* namesLength, const int* messages, const int* onlyByScenario) {
  // The lengths that count are headerLength and namesLength; the ints that follow the texts
  // directly aren't used.
  karst::writeSolution(of(state), isTrue(full), textOf(header, *headerLength), textOf(names, *namesLength),
                       isTrue(messages), isTrue(onlyByScenario));
}
void DORANGE(KarstPool*, KarstState* state) {
  karst::showRanges(of(state));
}
void RESTOREMULTISOL(KarstPool*, KarstState* state, const int* number, int* status) {
  *status = karst::RESTOREMULTISOL(of(state), *number);
}
void ENDRUN(KarstPool*, KarstState* state) {
  karst::ENDRUN(of(state));
}
void GETMULTIMIPOBJVALS(KarstPool*, KarstState* state, double* values) {
  // No size comes with the values, so the host must provide room for all of them.
  karst::GETMULTIMIPOBJVALS(of(state), values);
}
int GETMULTIMIPTRADEOFFS(KarstPool*, KarstState* state, const char* name, int length, double* values) {
  return logical(karst::GETMULTIMIPTRADEOFFS(of(state), textOf(name, length), values));
}

// --- output

void ERRMSH(KarstPool*, KarstState* state, const int* number) {
  karst::showMessage(of(state), *number);
}
void DODIVE(KarstState* state, const int* nameLength, const char* name, const char* mode, int* status) {
  *status = karst::divertOutput(of(state), textOf(name, *nameLength), given(mode));
}
void DORVRT(KarstState* state) {
  karst::endDiversion(of(state));
}
void DVRTOUT(KarstState* state, const char* name, int nameLength, int* status) {
  *status = karst::DVRTOUT(of(state), textOf(name, nameLength));
}
void RVRTOUT(KarstState* state) {
  karst::RVRTOUT(of(state));
}

// --- options and their file

void WNDPARAM(KarstState* state) {
  karst::integerOption(of(state), karst::opt::FILFMT) = 1;
}
void DBUSER(KarstState* state, const int* mode, char* user, int userLength, char* password,
            int passwordLength) {
  constexpr int store = 1;
  karst::KSTTYPE& ks = of(state);
  // With mode 1 both texts are only read. Any other mode overwrites them with what is kept, at
  // most length - 1 characters and a NUL.
  if (*mode == store)
    return karst::keepDatabaseUser(ks, textOf(user, userLength), textOf(password, passwordLength));
  copyEndedText(ks.links.odbcUser, user, userLength);
  copyEndedText(ks.links.odbcPassword, password, passwordLength);
}
void DEFPARAM(KarstState* state) {
  karst::restoreDefaults(of(state));
}
void RETTOLS(KarstState* state, int* count, int* kinds, double* reals, double* realDefaults,
             double* realMinima, double* realMaxima, int* integers, int* integerDefaults, int* integerMinima,
             int* integerMaxima) {
  *count = karst::RETTOLS(of(state), {kinds, reals, realDefaults, realMinima, realMaxima, integers,
                                      integerDefaults, integerMinima, integerMaxima});
}
void RECTOLS(KarstState* state, const int* n, const double* reals, const int* integers) {
  // One count serves both arrays, so each needs n entries. A negative n makes both empty.
  const auto count = static_cast<std::size_t>(std::max(*n, 0));
  karst::RECTOLS(of(state), {reals, count}, {integers, count});
}
void GETCONFIG(KarstState* state, const char* folder1, int, const char* folder2, int, const int*, int* found,
               int* status) {
  const karst::ConfigurationRead read = karst::readConfiguration(of(state), given(folder1), given(folder2));
  *found = logical(read.found);
  *status = read.faulty;
}
void PUTCONFIG(KarstState* state, const char* folder1, int, const char* folder2, int, const int*,
               int* status) {
  *status = karst::writeConfiguration(of(state), given(folder1), given(folder2)) ? 0 : -1;
}
void GETCFGLOC(KarstState* state, char* path, int length) {
  copyEndedText(karst::configurationPlace(of(state)), path, length);
}

// --- time

double CLOCKGETRUNTIME(KarstState* state) {
  return karst::runSeconds(of(state));
}
int STM2DMY(KarstState* state, const double* seconds, int* year, int* month, int* day, int* hour, int* minute,
            double* second, int* weekday) {
  karst::DateTime date;
  const bool found = karst::dateOfStandardTime(of(state), *seconds, date);
  *year = date.year, *month = date.month, *day = date.day;
  *hour = date.hour, *minute = date.minute, *second = date.second;
  *weekday = weekdayOf(date);
  // The fields are handed out even where no date was found, so a host must look at this result
  // before it uses them.
  return logical(found);
}
