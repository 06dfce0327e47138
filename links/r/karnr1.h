// The R link: a library of its own, karnr1.so beside the program, which the engine loads when a model first
// uses R. It needs R only when it runs, not to be built.
//
// A process has one R, so these calls may come from any thread, but one at a time. Each instance has objects
// of its own.
//
// Functions return one of the codes below. Arrays of numbers are column-major, as R has them; names go row by
// row.
#ifndef KARST_LINKS_R_KARNR1_H
#define KARST_LINKS_R_KARNR1_H

#ifdef __cplusplus
extern "C" {
#endif

#define KARNR1_API __attribute__((visibility("default")))

enum {
  R_LINK_DONE = 0,
  R_LINK_NONE = 1,        // R is there but doesn't start
  R_LINK_NO_R_HOME = 2,   // R_HOME isn't set, and there is no command R that could tell it
  R_LINK_NO_LIBRARY = 3,  // R_HOME has no lib/libR.so
  R_LINK_FAILED = 4,      // RKarstGetLastErrorMessage says why
  R_LINK_NOT_NUMERIC = 5
};

// Starts R if need be, and an instance. Every other call gets `instance`.
KARNR1_API int RKarstInit(int* instance);

// Ends the instance and forgets all its objects.
KARNR1_API int RKarstDelete(int instance);

// Runs commands, as if they stood in a script.
KARNR1_API int RKarstQuery(int instance, const char* commands);

// While the calls that follow compute, R asks now and then whether it shall stop; then the call fails. NULL
// ends that.
KARNR1_API void RKarstWatch(int (*mustStop)(void* data), void* data);

// What the commands of the last RKarstQuery printed. The text is the library's own and stays until the next
// one.
KARNR1_API int RKarstGetOutput(int instance, const char** text, int* length);

// Sets a variable to `count` numbers: a plain vector when dimensionCount is below 2.
KARNR1_API int RKarstPutNumericObject(int instance, const char* name, int dimensionCount,
                                      const int* dimensions, int count, const double* values);

// Sets a variable to texts, which stand one after the other, row by row, each ended by a zero byte: a plain
// vector when there is one column, else a matrix.
KARNR1_API int RKarstPutStrings(int instance, const char* name, int columns, int rows, const char* texts);

// How many dimensions (0 for a plain vector) and elements an object has. `dimensions` gets their sizes unless
// null.
KARNR1_API int RKarstGetObjectDimensions(int instance, const char* name, int* dimensionCount, int* dimensions,
                                         int* elements);

// The numbers of an object: at most *count, which then tells how many came. With null values *count tells how
// many there are.
KARNR1_API int RKarstGetNumericObject(int instance, const char* name, int* count, double* values);

// The texts of an object, each ended by a zero byte; offsets[i] is where text i begins in `text`. *strings
// and *characters (zero bytes included) are the room on entry unless the arrays are null, and the sizes on
// return.
KARNR1_API int RKarstGetTextObject(int instance, const char* name, int* strings, int* offsets,
                                   int* characters, char* text);

// Why the last call failed. The text is the library's own and stays until the next call.
KARNR1_API int RKarstGetLastErrorMessage(int instance, const char** text, int* length);

// R's NA among the reals.
KARNR1_API int RKarstGetNAReal(int instance, double* value);

#ifdef __cplusplus
}
#endif

#endif
