#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/kernel/state.h"

// Data on its way into the sets and variables of a model. Part of the public interface, datalinks.h.

namespace karst {

/// How a value enters a variable; the numbers are those that hosts pass.
enum class StoreMode : int {
  Start = 0,  ///< INIT: a starting value; fixed variables keep theirs
  Data = 1,   ///< DATA: fixes the variable; refused when it is fixed already
  Run = 2     ///< while the model runs: fixes the variable, whatever it held
};

/// What receives values: one variable, or an attribute with all its elements in the order of the members.
struct ValueTarget {
  int number;  ///< variable slot, or attribute
  bool attribute;
};

/// Stores a value; false, with the slot in N2, when the variable refuses it.
bool storeInVariable(KSTTYPE& ks, int slot, double value, StoreMode mode);
/// Warns of data for a variable that an earlier @SOLVE has solved for.
void warnOfLateData(KSTTYPE& ks, int slot);
/// Fills one target; false when any element refused its value. The others have theirs.
bool fillTarget(KSTTYPE& ks, ValueTarget target, std::span<const double> values, StoreMode mode);
int targetSize(KSTTYPE& ks, ValueTarget target);  ///< how many values it takes

/// What became of a list of names that was to define a set.
enum DefineStatus : int {
  SET_DEFINED = 0,
  SET_NO_MEMORY = 1,
  SET_ALREADY_DEFINED = 2,
  SET_INCOMPLETE_TUPLE = 3,  ///< the names are no multiple of the set's dimension
  SET_UNKNOWN_MEMBER = 4,    ///< the object text names it
  SET_NOT_BUILT = 5,         ///< N1 is the set
  SET_MEMBER_TWICE = 6       ///< with the arguments of message 315
};
/// Gives a set its members: one name each, or one for every index position.
int defineSetMembers(KSTTYPE& ks, int set, std::span<const Name> names);

/// Narrows a variable's bounds; a side that isn't given stays. 0 done, 1 beyond infinity, 2 nothing is left.
int tightenBounds(KSTTYPE& ks, int slot, std::optional<double> lower, std::optional<double> upper);

bool meansNone(std::string_view text);  ///< the argument NONE, in any spelling

}  // namespace karst
