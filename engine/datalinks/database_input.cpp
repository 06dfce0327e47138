/*
 * Reads the rows of a database table into one set, its attributes or plain variables. The
 * completed arguments are split into columns of names and columns of numbers, which the link reads
 * in one call. The names then go to the set and the numbers are dealt out to the other objects,
 * before storeData checks and stores everything.
 */
#include <algorithm>

#include "engine/datalinks/connections.h"
#include "engine/executor/executor.h"
#include "engine/kernel/kernel.h"

// PLANTS, SUPPLY = @ODBC('PLANNING', 'PLANTS', 'NAME', 'AMOUNT'): each row is a member of the set that the
// objects have in common.

namespace karst {
namespace {

/// The set of all objects; 0 for variables.
int commonSet(KSTTYPE& ks, std::span<const TableItem> items) {
  // Because variables count as set 0, they can't be mixed with sets or attributes in one
  // statement. There must be at least one item, since the first is the measure for the others.
  const auto setOf = [&](const TableItem& item) {
    return item.kind == ITEM_VARIABLE ? 0
           : item.kind == ITEM_SET    ? item.object
                                      : at(ks, ks.sets.attributeOwner, item.object);
  };
  for (const TableItem& item : items)
    if (setOf(item) != setOf(items[0])) throw RunEnd{RunStatus::DifferentSets};
  return setOf(items[0]);
}

}  // namespace

bool readDatabase(KSTTYPE& ks, std::span<const std::string> arguments, std::span<const DataTarget> targets,
                  StoreMode mode) {
  const std::vector<TableItem> items = itemsOf(targets);
  const std::vector<std::string> given = databaseArguments(ks, arguments, items);
  const int set = commonSet(ks, items);
  std::vector<TargetData> data;
  std::vector<std::string> nameColumns, numberColumns;
  auto column = given.begin() + 2;
  // The iterator moves along the columns in step with the targets: a set of dimension 2 takes two
  // of them, an attribute or variable one.
  for (const DataTarget& target : targets) {
    const bool isSet = target.kind == DataTarget::Set;
    const int own = isSet ? dimensionOf(ks, target.number) : 1;
    // The names come back in a single list, which can belong to one set only.
    if (isSet && !nameColumns.empty()) throw RunEnd{RunStatus::DifferentSets};
    std::vector<std::string>& columns = isSet ? nameColumns : numberColumns;
    columns.insert(columns.end(), column, column + own);
    column += own;
    // Each entry refers to the element of targets, so targets must outlive data.
    data.push_back({target});
  }

  // When no names are read, the members must come from the model, so the set is built before the
  // database is opened.
  if (nameColumns.empty() && set != 0) needSet(ks, set);
  std::vector<char> names;
  std::vector<double> numbers;
  std::string error;
  if (!openDatabase(ks, given[0]).read(given[1], nameColumns, numberColumns, names, numbers, error))
    throw RunEnd{RunStatus::DatabaseServerError, {{}, {}, error, {}}};
  if (!nameColumns.empty()) {
    const auto place =
        std::ranges::find(data, DataTarget::Set, [](const TargetData& d) { return d.target.kind; });
    place->names = validNames(names);
  } else if (set != 0 && memberCount(ks, set) == 0 && !numbers.empty()) {
    throw RunEnd{RunStatus::AttributeOfEmptySet};
  }
  dealNumbers(numbers, data);
  return storeData(ks, data, mode);
}

}  // namespace karst
