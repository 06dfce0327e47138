#pragma once

namespace karst::item {

/// What STATUPD hands to a host's status display. An item goes there when it is time for an update, its
/// negative at once.
enum StatusItem : int {
  Run = 0,  ///< 0 = it begins, 1 = it has ended
  Variables = 1,
  Constraints,
  Nonzeros,
  Integers,
  NonlinearNonzeros,
  NonlinearRows,
  NonlinearVariables,
  ModelClass,
  SignOfLife = 1024  ///< nothing to show: statements run
};

}  // namespace karst::item
