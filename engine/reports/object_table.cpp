#include "engine/reports/object_table.h"

#include <algorithm>
#include <array>

#include "engine/executor/executor.h"
#include "engine/kernel/kernel.h"
#include "engine/kernel/option.h"
#include "engine/reports/reports.h"
#include "engine/solver/solver.h"

namespace karst {
namespace {

constexpr int QUANTITIES = 4;

int quantityOf(const TableItem& item) {
  return item.kind % QUANTITIES;
}

/// The item's kind of object: ITEM_VARIABLE, ITEM_ATTRIBUTE or ITEM_ROW for all their quantities.
int objectKind(const TableItem& item) {
  return item.kind < ITEM_SET ? item.kind - quantityOf(item) : item.kind;
}

bool hasLength(const TableItem& item) {
  return item.kind != ITEM_TEXT && item.kind != ITEM_INDEX;
}

void requireDuals(KSTTYPE& ks) {
  if (integerOption(ks, opt::DUALCO) < 1) throw RunEnd{RunStatus::DualsDisabled};
}

void requireRanges(KSTTYPE& ks) {
  constexpr int withRanges = 2;
  if (integerOption(ks, opt::DUALCO) != withRanges) throw RunEnd{RunStatus::RangeValuesDisabled};
}

double shownOfVariable(KSTTYPE& ks, int slot, int quantity) {
  if (quantity == QUANTITY_VALUE) return at(ks, ks.vars.variableValue, slot);
  if (quantity == QUANTITY_DUAL) {
    requireDuals(ks);
    return at(ks, ks.vars.reducedCostValue, slot);
  }
  const bool solved = at(ks, ks.vars.variableStatus, slot) < VARIABLE_FIXED;
  if (!solved) return AllowedRange{}.increase;
  requireRanges(ks);
  if (ks.generated.integers >= 1) throw RunEnd{RunStatus::RangeValuesDisabled};
  const AllowedRange range = costRange(ks, slot);
  return quantity == QUANTITY_INCREASE ? range.increase : range.decrease;
}

double shownOfRow(KSTTYPE& ks, int row, int quantity) {
  if (quantity == QUANTITY_VALUE) return reportedRow(ks, row, false).value;
  if (quantity == QUANTITY_DUAL) {
    requireDuals(ks);
    return reportedRow(ks, row, false).dual;
  }
  if (at(ks, ks.rows.positionOfRow, row) <= ks.vars.fixedCount)
    throw RunEnd{RunStatus::RangeOfSubstitutedRow};
  requireRanges(ks);
  const AllowedRange range = rightSideRange(ks, row);
  return quantity == QUANTITY_INCREASE ? range.increase : range.decrease;
}

/// Variables or generated rows that an item stands for, in order.
std::vector<int> elementsOf(KSTTYPE& ks, const TableItem& item) {
  switch (objectKind(item)) {
    case ITEM_VARIABLE:
      return {item.object};
    case ITEM_ATTRIBUTE:
      return elementsOfAttribute(ks, item.object);
    default:
      return rowsOfName(ks, item.object);
  }
}

void addMembers(KSTTYPE& ks, int set, ObjectTable& table) {
  const int dimension = dimensionOf(ks, set), members = memberCount(ks, set);
  const std::size_t first = table.columns.size();
  for (int i = 0; i < dimension; ++i) {
    table.columns.push_back({.isText = true});
    table.columns.back().texts.reserve(members);
  }
  std::array<int, MAX_DIMENSION> tuple;
  for (int member = 1; member <= members; ++member) {
    tupleOfMember(ks, set, member, tuple);
    for (int i = 0; i < dimension; ++i) {
      const int parent =
          isPrimitive(ks, set) ? set : at(ks, ks.sets.positionSets, at(ks, ks.sets.firstIndexSet, set) + i);
      table.columns[first + i].texts.emplace_back(
          nameAt(ks, ks.sets.primitiveMembers, at(ks, ks.sets.firstMemberName, parent) + tuple[i] - 1));
    }
  }
}

int lengthOf(KSTTYPE& ks, const TableItem& item) {
  if (objectKind(item) == ITEM_VARIABLE) return 1;
  if (objectKind(item) == ITEM_ROW) return static_cast<int>(rowsOfName(ks, item.object).size());
  return memberCount(ks, item.kind == ITEM_SET ? item.object : at(ks, ks.sets.attributeOwner, item.object));
}

/// The length that all items share; texts and indices have as many rows as the others, or one.
int commonLength(KSTTYPE& ks, std::span<const TableItem> items) {
  const TableItem* first = nullptr;
  int rows = 1;
  for (const TableItem& item : items) {
    if (!hasLength(item)) continue;
    const int length = lengthOf(ks, item);
    if (first != nullptr && length != rows) {
      const auto count = [&](const TableItem& i, int n) {
        return nameOfItem(ks, i) + ": " + std::to_string(n);
      };
      throw RunEnd{RunStatus::UnevenTableOutput,
                   {{}, {}, count(*first, rows) + "   " + count(item, length), {}}};
    }
    first = &item;
    rows = length;
  }
  return rows;
}

}  // namespace

ObjectTable tableOf(KSTTYPE& ks, std::span<const TableItem> items, std::span<const int> indices) {
  ObjectTable table{commonLength(ks, items)};
  for (const TableItem& item : items) {
    if (item.kind == ITEM_SET) {
      addMembers(ks, item.object, table);
    } else if (item.kind == ITEM_TEXT) {
      table.columns.push_back({{}, std::vector(table.rows, item.text), true});
    } else if (item.kind == ITEM_INDEX) {
      table.columns.push_back({std::vector<double>(table.rows, indices[item.object - 1])});
    } else {
      std::vector<double>& numbers = table.columns.emplace_back().numbers;
      numbers.reserve(table.rows);
      for (const int element : elementsOf(ks, item))
        numbers.push_back(zeroBelowCutoff(ks, objectKind(item) == ITEM_ROW
                                                  ? shownOfRow(ks, element, quantityOf(item))
                                                  : shownOfVariable(ks, element, quantityOf(item))));
    }
  }
  return table;
}

std::string nameOfItem(KSTTYPE& ks, const TableItem& item) {
  const auto name = [&](const NameTable& table) { return std::string(nameAt(ks, table, item.object)); };
  switch (objectKind(item)) {
    case ITEM_VARIABLE:
      return nameOfVariable(ks, item.object);
    case ITEM_ATTRIBUTE:
      return name(ks.sets.attributeNames);
    case ITEM_ROW:
      return name(ks.rows.names);
    case ITEM_SET:
      return name(ks.sets.setNames);
    default:
      return item.text;
  }
}

double solveFigure(KSTTYPE& ks, SolveFigure figure) {
  switch (figure) {
    case SolveFigure::Status:
      return statusOfSolve(ks);
    case SolveFigure::Iterations:
      return ks.solver.iterations;
    case SolveFigure::Time:
      return runSeconds(ks);
    default:
      return ks.solver.bestBound;
  }
}

}  // namespace karst
