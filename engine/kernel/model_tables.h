#pragma once

#include <cmath>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/kernel/block_pool.h"
#include "engine/kernel/state.h"

// The tables of a model in the pool: names, sets with their members, variables and rows. Part of the kernel's
// public interface; the tables' layout is in state/compiled_model.h.

namespace karst {

// --- name tables

Name storedName(std::string_view text);      ///< cut at 64 characters, filled up with blanks
std::string_view trimmed(const Name& name);  ///< a stored name without its blanks
std::string_view nameAt(KSTTYPE& ks, const NameTable& table, int i);       ///< name i; good until blocks move
bool addName(KSTTYPE& ks, NameTable& table, std::string_view name);        ///< appends; false without memory
int findName(KSTTYPE& ks, const NameTable& table, std::string_view name);  ///< its number, 0 = absent
/// The number of a name among entries low..high: the members of one set in primitiveMembers.
int findNameBetween(KSTTYPE& ks, const NameTable& table, std::string_view name, int low, int high);
void release(KSTTYPE& ks, NameTable& table);

/// Makes a valid name of a text from outside: upper case, letters, digits and underscores, at most 64 of
/// them. `prefixDigit` puts an underscore before a first digit. True when more than leading blanks had to
/// change.
bool makeValidName(std::string& name, bool prefixDigit);
/// The same for a list; how many have changed. `blank`: some name is empty.
int makeValidNames(std::span<Name> names, bool prefixDigit, bool& blank);

int nextPrime(int n);                           ///< the next prime from n up, for sizes of hash tables
int hashText(std::string_view text, int size);  ///< home slot of a text in a hash table of 1..size
int hashIntegers(std::span<const int> values, int size);  ///< the same for integers

// --- names as reports show them

std::string nameOfVariable(KSTTYPE& ks, int slot);           ///< name of a variable: X, or SHIP( A, B)
std::string nameOfRow(KSTTYPE& ks, int row);                 ///< name of a generated row, or its number
std::string nameOfMember(KSTTYPE& ks, int set, int member);  ///< A, or ( A, B) for a derived set
std::string textOfMember(KSTTYPE& ks, int set, int member);  ///< the same as model text has it: (A,B)
std::string textOfTuple(KSTTYPE& ks, int set, std::span<const int> tuple);
/// Prefix and number in `width`, zeros between.
std::string numberedName(std::string_view prefix, int width, int n);

// --- sets

inline constexpr int MAX_DIMENSION = 48;  ///< most index positions that a set can have

int dimensionOf(KSTTYPE& ks, int set);  ///< index positions, 1 for a primitive set
bool isPrimitive(KSTTYPE& ks, int set);
int memberCount(KSTTYPE& ks, int set);

// Lookups: any thread.
/// Place of a member in a primitive set, 0 = none. Set 0 searches all of them and comes back as the one
/// found.
int findPrimitiveMember(KSTTYPE& ks, std::string_view name, int& set);
/// The member's components, one a position of the set: places in primitive sets. Returns their number.
int tupleOfMember(KSTTYPE& ks, int set, int member, std::span<int> tuple);
int findTuple(KSTTYPE& ks, int set, std::span<const int> tuple);  ///< number of the member, 0 = none
/// Member of a set that subscripts name (each rounded to the nearest whole number); 0 = none.
int memberAt(KSTTYPE& ks, int set, std::span<const double> subscripts);
/// Variable slot of a member's element of the place-th attribute of its set.
int elementSlot(KSTTYPE& ks, int set, int place, int member);
std::vector<int> elementsOfAttribute(KSTTYPE& ks, int attribute);  ///< their slots, member after member

/// Builds a set and those it depends on; after a message, the status of a run that can't go on without it.
int buildSet(KSTTYPE& ks, int set);
int buildParentSets(KSTTYPE& ks, int set);  ///< builds the direct parents; 1 with the failing one in N2

/// Lets a set that was used while empty get members, and has all that was derived from it derived again.
void openEmptySet(KSTTYPE& ks, int set);

/// What became of a tuple that was to join a derived set. MEMBER_TWICE leaves the arguments of message 315.
enum MemberStatus : int {
  MEMBER_ADDED = 0,
  MEMBER_NO_MEMORY = 1,
  MEMBER_TWICE = 2,
  MEMBER_PARENT_NOT_BUILT = 3,
  MEMBER_NOT_IN_PARENTS = 4,
  MEMBER_OF_PRIMITIVE = 5
};
/// Adds a member while the set gets its members.
int addTuple(KSTTYPE& ks, int set, std::span<const int> tuple);
/// @INSERT: adds one later, with variables of its own.
int insertNewMember(KSTTYPE& ks, int set, std::span<const int> tuple);
void clearTuples(KSTTYPE& ks, int set);  ///< takes all members out of a derived set
/// @NULLSET: empties a set; those derived from it are built anew.
int emptyDependentSets(KSTTYPE& ks, int set);

// --- variables, rows, and the set table's growth

/// Length of the per-variable arrays; 0 releases them.
int sizeVariableArrays(KSTTYPE& ks, std::int64_t slots);
/// Adds free slots; elements of attributes move up by as many.
int addSlots(KSTTYPE& ks, std::int64_t slots);
/// Grows the slots when fewer than so many are free: by half of what there is, or by what memory allows.
bool reserveSlots(KSTTYPE& ks, std::int64_t slots);
void removeFreeSlots(KSTTYPE& ks);  ///< removes the free slots; elements of attributes move down
/// Variables that a model declares after it has solved itself come behind those that were generated. False
/// without memory.
bool placeNewVariables(KSTTYPE& ks);
/// Brings members added at run time into their set's stretch of slots.
void gatherAddedElements(KSTTYPE& ks);
/// Gives a variable the bounds that it has without a declaration.
void setDefaultBounds(KSTTYPE& ks, int slot);
/// Whether a variable has a value, or else the user has to be asked for it; a dry run gives it one instead.
bool hasValue(KSTTYPE& ks, int slot);
/// Whether a variable holds its starting point, as it has been neither given nor solved.
bool isValueMissing(KSTTYPE& ks, int slot);
std::vector<double> attributeValues(KSTTYPE& ks, int attribute);  ///< of its elements, in their order
void noteStartingValue(KSTTYPE& ks, int slot);                    ///< an INIT section gave the variable one
/// The lower bound 0 of a variable without a declared one; its sign tells it from a declared 0.
inline constexpr double UNDECLARED_LOWER = -0.0;
inline bool isUndeclared(double lower) {
  return lower == 0 && std::signbit(lower);
}

int sizeRowArrays(KSTTYPE& ks, std::int64_t rows);  ///< length of the per-row arrays; 0 releases them
int reserveRows(KSTTYPE& ks, int rows);             ///< room for at least so many rows in all
int generatedRowOf(KSTTYPE& ks, int solverRow);  ///< generated row that the solver library counts so, from 0
std::vector<int> rowsOfName(KSTTYPE& ks, int rowName);  ///< all generated rows that carry it
/// Generated row of that name with these members of the loops around it; 0 = none. Any thread.
int findRowInstance(KSTTYPE& ks, int rowName, std::span<const int> members);
/// The members with which a generated row is evaluated; empty for a row outside loops.
std::span<const int> rowFrame(KSTTYPE& ks, int row);
/// The variables of a generated row that are no data: their slots, each once.
std::span<const int> rowVariables(KSTTYPE& ks, int row);

/// Gives the model at least n stages; a pool status.
int reserveStages(KSTTYPE& ks, int n);
int growSetTable(KSTTYPE& ks);  ///< room for 32 more sets

}  // namespace karst
