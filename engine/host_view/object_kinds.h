#pragma once

namespace karst {

/// What an entry of the model's tree of objects is. The numbers are those that hosts get.
enum class ObjectKind : int {
  Model = 0,
  Sets = 1,
  Set = 6,
  Attribute = 7,
  Variable = 10,
  Row = 12,
  UnnamedRows = 13,
  Variables = 16,
  Rows = 17
};

}  // namespace karst
