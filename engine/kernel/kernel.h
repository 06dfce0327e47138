#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "engine/kernel/block_pool.h"
#include "engine/kernel/state.h"

// The kernel's face: memory blocks are in block_pool.h, number formats in number_text.h, options in option.h,
// calls to the host in host.h.

namespace karst {

// --- life of an engine
// -------------------------------------------------------------------------------------------
void INIT(KSTTYPE& ks);           ///< gives every word of a record its start value
int INITMODELWS(KSTTYPE& ks);     ///< prepares the workspace of a new model; a pool status
void RLSGENERATED(KSTTYPE& ks);   ///< drops the generated model
void RLSCOMPANDGEN(KSTTYPE& ks);  ///< drops the compiled and the generated model
void forgetModelBlocks(
    KSTTYPE& ks);             ///< clears every block handle and count of a model without releasing blocks
void endEngine(KSTTYPE& ks);  ///< frees what INIT and the runs hung on the record

// --- lines out
// ---------------------------------------------------------------------------------------------------
void WRLINE(KSTTYPE& ks, int unit, std::string_view text);  ///< one line to a unit
void WRBLANKS(KSTTYPE& ks, int unit, int n);                ///< n empty lines
void writeLine(KSTTYPE& ks, std::string_view text);         ///< one line to the current output unit
void writeBlank(KSTTYPE& ks);                               ///< one empty line to the current output unit

// --- messages
// ----------------------------------------------------------------------------------------------------
void ERRMSH(KSTTYPE& ks, int number);                    ///< shows message `number` with its arguments
void EXECERR(KSTTYPE& ks, int status);                   ///< shows the message of a run's status
void setObjectText(KSTTYPE& ks, std::string_view text);  ///< fills the message argument that names an object
void setSourceText(KSTTYPE& ks,
                   std::string_view text);  ///< fills the one that names a file, source or routine
void setInputText(KSTTYPE& ks, std::string_view text);  ///< fills the one that shows a line that can't be read

// --- lines in
// ----------------------------------------------------------------------------------------------------
/// Moves the command cursor to the next item, reading a new line when the current one is used up.
/// `model` keeps the case and takes '!' as text. Length 0 afterwards: there was no input.
void RDCMDLINE(KSTTYPE& ks, std::string_view prompt, std::string& line, int& cursor, bool model);
void PROMPTLINE(KSTTYPE& ks, std::string_view prompt);  ///< the same on the record's own command line

// --- diversions, command files, open files
// -----------------------------------------------------------------------
int DODIVE(KSTTYPE& ks, std::string_view name,
           const char* mode);                     ///< diverts output; 0, 1 too deep, 2 can't open
void DORVRT(KSTTYPE& ks);                         ///< ends the innermost diversion
int DVRTOUT(KSTTYPE& ks, std::string_view name);  ///< the host's own diversion; 0 done, 1 failed
void RVRTOUT(KSTTYPE& ks);
void DOTAKE(KSTTYPE& ks);      ///< the TAKE command
void CLOSETAKES(KSTTYPE& ks);  ///< closes every command file
void INITFSLOTS(KSTTYPE& ks);
int GETFSLOT(KSTTYPE& ks, std::string_view name,
             std::FILE* stream);                    ///< keeps an open stream; its slot, 0 = none free
int FINDFSLOT(KSTTYPE& ks, std::string_view name);  ///< slot of a file that is open, 0 = none
void RLSFSLOT(KSTTYPE& ks, int slot);               ///< closes one file
void RLSFSLOTS(KSTTYPE& ks, int mark);              ///< closes the files opened after slot `mark`

// --- time
// --------------------------------------------------------------------------------------------------------
void CLOCKSTART(KSTTYPE& ks);
void CLOCKSTOP(KSTTYPE& ks);
void CLOCKRESUME(KSTTYPE& ks);
void CLOCKZERO(KSTTYPE& ks);
double CLOCKGETRUNTIME(KSTTYPE& ks);  ///< seconds that the run has taken
double STMNOW(KSTTYPE& ks);           ///< now, in seconds since the base year
struct DateTime {
  int year, month, day, hour, minute;
  double seconds;
  int weekday;
};
bool YMD2STM(KSTTYPE& ks, const DateTime& date, double& standardTime);
bool STM2DMY(KSTTYPE& ks, double standardTime, DateTime& date);

// --- name tables
// -------------------------------------------------------------------------------------------------
std::string_view trimmed(const Name& name);                           ///< a stored name without its blanks
std::string_view NAMGET(KSTTYPE& ks, const NameTable& table, int i);  ///< name i; good until blocks move
bool NAMADD(KSTTYPE& ks, NameTable& table, std::string_view name);    ///< appends; false without memory
int NAMFIND(KSTTYPE& ks, const NameTable& table, std::string_view name);  ///< its number, 0 = absent
int NAMFINDR(KSTTYPE& ks, const NameTable& table, std::string_view name, int low,
             int high);  ///< within a range
void release(KSTTYPE& ks, NameTable& table);

// --- names as reports show them
// ----------------------------------------------------------------------------------
std::string GENVARNAME(KSTTYPE& ks, int slot);  ///< name of a variable: X, or SHIP( A, B)
std::string GENROWNAME(KSTTYPE& ks, int row);   ///< name of a generated row, or its number

// --- sets
// --------------------------------------------------------------------------------------------------------
int SETDIM(KSTTYPE& ks, int set);  ///< index positions, 1 for a primitive set
bool ISPRIMSET(KSTTYPE& ks, int set);
int memberCount(KSTTYPE& ks, int set);
int PRIMMEMIDX(KSTTYPE& ks, std::string_view name,
               int& set);          ///< place of a member; set 0 searches all and is filled
int BLDSET(KSTTYPE& ks, int set);  ///< builds a derived set and those it depends on; 1 after a message
int BLDDEPSETS(KSTTYPE& ks, int set);
int RESETDEPSETS(KSTTYPE& ks, int set);  ///< @NULLSET: empties a set and unbuilds its descendants
int SET_HASH_INIT(KSTTYPE& ks, int set);
int SET_HASH_ADD_MEMBER(KSTTYPE& ks, int set, std::span<const int> tuple);
int SET_APPEND_MEMBER(KSTTYPE& ks, int set, std::span<const int> tuple);
int SET_HASH_FIND(KSTTYPE& ks, int set, std::span<const int> tuple);  ///< member number, 0 = absent
int MEMTUPLE(KSTTYPE& ks, int set, int member,
             std::span<int> tuple);  ///< fills the tuple, returns its dimension
/// Member of a set that subscripts name (each rounded to the nearest whole number); 0 = none. Pure: any thread.
int memberAt(KSTTYPE& ks, int set, std::span<const double> subscripts);
/// Variable slot of a member's element of the place-th attribute of its set. Pure: any thread.
int elementSlot(KSTTYPE& ks, int set, int place, int member);
int CYCFIND(KSTTYPE& ks, int rowName,
            std::span<const int> members);  ///< generated row of that name and members, or 0

// --- variables, rows, and the set table's growth
// -----------------------------------------------------------------
int SIZEVARARRAYS(KSTTYPE& ks, std::int64_t slots);
int SIZEROWARRAYS(KSTTYPE& ks, std::int64_t rows);
int GROWSETTABLE(KSTTYPE& ks);
int GROWROWS(KSTTYPE& ks, int rows);
int GROWVARS(KSTTYPE& ks, int slots);  ///< adds free slots; attribute elements move to the new top end
int PACKVARS(KSTTYPE& ks, int slots);  ///< brings members added at run time into their set's block
void DEFVARBOUNDS(KSTTYPE& ks, int slot);

}  // namespace karst
