// The KARST engine as a library. examples/host.c is a whole program that uses it; build/release/bin/ holds
// the libraries.
//
// An engine lives in a record that the host gives it. There are two ways to drive it.
//
//   KarstState* state = malloc(SIZEOFKSTTYPE());
//   INIT(state);
//
// By commands: KARST(state, &number) runs what a person could type, line by line from GETCALLINPUT, until
// QUIT or the end of the input. It takes memory of its own and ends the engine.
//
// Call by call: the host lends memory (KARNHEAPSZ, INTMEM), then hands over a model (LOADMODEL), solves it
// (SOLVER) and reads what came out (GETATTRVALUES and others). DELETENIMBA ends the engine.
//
// Then the host frees the record. Each thread may have engines of its own, which work side by side; one
// engine takes one call at a time: a callback may ask it for what it knows, but calls that would end it,
// solve, or compile or drop the model in work do nothing then. A process has only one R: engines whose models
// use it take turns. Before INIT and after the end every call is harmless: it answers as an engine does that
// has no memory and no model.
//
// Arguments
//
//   - They go by reference, only the length of a text follows it by value. Logical values are -1 and 0.
//   - `pool` is the memory that INTMEM was given. Other calls don't look at it: NULL will do, as it must
//     while KARST runs on memory of its own.
//   - Names of a model's objects, and of files, end with NUL; a name's length isn't looked at. Where the
//     length of another text counts, the text may also end earlier, with NUL. NULL is an empty text.
//   - A buffer for a text is never filled beyond the length that follows it. What doesn't fit is left out.
//
// What goes wrong is told by a message: on the standard output, where all text of the engine goes, and
// through the callback SIGERROR. LINKTOKARN's item 1 sets how much is printed: 0 all, 2 only messages, 3
// nothing; then SIGERROR isn't called either, except with 134 when something isn't there that a model writes.
//
// Of a model that a password hides, the calls give the solution and how far it holds (DORANGE), which names
// coefficients, but not the text. A password is no lock against the host itself: the text lies in the memory
// that it has lent, where GETBLKADDR leads, until DELETENIMBA wipes it.
//
// Models call a function of your own as @USER(x1, ..., xn). Its library is the file MYUSER.DLL, whatever your
// system calls others, in the folder of the program that runs, and exports it for C:
//
//   int MYUSER(int* count, double* arguments, double* result);  // what it returns isn't looked at
//
// It may be called on several threads at once, and throws nothing.
#ifndef KARST_H
#define KARST_H

#define KARST_API __attribute__((visibility("default")))

#ifdef __cplusplus
extern "C" {
#endif

typedef struct KarstState KarstState;  // the engine's state, SIZEOFKSTTYPE() bytes
typedef int KarstPool;                 // word of the memory that a host lends

// --- a run of the engine

KARST_API int SIZEOFKSTTYPE(void);
KARST_API void DEBUGMEMF(void);  // does nothing: a place for breakpoints
// Before anything else. On a record that still holds an engine it ends that one and begins anew.
KARST_API void INIT(KarstState* state);

// Runs the engine over the command lines of the host, then ends it; 0 when there is no memory. The number is
// the host's own: callbacks get the address of the engine's copy of it as their first argument, and so know
// who calls.
KARST_API int KARST(KarstState* state, const int* number);

// The same on memory that INTMEM has prepared, without an end of its own.
KARST_API void COMMND(KarstPool* pool, KarstState* state, const int* number);

// Ends the engine: closes its files and frees all that it holds but the host's own memory. 1 = the solver
// library was in use, 0 = not.
KARST_API int DELETENIMBA(KarstState* state);
KARST_API void FREELIBRARY(KarstState* state);  // unloads the library behind @USER, as the end does
// Prepares the solver library anew, without a model; the first solve does it by itself. 1 = done, 0 = not.
KARST_API int CREATENIMBA(KarstState* state);

// --- memory that the host lends: 32 MB do for most models, larger tables find room elsewhere

// First the size in bytes, then the memory itself. What the engine held there before is forgotten.
KARST_API void KARNHEAPSZ(KarstState* state, const int* bytes);
KARST_API void INTMEM(KarstPool* pool, KarstState* state);
// Blocks of it are known by handles. SETBLK gives a handle of 0 a new block, changes the size of another, and
// releases it for 0 elements. Elements of type 1 have 1 byte, of type 2 are int, of type 6 double. Status 0
// done, 1 smaller than asked for: see `*n`, 2 no memory, 3 no handle.
KARST_API void SETBLK(const int* type, int* n, KarstPool* pool, KarstState* state, int* handle, int* status);
KARST_API void RLSBLK(KarstState* state, int* handle);
// Where a block's elements lie until the engine works again; null for no block.
KARST_API void GETBLKADDR(KarstPool* pool, KarstState* state, const int* handle, void** address);

// --- where command lines come from

KARST_API void TAKE(KarstPool* pool, KarstState* state, const char* name, int length);  // next: from a file
// From now on the lines that the host hands over are a script of its own; status 1 = ten files are open. At
// its end the engine goes on with what it had before.
KARST_API void DOMEMTAKE(KarstState* state, int* status);
KARST_API void UNDOMEMTAKE(KarstState* state);

// --- the model

// Makes a text of `*n` characters, whose lines end with CR LF, the model text.
KARST_API void LOADMODEL(KarstPool* pool, KarstState* state, const char* text, int length, const int* n);
// The text back, its lines ended by CR LF and the whole by NUL: first its size, then the text itself.
KARST_API void GETMODELSIZE(KarstPool* pool, KarstState* state, int* size);
KARST_API void GETMODEL(KarstPool* pool, KarstState* state, char* buffer, int length);
// One line of it into a buffer at a position, which moves behind it.
KARST_API void GTLINE(KarstPool* pool, KarstState* state, const int* line, int* position, char* buffer,
                      int length);
// Reads a solver's file (type 1 MPS, in format 1 with fixed columns; 2 MPI, 3 LP) and makes it the model
// text. Status 0 done, 4 can't open the file, 3 a mistake in it, others: see the message.
KARST_API void LOADMPFILE(KarstPool* pool, KarstState* state, const char* name, int length, const int* type,
                          const int* format, int* status);
KARST_API int COMPILE(KarstPool* pool, KarstState* state, const int* mode);  // -1 done, 0 failed
// Lists lines of the text; in mode 1 scrambled, to be read back as a model hidden under the key.
KARST_API void LOOK2(KarstPool* pool, KarstState* state, const int* from, const int* to, const int* mode,
                     const char* key, int keyLength, const int* header, const int* wrap, const int* numbers,
                     const int* indent);
KARST_API int NEEDTOGENERATE(KarstPool* pool, KarstState* state);  // -1 yes, 0 no
KARST_API void RLSGENERATED(KarstPool* pool, KarstState* state);
KARST_API void RLSCOMPANDGEN(KarstPool* pool, KarstState* state);
KARST_API void GETTITLE(KarstPool* pool, KarstState* state, char* text, int length);
// An engine begins with model 0 and can keep others beside it, each with its text, solution and outline.
// USEMODEL lets all calls speak of the model of that number, which is empty at first; DROPMODEL forgets it.
// Options and open files are those of the engine. 0 = done, 1 = not during a run, 2 = there is no such
// number.
KARST_API int USEMODEL(KarstPool* pool, KarstState* state, const int* number);
KARST_API int DROPMODEL(KarstPool* pool, KarstState* state, const int* number);
KARST_API int MODELINUSE(KarstState* state);  // its number
// From then on commands leave the host's models as they are: a model that they begin, or whose text they
// change, becomes the one of this number, and the one in use. -1, as at first: they change any model.
KARST_API void COMMANDMODEL(KarstState* state, const int* number);

// --- solving and reports

// Operation 0 solves the model and reports, 5 only generates it, 3 writes it into an MPS file, 7 into an MPI
// file; others print what commands do: 1 GEN, 4 STATS, 6 PICTURE, 12 DUAL, 14 VECTOR, 16 XDETEQ, 19 SCENE
// with the scenario's number, 22 SHOWNL, 24 PICTURE with a number of blocks, 26 LISTFIX. -1 = the model was
// ready, 0 = not. A host passes no submodels (0, NULL) and a fresh clock (-1). Outline 1: also renews what
// GETOBJVWOBJ tells; 2: only that, whatever the operation. The model's own statements then compute, but they
// solve, write, draw and ask nothing.
//
// Then values, lists and reports tell of that solution until the next solve or the next model. Callbacks may
// read them during a solve: they show the best solution so far.
KARST_API int SOLVER(KarstPool* pool, KarstState* state, const int* operation, const int* submodelCount,
                     const int* submodels, const int* outline, const int* number, const char* file,
                     int fileLength, const int* freshClock);
KARST_API void RESULTSUMMARY(KarstPool* pool, KarstState* state);  // the lines that follow a solve
// Explains why the model has no solution; a host passes 0 three times.
KARST_API void DODEBUG(KarstPool* pool, KarstState* state, const int* withinRun, const int* submodelCount,
                       const int* submodels);
// Gives the solver's model its names, in mode 1 made up ones. Status 0 done, 1 no memory, 2 failed.
KARST_API void LOADNAMES(KarstPool* pool, KarstState* state, const int* mode, int* status);
// How the last solve ended: 0 global optimum, 1 infeasible, 2 unbounded, 3 not known, 4 feasible, 5
// infeasible or unbounded, 6 local optimum, 7 locally infeasible, 8 feasible at the cutoff, 9 numerical
// error.
KARST_API void SOLSTATUS(KarstState* state, int* code);
KARST_API void TSTOPT(KarstPool* pool, KarstState* state,
                      int* current);  // -1 = solution and text belong together
// The solution report. Full -1: all values, 0: what isn't 0. The header goes above it; `names` may hold names
// with the wildcards * and %, separated by blanks, to choose variables and rows. Messages -1: says why there
// is nothing to show. Staged -1: first-stage variables only come with their scenarios.
KARST_API void OUTSOL(KarstPool* pool, KarstState* state, const int* full, const char* header, int headerSize,
                      const int* headerLength, const char* names, int namesSize, const int* namesLength,
                      const int* messages, const int* staged);
// How far costs and right-hand sides may go; needs the option DUALCO at 2 while the model is solved.
KARST_API void DORANGE(KarstPool* pool, KarstState* state);

// With the option KBESTS above 1, a solve keeps up to so many solutions of a model with binary variables
// until the next solve. They count from 1, the best one.
KARST_API void RESTOREMULTISOL(KarstPool* pool, KarstState* state, const int* number,
                               int* status);  // makes one the current solution; 2 = there is none such
KARST_API void ENDRUN(KarstPool* pool, KarstState* state);  // reports it
// Their objective values, and those of a scalar variable (-1 = done, 0 = the name is none). Item 79 of
// LINKTOKARN tells how many there are.
KARST_API void GETMULTIMIPOBJVALS(KarstPool* pool, KarstState* state, double* values);
KARST_API int GETMULTIMIPTRADEOFFS(KarstPool* pool, KarstState* state, const char* name, int length,
                                   double* values);

// --- what a host reads of a model. Objects and members count from 1.
//
// The model itself can send values, also those of scalar variables: with the lines
// DATA: @POINTER(2) = PROFIT; ENDDATA behind its rows, PUTPTRVALS gets PROFIT after the solve.

// Names by number: 64 characters, of which `*length` are no blanks at the end; 0 = there is none.
KARST_API void GETSETNAME(KarstPool* pool, KarstState* state, const int* number, char* name, int width,
                          int* length);
KARST_API void GTATTR(KarstPool* pool, KarstState* state, const int* number, char* name, int width,
                      int* length);
KARST_API void GTSCLR(KarstPool* pool, KarstState* state, const int* number, char* name, int width,
                      int* length);
KARST_API void GTROWN(KarstPool* pool, KarstState* state, const int* number, char* name, int width,
                      int* length);
// What is known of a scalar variable: below 4 the solver gives it its value; -1 = there is none such.
KARST_API int GETSCALARCLASS(KarstPool* pool, KarstState* state, const char* name, int length);

// How many generated rows, or elements, the name stands for; its number for the calls below.
KARST_API int GETROWLENGTH(KarstPool* pool, KarstState* state, const char* name, int length, int* number);
KARST_API int GETATTRLENGTH(KarstPool* pool, KarstState* state, const char* name, int length, int* number);
// Their names, each ended by NUL, and their values: slack or surplus for rows, the objective for its own row.
// `relevant` leaves out those below the option CUTOFF. `*size` is the buffer's room and becomes what the
// whole list needs; the status of a buffer that is too small is 2 for rows and 1 for attributes.
KARST_API void GETROWNAMES(KarstPool* pool, KarstState* state, const int* number, char* const* buffer,
                           int* size, const int* relevant, int* count, int* status);
KARST_API void GETROWVALUES(KarstPool* pool, KarstState* state, const int* number, const int* relevant,
                            int* count, double* values, int* status);
KARST_API void GETATTRNAMES(KarstPool* pool, KarstState* state, const int* number, char* const* buffer,
                            int* size, const int* relevant, int* count, int* status);
KARST_API void GETATTRVALUES(KarstPool* pool, KarstState* state, const int* number, const int* relevant,
                             int* count, double* values, int* status);
// Values of a variable, or of all elements of an attribute, from the searches of the integer and the global
// solver. 0 done, 1 the name is none, 2 there are no such values.
KARST_API int GETVARPRIMAL(KarstState* state, const char* name, int length, double* values);

// Sets: 0 = there is none of this name. A member's text, which ends with NUL, is cut to `*size` - 1.
KARST_API int GETSETINDEX(KarstPool* pool, KarstState* state, const char* name, int length);
KARST_API int GETSETLENGTH(KarstPool* pool, KarstState* state, const int* set);
KARST_API void GETSETMEMBERNAME(KarstPool* pool, KarstState* state, const int* set, const int* member,
                                int* size, char* buffer, int length);
KARST_API int GETATTRINDEX(KarstPool* pool, KarstState* state, const char* name, int length);
KARST_API int GETATTRSET(KarstPool* pool, KarstState* state, const char* name, int length);

// Labels, each ended by NUL; the result is the size of the whole list. First those for a chart of attributes
// of one set: chart 6 shows four of them as arcs, the others two. Nothing is copied into a buffer that is too
// small. Then the members behind the second index of an attribute.
KARST_API int GETNODELABELS(KarstPool* pool, KarstState* state, const int* chart, const int* attributes,
                            const int* size, char* buffer, int length, int* count);
KARST_API int GETINDEXSET(KarstPool* pool, KarstState* state, const char* name, int length, const int* size,
                          char* buffer, int bufferLength, int* dimension, int* count);

// Counts values in bins; 0 bins let it choose, and without output arrays it only tells how many. 0 = done.
KARST_API int GETHISTOGRAM(KarstState* state, const int* n, const double* values, const double* weights,
                           const double* low, const double* high, int* bins, int* counts,
                           double* probabilities, double* densities, double* midpoints, double* leftEdges,
                           double* rightEdges);

// The model's objects as a tree, parents first. Level 0 is the model; the text has 255 characters at most. -1
// = no such entry.
KARST_API int GETOBJVWCOUNT(KarstState* state);
KARST_API void GETOBJVWOBJ(KarstPool* pool, KarstState* state, const int* number, int* kind, int* level,
                           char* text, int length);
// The same for an outline of the text, which is always empty.
KARST_API int GETOUTLOBJCOUNT(KarstState* state);
KARST_API void GETOUTLOBJ(KarstPool* pool, KarstState* state, const int* number, int* kind, int* level,
                          int* line, char* text, int length);
KARST_API void DELETEOUTLINE(KarstPool* pool, KarstState* state);

// --- tables for a host. They come in blocks of the memory pool, which the host releases.

// Names of the matrix's columns (kind 1) or rows without blanks, one after the other, and where each ends.
KARST_API void GETNOPT(KarstPool* pool, KarstState* state, const int* kind, int* text, int* ends, int* count,
                       int* longest, int* status);
// An order of columns and rows that shows the matrix's structure: mode 1 triangular, others so many blocks.
// All four count from 0 and leave the objective out. Status 0 done, 1 no memory, 2 failed, 3 no blocks.
KARST_API void GETPERM(KarstPool* pool, KarstState* state, const int* mode, const int* blocks, int* found,
                       int* columnOrder, int* rowOrder, int* columnPositions, int* rowPositions, int* status);
// A list as a table. Mode 1 lists a set by its name, 3 an attribute, 5 a row, 7 a variable; 10 all sets, 14
// all rows, 16 all variables. The next mode (2, 4, 6, 8, 11, 15, 17) adds details: values, prices, bounds.
// Each cell is a text (kind 0) or a number (1) and refers to its place among them, from 1; texts end with
// NUL. -1 done, 0 after a message.
KARST_API int BUILDLISTTABLE(KarstPool* pool, KarstState* state, const int* mode, const char* name,
                             int length, int* cellKinds, int* cellReferences, int* text, int* numbers,
                             int* heads, int* headStarts, int* rows, int* columns, int* characters,
                             int* values);
// The same as written reports, `start` is 1. `headLines` has room for `*count` numbers of lines that are
// heads.
KARST_API int SETLISTREPORT(KarstPool* pool, KarstState* state, const int* mode, const int* start,
                            int* headLines, int* count, const char* name, int length);
KARST_API void ATTRTABLEREPORT(KarstPool* pool, KarstState* state, const char* name, int length, int* count,
                               int* headLines);
KARST_API void SETTABLEREPORT(KarstPool* pool, KarstState* state, const char* name, int length, int* count,
                              int* headLines);

// Writes values into ranges of a workbook. Names of objects and ranges stand one after the other; `ends`
// tells where each ends. An object's kind is 0 for its value, 1 for the reduced cost or dual price, 2 and 3
// for how far cost or right-hand side may rise and fall. Report -1 shows messages, `indices` is NULL. A count
// of -1 to -4 instead writes the last solve's status, iterations, time or bound. Status 0 done, 1 can't open
// the workbook, 2 unknown object, 11 wrong number of ranges, 17 a range is too small, others: see the
// message, which `report` shows.
KARST_API void EXPORTX(KarstPool* pool, KarstState* state, const char* workbook, int workbookLength,
                       const int* objectCount, const char* names, int namesLength, const int* rangeCount,
                       const char* ranges, int rangesLength, const int* nameEnds, const int* rangeEnds,
                       const int* kinds, const int* report, const int* indices, int* status);

// --- items of the engine's state

// Reads (mode 0) or sets (mode 1) an item, a whole or a real number; engine/host_view/state_items.def lists
// them. Hosts set options only. -1 in both values = there is none of this number.
KARST_API int LINKTOKARN(KarstPool* pool, KarstState* state, const int* mode, const int* item, double* real,
                         int* integer);

// --- output

KARST_API void ERRMSH(KarstPool* pool, KarstState* state, const int* number);  // shows a message

// DODIVE sends reports to a file until DORVRT (mode "w" makes it new, "a" appends), DVRTOUT sends all text
// there until RVRTOUT. Status 0 done, 1 and 2 failed.
KARST_API void DODIVE(KarstState* state, const int* nameLength, const char* name, const char* mode,
                      int* status);
KARST_API void DORVRT(KarstState* state);
KARST_API void DVRTOUT(KarstState* state, const char* name, int nameLength, int* status);
KARST_API void RVRTOUT(KarstState* state);

// --- options and their file

KARST_API void WNDPARAM(KarstState* state);  // a host with windows keeps models in its own file format
// User and password for databases: mode 1 keeps them, 0 reads them. They have up to 127 characters.
KARST_API void DBUSER(KarstState* state, const int* mode, char* user, int userLength, char* password,
                      int passwordLength);
KARST_API void DEFPARAM(KarstState* state);  // restores all defaults
// All options of the SET command in the order of engine/kernel/options.def: each array has 138 entries. Kind
// 1 = integer, 2 = real, 0 = both. A maximum of -1 is none. RECTOLS takes the values of the first *n back,
// but for those that SET refuses.
KARST_API void RETTOLS(KarstState* state, int* count, int* kinds, double* reals, double* realDefaults,
                       double* realMinima, double* realMaxima, int* integers, int* integerDefaults,
                       int* integerMinima, int* integerMaxima);
KARST_API void RECTOLS(KarstState* state, const int* n, const double* reals, const int* integers);

// The options' file KARST.CNF: where the environment says, else in one of two folders; n is 260. Without
// folders PUTCONFIG takes those of GETCONFIG. Status 0 done; found is -1 or 0.
KARST_API void GETCONFIG(KarstState* state, const char* folder1, int length1, const char* folder2,
                         int length2, const int* n, int* found, int* status);
KARST_API void PUTCONFIG(KarstState* state, const char* folder1, int length1, const char* folder2,
                         int length2, const int* n, int* status);
KARST_API void GETCFGLOC(KarstState* state, char* path, int length);  // where it is, up to 799 characters

// --- time

KARST_API double CLOCKGETRUNTIME(KarstState* state);  // seconds that the run has taken
// The date so many seconds after the base year; 0 when there is none.
KARST_API int STM2DMY(KarstState* state, const double* seconds, int* year, int* month, int* day, int* hour,
                      int* minute, double* second, int* weekday);

// --- callbacks

// A program defines those that it wants; the others do nothing. The engine calls them on the thread that has
// called it. `host` points to the number that the host gave to KARST or COMMND; where neither runs it points
// to 0, and the thread tells whose engine it is. Their results are looked at only where a comment tells of
// them. What a callback throws ends in the engine and stops the run, as USERINTERRUPT does.

#pragma GCC visibility push(default)

// The next command line without its end: up to `*length` characters. `*length` becomes their number, or -1 at
// the end of the input. On entry the buffer holds the prompt for hosts that show one; it ends with NUL.
// While the engine waits here it may be called, also to load and solve a model.
int GETCALLINPUT(int* host, char* buffer, int elementLength, int* length);

int SIGERROR(int* host, const int* number, const char* text);  // a message, after it was printed
int SIGBOXF(const char* text, int length);                     // a short notice; on its own it is printed

// Above 0 in `*flag`: the user asks to stop. The best solution so far stays.
int USERINTERRUPT(int* host, int* flag);
int WINDOZ(void);  // time for the host's own events

// Figures of the run for a display. Code 0: it begins (value 0) or has ended (1). Codes 1 to 8: variables,
// constraints, nonzeros, integer variables, nonlinear nonzeros, nonlinear constraints, nonlinear variables,
// class of the model; with a minus it is meant to be shown at once. 1024 is a sign of life.
int STATUPD(int* host, const int* code, const int* value);

// How far a solve is. Counters: 0 the solution so far (1 optimal, 3 infeasible, 4 unbounded, 5 feasible, 8
// locally optimal, 12 not known); 1 is 1 for the last report; 3 iterations; 4 branches, -1 = none; 5 may be
// set to 1 to stop; 11 open branches. Values: 0 infeasibility; 1 objective; 2 bound that no solution can
// pass; 3 best solution. What isn't known is -1e307.
int NWATSUPC(int* host, int* counters, const double* values);
// How far a large model is loaded: value 4 in percent.
int WATSUPGEN(int* host, int* counters, const double* values);

// Arrays that a model exchanges with its host: @POINTER(1) has index 1. 0 = done, above 0 = refused.
// GETPTRVALS fills so many values of an input, PUTPTRVALS takes those of an output; of several attributes in
// one array, the first elements of all come first. GETPTRNAMES fills in the members of a set, with
// `*nameWidth` characters each, blanks behind; `*count` becomes their number and `*needed` how many there
// are, which may be more than
// `*capacity`. PUTPTRSET takes members, each with a line feed behind it.
int GETPTRVALS(int* host, const int* index, const int* count, double* values);
int PUTPTRVALS(int* host, const int* index, const int* count, const double* values);
int GETPTRNAMES(int* host, const int* index, const int* capacity, const int* nameWidth, char* names,
                int* count, int* needed);
int PUTPTRSET(int* host, const int* index, const int* length, const char* names);

#pragma GCC visibility pop

#ifdef __cplusplus
}
#endif

#endif
