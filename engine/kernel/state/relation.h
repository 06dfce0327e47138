#pragma once

namespace karst {

/// What kind of statement a row is: the operand of ENDROW, and Rows::rowRelation.
enum class Relation : int {
  Minimize = -2,
  GreaterEqual = -1,
  Equal = 0,
  LessEqual = 1,
  Maximize = 2,
  Declaration = 3,
  Function = 4
};

/// The solver library's letter for a row.
constexpr char rowType(Relation relation) {
  return relation == Relation::GreaterEqual ? 'G' : relation == Relation::LessEqual ? 'L' : 'E';
}

}  // namespace karst
