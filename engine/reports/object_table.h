#pragma once

#include <span>
#include <string>
#include <vector>

#include "engine/kernel/state.h"

namespace karst {

/// What a column shows of an object: its value, or with one of the Quantity added another figure of it. The
/// numbers are part of the bytecode.
enum ItemKind : int {
  ITEM_VARIABLE = 0,
  ITEM_ATTRIBUTE = 4,
  ITEM_ROW = 8,
  ITEM_SET = 12,    ///< names of the members, a column for each index position
  ITEM_TEXT = 13,   ///< the same text in every row
  ITEM_TABLE = 14,  ///< what @TABLE shows, alone
  ITEM_INDEX = 26   ///< where a loop around the statement stands; the object is the place of its index
};
enum Quantity : int { QUANTITY_VALUE = 0, QUANTITY_DUAL = 1, QUANTITY_INCREASE = 2, QUANTITY_DECREASE = 3 };

struct TableItem {
  int kind;
  int object;
  std::string text = {};  ///< of ITEM_TEXT
};

/// Holds numbers or texts.
struct TableColumn {
  std::vector<double> numbers = {};
  std::vector<std::string> texts = {};
  bool isText = false;
};

struct ObjectTable {
  int rows = 0;
  std::vector<TableColumn> columns = {};
};

/// Puts objects side by side, an element or member in each row. `indices`: members of the loops around the
/// statement. Throws RunEnd, also when the objects are of different lengths.
ObjectTable tableOf(KSTTYPE& ks, std::span<const TableItem> items, std::span<const int> indices = {});

std::string nameOfItem(KSTTYPE& ks, const TableItem& item);

/// Figures of the last solve that stand alone in an output statement.
enum class SolveFigure : int { Status = -1, Iterations = -2, Time = -3, Bound = -4 };
double solveFigure(KSTTYPE& ks, SolveFigure figure);

}  // namespace karst
